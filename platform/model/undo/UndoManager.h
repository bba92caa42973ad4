// Undo and redo of user actions. Code that changes something registers a call that reverts the change. When that call
// runs, it registers its own inverse in turn, which becomes the redo. Models use UndoableObject for this.
//
// All steps that are registered during one user action form one undo step. The action ends when control returns to the
// event loop that started it and no mouse button is down. So a dialog does not end it, and a drag is one action. Main
// thread only.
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

    // Registers a call of `step(*target)`. The undo stack keeps the target, and everything that `step` captures, alive.
    // Steps of a destroyed QObject are skipped.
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
    // Registers a step for a target that the undo stack does not keep alive. The target's owner must call
    // removeAllActionsWithTarget() before destroying it.
    void registerUndoForTarget(const void* target, std::function<void()> step);

    // Names the current action for the menu. The last name wins, so an operation that sets its name at the end
    // overrides the operations that it calls. Ignored during undo and redo, as an action keeps its name.
    void setActionName(const QString& name);

    // Undo the last action, and redo the last undone one. Do nothing while a group is open that no observer of
    // willUndo() has closed.
    void undo();
    void redo();
    bool canUndo() const;
    bool canRedo() const;
    bool isUndoing() const { return m_run == Run::Undo || m_run == Run::Rollback; }
    bool isRedoing() const { return m_run == Run::Redo; }
    QString undoActionName() const;
    QString redoActionName() const;

    // Keeps the current action open, for instance until a dialog is answered. Each begin needs a matching end.
    void beginUndoGrouping();
    void endUndoGrouping();
    int groupingLevel() const { return int(m_groups.size()); }
    // Undoes the steps of the group that has just ended without a trace: creates no redo step and keeps existing ones.
    void undoNestedGroup();
    // Ends the current user action, unless a group keeps it open. Later changes become a separate undo step.
    void endAction();
    // While off, each new group is an action of its own instead of a part of the current user action.
    void setGroupsByEvent(bool on) { m_groupsByEvent = on; }

    // Before undo or redo, the program returns to the view in which the action was done, so that the user sees the
    // change. `here` is called for each registered step, and returns a function that restores the current view.
    using Way = std::function<void()>;
    void setPlaces(std::function<Way()> here) { m_here = std::move(here); }

    // While registration is disabled, steps and names are dropped. Calls nest.
    void disableUndoRegistration() { ++m_disabled; }
    void enableUndoRegistration();
    bool isUndoRegistrationEnabled() const { return m_disabled == 0; }

    void removeAllActions();
    // Removes all actions that contain a step for this target from undo and redo. From the current action, removes only
    // those steps.
    void removeAllActionsWithTarget(const void* target);

    // Identifies the document's state: undo and redo restore the earlier number; any other change gives a new, unique
    // one.
    qint64 state() const { return m_state; }

signals:
    // Emitted when state() has changed.
    void stateChanged();
    // Emitted at the start of undo(): close groups that are held open for typing.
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
    std::vector<Action> m_redoBefore;  // redo steps that the open action has invalidated; restored if it is cancelled
    Action m_action;                // the action that is being registered
    bool m_isOpen = false;
    bool m_isAutomatic = false;     // ends when control returns to the event loop
    std::vector<Group> m_groups;
    std::optional<Group> m_endedGroup;
    QPointer<QObject> m_loopMark;
    bool m_groupsByEvent = true;
    int m_disabled = 0;
    Run m_run = Run::None;
    qint64 m_state = 0;
    qint64 m_lastState = 0;
};

// Scope guard: disables undo registration.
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
