// Delayed calls of an object, which holds this as a member: pending calls are dropped when it is destroyed.
//
//     m_delayed.perform("endUndoGrouping", 15, [this] { endUndoGrouping(); });
//     m_delayed.cancel("endUndoGrouping");
//
// Main thread only.
#pragma once

#include <QObject>
#include <QString>
#include <functional>

class DelayedCalls {
public:
    // Runs `call` once after `seconds`; 0: at the next iteration of the event loop. Also runs while a modal dialog is
    // open. A call does not replace a pending one of the same name.
    void perform(const QString& operation, double seconds, std::function<void()> call);

    // Drops the pending calls of that name, or all. Returns false if there were none.
    bool cancel(const QString& operation);
    void cancelAll();

private:
    QObject m_timers;
};
