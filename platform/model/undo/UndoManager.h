// Takes back what the user did, one action at a time, and does it again. Whoever changes something registers the call
// that takes the change back; when that call runs, it registers in its turn the way back, which is the redo. Models do
// so through UndoableObject.
//
// Everything registered in the course of one user action is one step of undo. The action ends when the event loop that
// it came from gets control back and no mouse button is down, so a dialog within it does not end it, and a drag is one
// action. Main thread only.
#pragma once

#include <QObject>
#include <QPointer>
#include <QString>
#include <concepts>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

class UndoManager : public QObject {
    Q_OBJECT
public:
    explicit UndoManager(QObject* parent = nullptr);
    ~UndoManager() override;

    // Registers a call of `step(*target)`. The step holds a shared target, and all that `step` captures, until it is
    // dropped; a QObject that has gone by then is left out.
    template <typename T, std::invocable<T&> Step>
    void registerUndo(std::shared_ptr<T> target, Step step)
    {
        registerUndo([target = std::move(target), step = std::move(step)]() mutable { step(*target); });
    }
    template <std::derived_from<QObject> T, std::invocable<T&> Step>
    void registerUndo(T* target, Step step)
    {
        registerUndo([target = QPointer<T>(target), step = std::move(step)]() mutable {
            if (target)
                step(*target);
        });
    }
    void registerUndo(std::function<void()> step) { registerUndoForTarget(nullptr, std::move(step)); }
    // A step that goes with removeAllActionsWithTarget(), which the target's owner calls before its end.
    void registerUndoForTarget(const void* target, std::function<void()> step);

    // Names the action under way, for the menu. The name set last holds, so that of an operation wins over those of the
    // operations that it calls. Ignored while undoing and redoing, where an action keeps its name.
    void setActionName(const QString& name);

    // Takes back the last action, and does again the one taken back last. Nothing happens while a group is open that
    // willUndo() has not closed.
    void undo();
    void redo();
    bool canUndo() const;
    bool canRedo() const;
    bool isUndoing() const { return m_run == Run::Undo || m_run == Run::Rollback; }
    bool isRedoing() const { return m_run == Run::Redo; }
    QString undoActionName() const;
    QString redoActionName() const;

    // Keeps the action open for longer, for instance until a sheet is answered. Each begin needs its end.
    void beginUndoGrouping();
    void endUndoGrouping();
    int groupingLevel() const { return int(m_groups.size()); }
    // Takes back what was registered since the group began that has just ended, as though it had never been: it leaves no
    // redo of its own, and the one that there was stays.
    void undoNestedGroup();
    // Ends the user action under way, unless a group keeps it open: what follows is undone by itself.
    void endAction();
    // While off, a group that begins is an action by itself and not part of the user action under way.
    void setGroupsByEvent(bool on) { m_groupsByEvent = on; }

    // Before an action is taken back or done again, the user is led to where he was when he did it, and sees what
    // changes. `here` is called for each step that is registered, and returns what leads there.
    using Way = std::function<void()>;
    void setPlaces(std::function<Way()> here) { m_here = std::move(here); }

    // While registration is disabled, steps and names are dropped. Calls nest.
    void disableUndoRegistration() { ++m_disabled; }
    void enableUndoRegistration();
    bool isUndoRegistrationEnabled() const { return m_disabled == 0; }

    void removeAllActions();
    // Drops the actions with such a step from undo and redo; of the action under way, only those steps.
    void removeAllActionsWithTarget(const void* target);

    // Tells where the document stands: a number that undo and redo bring back, and that no other change ever gives
    // again.
    qint64 state() const { return m_state; }

signals:
    // state() is another.
    void stateChanged();
    // undo() was called: time to close a group that is held open for typing.
    void willUndo();

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    struct RegisteredStep {
        const void* target = nullptr;
        std::function<void()> call;
    };
    struct Action {
        QString name;
        Way place;
        std::vector<RegisteredStep> steps;
        qint64 stateBefore = 0;
        qint64 stateAfter = 0;
    };
    struct Group {
        size_t firstStep = 0;
        QString nameBefore;
    };
    enum class Run { None, Undo, Redo, Rollback };

    void openAction();
    void closeAction();
    void closeActionWhenLoopReturns();
    void closeActionUnlessHeld(Qt::MouseButtons buttons);
    void setState(qint64 state);
    void run(std::vector<Action>& from, std::vector<Action>& to, Run run);

    std::function<Way()> m_here;
    std::vector<Action> m_undo;
    std::vector<Action> m_redo;
    std::vector<Action> m_redoBefore;  // what the open action has made void, unless it is taken back
    Action m_action;                // the one that is registered just now
    bool m_isOpen = false;
    bool m_isAutomatic = false;     // ends with the event loop's turn
    std::vector<Group> m_groups;
    std::optional<Group> m_endedGroup;
    QPointer<QObject> m_loopMark;
    bool m_groupsByEvent = true;
    int m_disabled = 0;
    Run m_run = Run::None;
    qint64 m_state = 0;
    qint64 m_lastState = 0;
};

// Undo registration is off for as long as this lives.
class UndoRegistrationDisabled {
public:
    explicit UndoRegistrationDisabled(UndoManager* manager) : m_manager(manager)
    {
        if (m_manager)
            m_manager->disableUndoRegistration();
    }
    ~UndoRegistrationDisabled()
    {
        if (m_manager)
            m_manager->enableUndoRegistration();
    }
    UndoRegistrationDisabled(const UndoRegistrationDisabled&) = delete;
    UndoRegistrationDisabled& operator=(const UndoRegistrationDisabled&) = delete;

private:
    QPointer<UndoManager> m_manager;
};
