// Where a channel's sound comes from and goes to: its source, its output and its sends.
#include <algorithm>
#include <cmath>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mixer/Models/ChannelStripSetting.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"

namespace {

// Reads and changes the routes of one mixer channel, which the Pelion document stores under the
// channel's instID. The public setters check their arguments, make sure that a chosen bus has its
// aux, and then go through setInput, setOutput, setSend or setSendParameter. These four return
// true at once if the value is already there. Otherwise they write it to the document, register an
// undo that calls them again with the old value, and then notify listeners. As undo enters at this
// lower level, it creates no auxes of its own.
bool isBusIndex(qint32 index) { return index >= 0 && index < PnStripLimit(kPnBusStrip); }

// A float cannot represent all volumes. Those that controllers send, including 0 dB, are converted exactly.
qint32 longVolumeFrom(float volume)
{
    constexpr double steps = 127;
    // Callers must keep NaN out, because clamp() passes it through and llround() has no defined
    // result for it.
    const double position = std::clamp(double(volume), 0.0, 1.0) * steps;
    const bool isOnStep = std::abs(position - std::round(position)) < 1e-4;
    // 64/127 as a float comes out a tiny bit beside 64 and is rounded to step 64, while 0.5 gives
    // position 63.5, stays between the steps and becomes half of kPnVolumeMax. As steps is a
    // double, the division loses nothing.
    return qint32(std::llround((isOnStep ? std::round(position) : position) * (kPnVolumeMax / steps)));
}

}  // namespace

// ---- The source ----

std::optional<WsChannelRoute> WsAbstractChannel::getInputIndex() const
{
    const auto input = PnStripGetInput(pelionDocument(), instID());
    // An aux that plays an instrument's output also gets nullopt here; sourceInstID() is the one
    // to ask for that.
    if (input.kind != PnStripInput::DeviceInputs && input.kind != PnStripInput::Bus)
        return std::nullopt;
    return WsChannelRoute {input.index, input.kind == PnStripInput::Bus};
}

bool WsAbstractChannel::hearsBus(qint32 index) const
{
    const auto input = getInputIndex();
    return input && input->isBus && input->index == index;
}

// A negative index removes the input, whatever isBus says. The result of setInput() is not passed
// on, so a caller that must know whether it worked has to look at getInputIndex().
void WsAbstractChannel::setInputIndexIsBus(qint32 index, bool isBus)
{
    if (index < 0)
        setInput({});
    else
        setInput({isBus ? PnStripInput::Bus : PnStripInput::DeviceInputs, index});
}

bool WsAbstractChannel::setInput(const PnStripInput& input)
{
    const auto old = PnStripGetInput(pelionDocument(), instID());
    if (input == old)
        return true;
    // Both are worked out from the input in the document, so they must be read before
    // PnStripSetInput() replaces it.
    const auto oldChannels = inputChannels();
    const auto oldInstrument = getSourceInstrument();
    if (!PnStripSetInput(pelionDocument(), instID(), input))
        return false;
    // At the time of undo, the old source may be gone; then only its name is restored.
    registerUndo(
        [channel = self(this), old, oldName = sourceName()] {
            // This registers the opposite step in its turn. It also runs sourceDidChange(), which
            // may rewrite the name, so the old name is put back after it and not before.
            channel->setInput(old);
            channel->m_shared->sourceName = oldName;
            // Builds the name anew if the instrument is there, and leaves the restored one alone
            // if the strip still points to an instrument that cannot be found.
            channel->sourceDidChange();
        },
        tr("Change Input"));
    m_shared->storedReWireSourceIndex = -1;
    applyInputBypass();
    // inputChannels() and updateSignalFlowEverywhere() look channels up without creating them, so
    // the missing ones must be made first or the notifications would lack them.
    makeConnectedChannels();
    post(inputChangedNotification, {oldChannels, inputChannels()});
    updateSignalFlowEverywhere();
    sourceDidChange();
    // The old instrument may have lost an aux and the new one gained one, so the count of used
    // outputs is announced for both.
    for (const auto& instrument : {oldInstrument, getSourceInstrument()}) {
        if (instrument)
            instrument->channel()->announceDidChange("numUsedMultiOutputs");
    }
    return true;
}

void WsAbstractChannel::setBypassingInput(bool bypasses, InputBypass reason)
{
    // The reasons are bits in one mask, so taking one back leaves the bypass in force for the
    // others that are still set.
    if (bypasses)
        m_shared->inputBypasses |= unsigned(reason);
    else
        m_shared->inputBypasses &= ~unsigned(reason);
    applyInputBypass();
}

// ---- Instruments with several outputs ----

std::optional<qint32> WsAbstractChannel::sourceInstID() const
{
    const auto input = isAux() ? PnStripGetInput(pelionDocument(), instID()) : PnStripInput();
    return input.kind == PnStripInput::Instrument ? std::optional(input.index) : std::nullopt;
}

// Goes from the strip number in the document to the channel and from there to its instrument, and
// returns null if a step fails. The bus index is then -1, although the document may still hold a
// number for an instrument that is gone; sourceInstID() tells these cases apart.
std::shared_ptr<DfPlugIn> WsAbstractChannel::getSourceInstrument(int* outBusIndex) const
{
    const auto source = sourceInstID();
    const auto channel = source && mixerModel() ? mixerModel()->channelForInstID(*source) : nullptr;
    const auto instrument = channel ? channel->multiOutputInstrument() : nullptr;
    if (outBusIndex)
        *outBusIndex = instrument ? PnStripGetInput(pelionDocument(), instID()).outputBus : -1;
    return instrument;
}

bool WsAbstractChannel::setSourceInstrument(const std::shared_ptr<DfPlugIn>& instrument, int busIndex)
{
    if (!isAux())
        return false;
    // Removing the instrument leaves an input of another kind, such as a bus, as it is and counts
    // as success.
    if (!instrument)
        return !sourceInstID() || setInput({});
    const auto source = instrument->channel();
    // The document stores just a strip number and a bus, so the instrument must be the one that
    // getSourceInstrument() will find again from that number. Bus 0 is refused: with four output
    // buses, 1 to 3 are accepted.
    return source && source->document() == document() && source->multiOutputInstrument() == instrument && busIndex >= 1
        && busIndex < instrument->numOutputBusses() && setInput({PnStripInput::Instrument, source->instID(), busIndex});
}

bool WsAbstractChannel::isSourceValid() const
{
    int bus = -1;
    const auto instrument = getSourceInstrument(&bus);
    // The widths must match, so a stereo aux on a mono output bus is not valid.
    return instrument && instrument->numChannelsOfOutputBusAtIndex(bus) == numChannels();
}

// Refreshes the stored name in three cases: with an instrument and a bus name it is built from
// both, without an instrument number it is cleared, and with a number whose instrument cannot be
// found it stays, so that the user still sees what is missing.
void WsAbstractChannel::sourceDidChange()
{
    int bus = -1;
    const auto instrument = getSourceInstrument(&bus);
    const auto busName = instrument ? instrument->nameForOutputBusAtIndexAbbreviate(bus, true) : QString();
    if (!busName.isEmpty())
        m_shared->sourceName = instrument->channel()->labelAbbreviated(true) + ' ' + busName;
    else if (!sourceInstID())
        m_shared->sourceName.clear();
    post(sourceChangedNotification);
    // Other patches' auxes may have to play, or to stop playing.
    if (const auto engine = m_document ? m_document->corvinaEngine() : nullptr)
        engine->reconfigureNodes();
}

// Called when the instrument was added, removed or replaced. It may have no strip, so its number is taken from the
// identity.
void WsAbstractChannel::updateFedAuxes()
{
    const auto mixer = mixerModel();
    for (const auto& aux : mixer ? mixer->auxChannels() : WsChannels()) {
        // Compares numbers because getSourceInstrument() returns null once the instrument is
        // removed, and the auxes it fed could then not be recognised.
        if (aux->sourceInstID() == PnInstance(kPnInstStrip, index()))
            aux->sourceDidChange();
    }
}

int WsAbstractChannel::numMultiOutputs() const
{
    return multiOutputInstrument() ? multiOutputInstrument()->numOutputBusses() : 0;
}

QList<int> WsAbstractChannel::usedMultiOutputMask() const
{
    QList<int> used;
    // Without an instrument the list of auxes is empty. Otherwise the comparison below would take
    // two null pointers for a match.
    const auto mixer = multiOutputInstrument() ? mixerModel() : nullptr;
    for (const auto& aux : mixer ? mixer->auxChannels() : WsChannels()) {
        int bus = -1;
        // An aux can keep a bus that a replaced instrument no longer has, hence the upper limit.
        // Auxes on buses 3, 1 and 3 give the list 1, 3.
        if (aux->getSourceInstrument(&bus) == multiOutputInstrument() && bus < numMultiOutputs() && !used.contains(bus))
            used.append(bus);
    }
    std::ranges::sort(used);
    return used;
}

// ---- The output ----

std::optional<WsChannelRoute> WsAbstractChannel::getOutputIndex() const
{
    if (!hasAudioOutput())
        return std::nullopt;
    const auto output = PnStripGetOutput(pelionDocument(), instID());
    // A default route means that no output is chosen, while nullopt above means that the channel
    // cannot have one. AudibleWay relies on this difference.
    return output.kind == PnStripOutput::None ? WsChannelRoute()
                                              : WsChannelRoute {output.index, output.kind == PnStripOutput::Bus};
}

bool WsAbstractChannel::setOutputIndexIsBus(qint32 index, bool isBus, QString* error)
{
    if (!hasAudioOutput())
        return false;
    if (index < 0)
        return setOutput({});
    if (!isBus)
        return setOutput({PnStripOutput::Outputs, index});
    // The order matters: the range is checked before anything is created, and if the aux cannot be
    // made, the output stays as it was.
    return isBusIndex(index) && ensureAuxForBus(index, error) && setOutput({PnStripOutput::Bus, index});
}

bool WsAbstractChannel::setOutput(const PnStripOutput& output)
{
    const auto old = PnStripGetOutput(pelionDocument(), instID());
    if (output == old)
        return true;
    if (!PnStripSetOutput(pelionDocument(), instID(), output))
        return false;
    registerUndo([channel = self(this), old] { channel->setOutput(old); }, tr("Change Output"));
    // The bus or output channel must exist before the signal flow is worked out, since that search
    // creates nothing.
    makeConnectedChannels();
    updateSignalFlowEverywhere();
    postStateChange(WsChannelStateReason::OutputChanged);
    return true;
}

// Only called for the user's own changes: undo and redo restore the auxes themselves.
bool WsAbstractChannel::ensureAuxForBus(qint32 index, QString* error)
{
    // Without a node or a mixer there is no place for an aux. This counts as success, so the route
    // itself can still be set.
    if (!m_shared->shouldCreateSignalFlowAuxes || !parent() || !mixerModel())
        return true;
    const auto bus = mixerModel()->getChannelWithTypeIndexCreateIfMissing(WsChannelType::Bus, index, true, error);
    // An alias also plays into the auxes of its original's patch, but those of its own patch do not play there.
    const auto nodeOfOriginal = originalChannel()->parent();
    return bus && (nodeOfOriginal ? nodeOfOriginal : parent())->ensureAuxExistsForBus(bus, error);
}

QString WsAbstractChannel::nameForOutputBusAtIndex(qint32 index) const
{
    const auto mixer = mixerModel();
    if (!mixer)
        return {};
    // Asking for a name must not add a bus channel to the mixer, so nothing is created here.
    const auto bus = mixer->getChannelWithTypeIndexCreateIfMissing(WsChannelType::Bus, index, false);
    if (!bus)
        return mixer->nameForBusWithIndex(index);
    const auto auxes = parent() ? parent()->effectiveAuxesForBus(*bus) : WsChannels();
    // An aux of the concert, and its alias in a patch, are the same.
    const auto isFirst = [&](const auto& aux) { return aux->originalChannel() == auxes.first()->originalChannel(); };
    // If all auxes on the bus go back to one original, its name says more than the bus name. With
    // two different auxes, or none, the name of the bus is used.
    return !auxes.isEmpty() && std::ranges::all_of(auxes, isFirst) ? auxes.first()->name() : bus->name();
}

// ---- Sends ----

int WsAbstractChannel::numUsedSendSlots() const
{
    // Counts up to the last slot in use, gaps included: buses 5, -1, 7, -1 in four slots give 3.
    int count = numSendSlots();
    while (count > 0 && sendOutputIndexForSlot(count - 1) < 0)
        --count;
    return count;
}

qint32 WsAbstractChannel::sendOutputIndexForSlot(int slot) const
{
    return PnSendGet(pelionDocument(), instID(), slot).bus;
}

bool WsAbstractChannel::setSendOutputIndexForSlot(qint32 bus, int slot, QString* error)
{
    // A bus of -1 empties the slot and needs no aux. The mode of the slot is kept.
    return hasSendSlot(slot) && (bus == -1 || (isBusIndex(bus) && ensureAuxForBus(bus, error)))
        && setSend({bus, PnSend::Mode(sendModeForSlot(slot))}, slot);
}

SendMode WsAbstractChannel::sendModeForSlot(int slot) const
{
    // The two enums are converted by number, here and in the setters, so their values must stay in
    // step.
    return SendMode(PnSendGet(pelionDocument(), instID(), slot).mode);
}

bool WsAbstractChannel::setSendModeForSlot(SendMode mode, int slot)
{
    return hasSendSlot(slot) && mode >= SendMode::Pre && mode <= SendMode::PostPan
        && setSend({sendOutputIndexForSlot(slot), PnSend::Mode(mode)}, slot);
}

bool WsAbstractChannel::setSend(const PnSend& send, int slot)
{
    if (send == PnSendGet(pelionDocument(), instID(), slot))
        return true;
    setCompareActive(false);
    // Read only after the comparison has ended, because that may change the sends of the strip,
    // and undo must lead back to the state just before this edit.
    const auto old = PnSendGet(pelionDocument(), instID(), slot);
    const bool hasOtherBus = send.bus != old.bus;
    if (hasOtherBus)
        announceWillChange("numUsedSendSlots");
    const bool isSet = PnSendSet(pelionDocument(), instID(), slot, send);
    makeConnectedChannels();
    // Announced even if PnSendSet() failed, so that the announceWillChange() above has its
    // counterpart.
    if (hasOtherBus)
        announceDidChange("numUsedSendSlots");
    if (!isSet)
        return false;
    willEditStrip();
    registerUndo([channel = self(this), old, slot] { channel->setSend(old, slot); },
        hasOtherBus ? tr("Change Send") : tr("Change Send Mode"));
    updateSignalFlowEverywhere(true);
    post(hasOtherBus ? sendOutputChangedNotification : sendPropertyChangedNotification, {slot});
    postStateChange(WsChannelStateReason::SendChanged);
    return true;
}

float WsAbstractChannel::sendVolumeForSlot(int slot) const
{
    // The parameters of the slots follow one another, so the slot is added to the index of the
    // first. A slot that does not exist has volume 0.
    return hasSendSlot(slot) ? float(double(parameter(BaseplateParameter::SendVolume + slot)) / kPnVolumeMax) : 0;
}

bool WsAbstractChannel::setSendVolumeForSlot(float volume, int slot)
{
    return !std::isnan(volume)
        && setSendParameter(BaseplateParameter::SendVolume, slot, longVolumeFrom(volume), tr("Change Send Level"));
}

bool WsAbstractChannel::sendIsMutedForSlot(int slot) const
{
    return hasSendSlot(slot) && parameter(BaseplateParameter::SendMute + slot) != 0;
}

bool WsAbstractChannel::setSendMutedForSlot(bool muted, int slot)
{
    return setSendParameter(BaseplateParameter::SendMute, slot, muted, tr("Change Send Mute"));
}

bool WsAbstractChannel::setSendParameter(qint32 firstIndex, int slot, qint32 value, const QString& actionName)
{
    // Checked before the index is formed, since a wrong slot would reach into the parameters of
    // something else.
    if (!hasSendSlot(slot))
        return false;
    if (value == parameter(firstIndex + slot))
        return true;
    setCompareActive(false);
    // As in setSend(), the old value for undo is taken after the comparison has ended.
    const auto old = parameter(firstIndex + slot);
    if (!PnStripSetParam(pelionDocument(), instID(), -1, firstIndex + slot, value))
        return false;
    willEditStrip();
    registerUndo(
        [=, channel = self(this)] { channel->setSendParameter(firstIndex, slot, old, actionName); }, actionName);
    // Undoing a mute comes through here as well, so the setting also learns of that unmuting.
    if (firstIndex == BaseplateParameter::SendMute && !value)
        m_shared->setting->didUnmuteSend(*this, slot);
    sendPropertyDidChange(slot);
    savedValues::didEditStrip(*this, firstIndex + slot);
    return true;
}

void WsAbstractChannel::sendPropertyDidChange(int slot)
{
    post(sendPropertyChangedNotification, {slot});
    postStateChange(WsChannelStateReason::SendChanged);
}
