/*
 * Supplies a strip with what it displays, from the channel, the document's mixer model and the
 * state kept here. willDisplayInNode() decides whether the channel belongs to the shown node; the
 * number and the badges depend on that. Badges are a stored list that updateBadges() builds, while
 * the other values are fetched when the strip asks for them. Changes of the library indicator are
 * announced by a notification.
 */
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripController.h"

#include <QFileInfo>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mixer/Models/DeviceRoutes.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/WsMIDISourceController.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "pelionpro/core/Strips/PnEvent.h"

namespace {

// About 0.709 on the linear scale of send levels.
constexpr float originalSendVolume = 90.0F / 127;

}  // namespace

void WsChannelStripController::willDisplayInNode(const std::shared_ptr<WsAbstractNode>& node)
{
    m_node = node;
    // Must be set before updateBadges(), which reads it.
    m_isLocal = node && m_channel->parent() == node;
    updateBadges();
}

void WsChannelStripController::updateBadges()
{
    // The list is built anew in a fixed order: alias, tuning, then origin. A channel can have all
    // three.
    m_badges.clear();
    if (m_channel->isAlias())
        m_badges.push_back(m_channel->hasAudioInput() ? MixerImage::AudioAliasBadge : MixerImage::SoftwareAliasBadge);
    if (m_channel == m_mixerController.channelForTuning())
        m_badges.push_back(MixerImage::TuningBadge);
    const auto parent = m_channel->parent();
    // Only a channel that comes from another node shows its origin. The master and the channels of
    // a patch get no such badge.
    if (parent && !m_isLocal && !m_channel->isMaster() && !parent->isPatch())
        m_badges.push_back(parent->isConcert() ? MixerImage::ConcertBadge : MixerImage::SetBadge);
}

void WsChannelStripController::setLibraryIndicator(LibraryIndicator indicator)
{
    // Two indicators of type Setting are equal whatever their slots, so {Setting, -1} followed by
    // {Setting, 3} posts nothing.
    if (std::exchange(m_libraryIndicator, indicator) != indicator)
        NotificationCenter::defaultCenter().post(libraryIndicatorMovedNotification, this);
}

QString WsChannelStripController::channelStripTitle() const { return m_channel->channelStripTitle(); }
bool WsChannelStripController::isChannelStripDirty() const { return m_channel->isChannelStripDirty(); }

std::optional<LibraryIndicator> WsChannelStripController::getLibraryIndicator() const
{
    return m_channel->hasChannelStripSetting() ? std::optional(m_libraryIndicator) : std::nullopt;
}

WsChannelStripEditor& WsChannelStripController::currentEditor()
{
    return m_mixerController.editorForChannelStripDataSource(*this);
}

QString WsChannelStripController::numberString() const
{
    // Positions count from 0 in the node but from 1 on the strip.
    return m_isLocal ? QString::number(m_channel->indexInParent() + 1) : QString();
}

QString WsChannelStripController::iconImagePath() const
{
    return WsPreferences::getImagePathForIconID(m_channel->iconID());
}

float WsChannelStripController::alternateSendVolumeForSlot(int slot) const
{
    // Toggles between two levels: a send at 0.5 gets 90/127, one at exactly 90/127 gets 0. The
    // comparison is exact, so a level that is merely close counts as different.
    return sendVolumeForSlot(slot) == originalSendVolume ? 0 : originalSendVolume;
}

qint32 WsChannelStripController::alternateVolume() const { return kPnVolumeUnity; }

bool WsChannelStripController::multitimbralEnabled() const
{
    // A channel without a keyboard layer counts as not multitimbral.
    const auto layer = m_channel->keyboardLayer();
    return layer && layer->multitimbralEnabled();
}

// ---- Names ----

QString WsChannelStripController::nameForInputWithIndexNumChannelsAbbreviate(
    int index, int numChannels, bool abbreviate) const
{
    return m_channel->document()->mixerModel()->nameForAudioInputWithIndexNumChannelsAbbreviate(
        index, numChannels, abbreviate);
}

QString WsChannelStripController::nameForInputBusAtIndex(int index) const
{
    return m_channel->document()->mixerModel()->nameForBusWithIndex(index);
}

bool WsChannelStripController::isInputAvailable() const { return deviceRoutes::hasInput(*m_channel); }

bool WsChannelStripController::isOutputAvailable() const { return deviceRoutes::hasOutput(*m_channel); }

QString WsChannelStripController::nameForOutputWithIndexAbbreviate(int index, bool abbreviate) const
{
    return m_channel->document()->mixerModel()->nameForOutputWithIndexAbbreviate(index, abbreviate);
}

QString WsChannelStripController::nameForMIDIOutputPort(WsMIDIPortReference port) const
{
    return WsMIDIPortDisplayName(port);
}

QString WsChannelStripController::nameForMIDIChannelAbbreviatePort(
    int channel, bool abbreviate, WsMIDIPortReference port) const
{
    return WsMIDISourceController::nameForMIDIChannelAbbreviatePort(channel, abbreviate, port);
}
