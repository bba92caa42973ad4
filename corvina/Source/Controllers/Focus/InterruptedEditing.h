// A patch change during a performance can interrupt the user's editing.
//
// The field in which the user is typing can close. The keyboard focus then moves to the surrounding pane, where letters
// select other patches and Backspace deletes the current one. Or the field remains, but belongs to the new patch. So
// this filter drops further key presses until the user finishes the entry, clicks, or pauses. A mouse button that is
// held in such a field has no effect any more until it is pressed again. The same applies to Delete in any pane.
//
// The commands of an open menu would act on the new patch. So the menu becomes grey, and the next click or key only
// closes it. The same applies to the lists of icons and of values in the inspector, and to "Pick Screen Color".
#pragma once

#include <QDeadlineTimer>
#include <QObject>
#include <QPointer>
#include <chrono>

#include "platform/model/observing/Observation.h"

class QKeyEvent;
class QWidget;
class WsCorvinaEngine;

class InterruptedEditing : public QObject {
public:
    explicit InterruptedEditing(const std::shared_ptr<WsCorvinaEngine>& engine);

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    void interrupt();
    void endMousePress();
    void disablePopups();
    void dropKeys(std::chrono::milliseconds longestPause);
    void followTyping(const QKeyEvent& key);
    // Call for each key press. True if it was still meant for the old patch, and must be dropped.
    bool followKey(const QKeyEvent& key);

    const std::weak_ptr<WsCorvinaEngine> m_engine;
    const Observation m_observation;
    QPointer<QWidget> m_pressed;    // the widget in which the mouse button is held
    QDeadlineTimer m_lastKeyPress;  // has expired when no key can still be held
    QDeadlineTimer m_pause;         // while it runs, keys are dropped
    std::chrono::milliseconds m_longestPause {};
    bool m_dropsHeldDelete = false;  // until another key press
};
