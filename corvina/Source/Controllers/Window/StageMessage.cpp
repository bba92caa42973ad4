#include "corvina/Source/Controllers/Window/StageMessage.h"

#include <QToolTip>
#include <map>
#include <vector>

#include "corvina/Source/Controllers/Window/SpokenTexts.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"

void showStageMessage(Alert alert, const std::function<void(Alert::Answer)>& end, InFullScreen inFullScreen)
{
    // Those who wait for the answer to each open message, by its text.
    static std::map<QString, std::vector<std::function<void(Alert::Answer)>>> open;
    auto* controller = WsApplication::mainWindowController();
    if (controller && inFullScreen == InFullScreen::EndsIt && !alert.isSilenced())
        controller->performInWindow();  // above the stage, the message would be the only visible part of it
    const auto text = alert.text();
    const auto [message, isNew] = open.try_emplace(text);
    if (end)
        message->second.push_back(end);
    if (!isNew)  // its cause may last, such as a loose plug
        return;
    const auto close = [text](Alert::Answer answer) {
        const auto closed = open.extract(text);
        for (const auto& each : closed.mapped())
            each(answer);
    };
    if (controller && isPerforming(controller->windowMode())) {
        // A window that gets no keys is not read out. What has happened comes first.
        if (!alert.isSilenced()) {
            const auto advice = text.indexOf(". ") + 1;
            announce(advice ? text.left(advice) : text, advice ? text.mid(advice + 1) : QString());
        }
        return alert.showBeside(controller->window(), close);
    }
    close(alert.runModal());
}

void showBriefly(const QWidget& window, const QString& text, std::chrono::milliseconds time)
{
    constexpr int distance = 60;  // pixels from the lower edge
    announce(text);
    const QPoint place(window.width() / 2, window.height() - distance);
    QToolTip::showText(window.mapToGlobal(place), text, nullptr, {}, int(time.count()));
}
