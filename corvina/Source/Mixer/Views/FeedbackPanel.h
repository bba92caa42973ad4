// Asks the performer what to do about strips that hear their own loudspeakers. Their inputs are silent until he answers.
// There is one question at a time: strips that come later join the one that is open. Main thread only.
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
    // Those that the question is about; no channel twice.
    const WsChannels& channels() const { return m_channels; }
    void open(const WsChannels& channels, QWidget* window, std::function<void(Answer)> end);

private:
    void showChannels();

    WsChannels m_channels;
    QPointer<QMessageBox> m_box;
};
