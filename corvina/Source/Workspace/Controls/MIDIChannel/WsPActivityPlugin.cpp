#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityPlugin.h"

#include "corvina/Source/Patchlist/Models/WsMaskedDictionary.h"
#include "corvina/Source/UI/Drawing/WsColorSource.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityController.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityModel.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderActivity.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

namespace {

constexpr char colorKey[] = "objectColor";
// In seconds after an event.
constexpr float fadeStart = 0.1F;
constexpr float fadeEnd = 0.4F;

// It comes from a file, which the calculate thread must not read with every event.
QColor defaultColor()
{
    static const auto color = WsColorSource::defaultColorForType(0);
    return color;
}

QColor colorOrDefault(const QVariant& stored)
{
    const auto color = stored.value<QColor>();
    return color.isValid() ? color : defaultColor();
}

}  // namespace

void WsPAMainModel::controllerEvent(const WsController& controller)
{
    const auto assigned = m_pluginOwner.workspaceManager().controllerForPluginIdentity(identity());
    if (!assigned || !assigned->matchesController(controller))
        return;
    m_seenMIDIEvent = true;
    m_pluginOwner.setNeedsCalculate();
}

std::unique_ptr<WsRenderNode> WsPActivityPlugin::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderActivity>(
        workspace, WsGLMesh::meshForPath(workspace.meshPathInCurrentThemeForKey(pluginName())));
}

std::shared_ptr<WsPluginModel> WsPActivityPlugin::newModel() const { return make<WsPActivityModel>(); }

std::shared_ptr<WsPluginController> WsPActivityPlugin::newController() { return make<WsPActivityController>(*this); }

std::unique_ptr<WsPMIDIModel> WsPActivityPlugin::newMIDIModel() { return std::make_unique<WsPAMainModel>(*this); }

WsPActivityModel& WsPActivityPlugin::model() const { return static_cast<WsPActivityModel&>(*pluginModel()); }

void WsPActivityPlugin::initWithModel(const std::shared_ptr<WsPluginModel>& model)
{
    WsPMIDIChannel::initWithModel(model);
    m_newColor = defaultColor();
}

void WsPActivityPlugin::teardown()
{
    if (isInWorkspace())
        standardWorkspace()->deleteRenderDrawItem(m_activityItem);
    WsPMIDIChannel::teardown();
}

QVariantMap WsPActivityPlugin::objectType() const
{
    auto type = WsPMIDIChannel::objectType();
    type[WsPluginObjectNameKey] = pluginName();
    type[WsPluginImageNameKey] = pluginName();
    type[WsPluginObjectPrimaryLookupKey] = colorKey;
    return type;
}

// ---- Its colour ----

QColor WsPActivityPlugin::objectColor() const
{
    const auto settings = performanceDict();
    const auto own = settings ? settings->objectForKey(colorKey) : QVariant();
    return colorOrDefault(own.isValid() || !settings ? own : settings->effectiveObjectForKey(colorKey));
}

void WsPActivityPlugin::setObjectColor(const QColor& color)
{
    const auto settings = performanceDict();
    if (!settings || settings->objectForKey(colorKey) == QVariant(color))
        return;
    model().setObjectColor(color);
    settings->setObjectForKey(color, colorKey);
    settings->setContainsBasedOnExistenceOfMappingForKey(false, colorKey);
    resetObjectColor();
}

bool WsPActivityPlugin::overrideObjectColor() const
{
    const auto settings = performanceDict();
    return settings && settings->containsForKey(colorKey);
}

void WsPActivityPlugin::setOverrideObjectColor(bool overrides)
{
    const auto settings = performanceDict();
    if (!settings || overrides == overrideObjectColor())
        return;
    model().setOverrideObjectColor(overrides);
    settings->setContainsForKey(overrides, colorKey);
    resetObjectColor();
}

void WsPActivityPlugin::resetObjectColor()
{
    const auto settings = performanceDict();
    m_newColor = colorOrDefault(settings ? settings->effectiveObjectForKey(colorKey) : QVariant());
    setNeedsCalculate();
}

// ---- The lamp ----

void WsPActivityPlugin::advanceLamp(float interval)
{
    const bool isLit = static_cast<WsPAMainModel&>(midiModel()).takeSeenMIDIEvent();
    if (isLit)
        resetObjectColor();
    auto& color = m_activityItem.activityColor;
    if (const auto newColor = m_newColor.exchange(std::nullopt))
        color = glColor::from(*newColor).withAlpha(1);

    m_litInterval = isLit ? 0 : std::min(m_litInterval + interval, fadeEnd);
    if (m_litInterval > fadeStart) {
        const float left = (fadeEnd - m_litInterval) / (fadeEnd - fadeStart);
        color = {color.r * left, color.g * left, color.b * left, 1};
    }
    if (m_litInterval < fadeEnd)
        setNeedsCalculate();
}

void WsPActivityPlugin::calculateWithIntervalTransformMatrixRegenerate(
    double interval, const WsMatrix& drawMatrix, bool regenerate)
{
    const auto oldColor = m_activityItem.activityColor;
    advanceLamp(float(interval));
    if (regenerate) {
        m_activityItem.displayMatrix = drawMatrix * WsMatrix::scale(scalingFactor());
        m_activityItem.isSelected = isSelectedPlugin();
    }
    if (regenerate || m_activityItem.activityColor != oldColor)
        standardWorkspace()->addRenderDrawItemOfClassParentClassInBoundsRect(
            m_activityItem, WsRenderClass::of<WsPActivityPlugin>(), {}, viewBoundsRect());
}
