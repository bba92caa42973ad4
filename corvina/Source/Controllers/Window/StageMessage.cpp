#include "corvina/Source/Controllers/Window/StageMessage.h"

#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"

void showStageMessage(Alert alert, const std::function<void(Alert::Answer)>& end, InFullScreen inFullScreen)
{
    auto* controller = WsApplication::mainWindowController();
    if (controller && inFullScreen == InFullScreen::EndsIt && !alert.isSilenced())
        controller->leaveFullScreenForAlert();
    if (controller && isPerforming(controller->windowMode()))
        return alert.showBeside(controller->window(), end);
    end(alert.runModal());
}
