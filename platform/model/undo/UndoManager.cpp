/*
 * Collects registered steps in m_action and moves finished actions between the undo and redo
 * stacks. The first step or name opens the action; closeAction() pushes it when the event loop
 * returns with no button down, or when a group or endAction() ends it earlier. run() takes an
 * action off one stack and calls its steps, while m_run directs what they register into m_action
 * for the other stack. State numbers accompany the actions, so that going back to an earlier state
 * also brings back its number.
 */
#include "platform/model/undo/UndoManager.h"

#include <QCoreApplication>
#include <QGuiApplication>
#include <QMouseEvent>
#include <QScopedValueRollback>
#include <QThread>

#include "platform/base/Log.h"

UndoManager::UndoManager(QObject* parent) : QObject(parent) {}

UndoManager::~UndoManager() = default;

void UndoManager::registerUndoForTarget(const void* target, std::function<void()> step)
{
    if (!satisfied(QThread::currentThread() == thread(), "undo is registered on the main thread") || m_disabled)
        return;
    if (m_run == Run::None) {
        openAction();
        // Only the first step sets redo aside and takes a new number, which later steps share.
        // Numbers are not reused: after undoing from 5 to 4, the next change gives 6.
        if (m_action.steps.empty()) {
            // If the action's steps have been removed since it opened, this runs again. The check
            // then keeps an empty stack from replacing the redo steps that were set aside earlier.
            if (!m_redo.empty())
                m_redoBefore = std::exchange(m_redo, {});
            m_action.stateAfter = ++m_lastState;
        }
        if (m_here)
            m_action.place = m_here();
    }
    m_action.steps.push_back({target, std::move(step)});
    if (m_run == Run::None) {
        setState(m_action.stateAfter);
        if (!m_isAutomatic && m_groups.empty())
            closeAction();
    }
}

void UndoManager::setActionName(const QString& name)
{
    if (m_run != Run::None || m_disabled)
        return;
    openAction();
    m_action.name = name;
}

void UndoManager::undo()
{
    if (m_run != Run::None)
        return;
    emit willUndo();
    run(m_undo, m_redo, Run::Undo);
}

void UndoManager::redo()
{
    if (m_run == Run::None)
        run(m_redo, m_undo, Run::Redo);
}

// Runs the steps of the last action in reverse order. The steps that they register become the redo, or the undo of a
// redo.
void UndoManager::run(std::vector<Action>& from, std::vector<Action>& to, Run which)
{
    if (!m_groups.empty())
        return;
    // Pushes an action that is still open, so that undo() finds it before the event loop has
    // returned.
    closeAction();
    if (from.empty())
        return;
    // Taken off the stack before its steps run, as a step may itself remove actions.
    auto action = std::move(from.back());
    from.pop_back();
    // Both numbers are kept for the inverse: an action from 3 to 4 sets 3 when undone and 4 when
    // redone.
    m_action = {action.name, action.place, {}, action.stateBefore, action.stateAfter};
    try {
        const QScopedValueRollback running(m_run, which);
        if (action.place)
            action.place();
        for (auto step = action.steps.rbegin(); step != action.steps.rend(); ++step)
            step->call();
    } catch (...) {  // half undone, the document is inconsistent
        m_action = {};
        m_groups.clear();
        // A number that no saved state has, so the document counts as edited.
        setState(++m_lastState);
        throw;
    }
    if (!m_action.steps.empty())
        to.push_back(std::exchange(m_action, {}));
    // Comes after m_run is reset and the stacks are complete, so that slots of stateChanged() get
    // valid answers from canUndo() and canRedo().
    setState(which == Run::Undo ? action.stateBefore : action.stateAfter);
}

bool UndoManager::canUndo() const
{
    return m_run == Run::None && (!m_action.steps.empty() || !m_undo.empty());
}

bool UndoManager::canRedo() const
{
    return m_run == Run::None && !m_redo.empty();
}

QString UndoManager::undoActionName() const
{
    if (!m_action.steps.empty())
        return m_action.name;
    return m_undo.empty() ? QString() : m_undo.back().name;
}

QString UndoManager::redoActionName() const
{
    return m_redo.empty() ? QString() : m_redo.back().name;
}

void UndoManager::beginUndoGrouping()
{
    if (m_run == Run::None) {
        // Within an outer group endAction() does nothing, so nested groups still share one action.
        if (!m_groupsByEvent)
            endAction();
        openAction();
    }
    // A group that begins after 3 steps stores 3; undoNestedGroup() then takes steps back until 3
    // are left.
    m_groups.push_back({m_action.steps.size(), m_action.name});
}

void UndoManager::endUndoGrouping()
{
    if (!satisfied(!m_groups.empty(), "groupingLevel() > 0"))
        return;
    const auto group = m_groups.back();
    m_groups.pop_back();
    if (m_run != Run::None)
        return;
    m_endedGroup = group;
    if (!m_groups.empty())
        return;
    // An automatic action outlives its last group, so that undoNestedGroup() still finds the
    // steps. If the group stayed open across a return to the event loop, the earlier mark is gone
    // and a new one is needed.
    if (m_isAutomatic)
        closeActionWhenLoopReturns();
    else
        closeAction();
}

void UndoManager::endAction()
{
    if (m_run == Run::None && m_groups.empty())
        closeAction();
}

void UndoManager::undoNestedGroup()
{
    if (!satisfied(m_run == Run::None && m_endedGroup, "a group has just ended"))
        return;
    const auto group = *std::exchange(m_endedGroup, std::nullopt);
    const QScopedValueRollback running(m_run, Run::Rollback);
    // Drops the inverses that the steps would register. UndoableObject recognizes a rollback by
    // this together with isUndoing().
    const UndoRegistrationDisabled disabled(this);
    while (m_action.steps.size() > group.firstStep) {
        const auto step = std::move(m_action.steps.back());
        m_action.steps.pop_back();
        step.call();
    }
    m_action.name = group.nameBefore;
    // If the group was the whole action, redo and the earlier state number come back. Otherwise
    // the steps from before the group still stand, and so does their number.
    if (m_action.steps.empty()) {
        if (!m_redoBefore.empty())
            m_redo = std::exchange(m_redoBefore, {});
        setState(m_action.stateBefore);
    }
}

void UndoManager::enableUndoRegistration()
{
    if (satisfied(m_disabled > 0, "!isUndoRegistrationEnabled()"))
        --m_disabled;
}

void UndoManager::removeAllActions()
{
    // The locals destroy the steps at the end of the function, when the members are already reset,
    // in case a destructor calls back.
    const auto undo = std::exchange(m_undo, {});
    const auto redo = std::exchange(m_redo, {});
    const auto redoBefore = std::exchange(m_redoBefore, {});
    const auto steps = std::exchange(m_action.steps, {});
    m_action.stateBefore = m_state;  // nothing before this can be undone, not even within the current action
    m_endedGroup.reset();
}

void UndoManager::removeAllActionsWithTarget(const void* target)
{
    if (!target)
        return;
    const auto isOfTarget = [target](const RegisteredStep& step) { return step.target == target; };
    // Must precede the removal below: if a group began after 3 steps and one of those is of this
    // target, it now begins after 2.
    for (auto& group : m_groups)
        group.firstStep -= size_t(std::count_if(m_action.steps.begin(),
            m_action.steps.begin() + qsizetype(std::min(group.firstStep, m_action.steps.size())), isOfTarget));
    m_endedGroup.reset();
    std::erase_if(m_action.steps, isOfTarget);
    // Removes whole actions, as half an action would leave the document in an inconsistent state.
    for (auto* actions : {&m_undo, &m_redo, &m_redoBefore})
        std::erase_if(*actions, [&](const Action& action) { return std::ranges::any_of(action.steps, isOfTarget); });
}

void UndoManager::setState(qint64 state)
{
    if (std::exchange(m_state, state) != state)
        emit stateChanged();
}

void UndoManager::openAction()
{
    if (m_isOpen)
        return;
    m_isOpen = true;
    m_action.stateBefore = m_state;
    m_isAutomatic = m_groupsByEvent;
    if (!m_isAutomatic)
        return;
    QCoreApplication::instance()->installEventFilter(this);
    closeActionWhenLoopReturns();
}

void UndoManager::closeAction()
{
    if (!m_isOpen)
        return;
    m_isOpen = false;
    m_endedGroup.reset();
    QCoreApplication::instance()->removeEventFilter(this);
    // The mark is still waiting for its deletion, which must not close the next action.
    if (m_loopMark)
        m_loopMark->disconnect(this);
    m_loopMark.clear();
    auto action = std::exchange(m_action, {});
    const auto dropped = std::exchange(m_redoBefore, {});
    // An action that was only named, or whose steps were all taken back, leaves no undo step.
    if (!action.steps.empty())
        m_undo.push_back(std::move(action));
}

// deleteLater() destroys the object when control returns to the event loop that is running now, not in a nested one.
void UndoManager::closeActionWhenLoopReturns()
{
    if (m_loopMark)
        return;
    m_loopMark = new QObject(this);
    connect(m_loopMark, &QObject::destroyed, this, [this] { closeActionUnlessHeld(QGuiApplication::mouseButtons()); });
    m_loopMark->deleteLater();
}

void UndoManager::closeActionUnlessHeld(Qt::MouseButtons buttons)
{
    if (!m_loopMark && m_groups.empty() && buttons == Qt::NoButton)
        closeAction();
}

// Handles input while an action is open. Input can arrive before the event loop has destroyed the mark, as the loop can
// deliver several events at once. Also detects when the mouse button is released.
bool UndoManager::eventFilter(QObject* receiver, QEvent* event)
{
    if (!receiver->isWindowType() || !event->spontaneous() || !event->isInputEvent())
        return false;
    // On a press, the buttons already include the new one. Without it, a first press closes the
    // previous action, while a second button pressed during a drag does not.
    auto heldBefore = QGuiApplication::mouseButtons();
    if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick)
        heldBefore &= ~Qt::MouseButtons(static_cast<QMouseEvent*>(event)->button());
    if (event->type() == QEvent::MouseButtonRelease) {
        // Not closed at once, so that changes made in response to the release still belong to the
        // drag.
        closeActionWhenLoopReturns();
        return false;
    }
    if (m_loopMark)
        QCoreApplication::sendPostedEvents(m_loopMark, QEvent::DeferredDelete);
    closeActionUnlessHeld(heldBefore);
    return false;
}
