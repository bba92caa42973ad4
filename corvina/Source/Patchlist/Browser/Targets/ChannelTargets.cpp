/*
 * Builds the targets that a mapping can reach through channels: strip parameters, sends, MIDI and
 * plug-ins with their parameters, or the slots of loopers. A tag is a sum of the channel's base
 * and an offset for the parameter or plug-in; rows of one plug-in share a tag and differ in the
 * last argument, their reference. The mayHoldTagAtIndex() methods reverse these sums to find the
 * row that leads to a tag, so both sides must change together. Node and channels are held weakly,
 * and rows are made from their state at the time of the call.
 */
#include "corvina/Source/Patchlist/Browser/Targets/ChannelTargets.h"

#include <map>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Browser/Targets/MIDITargets.h"
#include "corvina/Source/Patchlist/Browser/Targets/TargetTags.h"
#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserDictionaryItem.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/PropertyListFile.h"
#include "resources/KxResources/KxResources.h"

using namespace targetTags;

namespace {

QString iconOfPlugIn(int place) { return place == 0 ? "Icon_Plugin_Create" : "Icon_Plugin_Distortion"; }

bool isSet(const char* setting) { return UserSettings::standard().boolForKey(setting); }

const QList<WsBrowserController::LooperChannel>& looperChannelsOf(const WsBrowserMainController& browser)
{
    // Gives callers a valid reference when there is no document or window yet. Otherwise the list
    // belongs to the window's browser, so use the result at once and do not keep it.
    static const QList<WsBrowserController::LooperChannel> none;
    const auto* window = browser.document() ? browser.document()->mainWindowController() : nullptr;
    return window ? window->browserController().looperChannelsList() : none;
}

}  // namespace

// ---- Channels ------------------------------------------------------------------------------------------------------

WsMappingChannelsItem::WsMappingChannelsItem(
    WsBrowserMainController* parent, const std::shared_ptr<WsAbstractNode>& node, TargetUser user)
    : TargetFolder(parent, tr("Channels"), channelsFolder), m_node(node), m_user(user)
{
}

int WsMappingChannelsItem::count()
{
    const auto node = m_node.lock();
    // Channels beyond channels.count have no tags of their own and are therefore not offered. A
    // node that is gone counts as having none.
    return node ? int(std::min<qsizetype>(node->countOfChannels(), channels.count)) : 0;
}

void WsMappingChannelsItem::updateCellAtIndex(WsBrowserCell& cell, int index)
{
    const auto name = m_node.lock()->objectInChannelsAtIndex(index)->name();
    // Users count from 1, while index and tags count from 0: the first channel may read "Piano
    // (1)". The number also tells channels of the same name apart.
    cell.title = QStringLiteral("%1 (%2)").arg(name, QString::number(index + 1));
    cell.setSmallImage(PelionImageFromName("Icon_ChannelStrips"));
}

// Reverses channels.base(), from which childrenAtIndex() counts the tags of a channel's rows.
bool WsMappingChannelsItem::mayHoldTagAtIndex(int tag, int index) { return channels.indexOf(tag) == index; }

WsBrowserItems WsMappingChannelsItem::childrenAtIndex(int index)
{
    const auto node = m_node.lock();
    // The node may have lost channels since the rows were counted.
    if (!node || index >= node->countOfChannels())
        return {};
    const auto channel = node->objectInChannelsAtIndex(index);
    const int base = channels.base(index);
    MIDITargetPlace place {.user = m_user};
    // Only external instruments send to a MIDI port and channel of their own; for all others the
    // place keeps its defaults.
    if (channel->isExtInst()) {
        place.port = channel->MIDIOutputPort();
        place.channel = channel->MIDIOutputChannel();
    }
    WsBrowserItems items;
    // Offsets are relative to the channel, so Volume has the tag base + firstStripParameter +
    // kPnVolume.
    const auto add = [&](const QString& title, int offset, const char* icon = "Icon_ChannelStrips") {
        items.append(std::make_shared<WsBrowserItem>(parent(), title, base + offset, PelionImageFromName(icon)));
    };
    const auto midiFolder = PelionImageFromName("Icon_MIDI_Event_Folder");
    // Drum pads get notes here and, in return, no MIDI controllers further down.
    if (m_user == TargetUser::DrumPad)
        items.append(
            std::make_shared<WsBrowserMIDINotesParentItem>(parent(), tr("MIDI Notes"), base, midiFolder, place));
    add(tr("Volume"), firstStripParameter + kPnVolume);
    add(tr("Mute"), firstStripParameter + kPnMute);
    // The nested conditions narrow the choice step by step. The master has only Volume and Mute, a
    // bus also has Pan, an output has Pan and Solo, and other channels have Expression too.
    if (!channel->isMaster()) {
        add(tr("Pan"), firstStripParameter + kPnPan);
        if (!channel->isBus()) {
            if (!channel->isOutput())
                add(tr("Expression"), firstStripParameter + kPnExpression);
            add(tr("Solo"), firstStripParameter + kPnSolo);
        }
    }
    if (channel->hasInputStream())
        add(tr("Input Level"), inputLevel, "Icon_ReadOnly");
    if (!channel->isMaster()) {
        add(tr("Level"), level, "Icon_ReadOnly");
        // A slot without a send reports -1. The folder is added only if at least one slot is in
        // use, as it would open empty otherwise.
        bool hasSends = false;
        for (int send = 0; send < channel->numSendSlots(); ++send)
            hasSends |= channel->sendOutputIndexForSlot(send) != -1;
        if (!channel->isOutput() && hasSends)
            items.append(std::make_shared<WsMappingChannelsSendsItem>(
                parent(), tr("Sends"), base, PelionImageFromName("Icon_Folder"), channel));
        // Controllers make sense only where MIDI is played: in software and external instruments
        // that do not ignore their input.
        const bool playsMIDI = (channel->isSoftware() || channel->isExtInst()) && !channel->ignoresMIDIInput();
        if (playsMIDI && m_user != TargetUser::DrumPad)
            items.append(
                std::make_shared<WsBrowserMIDIParentItem>(parent(), tr("MIDI Controller"), base, midiFolder, place));
    }
    items.append(std::make_shared<WsMappingPluginsItem>(parent(), base, *channel));
    return items;
}

WsBrowserItems WsMappingChannelsSendsItem::childrenAtIndex(int)
{
    const auto channel = m_channel.lock();
    const auto* document = parent()->document();
    if (!channel || !document)
        return {};
    WsBrowserItems items;
    for (int send = 0; send < channel->numSendSlots(); ++send) {
        const int bus = channel->sendOutputIndexForSlot(send);
        if (bus == -1)
            continue;
        const auto name = document->mixerModel()->nameForBusWithIndex(bus);
        const auto icon = PelionImageFromName("Icon_ChannelStrips");
        // The parameters of consecutive sends follow each other, so the slot is simply added: the
        // level of slot 2 is kPnSendVolume + 2 after the first strip parameter. Unused slots keep
        // their numbers, which is why the loop counts them too.
        const int first = tag() + firstStripParameter + send;
        items.append(std::make_shared<WsBrowserItem>(parent(), tr("%1 Level").arg(name), first + kPnSendVolume, icon));
        items.append(std::make_shared<WsBrowserItem>(parent(), tr("%1 Mute").arg(name), first + kPnSendMute, icon));
    }
    return items;
}

// ---- Plug-ins ------------------------------------------------------------------------------------------------------

WsMappingPluginsItem::WsMappingPluginsItem(
    WsBrowserMainController* parent, int tag, const WsAbstractChannel& channel)
    : TargetFolder(parent, {}, tag)
{
    // Empty slots are skipped, so rows and tags count plug-ins and not slots: with slots 0 and 2
    // filled, the second plug-in has index 1.
    for (int slot = 0; slot < channel.numberOfSlots(); ++slot)
        if (const auto plugIn = channel.currentPlugInForSlot(slot))
            m_plugins.append(plugIn);
}

void WsMappingPluginsItem::updateCellAtIndex(WsBrowserCell& cell, int index)
{
    cell.title = m_plugins[index]->menuName();
    cell.setSmallImage(PelionImageFromName(iconOfPlugIn(index)));
}

bool WsMappingPluginsItem::mayHoldTagAtIndex(int tag, int index) { return tag == this->tag() + firstPlugIn + index; }

WsBrowserItems WsMappingPluginsItem::childrenAtIndex(int index)
{
    const auto& plugIn = *m_plugins[index];
    // All rows below share this tag. Bypass, preset name and preset number are told apart by their
    // references, and parameters by the numbers in the tree.
    const int tag = this->tag() + firstPlugIn + index;
    const auto icon = PelionImageFromName("Icon_ChannelStrips");
    WsBrowserItems items {std::make_shared<WsBrowserItem>(parent(), tr("Bypass"), tag, icon, bypass)};
    if (isSet("parameters_ShowReadOnly"))
        items.append(std::make_shared<WsBrowserItem>(
            parent(), tr("Preset name"), tag, PelionImageFromName("Icon_ReadOnly"), presetName));
    if (isSet("Debug_EnablePresetNumberMapping"))
        items.append(std::make_shared<WsBrowserItem>(parent(), tr("Preset number"), tag, icon, presetNumber));
    if (const auto favorites = favoritesOf(plugIn, tag))
        items.append(favorites);
    items.append(std::make_shared<WsBrowserDictionaryItem>(
        parent(), tr("Plug-in Parameter"), tag, plugInParameterTree(plugIn), icon));
    return items;
}

// Users can list a plug-in's favourite parameters in a support file with the plug-in's name.
std::shared_ptr<WsBrowserItem> WsMappingPluginsItem::favoritesOf(const DfPlugIn& plugIn, int tag) const
{
    const auto name = plugIn.shortName();
    // The name becomes a file name, in which a slash would lead to another folder.
    if (name.isEmpty() || name.contains('/'))
        return nullptr;
    const auto file = WsPreferences::getSupportFileInFolderWithDocument(name + ".plist", "Plug-In Parameters", true);
    const auto favorites = file.isEmpty() ? QVariant() : readSmallPropertyListFile(file);
    // Covers a missing file, one that cannot be read and one whose root is not a dictionary: the
    // plug-in then just has no favorites.
    if (favorites.metaType() != QMetaType::fromType<QVariantMap>())
        return nullptr;
    return std::make_shared<WsBrowserDictionaryItem>(parent(), tr("Plug-in Parameter"), tag,
        QVariantMap {{tr("Favorites"), favorites}}, PelionImageFromName("Icon_ChannelStrips"));
}

namespace {

// One level of the parameter tree while it is being built. Names of groups and parameters must not
// overlap within a level, because toMap() puts both into one map, where the later would replace
// the earlier. groupAt() and the search for a free key in plugInParameterTree() see to that.
struct ParameterGroup {
    std::map<QString, std::unique_ptr<ParameterGroup>> groups;
    std::map<QString, int> parameters;
    QHash<QString, int> repetitions;  // how many parameters have the same name

    QVariantMap toMap() const
    {
        QVariantMap map;
        for (const auto& [name, group] : groups)
            map.insert(name, group->toMap());
        for (const auto& [name, parameter] : parameters)
            map.insert(name, parameter);
        return map;
    }
};

// Returns null if a component of the path is already the name of a parameter.
ParameterGroup* groupAt(ParameterGroup& root, const QString& path)
{
    auto* group = &root;
    // Goes down one level for each component and creates what is missing: "Osc:Filter" leads to
    // Filter within Osc. The empty path needs its own case, since splitting it would give one
    // component without a name.
    for (const auto& name : path.isEmpty() ? QStringList() : path.split(':')) {
        if (group->parameters.contains(name))
            return nullptr;
        auto& next = group->groups[name];
        if (!next)
            next = std::make_unique<ParameterGroup>();
        group = next.get();
    }
    return group;
}

}  // namespace

QVariantMap plugInParameterTree(const DfPlugIn& plugIn)
{
    const bool showsReadOnly = isSet("parameters_ShowReadOnly");
    const bool showsHidden = isSet("parameters_ShowHidden") || isSet("parameters_ShowHiddenTemp");
    const bool showsNonAutomation = isSet("parameters_ShowNonAutomation");
    ParameterGroup root;
    for (int parameter = 0; parameter < plugIn.numberOfParams(); ++parameter) {
        const bool isReadOnly = plugIn.isParamReadOnly(parameter);
        const bool isHidden = plugIn.isParamHidden(parameter);
        const bool isAutomatable = plugIn.isParamAutomatable(parameter);
        // A limit of 0 or less leaves no range to control. Hidden parameters must be automatable
        // in any case; the setting for non-automatable ones applies only to those that are
        // visible.
        if (plugIn.valueLimitOfParam(parameter) <= 0 || (isReadOnly && !showsReadOnly) || (isHidden && !showsHidden)
            || (!isAutomatable && (isHidden || !showsNonAutomation)))
            continue;
        const auto name = plugIn.paramName(parameter);
        if (name.isEmpty())  // the user could not identify it
            continue;
        const auto path = plugIn.paramPath(parameter);
        auto* group = groupAt(root, path);
        // The parameter is left out, as the same name cannot be both a row to choose and a group
        // to open.
        if (!group) {
            logMessage("Element in the path %s is already used as a parameter name", qUtf8Printable(path));
            continue;
        }
        const auto extension =
            isReadOnly ? WsBrowserDictionaryItem::lockedExtension : WsBrowserDictionaryItem::leafExtension;
        auto key = name + extension;
        // Three parameters named "Gain" become "Gain", "Gain 1" and "Gain 2", each followed by the
        // extension. It takes a loop because a plug-in may already have a parameter or group with
        // the numbered name.
        while (group->parameters.contains(key) || group->groups.contains(key))
            key = name + ' ' + QString::number(++group->repetitions[name + extension]) + extension;
        group->parameters.emplace(key, parameter);
    }
    return root.toMap();
}

// ---- Loops ---------------------------------------------------------------------------------------------------------

WsMappingLooperChannelsItem::WsMappingLooperChannelsItem(
    WsBrowserMainController* parent, const QString& title, TargetUser user)
    : TargetFolder(parent, title, channelsFolder), m_user(user)
{
}

int WsMappingLooperChannelsItem::count() { return int(looperChannelsOf(*parent()).size()); }

void WsMappingLooperChannelsItem::updateCellAtIndex(WsBrowserCell& cell, int index)
{
    cell.title = looperChannelsOf(*parent()).value(index).title;
    cell.setSmallImage(PelionImageFromName("Icon_ChannelStrips"));
}

WsBrowserItems WsMappingLooperChannelsItem::childrenAtIndex(int index)
{
    WsBrowserItems items;
    // If the list has become shorter in the meantime, value() returns a default channel instead of
    // reading past the end.
    const auto channel = looperChannelsOf(*parent()).value(index);
    for (const auto& slot : channel.slots_)
        items.append(std::make_shared<WsBrowserItem>(parent(), slot.title,
            channels.base(int(channel.index)) + firstPlugIn + slot.slotNumber,
            PelionImageFromName(iconOfPlugIn(slot.slotNumber)),
            m_user == TargetUser::Waveform ? looperData : loopRegions));
    return items;
}
