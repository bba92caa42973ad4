// Asks the performer what to do about strips that feed back. Their inputs are muted until the answer. Only one question
// is open at a time: strips that feed back later are added to it. Main thread only.
#pragma once

#include <QCoreApplication>
#include <QPointer>
#include <functional>

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

class QMessageBox;

class FeedbackPanel {
    Q_DECLARE_TR_FUNCTIONS(FeedbackPanel)

public:
    enum class Answer { TurnOffProtection = -1, Mute = 0, Continue = 1 };

    ~FeedbackPanel();

    bool isOpen() const;
    // The strips that the question is about, without duplicates.
    const WsChannels& channels() const { return m_channels; }
    // The question is modal for the window, except during a performance, which it must not interrupt.
    void open(const WsChannels& channels, QWidget* window, bool isPerforming, std::function<void(Answer)> end);

private:
    void showChannels();

    WsChannels m_channels;
    QPointer<QMessageBox> m_box;
};
