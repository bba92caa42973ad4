/*
 * Passes mouse presses on a foot switch or sustain pedal to the control, and supplies what the
 * shelf item base class needs to draw them. The base class asks movement() for the pose of the
 * moving part and hands the finished matrices to fillRenderItem(), which adds the value.
 */
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSPushButton.h"

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderSPushButton.h"

// A control that does not hold its mappings does nothing yet; its press waits for the mouse to
// come up.
void WsPMSPushButton::pressDownAtPointWithEvent(const QPointF&, const WsMouseEvent&)
{
    if (control().holdsMappings())
        control().pressButton();
}

void WsPMSPushButton::pressUpWithEvent(const WsMouseEvent&)
{
    // The delayed press comes directly before the release, so the control still gets the two in
    // that order.
    if (!control().holdsMappings())
        control().pressButton();
    control().releaseButton();
}

void WsPMSPushButton::fillRenderItem(const WsMatrix& bodyMatrix, const WsMatrix& partMatrix)
{
    m_renderItem.bodyMatrix = bodyMatrix;
    m_renderItem.partMatrix = partMatrix;
    m_renderItem.value = value();
}

// ---- The foot switch ----

std::unique_ptr<WsRenderNode> WsPMSStompBox::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderSStompBox>(workspace, meshInWorkspace(workspace, "Foot Switch"));
}

const WsPMixerItemType& WsPMSStompBox::type() const
{
    static const auto type = shelfType("Foot Switch", "Stomp Box", WsRenderClass::of<WsPMSStompBox>());
    return type;
}

WsMatrix WsPMSStompBox::movement() const { return WsMatrix::translation(0, measures::footSwitch::travel * value()); }

// ---- The sustain pedal ----

std::unique_ptr<WsRenderNode> WsPMSSustainPedal::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderSSustainPedal>(workspace, meshInWorkspace(workspace, "Sustain"));
}

const WsPMixerItemType& WsPMSSustainPedal::type() const
{
    static const auto type = shelfType("Sustain", "Sustain Pedal", WsRenderClass::of<WsPMSSustainPedal>());
    return type;
}

// The two objects marked true are those that the constructor names as body and moving part, so a
// renamed mesh object must be changed in both places.
ThemeTarget::PreloadObjects WsPMSSustainPedal::preloadObjectsDict() const
{
    return {{"Pedal", false}, {"Light", false}, {"Housing", true}, {"Housing Top", true}};
}

std::optional<WsController> WsPMSSustainPedal::defaultController() const
{
    return WsController::sustainPedalForMainController(mainController());
}

// The angle is proportional to the value: 0 leaves the top at rest, and 0.5 turns it by half its
// travel about the hinge.
WsMatrix WsPMSSustainPedal::movement() const
{
    return turnedAbout(measures::sustain::hinge, measures::sustain::travel * value());
}
