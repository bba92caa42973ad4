/*
 * Keeps the grouping flag of a plate and registers undo for the settings that its nodes hold. The
 * flag is changed, copied and coded here. For the other settings a function only records the
 * present value of the plate and the setter that puts it back, so it must be called before the new
 * value is stored.
 */
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundModel.h"

#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundPlugin.h"
#include "platform/model/archives/Coder.h"

// Undo calls this function again with the old value, which registers the opposite step for redo.
void WsPBackgroundModel::setConstrainedResize(bool isConstrained)
{
    performRegisterUndoWithInvocationAndName(
        [this, old = constrainedResize()](WsPluginFactory&) { setConstrainedResize(old); }, tr("Constrained Resize"));
    setInitialConstrainedResize(isConstrained);
}

void WsPBackgroundModel::setInitialConstrainedResize(bool isConstrained)
{
    willReloadValues();
    m_constrainedResize = isConstrained;
    didReloadValues();
    if (plugin())
        plugin()->setNeedsUpdateMatrix();  // its selection box shows it
}

// The argument only chooses the name of the step. Without a plugin nothing is registered.
void WsPBackgroundModel::setImage(const QVariant& image)
{
    if (const auto* plate = static_cast<WsPBackgroundPlugin*>(plugin()))
        registerNodeAttributeUndo(
            plate->image(), &WsPBackgroundPlugin::setImage, image.isValid() ? tr("Set Image") : tr("Remove Image"));
}

void WsPBackgroundModel::setShowImageInsteadOfPanel(bool)
{
    if (const auto* plate = static_cast<WsPBackgroundPlugin*>(plugin()))
        registerNodeAttributeUndo(plate->showImageInsteadOfPanel(), &WsPBackgroundPlugin::setShowImageInsteadOfPanel,
            tr("Show Image Instead of Panel"));
}

void WsPBackgroundModel::setStretchToFit(bool stretches)
{
    if (const auto* plate = static_cast<WsPBackgroundPlugin*>(plugin()))
        registerNodeAttributeUndo(plate->stretchToFit(), &WsPBackgroundPlugin::setStretchToFit,
            stretches ? tr("Stretch To Fit") : tr("Unstretch To Fit"));
}

void WsPBackgroundModel::setShowCustomImage(bool)
{
    if (const auto* plate = static_cast<WsPBackgroundPlugin*>(plugin()))
        registerNodeAttributeUndo(
            plate->showCustomImage(), &WsPBackgroundPlugin::setShowCustomImage, tr("Custom Image"));
}

void WsPBackgroundModel::copyAttributesTo(WsPluginModel& other) const
{
    WsPluginModel::copyAttributesTo(other);
    // The cast needs the other model to belong to a plate too. The flag is copied without undo or
    // notification.
    static_cast<WsPBackgroundModel&>(other).m_constrainedResize = constrainedResize();
}

void WsPBackgroundModel::encodeWithCoder(Coder& coder) const
{
    WsPluginModel::encodeWithCoder(coder);
    coder.encodeBoolForKey(m_constrainedResize, "ConstrainedResize");
}

std::shared_ptr<Object> WsPBackgroundModel::initWithCoder(Coder& coder)
{
    // A layout without the key counts as grouped, although a new model starts ungrouped.
    m_constrainedResize =
        !coder.containsValueForKey("ConstrainedResize") || coder.decodeBoolForKey("ConstrainedResize");
    return WsPluginModel::initWithCoder(coder);
}
