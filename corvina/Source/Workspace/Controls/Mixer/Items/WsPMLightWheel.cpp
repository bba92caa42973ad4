/*
 * Gives a foot pedal and a wheel their types, meshes, proposed controllers and movements, on top
 * of a common base that adds a bar of lights. The subclasses turn the value into a rotation in
 * movement(), and the base copies the body and part matrices it is handed into the render item,
 * together with the brightness and the lights.
 */
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMLightWheel.h"

#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderSLightWheel.h"

// Adds "Light 00", "Light 01" and so on, up to lightCount - 1, to a subclass's own objects. The
// padding to two digits is part of the name.
ThemeTarget::PreloadObjects WsPMLightWheel::withLights(PreloadObjects objects)
{
    for (int light = 0; light < measures::wheel::lightCount; ++light)
        objects[QString::asprintf("Light %02d", light).toStdString()] = false;
    return objects;
}

void WsPMLightWheel::fillRenderItem(const WsMatrix& bodyMatrix, const WsMatrix& partMatrix)
{
    m_renderItem.bodyMatrix = bodyMatrix;
    m_renderItem.partMatrix = partMatrix;
    m_renderItem.activeBrightness = activeBrightness();
    calcDisplayLights(measures::wheel::lightCount);
}

// ---- The foot pedal ----

std::unique_ptr<WsRenderNode> WsPMSExpressionPedal::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderSExpressionPedal>(workspace, meshInWorkspace(workspace, "Foot Pedal"));
}

const WsPMixerItemType& WsPMSExpressionPedal::type() const
{
    static const auto type = [] {
        // Starts from the common shelf type and replaces three sizes before the result becomes the
        // constant that later calls share.
        auto wide = shelfType("Foot Pedal", "Pedal", WsRenderClass::of<WsPMSExpressionPedal>());
        wide.unitSize = {16, 20};
        wide.minSize = {7, 8};
        wide.controlSize = {measures::footPedal::width, measures::footPedal::depth};
        return wide;
    }();
    return type;
}

ThemeTarget::PreloadObjects WsPMSExpressionPedal::preloadObjectsDict() const
{
    // "Base" and "Pedal" are also the main and moving object named in the constructor, so a
    // renamed object has to change in both places.
    return withLights({{"Base", false}, {"Housing", true}, {"Pedal", true}});
}

std::optional<WsController> WsPMSExpressionPedal::defaultController() const
{
    return firstFreeController(
        {WsController::expressionPedalForMainController, WsController::volumePedalForMainController});
}

WsMatrix WsPMSExpressionPedal::movement() const
{
    // At value 0 the pedal is not turned about its hinge, at 0.5 it is turned by half the travel.
    return turnedAbout(measures::footPedal::hinge, measures::footPedal::travel * value());
}

// ---- The wheel ----

std::unique_ptr<WsRenderNode> WsPMSModWheel::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderSModWheel>(workspace, meshInWorkspace(workspace, "Mod/Pitch Wheel"));
}

const WsPMixerItemType& WsPMSModWheel::type() const
{
    static const auto type = shelfType("Mod/Pitch Wheel", "Wheel", WsRenderClass::of<WsPMSModWheel>());
    return type;
}

ThemeTarget::PreloadObjects WsPMSModWheel::preloadObjectsDict() const
{
    return withLights(
        {{"Knob", false}, {"Mask", false}, {"Main Light", false}, {"Interior", false}, {"Housing", true}});
}

std::optional<WsController> WsPMSModWheel::defaultController() const
{
    return firstFreeController({WsController::pitchWheelForMainController, WsController::modWheelForMainController,
        WsController::channelPressureForMainController});
}

WsMatrix WsPMSModWheel::movement() const
{
    using namespace measures::wheel;
    // Unlike the pedal, the wheel is already turned by startAngle at value 0; at 1 it reaches
    // startAngle plus travel.
    return turnedAbout(axle, startAngle + travel * value());
}
