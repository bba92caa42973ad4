/*
 * Marks the document at once for what can be seen immediately, then hands the file comparison to
 * background work, whose result is taken after a limited wait or, without patience, in a later
 * callback.
 */
#include "corvina/Source/Controllers/Document/UnreportedChanges.h"

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/model/files/DiskWork.h"

void lookForUnreportedChanges(WsDocument& document, std::chrono::milliseconds patience)
{
    PnPlugInCheckOwnWindows(document.pelionDocument());
    const bool mayWait = patience.count() > 0;
    // Recording loopers already make the document dirty, and then the search for moved files is
    // skipped.
    if (PnLoopersRecord(document.pelionDocument()) || (mayWait && PnDocumentFindMovedFiles(document.pelionDocument())))
        document.setDirty(true);
    const auto check = PnDocumentCheckFiles(document.pelionDocument());
    if (!check.work)
        return;
    const auto takeResult = [&document, check] {
        if (check.hasFoundChange(document.pelionDocument()))
            document.setDirty(true);
    };
    const DiskWork work(check.work);
    if (!mayWait)
        return work.then(&document, takeResult);
    work.hasEnded(patience);
    takeResult();
}
