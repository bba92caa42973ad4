#include "corvina/Source/Controllers/Window/StageMessage.h"

#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"

void showStageMessage(Alert alert, const std::function<void(Alert::Answer)>& end)
{
    const auto* controller = WsApplication::mainWindowController();
    if (controller && isPerforming(controller->windowMode()))
        return alert.showBeside(controller->window(), end);
    end(alert.runModal());
}
