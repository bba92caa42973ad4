// A patch change from the stage can close the field in which the user is typing. The pane around it gets the keyboard
// then, where a letter plays another patch and Backspace deletes the one that is played; a field of the inspector
// stays, but is the new patch's. So what is typed on is dropped until the user ends it, clicks, or pauses.
#pragma once

#include <QDeadlineTimer>
#include <QObject>
#include <memory>

#include "platform/model/observing/Observation.h"

class WsCorvinaEngine;

class InterruptedTyping : public QObject {
public:
    explicit InterruptedTyping(const std::shared_ptr<WsCorvinaEngine>& engine);

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    void watch();
    void stopWatching();

    const Observation m_observation;
    QDeadlineTimer m_pause;
};
