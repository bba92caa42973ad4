#include "corvina/Source/Patchlist/Inspectors/WsTuning.h"

#include "corvina/Source/Controllers/WsDocument.h"
#include "platform/base/Log.h"

QStringList WsTuning::availablePresets()
{
    return {};  // TODO(GetTuningTableNames): these, read once
}

std::optional<WsTuning::Table> WsTuning::appliedTuning() const
{
    if (!m_document || !m_document->pelionDocument()) {
        logMessage("no document for tuning");
        return {};
    }
    // TODO(PnSong_GetTuning): its table
    logMessage("get tuning failed");
    return {};
}
