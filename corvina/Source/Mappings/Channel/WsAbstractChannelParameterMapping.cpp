/*
 * Ties a mapping to a mixer channel through a weak pointer and through the channel's identity,
 * which remains when the pointer is cleared. awakeInChannel() compares the identity, stores the
 * channel, starts the observations and lets the subclass adapt before the input controller is
 * reset. sleepInChannel() undoes this but keeps the identity for the archive and the next wake. A
 * saved value is held both as a number and as a controller position; the position is derived again
 * at each wake, when index and range are settled.
 */
#include "corvina/Source/Mappings/Channel/WsAbstractChannelParameterMapping.h"

#include "corvina/Source/Foundation/WsTypeAdditions.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/Archives/WsArchiverDelegate.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "platform/base/Log.h"
#include "platform/model/archives/Coder.h"

WsAbstractChannelParameterMapping::WsAbstractChannelParameterMapping(
    const std::shared_ptr<WsAbstractChannel>& channel, int32_t parameterIndex)
    : m_channel(channel), m_parameterIndex(parameterIndex)
{
    if (satisfied(channel != nullptr, "newChannel"))
        m_channelID = channel->channelID();
}

// The atomic members are loaded one by one because they cannot be copied. The saved controller
// position is left out: awakeInChannel() derives it again from the saved value.
WsAbstractChannelParameterMapping::WsAbstractChannelParameterMapping(const WsAbstractChannelParameterMapping& other)
    : WsParameterMapping(other),
      WsChannelBasedParameterMapping(other),
      m_channelID(other.m_channelID),
      m_channel(other.m_channel),
      m_parameterIndex(other.m_parameterIndex.load()),
      m_savedValue(other.m_savedValue.load()),
      m_hasSavedValue(other.m_hasSavedValue.load())
{
}

void WsAbstractChannelParameterMapping::teardown()
{
    if (m_isAwake)
        logText("Deallocated channel mapping while awake in channel.");
    // The callbacks capture `this`, so they must end before the mapping does.
    m_observations.clear();
}

int32_t WsAbstractChannelParameterMapping::destination() const
{
    const auto target = channel();
    // -1 means that there is no channel, either because the mapping sleeps or because the channel
    // is gone.
    return target ? target->instID() : -1;
}

std::optional<int32_t> WsAbstractChannelParameterMapping::heldValueReturnsTo() const
{
    const auto target = channel();
    // Without a channel or a document there is no held value to look up, which gives the same
    // empty result as when nothing is held.
    const auto* document = target ? target->document() : nullptr;
    return document ? PnHeldValueReturnsTo(document->pelionDocument(), target->instID(), slot(), index())
                    : std::nullopt;
}

QString WsAbstractChannelParameterMapping::targetName() const
{
    const auto target = channel();
    return target ? target->name() : QString();
}

void WsAbstractChannelParameterMapping::storeChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    m_channel = std::weak_ptr(channel);
    // With null, only the pointer is cleared. The identity stays, so a sleeping mapping can still
    // be compared, hashed and archived.
    if (channel)
        m_channelID = channel->channelID();
}

std::shared_ptr<WsMapping> WsAbstractChannelParameterMapping::copyForChannel(
    const std::shared_ptr<WsAbstractChannel>& channel) const
{
    auto copy = std::static_pointer_cast<WsAbstractChannelParameterMapping>(distinctCopy());
    // Gives the copy the identity of the new channel too. With null, it would keep the identity of
    // this mapping.
    copy->storeChannel(channel);
    copy->setGraphPresetPath(graphPresetPath());
    copy->setRelationType(relationType());
    return copy;
}

void WsAbstractChannelParameterMapping::awakeInChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    // Waking again in the same channel changes nothing. A different channel is reported below and
    // then replaces the former one.
    if (!satisfied(channel != nullptr, "theChannel") || (m_isAwake && this->channel() == channel))
        return;
    const auto id = channelID();
    // Compared before storeChannel() overwrites the identity. A difference is only reported: the
    // mapping then belongs to the new channel.
    satisfied(!id || id->isEqual(*channel->channelID()), "!channelID || [theChannel.channelID isEqual:channelID]");
    if (m_isAwake)
        logText("Already awake in channel");
    // Drops what is left from another channel, before new observations are added to the same list.
    m_observations.clear();
    storeChannel(channel);
    m_isAwake = true;
    // Both texts are derived from the channel's name, so they are announced together, before and
    // after the change.
    keepWhileAwake(channel->observe(
        "name",
        [this](const Change&) {
            didChange("targetName");
            didChange("channelStripName");
        },
        [this] {
            willChange("targetName");
            willChange("channelStripName");
        }));
    // A subclass may change the parameter index here, and the range can depend on it. So this
    // comes before the controller is reset and the saved value is converted.
    followChannel(channel);
    resetInputController();
    if (m_hasSavedValue)
        setSavedValue(m_savedValue);
}

void WsAbstractChannelParameterMapping::sleepInChannel()
{
    // The exchange clears the flag and tells whether it was set. A second call is logged, and the
    // rest does no harm when repeated.
    if (!m_isAwake.exchange(false))
        logText("Already sleeping in channel");
    m_observations.clear();
    storeChannel(nullptr);
}

void WsAbstractChannelParameterMapping::setSavedValue(int32_t value)
{
    const auto least = float(minLongValue());
    const float span = float(maxLongValue()) - least;
    WsController input;
    // The position is the share of the range: 32 in a range from 0 to 128 gives 0.25. A range with
    // a single value gives 0 instead of a division by zero.
    input.setObjectValue(span == 0 ? 0 : (float(value) - least) / span);
    m_savedValue = value;
    setSavedInputValue(input);
    // Set last, so that a thread that sees the flag for the first time also finds the value.
    m_hasSavedValue = true;
}

void WsAbstractChannelParameterMapping::convertToV2MappingWithChannel(const WsAbstractChannel& channel)
{
    m_channelID = channel.channelID();
}

bool WsAbstractChannelParameterMapping::hasSameChannelID(const WsAbstractChannelParameterMapping& other) const
{
    return ObjectRef(channelID()) == ObjectRef(other.channelID());
}

size_t WsAbstractChannelParameterMapping::hashOfChannelID() const
{
    const auto id = channelID();
    return id ? id->hash() : 0;
}

bool WsAbstractChannelParameterMapping::isEqual(const Object& other) const
{
    const auto* mapping = dynamic_cast<const WsAbstractChannelParameterMapping*>(&other);
    // hash() leaves out the slot. Mappings that differ only in it share a hash and are told apart
    // here.
    return mapping && index() == mapping->index() && slot() == mapping->slot() && hasSameChannelID(*mapping);
}

void WsAbstractChannelParameterMapping::encodeWithCoder(Coder& coder) const
{
    if (!dynamic_cast<WsArchiverDelegate*>(coder.delegate()))
        logText("Missing archiver delegate");
    WsParameterMapping::encodeWithCoder(coder);
    coder.encodeObjectForKey(channelID(), "channelID");
    encodeLongForKey(coder, m_parameterIndex, "parameterIndex_1");
    encodeLongForKey(coder, m_savedValue, "kSavedValueKey");
    coder.encodeBoolForKey(m_hasSavedValue, "kHasSavedValueKey");
}

std::shared_ptr<Object> WsAbstractChannelParameterMapping::initWithCoder(Coder& coder)
{
    const int formerVersion = coder.versionForClassName("WsChannelParameterMapping");
    // The identity is expected from version 1 of this class, or from version 2 of the class that
    // was archived before it. Older mappings get theirs from convertToV2MappingWithChannel().
    const bool hasIdentity = coder.versionForClassName("WsAbstractChannelParameterMapping") >= 1 || formerVersion >= 2;
    if (hasIdentity) {
        m_channelID = coder.decodeObjectForKey<WsChannelID>("channelID");
        if (!channelID()) {
            logText("Missing channelID");
            return nullptr;
        }
    }
    // The key depends on the version too: the former class used the new key from version 1, one
    // version before it stored an identity.
    m_parameterIndex =
        decodeLongForKey(coder, hasIdentity || formerVersion == 1 ? "parameterIndex_1" : "parameterIndex");
    // Only the number is restored here. Its controller position follows when the mapping wakes.
    m_savedValue = decodeLongForKey(coder, "kSavedValueKey");
    m_hasSavedValue = coder.decodeBoolForKey("kHasSavedValueKey");
    return WsParameterMapping::initWithCoder(coder);
}
