/*
 * Registers undo for a node's text and background by capturing the values the plugin has now, so
 * both functions must run before the change.
 */
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextModel.h"

#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"

void WsPTextModel::setText(const QString& undoString)
{
    const auto* control = static_cast<WsPTextPlugin*>(plugin());
    if (!control)
        return;
    // The closure owns a copy of the old text with its styles, and puts it back through the
    // plugin's setter.
    const auto restore = [old = control->text()](
                             WsPluginFactory& plugin) { static_cast<WsPTextPlugin&>(plugin).setText(old); };
    performRegisterUndoWithInvocationAndName(
        restore, undoString.isEmpty() ? tr("Set Text") : undoString, currentNode());
}

void WsPTextModel::setBackgroundColor()
{
    if (const auto* control = static_cast<WsPTextPlugin*>(plugin()))
        registerNodeAttributeUndo(
            control->backgroundColor(), &WsPTextPlugin::setBackgroundColor, tr("Set Background Color"));
}
