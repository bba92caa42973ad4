#include "corvina/Source/Controllers/Window/StageMessage.h"

#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"

void showStageMessage(Alert alert, const std::function<void(Alert::Answer)>& end, InFullScreen inFullScreen)
{
    static QStringList open;
    auto* controller = WsApplication::mainWindowController();
    if (controller && inFullScreen == InFullScreen::EndsIt && !alert.isSilenced())
        controller->leaveFullScreenForAlert();
    const auto text = alert.text();
    if (open.contains(text))  // its cause may last, such as a loose plug
        return;
    open.append(text);
    const auto close = [text, end](Alert::Answer answer) {
        open.removeOne(text);
        if (end)
            end(answer);
    };
    if (controller && isPerforming(controller->windowMode()))
        return alert.showBeside(controller->window(), close);
    close(alert.runModal());
}
