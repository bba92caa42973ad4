// The menus of the mixer: where sound comes from and goes to, and what the strips show.
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/Strip/ChannelStripVisibility.h"
#include "corvina/Source/Mixer/Views/WsMixerView.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "platform/model/application/UserSettings.h"

namespace {

// The start of each range of tags. Each instrument has a hundred tags for its buses.
enum TagRange { BusTags = 1000, InstrumentTags = 2000, ReWireTags = 10000 };
constexpr int busesOfInstrument = 100;

WsRadioMenu* addSubmenu(QMenu& menu, const QString& title)
{
    auto* submenu = new WsRadioMenu(title, &menu);
    submenu->setShowsIndicatorItem(false);
    addMenuItem(menu, title)->setMenu(submenu);
    return submenu;
}

}  // namespace

// ---- Tags ----

int WsMixerViewController::tagForIOIndexIsBus(int index, bool isBus)
{
    return index < 0 ? -1 : isBus ? index + BusTags : index;
}

WsChannelRoute WsMixerViewController::getIOIndexFromTag(int tag)
{
    return tag < BusTags ? WsChannelRoute {tag, false} : WsChannelRoute {tag - BusTags, true};
}

int WsMixerViewController::tagForMultiOutputInstrumentAtIndexBusIndex(int instrument, int bus)
{
    return InstrumentTags + instrument * busesOfInstrument + bus;
}

std::optional<WsMixerViewController::InstrumentBus> WsMixerViewController::getMultiOutputInstrumentFromTagInNode(
    int tag, const WsAbstractNode& node)
{
    if (tag < InstrumentTags || tag >= ReWireTags)
        return std::nullopt;
    const auto& instruments = node.effectiveMultiOutputInstruments();
    const auto index = size_t((tag - InstrumentTags) / busesOfInstrument);
    if (index >= instruments.size())
        return std::nullopt;
    return InstrumentBus {instruments[index], (tag - InstrumentTags) % busesOfInstrument};
}

int WsMixerViewController::tagForReWireSourceAtIndex(int index) { return ReWireTags + index; }

std::optional<int> WsMixerViewController::getReWireSourceIndexFromTag(int tag) const
{
    const int index = tag - ReWireTags;
    const bool isThere = index >= 0 && index < m_document->mixerModel()->getNumReWireSourcesForNumChannels(1);
    return isThere ? std::optional(index) : std::nullopt;
}

// ---- Inputs and outputs ----

WsRadioMenu* WsMixerViewController::makeBussesMenu(QMenu& parent, const MenuAction& action, bool isOutput) const
{
    const auto& mixer = *m_document->mixerModel();
    auto* menu = new WsRadioMenu(tr("Bus"), &parent);
    menu->setShowsIndicatorItem(false);
    for (int index = 0; index < mixer.numBusses(); ++index) {
        auto title = mixer.nameForBusWithIndex(index);
        const auto bus = isOutput ? mixer.channelForChannelID(WsChannelID(WsChannelType::Bus, index)) : nullptr;
        if (bus) {
            QStringList auxes;
            for (const auto& aux : m_selectedNode ? m_selectedNode->effectiveAuxesForBus(*bus) : WsChannels())
                auxes.append(aux->name());
            title = auxes.isEmpty() ? bus->name() : tr("%1 (%2)").arg(bus->name(), auxes.join(", "));
        }
        addMenuItem(*menu, title, tagForIOIndexIsBus(index, true), action);
    }
    return menu;
}

std::unique_ptr<WsRadioMenu> WsMixerViewController::makeInputMenuForChannelType(WsChannelType type, int numChannels,
    const WsAbstractNode* node, const MenuAction& action, const MenuAction& sourceAction) const
{
    const auto& mixer = *m_document->mixerModel();
    auto menu = std::make_unique<WsRadioMenu>();
    addMenuItem(*menu, mixer.nameForAudioInputWithIndexNumChannelsAbbreviate(-1, 0, false), -1, action);
    menu->addSeparator();
    if (hasAudioInput(type)) {
        auto* inputs = addSubmenu(*menu, tr("Input"));
        for (int index = 0; index < m_document->numAudioInputs() / std::max(numChannels, 1); ++index)
            addMenuItem(*inputs, mixer.nameForAudioInputWithIndexNumChannelsAbbreviate(index, numChannels, false), index,
                action);
    }
    if (type == WsChannelType::Aux && node) {
        int number = 0;
        for (const auto& instrument : node->effectiveMultiOutputInstruments()) {
            auto* buses = addSubmenu(*menu, instrument->channel()->labelAbbreviated(true));
            for (int bus = 1; bus < std::min(instrument->numOutputBusses(), busesOfInstrument); ++bus)
                if (instrument->numChannelsOfOutputBusAtIndex(bus) == numChannels)
                    addMenuItem(*buses, instrument->nameForOutputBusAtIndexAbbreviate(bus, true),
                        tagForMultiOutputInstrumentAtIndexBusIndex(number, bus), sourceAction);
            ++number;
        }
    }
    if (hasBusInput(type)) {
        auto* buses = makeBussesMenu(*menu, action, false);
        addMenuItem(*menu, buses->title())->setMenu(buses);
    }
    if (hasReWireInput(type)) {
        WsRadioMenu* device = nullptr;
        for (int index = 0; index < mixer.getNumReWireSourcesForNumChannels(numChannels); ++index) {
            const auto names =
                mixer.getReWireDeviceNameSourceNameAtSourceIndexNumChannelsAbbreviated(index, numChannels, false);
            if (!names)
                continue;
            if (!device || device->title() != names->deviceName)
                device = addSubmenu(*menu, names->deviceName);
            addMenuItem(*device, names->sourceName, tagForReWireSourceAtIndex(index), sourceAction);
        }
    }
    return menu;
}

std::unique_ptr<WsRadioMenu> WsMixerViewController::makeOutputMenu(const MenuAction& action) const
{
    const auto& mixer = *m_document->mixerModel();
    auto menu = std::make_unique<WsRadioMenu>();
    addMenuItem(*menu, mixer.nameForOutputWithIndexAbbreviate(-1, false), -1, action);
    menu->addSeparator();
    auto* outputs = addSubmenu(*menu, tr("Output"));
    for (int index = 0; index < mixer.numOutputs(); ++index)
        addMenuItem(*outputs, mixer.nameForOutputWithIndexAbbreviate(index, false), index, action);
    auto* buses = makeBussesMenu(*menu, action, true);
    addMenuItem(*menu, buses->title())->setMenu(buses);
    return menu;
}

std::unique_ptr<WsRadioMenu> WsMixerViewController::makeMIDIOutputPortMenu(const MenuAction& action) const
{
    auto menu = std::make_unique<WsRadioMenu>(tr("MIDI Port"));
    addMenuItem(*menu, tr("None"), WsMIDIPortToIndex(WsMIDIPortReference::none()), action);
    menu->addSeparator();
    WsMIDIPortReference port;
    for (int slot = 0; WsMIDIGetPortAtIndex(slot, &port); ++slot)
        if (!WsMIDIPortIsSource(port) && !WsMIDIPortIsOffline(port) && port != WsMIDIPortReference::all())
            addMenuItem(*menu, WsMIDIPortDisplayName(port), WsMIDIPortToIndex(port), action);
    return menu;
}

// ---- Visible sections ----

void WsMixerViewController::addVisibilityItems(QMenu& menu) const
{
    using namespace ChannelStripVisible;
    const struct {
        QString title;
        quint32 sections;
    } items[] = {
        {tr("Badges"), Badges},
        {tr("Icon"), Icon},
        {tr("MIDI Output"), MIDIOutput},
        {tr("Expression"), Expression},
        {tr("EQ Thumbnails"), EQ},
        {tr("Inserts"), Inserts},
        {tr("Sends"), Sends},
        {tr("I/O"), Input | Output},
        {tr("Label"), Label},
        {tr("Latency"), Latency},
        {tr("Name"), Name},
        {tr("Number"), Number},
    };
    auto& settings = UserSettings::standard();
    const auto mask = quint32(settings.intForKey(maskKey));
    for (const auto& [title, sections] : items) {
        auto* item =
            addMenuItem(menu, title, int(sections), [&settings, mask, sections = sections](const QAction* item) {
                settings.setValue(int(item->isChecked() ? mask | sections : mask & ~sections), maskKey);
            });
        item->setCheckable(true);
        item->setChecked(mask & sections);
    }
}

void WsMixerViewController::showVisibilityMenu(QPoint globalPosition)
{
    auto* menu = new QMenu(tr("Channel Strip Visibility"), this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    addVisibilityItems(*menu);
    menu->popup(globalPosition);
}

QMenu* WsMixerViewController::newActionsMenu()
{
    auto* menu = new QMenu(tr("Channel strip actions"), this);
    connect(menu, &QMenu::aboutToShow, this, [this, menu] {
        using Mixer = WsMixerViewController;
        const struct {
            QString title;
            const char* command = nullptr;
            void (WsMixerViewController::*perform)(QObject*) = nullptr;
        } items[] = {
            {tr("New Channel Strip…"), "openNewChannelPanel", &Mixer::openNewChannelPanel},
            {tr("New Audio Channel Strip"), "addAudioChannelStrip", &Mixer::addAudioChannelStrip},
            {tr("New Software Instrument Channel Strip"), "addInstrumentChannelStrip", &Mixer::addInstrumentChannelStrip},
            {tr("New External Instrument Channel Strip"), "addExtInstChannelStrip", &Mixer::addExtInstChannelStrip},
            {tr("New Aux Channel Strip"), "addAuxChannelStrip", &Mixer::addAuxChannelStrip},
            {tr("Import Audio Files…"), "importAudioFiles", &Mixer::importAudioFiles},
            {},
            {tr("Cut"), "cut", &Mixer::cut},
            {tr("Copy"), "copy", &Mixer::copy},
            {tr("Paste"), "paste", &Mixer::paste},
            {tr("Paste as Alias"), "pasteAsAlias", &Mixer::pasteAsAlias},
            {tr("Duplicate"), "duplicate", &Mixer::duplicate},
            {tr("Delete"), "delete_", &Mixer::delete_},
            {tr("Delete Unused Channel Strips"), "deleteUnusedChannels", &Mixer::deleteUnusedChannels},
            {tr("Show Original"), "showOriginal", &Mixer::showOriginal},
            {},
            {tr("Next Channel Strip"), "selectNextChannelStrip", &Mixer::selectNextChannelStrip},
            {tr("Previous Channel Strip"), "selectPreviousChannelStrip", &Mixer::selectPreviousChannelStrip},
            {},
            {tr("Next Setting"), "loadNextSetting", &Mixer::loadNextSetting},
            {tr("Previous Setting"), "loadPreviousSetting", &Mixer::loadPreviousSetting},
            {tr("Save Channel Strip Setting As…"), "saveChannelStripAs", &Mixer::saveChannelStripAs},
            {tr("Reset Channel Strip"), "resetChannelStrip", &Mixer::resetChannelStrip},
            {},
            {tr("Show Signal Flow"), "toggleSignalFlow", &Mixer::toggleSignalFlow},
        };
        menu->clear();
        for (const auto& [title, command, perform] : items) {
            if (!command) {
                menu->addSeparator();
                continue;
            }
            auto* item = addMenuItem(*menu, title, 0, [this, perform = perform](QAction* item) { (this->*perform)(item); });
            item->setEnabled(validate(command, *item));
        }
        auto* visibility = menu->addMenu(tr("Channel Strip Visibility"));
        addVisibilityItems(*visibility);
    });
    return menu;
}
