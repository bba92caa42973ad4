/*
 * Turns changes to a mixer control into steps that can be undone. Settings shared by all nodes are
 * kept here and go through changeAttribute(). For settings that each node has, the setters ignore
 * their argument and register the control's present value, so they have to run before the control
 * changes. A mapping edit finds its slot on the current node as a MappingPlace and goes through
 * editMapping(), which remembers the old values, applies the edit, tells observers and updates the
 * engine. Undo takes the same path with the remembered values. Archives hold only the shared
 * settings and what the base class adds.
 */
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerModel.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Base/NodeColor.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/base/LargestSizes.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/files/FileNameLength.h"

namespace {

constexpr int32_t highestVelocity = 127;

using Restoration = std::function<void(WsParameterMapping&)>;

// Remembers both bounds, because setting one can change the other. They are the stored ones: the target may allow less
// at the moment, such as while its plug-in is not loaded.
Restoration rememberRange(const WsParameterMapping& mapping)
{
    // Holds copies of the bounds and no reference to the mapping, so it can be applied to whatever
    // mapping is in the slot when undo runs.
    return [low = mapping.storedRangeLow(), high = mapping.storedRangeHigh()](WsParameterMapping& changed) {
        changed.setRangeLow(-1);  // so that it does not move with the other
        changed.setRangeHigh(high);
        changed.setRangeLow(low);
    };
}

Restoration rememberFlip(const WsParameterMapping& mapping)
{
    return
        [wasFlipped = mapping.rangeIsFlipped()](WsParameterMapping& changed) { changed.setRangeIsFlipped(wasFlipped); };
}

Restoration rememberMomentaryType(const WsParameterMapping& mapping)
{
    return [wasMomentary = mapping.momentaryType()](
               WsParameterMapping& changed) { changed.setMomentaryType(wasMomentary); };
}

Restoration graphEdit(const TransformGraph& graph, const QString& presetPath, bool isRelative)
{
    // Copies the graph and the path, although they arrive as references, because undo may call
    // this long after they are gone.
    return [=](WsParameterMapping& mapping) {
        mapping.setGraphPresetPath(presetPath);
        mapping.setScalingGraph(graph);
        mapping.setGraphIsRelative(isRelative);
        mapping.setGraphFollowsFirstTarget(isRelative);
    };
}

Restoration rememberGraph(const WsParameterMapping& mapping)
{
    // Passes false, so a restored graph is not relative and the next drag starts a new undo step.
    return [relation = mapping.relationType(), follows = mapping.graphFollowsFirstTarget(),
               restoreGraph = graphEdit(mapping.storedGraph(), mapping.graphPresetPath(), false)](
               WsParameterMapping& changed) {
        restoreGraph(changed);
        // Comes after restoreGraph(), which has just set this to false.
        changed.setGraphFollowsFirstTarget(follows);
        changed.setRelationType(relation);
    };
}

}  // namespace

// ---- The same on all nodes ----

void WsPMixerModel::setObjectName(const QString& name)
{
    changeAttribute(m_objectName, name, &WsPMixerPlugin::setObjectName, tr("Set Hardware Label"), IfEqual::Ignore);
}

void WsPMixerModel::setShowObjectName(bool shows)
{
    changeAttribute(m_showObjectName, shows, &WsPMixerPlugin::setShowObjectName,
        shows ? tr("Show Hardware Label") : tr("Hide Hardware Label"));
}

void WsPMixerModel::setShowPluginName(bool shows)
{
    changeAttribute(m_showPluginName, shows, &WsPMixerPlugin::setShowPluginName, tr("Label Display Change"));
}

void WsPMixerModel::setShowParameterName(bool shows)
{
    changeAttribute(m_showParameterName, shows, &WsPMixerPlugin::setShowParameterName, tr("Label Display Change"));
}

void WsPMixerModel::setShowParameterValue(bool shows)
{
    changeAttribute(m_showParameterValue, shows, &WsPMixerPlugin::setShowParameterValue, tr("Label Display Change"));
}

void WsPMixerModel::setShowChannelStripName(bool shows)
{
    changeAttribute(
        m_showChannelStripName, shows, &WsPMixerPlugin::setShowChannelStripName, tr("Label Display Change"));
}

void WsPMixerModel::setCombineParameterAndValue(bool combines)
{
    changeAttribute(
        m_combineParameterAndValue, combines, &WsPMixerPlugin::setCombineParameterAndValue, tr("Label Display Change"));
}

void WsPMixerModel::setShowTextFrame(bool shows)
{
    changeAttribute(
        m_showTextFrame, shows, &WsPMixerPlugin::setShowTextFrame, shows ? tr("Show Text Frame") : QString());
}

void WsPMixerModel::setInvertDisplay(bool inverts)
{
    changeAttribute(m_invertDisplay, inverts, &WsPMixerPlugin::setInvertDisplay, tr("Invert Display"));
}

void WsPMixerModel::setTextAlignment(WsLabelAlignment alignment)
{
    // In the order of WsLabelAlignment, whose number is the index: Right is 1. A number outside
    // the list gives an empty name.
    const QStringList names {tr("Left Align Text"), tr("Right Align Text"), tr("Center Align Text"), tr("Justify Text"),
        tr("Natural Align Text")};
    changeAttribute(m_textAlignment, alignment, &WsPMixerPlugin::setTextAlignment, names.value(int(alignment)));
}

// ---- The settings of each node ----

template <typename Value, typename Parameter>
void WsPMixerModel::registerUndoOf(
    Value (WsPMixerPlugin::*getter)() const, void (WsPMixerPlugin::*setter)(Parameter), const QString& actionName)
{
    // Reads the old value at once, while the control still has it. Without a control nothing is
    // registered.
    if (const auto* control = static_cast<WsPMixerPlugin*>(plugin()))
        registerNodeAttributeUndo((control->*getter)(), setter, actionName);
}

void WsPMixerModel::setUseCustomLabel(bool)
{
    registerUndoOf(&WsPMixerPlugin::useCustomLabel, &WsPMixerPlugin::setUseCustomLabel, tr("Label Display Change"));
}

void WsPMixerModel::setCustomLabel(const QString&)
{
    registerUndoOf(&WsPMixerPlugin::customLabel, &WsPMixerPlugin::setCustomLabel, tr("Set Label"));
}

void WsPMixerModel::setOverrideLabelColor(bool)
{
    registerUndoOf(
        &WsPMixerPlugin::overrideLabelColor, &WsPMixerPlugin::setOverrideLabelColor, tr("Contains Label Color"));
}

void WsPMixerModel::setLabelColor(const QColor&)
{
    // registerUndoOf() does not fit here: the old value comes from the performance dictionary,
    // under nodeColor::labelKey, and not from a getter of the control.
    if (plugin())
        registerNodeAttributeUndo(nodeColor::storedColor(plugin()->performanceDict(), nodeColor::labelKey),
            &WsPMixerPlugin::setLabelColor, tr("Set Label Color"));
}

void WsPMixerModel::setShowInputValue(bool)
{
    registerUndoOf(&WsPMixerPlugin::showInputValue, &WsPMixerPlugin::setShowInputValue, tr("Show Input Value"));
}

void WsPMixerModel::setControllerBehavior(int)
{
    registerUndoOf(
        &WsPMixerPlugin::controllerBehavior, &WsPMixerPlugin::setControllerBehavior, tr("Change Controller Behavior"));
}

void WsPMixerModel::setPatchChangeBehavior(int)
{
    registerUndoOf(&WsPMixerPlugin::patchChangeBehavior, &WsPMixerPlugin::setPatchChangeBehavior,
        tr("Patch Change Behavior Change"));
}

void WsPMixerModel::postLinkPropertyUpdated()
{
    NotificationCenter::defaultCenter().post(linkPropertyUpdatedNotification, this);
}

void WsPMixerModel::convertPluginToType(const QString&)
{
    const auto* control = static_cast<WsPMixerPlugin*>(plugin());
    if (!control)
        return;
    // wantedTypeName() counts a conversion that still waits for its tick. If the user picks one
    // type and then another before that, undo goes back to the first one.
    performRegisterUndoWithInvocationAndName(
        [old = control->wantedTypeName()](
            WsPluginFactory& changed) { static_cast<WsPMixerPlugin&>(changed).convertPluginToType(old); },
        tr("Screen Object Type Change"));
}

// ---- Mappings ----

struct WsPMixerModel::MappingPlace {
    // The mapping is looked up on each use and not kept, so undo works on what is in the slot
    // then. The node is kept, so undo changes the right one even after the user has moved to
    // another.
    std::shared_ptr<WsAbstractNode> node;
    Key identity;
    int index = 0;

    std::shared_ptr<WsMapping> anyMapping() const
    {
        // A missing slot gives null, and a mapping of kind None counts as an empty slot.
        const auto mapping = node ? node->virtualMappingsForPluginIdentity(identity).value(index) : nullptr;
        return mapping && mapping->kind() != WsMapping::Kind::None ? mapping : nullptr;
    }
    // Null for a mapping that refers to the layout's mapping, which all nodes share.
    std::shared_ptr<WsParameterMapping> mapping() const
    {
        return std::dynamic_pointer_cast<WsParameterMapping>(anyMapping());
    }
    bool isFlipped() const { return mapping() && mapping()->rangeIsFlipped(); }
};

WsPMixerModel::MappingPlace WsPMixerModel::currentPlace(int index) const
{
    return {currentNode(), pluginIdentity(), index};
}

void WsPMixerModel::editMapping(
    const MappingPlace& place, const MappingEdit& edit, MappingMemory memory, const QString& name)
{
    const auto mapping = place.mapping();
    if (!mapping)
        return;
    if (memory) {
        // The memory is taken here, before the edit below, so it holds the old values. Undo calls
        // editMapping() with the same memory, which records the values being undone and so makes
        // redo possible.
        registerUndo(
            [model = self(this), place, restore = memory(*mapping), memory, name] {
                model->performBothModeActionForMappingIndex(place.node, place.index);
                model->willReloadValues();
                model->editMapping(place, restore, memory, name);
                model->didReloadValues();
            },
            name);
    }
    edit(*mapping);
    // Sent after the edit, so that observers read the new values. Undo passes here too, so
    // observers and the engine follow it in the same way.
    NotificationCenter::defaultCenter().post(
        WsAbstractNode::effectiveMappingChangedNotification, place.node, {place.identity, mapping, false});
    if (plugin())
        plugin()->workspaceManager().corvinaEngine()->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
}

void WsPMixerModel::performBothModeActionForMappingIndex(const std::shared_ptr<WsAbstractNode>& node, int index)
{
    performBothModeAction(node);
    NotificationCenter::defaultCenter().post(selectMappingIndexForUndoNotification, node, {index});
}

void WsPMixerModel::setRangeLowForMappingIndex(int32_t low, int index)
{
    // A flipped range swaps its ends, so the stored low bound is its maximum and the undo name
    // says so. The setter for the high bound mirrors this.
    const auto place = currentPlace(index);
    editMapping(
        place, [low](WsParameterMapping& mapping) { mapping.setRangeLow(low); }, rememberRange,
        place.isFlipped() ? tr("Set Range Maximum") : tr("Set Range Minimum"));
}

void WsPMixerModel::setRangeHighForMappingIndex(int32_t high, int index)
{
    const auto place = currentPlace(index);
    editMapping(
        place, [high](WsParameterMapping& mapping) { mapping.setRangeHigh(high); }, rememberRange,
        place.isFlipped() ? tr("Set Range Minimum") : tr("Set Range Maximum"));
}

void WsPMixerModel::setRangeIsFlippedForMappingIndex(bool isFlipped, int index)
{
    editMapping(
        currentPlace(index), [isFlipped](WsParameterMapping& mapping) { mapping.setRangeIsFlipped(isFlipped); },
        rememberFlip, tr("Invert Range"));
}

void WsPMixerModel::setMomentaryTypeForMappingIndex(bool isMomentary, int index)
{
    editMapping(
        currentPlace(index), [isMomentary](WsParameterMapping& mapping) { mapping.setMomentaryType(isMomentary); },
        rememberMomentaryType, tr("Change Momentary Button"));
}

void WsPMixerModel::setGraphWithPresetIsRelativeGraphForMappingIndex(
    const TransformGraph& graph, const QString& presetPath, bool isRelative, int index)
{
    const auto place = currentPlace(index);
    const auto mapping = place.mapping();
    if (!mapping)
        return;
    const auto oldPath = mapping->graphPresetPath();
    // The same graph under the same preset path changes nothing and leaves no undo step. A mapping
    // whose path is still null takes the edit even if the graph is equal.
    if (!oldPath.isNull() && presetPath == oldPath && graph == mapping->storedGraph())
        return;
    // Read before the edit changes it. During a drag the first relative graph finds
    // graphIsRelative() false and registers undo for the graph before the drag; the later ones
    // find it true and register nothing, so one undo takes back the whole drag. A graph that is
    // not relative ends the series.
    const bool continuesSeries = isRelative && mapping->graphIsRelative();
    editMapping(place, graphEdit(graph, presetPath, isRelative), continuesSeries ? nullptr : rememberGraph,
        tr("Edit Transform Graph"));
}

bool WsPMixerModel::isNotAnActionMappingForMappingIndex(int index) const
{
    // Uses anyMapping(), so a reference to the layout's mapping counts too. An empty slot gives
    // false, although it holds no action.
    const auto mapping = currentPlace(index).anyMapping();
    return mapping && mapping->kind() != WsMapping::Kind::Action;
}

int32_t WsPMixerModel::velocityOffsetForMappingIndex(int index) const
{
    const auto mapping = currentPlace(index).mapping();
    if (!mapping || !isNotAnActionMappingForMappingIndex(index))
        return 0;
    // Reverses setVelocityOffsetForMappingIndex(): 20 to 127 gives 20, 0 to 107 gives 107 - 127 =
    // -20, and 0 to 127 gives 0.
    return mapping->rangeLow() != 0 ? mapping->rangeLow() : mapping->rangeHigh() - highestVelocity;
}

void WsPMixerModel::setVelocityOffsetForMappingIndex(int32_t offset, int index)
{
    if (!isNotAnActionMappingForMappingIndex(index))
        return;
    const auto edit = [offset](WsParameterMapping& mapping) {
        // At most one bound moves away from the full range of 0 to 127, and large offsets stop at
        // its ends: 200 becomes 127 to 127, and -200 becomes 0 to 0.
        mapping.setRangeLow(std::clamp(offset, 0, highestVelocity));
        mapping.setRangeHigh(std::clamp(offset, -highestVelocity, 0) + highestVelocity);
    };
    editMapping(currentPlace(index), edit, rememberRange, tr("Set Velocity Offset"));
}

// ---- Copies and archives ----

void WsPMixerModel::copyAttributesTo(WsPluginModel& other) const
{
    WsPluginModel::copyAttributesTo(other);
    // The cast does not check, so the other model has to be a WsPMixerModel.
    auto& target = static_cast<WsPMixerModel&>(other);
    target.setObjectName(objectName());
    target.setShowObjectName(showObjectName());
    target.setShowPluginName(showPluginName());
    target.setShowParameterName(showParameterName());
    target.setShowChannelStripName(showChannelStripName());
    target.setShowParameterValue(showParameterValue());
    target.setCombineParameterAndValue(combineParameterAndValue());
    target.setShowTextFrame(showTextFrame());
    target.setInvertDisplay(invertDisplay());
    target.setLabelLocation(labelLocation());
    target.setTextAlignment(textAlignment());
}

void WsPMixerModel::encodeWithCoder(Coder& coder) const
{
    WsPluginModel::encodeWithCoder(coder);
    coder.encodeBoolForKey(m_showObjectName, "showObjectName");
    coder.encodeBoolForKey(m_showPluginName, "showPluginName");
    coder.encodeBoolForKey(m_showChannelStripName, "showChannelStripName");
    coder.encodeBoolForKey(m_combineParameterAndValue, "combineParameterAndValue");
    coder.encodeBoolForKey(m_showTextFrame, "showTextFrame");
    coder.encodeBoolForKey(m_showParameterName, "showParameterName");
    coder.encodeBoolForKey(m_showParameterValue, "showParameterValue");
    coder.encodeBoolForKey(m_invertDisplay, "invertDisplay");
    // A null name is written as an empty variant, which keeps a label that was never set apart
    // from one set to empty text.
    coder.encodeObjectForKey(objectName().isNull() ? QVariant() : objectName(), "objectName");
    coder.encodeFloatForKey(m_labelLocation, "labelLocationFloat");
    coder.encodeIntForKey(int(textAlignment()), "textAlignment");
}

std::shared_ptr<Object> WsPMixerModel::initWithCoder(Coder& coder)
{
    if (!WsPluginModel::initWithCoder(coder))
        return nullptr;
    // Sets the fields directly, because the setters would register undo for a mere load.
    m_showObjectName = coder.decodeBoolForKey("showObjectName");
    m_showPluginName = coder.decodeBoolForKey("showPluginName");
    m_showChannelStripName = coder.decodeBoolForKey("showChannelStripName");
    m_combineParameterAndValue = coder.decodeBoolForKey("combineParameterAndValue");
    m_showTextFrame = coder.decodeBoolForKey("showTextFrame");
    m_showParameterName = coder.decodeBoolForKey("showParameterName");
    m_showParameterValue = coder.decodeBoolForKey("showParameterValue");
    m_objectName = shortened(coder.decodeObjectForKey("objectName").toString(), largest::name);
    m_invertDisplay = coder.decodeBoolForKey("invertDisplay");

    // The location is a whole number under the one key or a float under the other.
    // encodeWithCoder() writes the float here; if both are there, the whole number wins.
    const float location = coder.containsValueForKey("labelLocation") ? float(coder.decodeIntForKey("labelLocation"))
                                                                      : coder.decodeFloatForKey("labelLocationFloat");
    // A NaN or an infinity would spread into the label's matrix.
    m_labelLocation = std::isfinite(location) ? location : 0;
    // A missing key or a number outside 0 to 4, such as 7, leaves the alignment as it is, which is
    // Center in a new model.
    if (coder.containsValueForKey("textAlignment")) {
        const auto alignment = WsLabelAlignment(coder.decodeIntForKey("textAlignment"));
        if (alignment >= WsLabelAlignment::Left && alignment <= WsLabelAlignment::Natural)
            m_textAlignment = alignment;
    }
    return self(this);
}
