// Updates a channel strip when its channel changes. Each function redraws only what it changes.
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsVolumeFormatter.h"
#include "corvina/Source/Mixer/Views/Strip/DrawnCell.h"
#include "corvina/Source/Mixer/Views/Strip/NameCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripEditor.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripSliderCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripView.h"
#include "corvina/Source/Mixer/Views/Strip/WsClipIndicatorCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsEQThumbnailCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsLevelIndicatorCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsMixerPopUpButtonCell.h"
#include "pelionpro/core/Strips/PnEvent.h"

using namespace ChannelStripVisible;

namespace {

// The states of a slot's picture.
enum SlotState { Empty = 0, Active = 1, PreFader = 2, Set = 4 };

}  // namespace

void WsChannelStripView::reloadData()
{
    // The equalizer, latency and input are missing from this list because others include them:
    // updateInserts updates the first two, and updateChannels the input.
    updateBadges();
    updateSettingButton();
    updateMIDIOutput();
    updateIcon();
    updateExpression();
    updateInserts();
    updateSends();
    updateLabel();
    updateChannels();
    updateOutput();
    updateNumLevels();
    updatePan();
    updateVolume();
    updateMute();
    updateSolo();
    updateAuxButtons();
}

void WsChannelStripView::updateBadges() { m_badges->setNeedsDisplay(); }
void WsChannelStripView::updateIcon() { m_icon->setNeedsDisplay(); }

void WsChannelStripView::updateMIDIOutput()
{
    // Other types of channels have no MIDI output, so these two parts keep what they had.
    if (m_dataSource->type() != WsChannelType::ExternalInstrument)
        return;
    const auto port = m_dataSource->MIDIOutputPort();
    const bool hasPort = port != WsMIDIPortReference::none();
    const auto portName = hasPort ? m_dataSource->nameForMIDIOutputPort(port) : QString();
    const bool isOffline = WsMIDIPortIsOffline(port);
    m_MIDIOutputPort->setPluginLoaded(!isOffline);
    // The second text explains the first. It names a missing port, which the data source may not
    // be able to do.
    m_MIDIOutputPort->setTitle(portName, isOffline ? tr("%1 (missing)").arg(WsMIDIPortName(port)) : QString());
    m_MIDIOutputPort->setState(hasPort ? Set : Empty);

    const int channel = m_dataSource->MIDIOutputChannel();
    const bool isMultitimbral = m_dataSource->multitimbralEnabled();
    const auto name = [&](bool abbreviate) {
        // A negative channel means that none is chosen, so no name is asked for.
        return channel < 0 ? QString() : m_dataSource->nameForMIDIChannelAbbreviatePort(channel, abbreviate, port);
    };
    m_MIDIOutputChannel->setTitle(name(true),
        isMultitimbral
            ? tr("Turn off multitimbral keyboard input under the MIDI Input tab to enable this pop-up.")
            : name(false),
        isMultitimbral ? MixerColor::ElementTitle : MixerColor::ButtonTitle);
    m_MIDIOutputChannel->setState(channel < 0 ? Empty : Set);
    // A disabled cell is also skipped by the keys, as cellsForKeys tests for it.
    m_MIDIOutputChannel->setEnabled(!isMultitimbral);
}

void WsChannelStripView::updateExpression() { m_expression->setValue(m_dataSource->expression()); }

// ---- Settings and plug-ins ----

void WsChannelStripView::updateSetting()
{
    // Choosing a setting can replace the plug-ins and the instrument as well, so their slots are
    // updated too. updateInput covers the instrument slot.
    updateSettingButton();
    updateInserts();
    updateInput();
}

void WsChannelStripView::updateSettingButton()
{
    const auto title = m_dataSource->channelStripTitle();
    // Without a setting, the button shows a placeholder in the color of element titles, so that it
    // is not mistaken for a chosen name.
    if (title.isEmpty())
        m_setting->setTitle(tr("Setting"), tr("Sounds for the whole channel strip"), MixerColor::ElementTitle);
    else
        m_setting->setTitle(
            title, m_dataSource->isChannelStripDirty() ? tr("Changed since its setting was chosen") : title);
    m_setting->setState(title.isEmpty() ? Empty : Set);
}

void WsChannelStripView::updateEQ()
{
    // Computing the curve is left out while the equalizer is hidden. The thumbnail is then out of
    // date, so this has to be called again once it is shown.
    if (!(effectiveVisibleMask() & EQ))
        return;
    const int slot = m_dataSource->slotForEQ();
    // noSlot has to be handled first, as there are no points to ask for without an equalizer.
    if (slot == WsAbstractChannel::noSlot)
        m_eq->showNoEQ();
    else
        m_eq->showCurve(m_dataSource->EQPathPointsForSlot(slot));
}

int WsChannelStripView::numShownPlugInSlots() const
{
    // The limit counts slots after the base. With 9 slots, a base of 1 and room for 5, the result
    // is 5; with room for 12 it is 8. A channel with fewer slots than its base gives 0.
    return std::clamp(m_dataSource->numInsertSlots() - m_dataSource->plugInSlotBase(), 0, m_numShownPlugInSlots);
}

std::shared_ptr<WsMixerButtonCell> WsChannelStripView::insertForSlot(int slot) const
{
    // With a base of 1, slot 0 gives the instrument cell and slot 1 the first insert. Negative
    // slots give the instrument cell too, so callers have to rule them out if that matters. A slot
    // past the last cell gives null.
    const int index = slot - m_dataSource->plugInSlotBase();
    if (index < 0)
        return m_instrument;
    return index < int(m_inserts.size()) ? m_inserts[size_t(index)] : nullptr;
}

void WsChannelStripView::updateInserts()
{
    const int base = m_dataSource->plugInSlotBase();
    const auto count = size_t(numShownPlugInSlots());
    while (m_inserts.size() > count) {
        // The cell leaves the view before the list, since the list is needed to name it.
        remove(m_inserts.back());
        m_inserts.pop_back();
    }
    while (m_inserts.size() < count) {
        // The slot follows from the position in the list, while the name counts from 1. With a
        // base of 1, the third cell is slot 3 and is called Insert 3; with a base of 0, it is slot
        // 2 with the same name.
        const int slot = base + int(m_inserts.size());
        m_inserts.push_back(add(newInsert(slot, tr("Insert %1").arg(m_inserts.size() + 1))));
        // New cells have to take over the look of a selected strip, as selecting it happened
        // before they existed.
        m_inserts.back()->setHighlighted(m_isSelected);
    }
    partsDidChange();
    for (int slot = base; slot < base + int(count); ++slot)
        updateInsert(*insertForSlot(slot), slot);
    // If the plug-in was removed, its slot may have disappeared, too.
    if (const auto indicator = m_dataSource->getLibraryIndicator();
        indicator && indicator->type == LibraryIndicator::PlugIn && !insertForSlot(indicator->slot))
        editor().setLibraryIndicator({LibraryIndicator::Setting});
    // The plug-ins determine both the curve and the delay of the channel, so these follow any
    // change of the inserts.
    updateEQ();
    updateLatency();
}

void WsChannelStripView::updateInsertForSlot(int slot)
{
    // A slot without a cell is skipped, so callers may pass slots that are not shown.
    if (const auto insert = insertForSlot(slot))
        updateInsert(*insert, slot);
}

void WsChannelStripView::updateInsertStatuses()
{
    // Starts at 0 rather than at the base to include the instrument. The number of cells stays the
    // same, which makes this cheaper than updateInserts but unfit for added or removed slots.
    for (int slot = 0; slot < m_dataSource->plugInSlotBase() + int(m_inserts.size()); ++slot)
        updateInsertForSlot(slot);
}

void WsChannelStripView::updateInsert(WsMixerButtonCell& insert, int slot)
{
    const auto plugIn = m_dataSource->currentPlugInForSlot(slot);
    const bool isLoaded = plugIn && plugIn->isLoaded();
    const auto name = plugIn ? plugIn->menuName() : QString();
    const auto shortName = plugIn ? plugIn->shortName() : QString();  // a missing plug-in has none
    // The short name goes on the button and the full one into the explanation. A plug-in without a
    // short name shows its menu name in both.
    insert.setTitle(shortName.isEmpty() ? name : shortName, name);
    // Set is used for a bypassed plug-in here, and for a muted send in updateSendForSlot.
    insert.setState(!plugIn ? Empty : plugIn->isBypass() ? Set : Active);
    // An empty slot counts as loaded, so that only a plug-in that is missing gets the different
    // look.
    insert.setPluginLoaded(!plugIn || isLoaded);
    // Without a plug-in there is no double click to wait for, so the menu opens at once.
    insert.leftClickDelay = isLoaded ? m_setting->leftClickDelay : 0;
    insert.isDoubleActionEnabled = isLoaded;
    // The library must not point to an empty slot, so its indicator goes back to the setting.
    if (!plugIn && m_dataSource->getLibraryIndicator() == LibraryIndicator {LibraryIndicator::PlugIn, slot})
        editor().setLibraryIndicator({LibraryIndicator::Setting});
}

// ---- Sends, input and output ----

void WsChannelStripView::updateSends()
{
    // The number of sends depends on the room in the strip but never exceeds sendSlotCount.
    const auto count = size_t(std::min(m_numShownSendSlots, sendSlotCount));
    while (m_sends.size() > count) {
        // A send has two cells, and both have to leave the view before the entry is dropped.
        remove(m_sends.back().output);
        remove(m_sends.back().volume);
        m_sends.pop_back();
    }
    while (m_sends.size() < count) {
        const auto send = newSend(int(m_sends.size()));
        add(send.output)->setHighlighted(m_isSelected);
        add(send.volume)->setHighlighted(m_isSelected);
        m_sends.push_back(send);
    }
    partsDidChange();
    for (int slot = 0; slot < int(count); ++slot)
        updateSendForSlot(slot);
}

void WsChannelStripView::updateSendForSlot(int slot)
{
    // The volume display and other callers may name a slot whose cells are gone or not shown yet.
    if (slot < 0 || slot >= int(m_sends.size()))
        return;
    const auto& [output, knob] = m_sends[size_t(slot)];
    const int bus = m_dataSource->sendOutputIndexForSlot(slot);
    const bool isUsed = bus >= 0;
    output->isDoubleActionEnabled = isUsed;
    if (knob->isEnabled() != isUsed) {
        knob->setEnabled(isUsed);
        setNeedsLayout();  // it is visible together with the send
    }
    // Returns before the volume and the name are read, since a negative bus has neither.
    if (!isUsed) {
        output->setTitle({}, tr("Send this sound to a bus, such as that of the reverb"));
        return output->setState(Empty);
    }
    const float volume = m_dataSource->sendVolumeForSlot(slot);
    const auto name = m_dataSource->nameForOutputBusAtIndex(bus);
    // The shift comes before the bit test, so slot 2 is shown as a volume while the mask contains
    // 4.
    const bool showsVolume = m_sendShowsVolumeMask & 1U << slot;
    output->setTitle(showsVolume
            ? WsVolumeFormatter::sharedFormatter().stringForObjectValue(qint32(double(volume) * kPnVolumeMax))
            : name,
        name);
    // Muting takes precedence, so a muted send looks the same whether it is before or after the
    // fader.
    output->setState(m_dataSource->sendIsMutedForSlot(slot)                  ? Set
            : m_dataSource->sendModeForSlot(slot) == SendMode::Pre ? PreFader
                                                                   : Active);
    knob->setValue(volume);
    // The alternate value is read again each time, unlike that of the fader, because it can differ
    // with the bus of the send.
    knob->alternateValue = m_dataSource->alternateSendVolumeForSlot(slot);
}

void WsChannelStripView::updateInput()
{
    // The instrument slot takes the place of the input, so strips that have one never get to the
    // code for inputs.
    if (hasInstrumentSlot())
        return updateInsert(*m_instrument, 0);
    if (!hasInputStream(m_dataSource->type()))
        return;
    // The name of a ReWire source, if there is one, takes precedence over the index of an input.
    // The index is not even read then.
    const auto source = hasReWireInput(m_dataSource->type()) ? m_dataSource->sourceName() : QString();
    const bool isAvailable = m_dataSource->isInputAvailable();
    m_input->setPluginLoaded(isAvailable);
    if (!source.isEmpty()) {
        m_input->setTitle(source);
        return m_input->setState(Set);
    }
    const auto input = m_dataSource->getInputIndex();
    // Has to come before the name function is used, which reads the index without checking.
    if (!input || input->index < 0) {
        m_input->setTitle({});
        return m_input->setState(Empty);
    }
    const auto name = [&](bool abbreviate) {
        // The number of channels is part of the choice of a name for an input, which is why
        // updateChannels calls this function. Busses have just one form of their name.
        return input->isBus ? m_dataSource->nameForInputBusAtIndex(input->index)
                            : m_dataSource->nameForInputWithIndexNumChannelsAbbreviate(
                                  input->index, m_dataSource->numChannels(), abbreviate);
    };
    m_input->setTitle(name(true), isAvailable ? name(false) : tr("%1 (missing)").arg(name(false)));
    m_input->setState(Set);
}

void WsChannelStripView::updateOutput()
{
    const auto output = m_dataSource->getOutputIndex();
    const bool isUsed = output && output->index >= 0;
    m_output->isDoubleActionEnabled = isUsed;
    // Called only for an output that is used, because it reads the optional value without
    // checking.
    const auto name = [&](bool abbreviate) {
        return output->isBus ? m_dataSource->nameForOutputBusAtIndex(output->index)
                             : m_dataSource->nameForOutputWithIndexAbbreviate(output->index, abbreviate);
    };
    const bool isAvailable = m_dataSource->isOutputAvailable();
    m_output->setPluginLoaded(isAvailable);
    // A missing output keeps its name on the button, and the explanation says that it is missing.
    if (isUsed)
        m_output->setTitle(name(true), isAvailable ? name(false) : tr("%1 (missing)").arg(name(false)));
    else
        m_output->setTitle({});
    m_output->setState(isUsed ? Set : Empty);
}

void WsChannelStripView::updateOutputs()
{
    // Sends and the output both show names of output busses, so a change of those names has to
    // update both.
    updateSends();
    updateOutput();
}

void WsChannelStripView::updateChannels()
{
    // The comparison gives 0 or 1, which are the states named Mono and Stereo.
    m_format->setState(m_dataSource->numChannels() == 2);
    updateInput();
}

// Whether these buttons are shown is a matter of the layout, and they have no value to update.
void WsChannelStripView::updateAuxButtons() { setNeedsLayout(); }

void WsChannelStripView::updateLatency()
{
    if (!(effectiveVisibleMask() & Latency) || m_dataSource->shouldInhibitExternalUpdates())
        return;
    // Replaces a waiting update, so several changes in a row lead to one measurement after the
    // last of them. The first waits 0.5 seconds, later ones 0.1.
    m_delayed.cancel("updateLatency");
    m_delayed.perform("updateLatency", m_msecLatency ? 0.1 : 0.5, [this] {
        const float latency = m_dataSource->msecProcessingDelay();
        // The first value differs from the empty one and is therefore drawn. After that, an
        // unchanged latency causes no redraw.
        if (std::exchange(m_msecLatency, latency) != latency)
            m_latency->setNeedsDisplay();
    });
}

// ---- Values ----

void WsChannelStripView::updatePan() { m_pan->setValue(m_dataSource->pan()); }
void WsChannelStripView::updateVolume() { m_volume->setValue(m_dataSource->volume()); }
void WsChannelStripView::updateMute() { m_mute->setState(m_dataSource->isMuted()); }
void WsChannelStripView::updateSolo() { m_solo->setState(m_dataSource->isSoloed()); }

void WsChannelStripView::updateLabel()
{
    m_label->setNeedsDisplay();
    // The name cell may show the label as well, for channels without a number.
    updateName();
}

void WsChannelStripView::updateName()
{
    const auto name = m_dataSource->name();
    // Channels without a number in a node show their type, unless the name already contains it.
    const auto type = m_dataSource->type();
    const bool hasPlace = (hasSends(type) && type != WsChannelType::Aux) || type == WsChannelType::Tuner;
    // If an Aux with the full label Aux 1 is also named Aux 1, nothing is added. Once it is called
    // Reverb, its abbreviated label appears beside the name.
    const auto number = hasPlace                      ? m_dataSource->numberString()
        : m_dataSource->labelAbbreviated(false) == name ? QString()
                                                        : m_dataSource->labelAbbreviated(true);
    m_name->show({name, number, m_dataSource->color(), m_dataSource->groupingPart()});
    setAccessibleName(name);
}

void WsChannelStripView::updateGroupingPart()
{
    updateName();
    // The left and right edges are redrawn over the full height, one pixel wide each, and the rest
    // of the strip is left alone.
    update(0, 0, 1, height());
    update(width() - 1, 0, 1, height());
}

// ---- Levels ----

void WsChannelStripView::updateNumLevels() { m_levels->setNumLevels(m_dataSource->numLevels()); }

void WsChannelStripView::updateLevels()
{
    // Leaves the levels as they are while the data source wants no outside updates, as
    // updateLatency does.
    if (m_dataSource->shouldInhibitExternalUpdates())
        return;
    // The number comes from the cell, not from the data source, so updateNumLevels has to run
    // first when it changes. The clip indicator is updated only for levels that the cell reports
    // back as true.
    for (int i = 0; i < m_levels->numLevels(); ++i)
        if (const float level = m_dataSource->levelAtIndex(i);
            m_levels->setLevelAndPeak(i, level, m_dataSource->peakLevelAtIndex(i)))
            m_clip->setPeakValue(level);
}
