/*
 * Maps the fixed controls of a mixer strip: solo, volume, mute, pan, expression, and the level and
 * mute of its sends. stripControlAt() sorts the parameter index into one of these kinds, from
 * which the value, range and texts are chosen. Sends are named after the bus that they feed; this
 * name is cached when the mapping wakes and renewed by notifications until it sleeps. The rest
 * adapts older archives, partly while decoding and partly in followChannel(), because some
 * decisions need the channel.
 */
#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"

#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Models/WsPanFormatter.h"
#include "corvina/Source/Mixer/Models/WsVolumeFormatter.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "platform/base/Log.h"
#include "platform/midi/Midi.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

enum class StripControl { Unknown, Solo, Volume, Mute, Pan, Expression, SendVolume, SendMute };

// The channel counts pan from its centre, while a mapping counts from 0. Adding 64 turns -64 into
// 0, 0 into 64 and 63 into 127; the texts subtract it again.
constexpr int32_t centeredPan = 64;
// The index of the sends' mutes in older versions, where a strip had eight plug-in slots.
constexpr int32_t formerSendMute = BaseplateParameter::SendMute - sendSlotCount;

// Each kind of send control has a block of consecutive indexes, one for each slot. The index after
// the last slot no longer belongs to it.
bool isSendFrom(int32_t first, int32_t index) { return index >= first && index < first + sendSlotCount; }

StripControl stripControlAt(int32_t index)
{
    switch (index) {
    case BaseplateParameter::Solo: return StripControl::Solo;
    case BaseplateParameter::Volume: return StripControl::Volume;
    case BaseplateParameter::Mute: return StripControl::Mute;
    case BaseplateParameter::Pan: return StripControl::Pan;
    case BaseplateParameter::Expression: return StripControl::Expression;
    default: break;
    }
    // The sends are tested after the single controls, because each of their kinds covers a block
    // of indexes rather than one.
    if (isSendFrom(BaseplateParameter::SendVolume, index))
        return StripControl::SendVolume;
    return isSendFrom(BaseplateParameter::SendMute, index) ? StripControl::SendMute : StripControl::Unknown;
}

// -1 for the other controls.
int sendSlotAt(int32_t index)
{
    // Level and mute of the same send give the same slot, counted from 0: SendVolume + 2 and
    // SendMute + 2 both give 2.
    for (const int32_t first : {BaseplateParameter::SendVolume, BaseplateParameter::SendMute}) {
        if (isSendFrom(first, index))
            return index - first;
    }
    return -1;
}

bool isVolumeAt(int32_t index)
{
    return index == BaseplateParameter::Volume || isSendFrom(BaseplateParameter::SendVolume, index);
}

}  // namespace

std::shared_ptr<WsBaseplateParameterMapping> WsBaseplateParameterMapping::mappingWithChannelParameterIndex(
    const std::shared_ptr<WsAbstractChannel>& channel, int32_t parameterIndex)
{
    return make<WsBaseplateParameterMapping>(channel, parameterIndex);
}

WsBaseplateParameterMapping::WsBaseplateParameterMapping(
    const std::shared_ptr<WsAbstractChannel>& channel, int32_t parameterIndex)
    : WsAbstractChannelParameterMapping(channel, parameterIndex)
{
}

std::shared_ptr<WsMutableBaseplateParameterMapping> WsBaseplateParameterMapping::mutableCopy() const
{
    // Goes through the copy constructor, so the editable copy has the channel and the saved value
    // but is not awake.
    return construct<WsMutableBaseplateParameterMapping>(*this);
}

// ---- Values ----

// For these three, the index is the controller number.
int32_t WsBaseplateParameterMapping::midiStatus() const
{
    const bool isController = index() == BaseplateParameter::Volume || index() == BaseplateParameter::Pan
        || index() == BaseplateParameter::Expression;
    return isController ? int32_t(midi::ControlChange) : int32_t(midi::SetParameter);
}

bool WsBaseplateParameterMapping::isSendMuteMapping() const
{
    return stripControlAt(index()) == StripControl::SendMute;
}

int32_t WsBaseplateParameterMapping::longValue() const
{
    const auto control = stripControlAt(index());
    const auto strip = channel();
    // Without a channel, pan shows its centre and the other controls 0. This return is also what
    // allows the cases below to use `strip` unchecked; an unknown index reaches only the last one,
    // which does not use it.
    if (!strip && control != StripControl::Unknown)
        return control == StripControl::Pan ? centeredPan : 0;
    switch (control) {
    case StripControl::Solo:
    // The comparison reduces the parameter to 0 or 1, to match the maximum of 1 for switches.
    case StripControl::Mute: return strip->parameter(index()) != 0;
    case StripControl::Volume: return strip->longVolume();
    case StripControl::Pan: return strip->intPan() + centeredPan;
    case StripControl::Expression: return strip->expression();
    // A strip can have fewer send slots than there are indexes. A slot that it lacks reads as 0
    // and is not looked up.
    case StripControl::SendVolume: return sendSlotAt(index()) < strip->numSendSlots() ? strip->parameter(index()) : 0;
    case StripControl::SendMute: return strip->sendIsMutedForSlot(sendSlotAt(index()));
    case StripControl::Unknown: break;
    }
    return -1;
}

int32_t WsBaseplateParameterMapping::currentValueToSave() const
{
    // While a pedal or button holds a value, the one to which it returns is saved, so that the
    // momentary value does not end up in the patch.
    if (const auto value = heldValueReturnsTo())
        return *value;
    // Expression is asked from the document as the strip's own value instead of through
    // longValue(). For other controls `strip` stays null, and they save their current value.
    const auto strip = index() == BaseplateParameter::Expression ? channel() : nullptr;
    const auto* document = strip ? strip->document() : nullptr;
    return document ? PnOwnExpression(document->pelionDocument(), strip->instID()) : longValue();
}

int32_t WsBaseplateParameterMapping::maxLongValue() const
{
    switch (stripControlAt(index())) {
    case StripControl::Solo:
    case StripControl::Mute:
    // Switches run from 0 to 1, and stringForLongValue() relies on this: it takes the maximum as
    // on.
    case StripControl::SendMute: return 1;
    case StripControl::Volume:
    // Volumes have a finer scale than seven bits. convertToV2MappingWithChannel() therefore widens
    // ranges that come from older archives.
    case StripControl::SendVolume: return kPnVolumeMax;
    default: return 127;
    }
}

int32_t WsBaseplateParameterMapping::defaultLongValue() const
{
    switch (stripControlAt(index())) {
    case StripControl::Volume:
    case StripControl::SendVolume: return kPnVolumeUnity;
    case StripControl::Pan: return centeredPan;
    // Expression starts fully open, at 127, and not at the default of the base class.
    case StripControl::Expression: return maxLongValue();
    default: return WsParameterMapping::defaultLongValue();
    }
}

uint32_t WsBaseplateParameterMapping::controlFlags() const
{
    return index() == BaseplateParameter::Pan ? uint32_t(ControlFlag::Centred) : 0;
}

// ---- Texts ----

QString WsBaseplateParameterMapping::name() const
{
    // The cache is empty until a send is found to feed a named bus. Other controls, and sends
    // without an output, get their name from the switch.
    if (const auto cached = m_cachedName.get(); !cached.isEmpty())
        return cached;
    switch (stripControlAt(index())) {
    case StripControl::Solo: return tr("Solo");
    case StripControl::Volume: return tr("Volume");
    case StripControl::Mute: return tr("Mute");
    case StripControl::Pan: return tr("Pan");
    case StripControl::Expression: return tr("Expression");
    // Slots count from 0 but are shown from 1, so slot 0 is called "Send 1".
    case StripControl::SendVolume: return tr("Send %1").arg(sendSlotAt(index()) + 1);
    case StripControl::SendMute: return tr("Send %1 Mute").arg(sendSlotAt(index()) + 1);
    case StripControl::Unknown: break;
    }
    return WsParameterMapping::name();
}

QString WsBaseplateParameterMapping::stringForLongValue(int32_t value) const
{
    switch (stripControlAt(index())) {
    // Only the maximum counts as on. Any other value shows the dashes.
    case StripControl::Solo: return value == maxLongValue() ? tr("Soloed") : tr("---");
    case StripControl::Mute:
    case StripControl::SendMute: return value == maxLongValue() ? tr("Muted") : tr("---");
    case StripControl::Volume:
    case StripControl::SendVolume: return WsVolumeParameterFormatter::sharedFormatter().stringForObjectValue(value);
    // The formatter expects pan around 0, so 64 is formatted as 0 and 127 as 63.
    case StripControl::Pan: return WsPanFormatter::sharedFormatter().stringForObjectValue(value - centeredPan);
    case StripControl::Expression: return QString::number(value);
    case StripControl::Unknown: break;
    }
    return QStringLiteral("");
}

QString WsBaseplateParameterMapping::editingStringForLongValue(int32_t value) const
{
    // Only the strip's volume and pan have a separate text for editing. The other controls,
    // including the levels of sends, are edited in the form in which they are shown.
    if (index() == BaseplateParameter::Volume)
        return WsVolumeParameterFormatter::sharedFormatter().editingStringForObjectValue(value);
    if (index() == BaseplateParameter::Pan)
        return WsPanFormatter::sharedFormatter().editingStringForObjectValue(value - centeredPan);
    return stringForLongValue(value);
}

bool WsBaseplateParameterMapping::canConvertStringValue() const
{
    // Expression is included although it has no formatter here: longValueForString() passes its
    // text to the base class.
    return isVolumeAt(index()) || index() == BaseplateParameter::Pan || index() == BaseplateParameter::Expression;
}

std::optional<int32_t> WsBaseplateParameterMapping::longValueForString(const QString& string) const
{
    const bool isPan = index() == BaseplateParameter::Pan;
    if (!isPan && !isVolumeAt(index()))
        return WsParameterMapping::longValueForString(string);
    // The cast gives both branches a common type, the base class Formatter. Without it, the two
    // unrelated formatter types could not stand in one conditional expression.
    const auto& formatter = isPan ? static_cast<const Formatter&>(WsPanFormatter::sharedFormatter())
                                  : WsVolumeParameterFormatter::sharedFormatter();
    const auto value = formatter.getObjectValueForString(string);
    // Reverses the shift of stringForLongValue(): a pan read as -10 becomes 54. Text that the
    // formatter rejects gives no value rather than 0.
    return value.isValid() ? std::optional(value.toInt() + (isPan ? centeredPan : 0)) : std::nullopt;
}

// ---- Following the channel ----

void WsBaseplateParameterMapping::followChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    // The exchange clears the flag, so the index is examined only at the first wake. This has to
    // precede the test for a send, because the old index does not count as one until it is fixed.
    if (std::exchange(m_shouldFixSendMuteMapping, false))
        fixSendMuteMapping(*channel);
    // The other controls have fixed names and need no notifications.
    if (sendSlotAt(index()) < 0)
        return;
    // The cache changes between the two announcements, so that observers can read the old name at
    // the first and the new one at the second.
    const auto rename = [this] {
        willChange("name");
        recacheName();
        didChange("name");
    };
    // The name of a send can change in three ways: by the signal flow, by the output chosen for
    // the send, and by the mixer's outputs themselves. The last is observed only if the channel
    // has a document with a mixer.
    auto& center = NotificationCenter::defaultCenter();
    keepWhileAwake(center.addObserver(WsAbstractChannel::signalFlowChangedNotification, channel, rename));
    keepWhileAwake(center.addObserver(WsAbstractChannel::sendOutputChangedNotification, channel, rename));
    if (const auto mixer = channel->document() ? channel->document()->mixerModel() : nullptr)
        keepWhileAwake(center.addObserver(WsMixerModel::outputsChangedNotification, mixer, rename));
    // Fills the cache for the first time. It comes after the index has been fixed, since the slot
    // is derived from it.
    recacheName();
}

void WsBaseplateParameterMapping::fixSendMuteMapping(const WsAbstractChannel& channel)
{
    // The former mutes lie one block below the present ones: formerSendMute + 2 gives send 2,
    // which becomes SendMute + 2.
    const int send = index() - formerSendMute;
    // The same index can also mean the bypass of a plug-in. If the send has no output, it is taken
    // as a bypass and stays as it is.
    if (channel.sendOutputIndexForSlot(send) == -1)
        return;
    logMessage("Fixing parameter mapping index for bypass %d -> send mute %d", index() - BaseplateParameter::Bypass + 1,
        send + 1);
    setParameterIndex(BaseplateParameter::SendMute + send);
}

void WsBaseplateParameterMapping::recacheName()
{
    const auto strip = channel();
    // -1 stands for a send without an output as well as for a missing channel. The bus name then
    // stays empty, so name() falls back to the number of the send, and `strip` is not used when it
    // is null.
    const auto bus = strip ? strip->sendOutputIndexForSlot(sendSlotAt(index())) : -1;
    const auto busName = bus == -1 ? QString() : strip->nameForOutputBusAtIndex(bus);
    m_cachedName = bus != -1 && isSendMuteMapping() ? tr("Mute %1").arg(busName) : busName;
}

// ---- Equality and archives ----

bool WsBaseplateParameterMapping::isEqual(const Object& other) const
{
    // Another kind of channel mapping can have the same channel, slot and index, so the type has
    // to match too.
    return dynamic_cast<const WsBaseplateParameterMapping*>(&other)
        && WsAbstractChannelParameterMapping::isEqual(other);
}

// Old mutes of sends get their new index while they are already in the node's table. So both indexes must have the same
// hash.
size_t WsBaseplateParameterMapping::hash() const
{
    // Adding the block size to a former index gives the present one: formerSendMute + 1 and
    // SendMute + 1 hash alike. A bypass in that block shares its hash with a mute, but isEqual()
    // still compares the indexes.
    return hashOfChannelID() + size_t(index()) + (isSendFrom(formerSendMute, index()) ? sendSlotCount : 0);
}

void WsBaseplateParameterMapping::convertToV2MappingWithChannel(const WsAbstractChannel& channel)
{
    if (isVolumeAt(index())) {
        // Former volume ranges have seven bits. Each bound is limited to 0 to 127 before it is
        // widened to the scale that volumes use now.
        const auto widened = [](int32_t bound) { return CEv::fromValue7(std::clamp(bound, 0, 127)); };
        // Read before the high bound changes, so that both results are derived from the range as
        // it was archived.
        const auto low = rangeLow();
        // Only bounds that were set are converted. The others stay unset, so no fixed range is
        // added to the mapping.
        if (isRangeHighSet())
            setRangeHigh(widened(rangeHigh()));
        if (isRangeLowSet())
            setRangeLow(widened(low));
    }
    WsAbstractChannelParameterMapping::convertToV2MappingWithChannel(channel);
}

void WsBaseplateParameterMapping::encodeWithCoder(Coder& coder) const
{
    WsAbstractChannelParameterMapping::encodeWithCoder(coder);
    coder.encodeBoolForKey(isSendMuteMapping(), "isSendMuteMapping");
}

std::shared_ptr<Object> WsBaseplateParameterMapping::initWithCoder(Coder& coder)
{
    const auto decoded = WsAbstractChannelParameterMapping::initWithCoder(coder);
    // A mapping without the identity that its version calls for is given up here too, before its
    // index is used.
    if (!decoded)
        return nullptr;
    // Only marks the mapping. Whether the index means a mute or a bypass depends on the outputs of
    // the channel's sends, which are known when the mapping wakes.
    m_shouldFixSendMuteMapping = coder.versionForClassName("WsBaseplateParameterMapping") < 1
        && coder.versionForClassName("WsChannelParameterMapping") < 1 && isSendFrom(formerSendMute, index());
    // A mapping that was sent to all channels has no single strip as its target. A MIDI mapping is
    // returned in place of this object, so callers must use the result and not the object that
    // they called.
    if (!coder.decodeBoolForKey("sendsToAllChannels"))
        return decoded;
    // Built from the index that has just been decoded: its low byte becomes the data byte, and
    // midiStatus() chooses the status from the same index.
    auto controller = WsController::controllerFromStatusData(midiStatus(), index() & 0xFF);
    controller.setIsBaseplate(true);
    return WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(uint32_t(-1), controller);
}
