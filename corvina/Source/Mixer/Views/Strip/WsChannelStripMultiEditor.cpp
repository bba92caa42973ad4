/*
 * Carries each change of the current channel over to the other selected channels that pass a
 * filter. Every override runs the base class for the current channel and handles the others
 * itself. For volume, pan, expression and send levels, the start function records where each
 * channel begins, the setters shift the others by the same distance, and stopTracking() drops the
 * record. The start function must therefore come before the setters of a drag.
 */
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripMultiEditor.h"

#include <algorithm>

#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "pelionpro/core/Strips/PnEvent.h"

namespace {

bool isNotMaster(WsChannelType type) { return type != WsChannelType::Master; }

}  // namespace

// The range limits only the other strips during a drag. With no filter, volume also reaches a
// selected master.
const WsChannelStripMultiEditor::Value WsChannelStripMultiEditor::volumeValue {"longVolume", 0, kPnVolumeMax, nullptr};
const WsChannelStripMultiEditor::Value WsChannelStripMultiEditor::panValue {"intPan", -64, 63, isNotMaster};
const WsChannelStripMultiEditor::Value WsChannelStripMultiEditor::expressionValue {
    "expression", 0, 127, ::hasExpression};

WsChannels WsChannelStripMultiEditor::otherSelectedChannels(Filter filter, bool matchesNumChannels) const
{
    auto channels = mixerController().selectedChannels();
    // If the current channel is not part of the selection, the change stays with it alone and the
    // selection is left as it is.
    if (!channels.removeOne(currentChannel()))
        return {};
    channels.removeIf([&](const auto& channel) {
        return (filter && !filter(channel->type()))
            || (matchesNumChannels && channel->numChannels() != currentChannel()->numChannels());
    });
    return channels;
}

// ---- Routing ----

void WsChannelStripMultiEditor::changeInputIndex(int tag)
{
    // The others are chosen before the base class acts, so channel counts are compared with the
    // current channel as it was before the change. A negative index skips that comparison, so mono
    // and stereo strips both follow.
    const auto input = WsMixerViewController::getIOIndexFromTag(tag);
    const auto others = otherSelectedChannels(whoCanHear(input), input.index >= 0);
    WsChannelStripEditor::changeInputIndex(tag);
    setInputOfChannelsFromTag(others, tag);
}

void WsChannelStripMultiEditor::changeSource(int tag, const WsAbstractNode& node)
{
    const auto others = otherSelectedChannels([](WsChannelType type) { return type == WsChannelType::Aux; }, true);
    WsChannelStripEditor::changeSource(tag, node);
    setSourceOfChannelsFromTag(others, tag, node);
}

void WsChannelStripMultiEditor::changeOutputIndex(int tag)
{
    WsChannelStripEditor::changeOutputIndex(tag);
    setOutputOfChannelsFromTag(otherSelectedChannels(::hasAudioOutput), tag);
}

void WsChannelStripMultiEditor::setNumChannels(int count)
{
    // Channel counts are not compared here, because strips with a different count are the ones
    // that need the change.
    const auto others = otherSelectedChannels(::hasInputStream);
    WsChannelStripEditor::setNumChannels(count);
    setNumChannelsOfChannels(others, count);
}

// ---- Values ----

void WsChannelStripMultiEditor::startTracking(const Value& value)
{
    // The list is fixed for the whole drag, so a later change of the selection does not affect
    // which strips move.
    m_isTracking = true;
    m_trackingStart = currentChannel()->valueForKey(value.key).toInt();
    m_tracked.clear();
    for (const auto& channel : otherSelectedChannels(value.filter))
        m_tracked.push_back({channel, double(channel->valueForKey(value.key).toInt())});
}

void WsChannelStripMultiEditor::setOthers(const Value& value, int number)
{
    if (!m_isTracking) {
        for (const auto& channel : otherSelectedChannels(value.filter))
            channel->setValueForKey(number, value.key);
        return;
    }
    for (const auto& [channel, start] : m_tracked) {
        // Working from the start value, not the last one, is what keeps the differences. If pan is
        // dragged from 10 to 30, a strip that began at 50 would get 70 and stops at 63; back at 20
        // it gets 60.
        const double moved = std::clamp<double>(start + number - m_trackingStart, value.minimum, value.maximum);
        channel->setValueForKey(int(moved), value.key);
    }
}

void WsChannelStripMultiEditor::stopTracking()
{
    m_isTracking = false;
    m_tracked.clear();
    WsChannelStripEditor::stopTracking();
}

void WsChannelStripMultiEditor::startTrackingVolume()
{
    WsChannelStripEditor::startTrackingVolume();
    startTracking(volumeValue);
}

void WsChannelStripMultiEditor::setVolume(qint32 volume)
{
    WsChannelStripEditor::setVolume(volume);
    setOthers(volumeValue, volume);
}

void WsChannelStripMultiEditor::startTrackingPan()
{
    WsChannelStripEditor::startTrackingPan();
    startTracking(panValue);
}

void WsChannelStripMultiEditor::setPan(int pan)
{
    WsChannelStripEditor::setPan(pan);
    setOthers(panValue, pan);
}

void WsChannelStripMultiEditor::startTrackingExpressionValue()
{
    WsChannelStripEditor::startTrackingExpressionValue();
    startTracking(expressionValue);
}

void WsChannelStripMultiEditor::setExpression(int expression)
{
    WsChannelStripEditor::setExpression(expression);
    setOthers(expressionValue, expression);
}

void WsChannelStripMultiEditor::startTrackingSendVolumeForSlot(int slot)
{
    WsChannelStripEditor::startTrackingSendVolumeForSlot(slot);
    m_isTracking = true;
    m_trackingStart = currentChannel()->sendVolumeForSlot(slot);
    // Strips without a destination in this slot are left out.
    m_tracked.clear();
    for (const auto& channel : otherSelectedChannels(::hasSends))
        if (channel->sendOutputIndexForSlot(slot) >= 0)
            m_tracked.push_back({channel, channel->sendVolumeForSlot(slot)});
}

// Only a drag changes the other strips, as their levels may be very different.
bool WsChannelStripMultiEditor::setSendVolumeForSlot(float volume, int slot)
{
    if (!WsChannelStripEditor::setSendVolumeForSlot(volume, slot))
        return false;
    // The slot must be the one given when the drag started, as the recorded levels belong to it.
    // If the current send goes from 0.25 to 0.5, another that began at 0.875 stops at 1.
    for (const auto& [channel, start] : m_tracked)
        channel->setSendVolumeForSlot(float(std::clamp(start + volume - m_trackingStart, 0.0, 1.0)), slot);
    return true;
}

void WsChannelStripMultiEditor::setMuted(bool muted)
{
    WsChannelStripEditor::setMuted(muted);
    for (const auto& channel : otherSelectedChannels())
        channel->setMuted(muted);
}

void WsChannelStripMultiEditor::setSoloedExclusively(bool soloed, bool exclusively)
{
    WsChannelStripEditor::setSoloedExclusively(soloed, exclusively);
    // Passing an exclusive solo on to the others would undo its effect.
    if (exclusively)
        return;
    for (const auto& channel : otherSelectedChannels(isNotMaster))
        channel->setSoloed(soloed);
}
