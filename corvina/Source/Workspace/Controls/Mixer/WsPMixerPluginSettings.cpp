// Settings of a mixer control. Setters first change the model, which registers undo, and then the item.
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Base/NodeColor.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

namespace {

// Layout settings are kept in the model and pushed to the item as a whole after a change. Node
// settings also go into the node's performance dictionary, where a key has a stored value and a
// separate switch, so a value can stay stored while it is switched off. After a store or a switch,
// loadPerformanceDataDict hands the effective values to the item; the two behaviour settings skip
// that step. Getters start from the node's own value, so they can differ from what the item shows.
constexpr char customLabelKey[] = "customLabel";
constexpr char showInputValueKey[] = "showInputValue";
constexpr char controllerBehaviorKey[] = "controllerBehavior";
constexpr char patchChangeBehaviorKey[] = "patchChangeBehavior";

}  // namespace

// ---- Settings of the layout ----

void WsPMixerPlugin::reloadSettings()
{
    // Holds its own reference, because a conversion can replace the control's item in a tick while
    // the settings are being copied.
    const auto item = mixerItem();
    const auto& model = mixerModel();
    item->restoreLabelLocation(model.labelLocation());
    item->setShowObjectName(model.showObjectName());
    item->setShowPluginName(model.showPluginName());
    item->setShowParameterName(model.showParameterName());
    item->setShowChannelStripName(model.showChannelStripName());
    item->setShowParameterValue(model.showParameterValue());
    item->setShowTextFrame(model.showTextFrame());
    item->setCombineParameterAndValue(model.combineParameterAndValue());
    item->setObjectName(model.objectName());
    item->setTextAlignment(model.textAlignment());
    item->setInvertDisplay(model.invertDisplay());
}

// Common end of the layout setters. It pushes all layout settings again, so a setter need not say
// which one changed. Call it after the model has the new value, since reloadSettings reads from
// there.
void WsPMixerPlugin::layoutSettingDidChange()
{
    reloadSettings();
    setNeedsUpdateMatrix();
}

void WsPMixerPlugin::setObjectName(const QString& name)
{
    mixerModel().setObjectName(name);
    layoutSettingDidChange();
}

void WsPMixerPlugin::setShowObjectName(bool shows)
{
    mixerModel().setShowObjectName(shows);
    layoutSettingDidChange();
}

void WsPMixerPlugin::setShowPluginName(bool shows)
{
    mixerModel().setShowPluginName(shows);
    layoutSettingDidChange();
}

void WsPMixerPlugin::setShowParameterName(bool shows)
{
    mixerModel().setShowParameterName(shows);
    layoutSettingDidChange();
}

void WsPMixerPlugin::setShowParameterValue(bool shows)
{
    mixerModel().setShowParameterValue(shows);
    layoutSettingDidChange();
}

void WsPMixerPlugin::setShowChannelStripName(bool shows)
{
    mixerModel().setShowChannelStripName(shows);
    layoutSettingDidChange();
}

void WsPMixerPlugin::setCombineParameterAndValue(bool combines)
{
    mixerModel().setCombineParameterAndValue(combines);
    layoutSettingDidChange();
}

void WsPMixerPlugin::setShowTextFrame(bool shows)
{
    mixerModel().setShowTextFrame(shows);
    layoutSettingDidChange();
}

void WsPMixerPlugin::setInvertDisplay(bool inverts)
{
    mixerModel().setInvertDisplay(inverts);
    layoutSettingDidChange();
}

void WsPMixerPlugin::setTextAlignment(WsLabelAlignment alignment)
{
    mixerModel().setTextAlignment(alignment);
    layoutSettingDidChange();
}

// ---- Settings of the current node ----

void WsPMixerPlugin::loadPerformanceDataDict(WsMaskedDictionary& settings)
{
    // Layout settings come along too, so one call brings the item fully up to date with both the
    // model and the node.
    reloadSettings();
    const auto item = mixerItem();
    const auto label = settings.effectiveObjectForKey(customLabelKey);
    // No effective label becomes nullopt, which the item can tell apart from a label that is
    // present but empty.
    item->setCustomLabel(label.isValid() ? std::optional(label.toString()) : std::nullopt);
    // If there is no effective colour, the conversion yields an invalid QColor, and the item
    // receives that instead of a default chosen here.
    item->setObjectColor(settings.effectiveObjectForKey(nodeColor::key).value<QColor>());
    item->setLabelColor(settings.effectiveObjectForKey(nodeColor::labelKey).value<QColor>());
    m_showInputValue = settings.effectiveObjectForKey(showInputValueKey).toBool();
    parameterMapsChangedForPluginIdentity();
    settings.setContainsBasedOnExistenceOfMappingForKey(true, controllerBehaviorKey);
}

// Without a performance dictionary nothing is reloaded, and the item keeps what it was last given.
void WsPMixerPlugin::reloadNodeSettings()
{
    if (const auto settings = performanceDict())
        loadPerformanceDataDict(*settings);
}

// Reads the stored value whether or not it is switched on. Without a dictionary or a value the
// result is an invalid QVariant, which the getters turn into a null string, false or 0.
QVariant WsPMixerPlugin::ownSetting(const char* key) const
{
    const auto settings = performanceDict();
    return settings ? settings->objectForKey(key) : QVariant();
}

bool WsPMixerPlugin::isSwitchedOn(const char* key) const
{
    const auto settings = performanceDict();
    return settings && settings->containsForKey(key);
}

// Changes only the switch; the stored value remains for when it is switched on again.
void WsPMixerPlugin::switchSetting(const char* key, bool isOn)
{
    if (const auto settings = performanceDict())
        settings->setContainsForKey(isOn, key);
    reloadNodeSettings();
}

void WsPMixerPlugin::storeSetting(const char* key, const QVariant& value)
{
    if (const auto settings = performanceDict())
        settings->setObjectForKey(value, key);
    reloadNodeSettings();
}

QString WsPMixerPlugin::customLabel() const { return ownSetting(customLabelKey).toString(); }

void WsPMixerPlugin::setCustomLabel(const QString& label)
{
    // A null label is stored as an invalid value, which removes the text but leaves the switch as
    // it is.
    const auto value = label.isNull() ? QVariant() : label;
    if (value == ownSetting(customLabelKey))
        return;
    // Decided once, before anything changes, so that the model and the dictionary get the same
    // answer. With the switch off, a new label "Lead" turns it on in both; if "Lead" is already
    // stored, the return above leaves the switch off.
    const bool switchesOn = !label.isNull() && !useCustomLabel();
    if (switchesOn)
        mixerModel().setUseCustomLabel(true);
    mixerModel().setCustomLabel(label);
    storeSetting(customLabelKey, value);
    if (switchesOn)
        switchSetting(customLabelKey, true);
    mixerModel().postLinkPropertyUpdated();
}

bool WsPMixerPlugin::useCustomLabel() const { return isSwitchedOn(customLabelKey); }

void WsPMixerPlugin::setUseCustomLabel(bool uses)
{
    if (uses == useCustomLabel())
        return;
    mixerModel().setUseCustomLabel(uses);
    // Gives the key a valid value before its switch changes, for a node that has no label of its
    // own yet.
    if (!ownSetting(customLabelKey).isValid())
        storeSetting(customLabelKey, QString(""));
    switchSetting(customLabelKey, uses);
    mixerModel().postLinkPropertyUpdated();
}

QColor WsPMixerPlugin::objectColor() const { return nodeColor::ownColor(performanceDict()); }

void WsPMixerPlugin::setObjectColor(const QColor& color)
{
    // Compares with the node's own stored value, not with objectColor(), which may be inherited or
    // the default. Choosing a colour equal to the inherited one is therefore still stored.
    // Returning before the model call also avoids an undo step for no change.
    if (nodeColor::valueToStore(color) == ownSetting(nodeColor::key))
        return;
    mixerModel().setObjectColor(color);
    storeSetting(nodeColor::key, nodeColor::valueToStore(color));
    objectColorDidChange();
}

bool WsPMixerPlugin::overrideObjectColor() const { return nodeColor::overrides(performanceDict()); }

void WsPMixerPlugin::setOverrideObjectColor(bool overrides)
{
    if (overrides == overrideObjectColor())
        return;
    mixerModel().setOverrideObjectColor(overrides);
    switchSetting(nodeColor::key, overrides);
    objectColorDidChange();
}

// Needed after a new colour and after switching the override, as either can change the colour in
// effect. The label colour setters do not need the engine update and do not call this.
void WsPMixerPlugin::objectColorDidChange()
{
    mixerModel().postLinkPropertyUpdated();
    workspaceManager().corvinaEngine()->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);  // for displays
}

QColor WsPMixerPlugin::labelColor() const
{
    // Three steps: the node's own colour, even while switched off, then the effective one, then
    // the item's default. Without a dictionary the first is invalid and the second is skipped, so
    // the default is returned.
    auto color = ownSetting(nodeColor::labelKey).value<QColor>();
    if (const auto settings = performanceDict(); settings && !color.isValid())
        color = settings->effectiveObjectForKey(nodeColor::labelKey).value<QColor>();
    return color.isValid() ? color : WsPMixerItem::defaultLabelColor();
}

void WsPMixerPlugin::setLabelColor(const QColor& color)
{
    if (nodeColor::valueToStore(color) == ownSetting(nodeColor::labelKey))
        return;
    mixerModel().setLabelColor(color);
    storeSetting(nodeColor::labelKey, nodeColor::valueToStore(color));
}

bool WsPMixerPlugin::overrideLabelColor() const { return isSwitchedOn(nodeColor::labelKey); }

void WsPMixerPlugin::setOverrideLabelColor(bool overrides)
{
    if (overrides == overrideLabelColor())
        return;
    mixerModel().setOverrideLabelColor(overrides);
    switchSetting(nodeColor::labelKey, overrides);
}

bool WsPMixerPlugin::showInputValue() const { return ownSetting(showInputValueKey).toBool(); }

void WsPMixerPlugin::setShowInputValue(bool shows)
{
    if (shows == showInputValue())
        return;
    mixerModel().setShowInputValue(shows);
    storeSetting(showInputValueKey, shows);
    // Switched on for false as well, so that a node going from true to false keeps its own false
    // in effect.
    switchSetting(showInputValueKey, true);
}

// Stores and switches on in one step, without a reload, because loadPerformanceDataDict passes
// neither behaviour to the item.
void WsPMixerPlugin::storeBehavior(const char* key, int behavior)
{
    if (const auto settings = performanceDict()) {
        settings->setObjectForKey(behavior, key);
        settings->setContainsForKey(true, key);
        settings->setContainsBasedOnExistenceOfMappingForKey(true, key);
    }
}

int WsPMixerPlugin::controllerBehavior() const { return ownSetting(controllerBehaviorKey).toInt(); }

void WsPMixerPlugin::setControllerBehavior(int behavior)
{
    // A node with nothing stored reads as 0, so setting 0 there returns here and stores nothing,
    // while 2 is stored and switched on.
    if (behavior == controllerBehavior())
        return;
    mixerModel().setControllerBehavior(behavior);
    storeBehavior(controllerBehaviorKey, behavior);
    // Comes after the store, so that the node finds the new behaviour when it is notified. The
    // call names this control but no particular mapping.
    if (const auto node = mixerModel().currentNode())
        node->parameterMappingDidChangeForPluginIdentity(nullptr, identity());
}

int WsPMixerPlugin::patchChangeBehavior() const { return ownSetting(patchChangeBehaviorKey).toInt(); }

void WsPMixerPlugin::setPatchChangeBehavior(int behavior)
{
    if (behavior == patchChangeBehavior())
        return;
    mixerModel().setPatchChangeBehavior(behavior);
    storeBehavior(patchChangeBehaviorKey, behavior);
}
