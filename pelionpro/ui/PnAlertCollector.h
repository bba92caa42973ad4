// Shows the engine framework's alerts. Questions are shown at once. Messages must not block the engine, so they are
// shown at the next iteration of the event loop or, between startCollecting() and the matching finish call, at the end
// of that. Messages that have accumulated are combined into one alert, as a missing disk causes one for each of its
// instruments. The program creates the instance at start-up; it also installs the engine's panels, see EnginePanels.h.
// Main thread only.
#pragma once

#include <QCoreApplication>
#include <QStringList>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "frameworks/KxCore/ui/JxSingleton.h"
#include "pelionpro/core/PnAlert.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/ui/Alert.h"

class PnAlertCollector : public JxSingleton<PnAlertCollector> {
    Q_DECLARE_TR_FUNCTIONS(PnAlertCollector)

public:
    // Calls can be nested; only the last finish call shows the alert.
    void startCollecting() { ++m_numCollecting; }
    void finishCollecting();

    // Adds a message of the program to those of the engine framework. `isTrue` tells whether it still holds.
    void add(
        const QString& message, const std::function<bool()>& isTrue = [] { return true; });
    // Closes the alert if nothing that it says holds any more.
    void checkAgain();

    // Shows a message. Default: modal. May return before it is closed.
    std::function<void(Alert message)> show = &Alert::runModal;
    // The patches that use a file, instrument or plug-in: see showAlertAbout(). They are added to its message.
    std::function<QString(const std::string& subject)> patchesThatUse = [](const auto&) { return QString(); };

private:
    friend class JxSingleton<PnAlertCollector>;
    friend std::default_delete<PnAlertCollector>;
    PnAlertCollector();
    ~PnAlertCollector();

    struct Message {
        QString text;
        std::string subject;
        std::function<bool()> isTrue = [] { return true; };
    };
    bool hear(const PnAlert& alert);
    void collect(Message message);
    void showCollected();

    int m_numCollecting = 0;
    QStringList takeTexts();
    std::vector<Message> m_collected;
    bool m_isShowing = false;
    std::optional<Alert> m_alert;                  // shown last
    std::vector<std::function<bool()>> m_areTrue;  // its messages
    DelayedCalls m_delayed;
};
