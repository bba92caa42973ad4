// A patch change during a performance can close the field in which the user is typing. The keyboard focus then moves to
// the surrounding pane, where letters select other patches and Backspace deletes the current one; or the field remains,
// but belongs to the new patch. So this filter drops further key presses until the user finishes the entry, clicks, or
// pauses.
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
