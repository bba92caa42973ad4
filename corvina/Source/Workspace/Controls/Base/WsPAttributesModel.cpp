/*
 * Registers undo steps for the colour of the current control and for its override switch. Each
 * step holds the old value by value and gives it back through the control's own setter. Without a
 * plugin, or with one that is not a WsColoredControl, nothing is registered.
 */
#include "corvina/Source/Workspace/Controls/Base/WsPAttributesModel.h"

#include "corvina/Source/Workspace/Controls/Base/NodeColor.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"

void WsPAttributesModel::setObjectColor(const QColor&)
{
    // Keeps the node's stored colour, not the shown one: if it had none, undo passes on an invalid
    // colour instead of fixing the inherited one.
    if (dynamic_cast<WsColoredControl*>(plugin()))
        performRegisterUndoWithInvocationAndName(
            [old = nodeColor::storedColor(plugin()->performanceDict())](
                WsPluginFactory& changed) { dynamic_cast<WsColoredControl&>(changed).setObjectColor(old); },
            tr("Set Object Color"), currentNode());
}

void WsPAttributesModel::setOverrideObjectColor(bool overrides)
{
    if (const auto* control = dynamic_cast<WsColoredControl*>(plugin()))
        performRegisterUndoWithInvocationAndName(
            [old = control->overrideObjectColor()](
                WsPluginFactory& changed) { dynamic_cast<WsColoredControl&>(changed).setOverrideObjectColor(old); },
            overrides ? tr("Enable Custom Color") : tr("Disable Custom Color"), currentNode());
}
