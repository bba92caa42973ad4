// Shows the engine framework's alerts. Questions are shown at once. Messages must not block the engine, so they are
// shown at the next iteration of the event loop or, between startCollecting() and the matching finish call, at the end
// of that. Messages that have accumulated are combined into one alert, as a missing disk causes one for each of its
// instruments. The program creates the instance at start-up; it also installs the engine's panels, see EnginePanels.h.
// Main thread only.
#pragma once

#include <QCoreApplication>
#include <QStringList>
#include <functional>
#include <map>
#include <memory>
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
    void startCollecting();
    void finishCollecting();
    // Instead of finishCollecting(): drops the messages that have come since the matching start call.
    void cancelCollecting();

    // Adds a message of the program to those of the engine framework.
    void add(const QString& message) { collect({message}); }
    // Takes back messages that are no longer true, also from an open alert, which closes when none is left.
    void withdraw(const std::function<bool(const QString& message)>& which);

    // Shows an alert and calls `end` when it has closed. May return before that. Default: modal.
    std::function<void(Alert alert, const std::function<void()>& end)> show = [](Alert alert, const auto& end) {
        alert.runModal();
        end();
    };
    // The patches that use a file, instrument or plug-in: see showAlertAbout(). They are added to its message.
    std::function<QString(const std::string& subject)> patchesThatUse = [](const auto&) { return QString(); };

private:
    friend class JxSingleton<PnAlertCollector>;
    friend std::default_delete<PnAlertCollector>;
    PnAlertCollector();
    ~PnAlertCollector();

    struct Message {
        QString text;
        std::string subject {};
        QString sentence {};  // the text with the patches that use the subject; set when the alert is shown
        int number = 0;       // of all that were collected
    };
    bool hear(const PnAlert& alert);
    void collect(Message message);
    void showCollected();
    void showTogether(std::vector<Message> messages);

    std::vector<int> m_collecting;  // how many messages had come before each start call that is not finished
    int m_numMessages = 0;
    std::vector<Message> m_collected;
    bool m_isShowing = false;
    struct OpenAlert {
        Alert alert;
        std::vector<Message> messages;  // those that were not withdrawn
    };
    static Alert alertAbout(const std::vector<Message>& messages);
    // By the text with which the alert was shown. Shared with the alerts, which may close after this object has gone.
    const std::shared_ptr<std::map<QString, OpenAlert>> m_open = std::make_shared<std::map<QString, OpenAlert>>();
    DelayedCalls m_delayed;
};
