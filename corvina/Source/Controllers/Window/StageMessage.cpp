#include "corvina/Source/Controllers/Window/StageMessage.h"

#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "platform/ui/Alert.h"

void showStageMessage(Alert alert, const std::function<void()>& end)
{
    const auto* controller = WsApplication::mainWindowController();
    if (controller && isPerforming(controller->windowMode()))
        return alert.showBeside(controller->window(), end);
    alert.runModal();
    end();
}
