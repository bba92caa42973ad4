/*
 * Decides whether closing a concert needs a question, and asks it. confirmEndOfPerformance() first
 * checks isHeardByAudience(), then whether an EndOfPerformanceIsConfirmed exists, and only then
 * shows the alert.
 */
#include "corvina/Source/Controllers/Document/EndOfPerformance.h"

#include <QCoreApplication>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"

namespace {

// A count and not a flag, so that these objects can be nested: questions return only when the last
// one is gone.
int g_numConfirmations = 0;

QString tr(const char* text) { return QCoreApplication::translate("EndOfPerformance", text); }

}  // namespace

EndOfPerformanceIsConfirmed::EndOfPerformanceIsConfirmed() { ++g_numConfirmations; }
EndOfPerformanceIsConfirmed::~EndOfPerformanceIsConfirmed() { --g_numConfirmations; }

bool isHeardByAudience(const WsDocument& document)
{
    const auto* controller = document.mainWindowController();
    // confirmEndOfPerformance() relies on this check of the controller when it takes the window
    // from it.
    if (!document.isActive() || !controller || PnAudioIsSilent())
        return false;
    return controller->mayHaveAudience() || PnSongsOrLoopsArePlaying(document.pelionDocument());
}

bool confirmEndOfPerformance(const WsDocument& document)
{
    if (!isHeardByAudience(document) || g_numConfirmations > 0)
        return true;
    Alert question(Alert::Warning, tr("Do you want to end the performance?"),
        tr("The concert \"%1\" is playing. It falls silent when you close it.")
            .arg(nameInText(document.displayName())));
    question.setButtons(tr("Keep Playing"), tr("End"));
    // Escape counts as Keep Playing, so a key hit by mistake does not silence the concert.
    question.setEscapeAnswer(Alert::Default);
    return question.runModalAbove(document.mainWindowController()->window()) == Alert::Alternate;
}
