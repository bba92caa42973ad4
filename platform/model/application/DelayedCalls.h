// Calls that an object puts off: the object has one of these as a member, and what has not run when it goes never runs.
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
    // Runs `call` once after that many seconds, or with 0 at the next turn of the event loop; also while a dialog is
    // open. Calls asked for under the same name all run.
    void perform(const QString& operation, double seconds, std::function<void()> call);

    // Drops the calls that wait under that name, or all.
    void cancel(const QString& operation);
    void cancelAll();

private:
    QObject m_timers;
};
