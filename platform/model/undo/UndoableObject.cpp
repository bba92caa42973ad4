/*
 * Passes a model's undo steps and action names to the undo manager that undoScope() supplies, or
 * only marks the document as changed if the rule asks for that. Without a context, nothing is
 * recorded.
 */
#include "platform/model/undo/UndoableObject.h"

#include "platform/model/undo/UndoManager.h"

void UndoableObject::registerUndo(std::function<void()> step, const QString& actionName) const
{
    const auto [context, rule] = undoScope();
    if (!context)
        return;
    auto& undo = *context->undoManager();
    if (undo.isUndoing() && !undo.isUndoRegistrationEnabled())
        return;  // a cancelled action is being taken back, such as a failed import, which leaves no change
    // While registration is disabled, the manager would drop the step and keep its state number,
    // so only the mark shows the change.
    if (rule == UndoRule::MarkOnly || (rule == UndoRule::RegisterOrMark && !undo.isUndoRegistrationEnabled()))
        return context->markAsChanged();
    undo.registerUndo(std::move(step));
    if (!actionName.isEmpty())
        undo.setActionName(actionName);
}

void UndoableObject::setActionName(const QString& actionName) const
{
    if (auto* context = undoScope().context)
        context->undoManager()->setActionName(actionName);
}

bool UndoableObject::isUndoingOrRedoing() const
{
    auto* context = undoScope().context;
    return context && (context->undoManager()->isUndoing() || context->undoManager()->isRedoing());
}
