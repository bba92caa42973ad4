// The mixer's representation of a channel: the data that its strip reads, plus the badges and the library indicator.
// The mixer keeps one for each channel that it has ever shown. Main thread only.
#pragma once

#include <vector>

#include "corvina/Source/Mixer/Views/Strip/WsChannelStripDataSource.h"
#include "platform/model/values/Object.h"

class WsMixerViewController;

// The getters ask the channel at each call, so a strip reads present values without being told of
// changes here. Three things are stored instead and have to be kept up to date: whether the
// channel is local, the badges, and the library indicator.
class WsChannelStripController : public Object, public WsChannelStripDataSource {
public:
    // Posted with this controller as the sender, so that an observer can tell which strip to
    // update.
    static constexpr NotificationName<> libraryIndicatorMovedNotification {
        "Channel Strip Library Indicator Moved Notification"};

    // The mixer must outlive this object.
    WsChannelStripController(const std::shared_ptr<WsAbstractChannel>& channel, WsMixerViewController& mixerController)
        : m_channel(channel), m_mixerController(mixerController)
    {
    }

    // The channel stays the same for the whole life of the controller.
    const std::shared_ptr<WsAbstractChannel>& channel() const { return m_channel; }

    // Call before the mixer shows this node.
    void willDisplayInNode(const std::shared_ptr<WsAbstractNode>& node);
    // Call again when the alias state, the channel for tuning or the parent changes: the badges
    // are a snapshot and do not follow by themselves.
    void updateBadges();
    // Posts libraryIndicatorMovedNotification.
    void setLibraryIndicator(LibraryIndicator indicator);

    // Returns the mixer's editor after asking for it on behalf of this strip, so the call itself
    // can change which strip is being edited.
    WsChannelStripEditor& currentEditor() override;
    WsChannelType type() const override { return m_channel->type(); }
    qint32 index() const override { return m_channel->index(); }
    QString name() const override { return m_channel->name(); }
    QColor color() const override { return m_channel->color(); }
    QString numberString() const override;
    QString labelAbbreviated(bool abbreviated) const override { return m_channel->labelAbbreviated(abbreviated); }
    WsGroupingPart groupingPart() const override { return m_channel->groupingPart(); }
    QString iconImagePath() const override;
    int countOfBadges() const override { return int(m_badges.size()); }
    // An index outside of 0 to countOfBadges() - 1 throws std::out_of_range; a negative one
    // becomes a huge size_t and throws too.
    MixerImage imageIDForBadgeAtIndex(int index) const override { return m_badges.at(size_t(index)); }

    QString channelStripTitle() const override;
    bool isChannelStripDirty() const override;
    std::optional<LibraryIndicator> getLibraryIndicator() const override;

    int numInsertSlots() const override { return m_channel->numberOfSlots(); }
    int numUsedPlugInSlots() const override { return m_channel->numUsedPlugInSlots(); }
    int plugInSlotBase() const override { return m_channel->plugInSlotBase(); }
    std::shared_ptr<DfPlugIn> currentPlugInForSlot(int slot) const override
    {
        return m_channel->currentPlugInForSlot(slot);
    }
    // Passes false, so that displaying a strip does not insert an equalizer. The editor's
    // slotForEQCreateIfMissing() is the variant that does.
    int slotForEQ() const override { return m_channel->slotForEQCreateIfMissing(false); }
    QList<QPointF> EQPathPointsForSlot(int slot) const override { return m_channel->EQPathPointsForSlot(slot); }

    int numSendSlots() const override { return m_channel->numSendSlots(); }
    int numUsedSendSlots() const override { return m_channel->numUsedSendSlots(); }
    qint32 sendOutputIndexForSlot(int slot) const override { return m_channel->sendOutputIndexForSlot(slot); }
    float sendVolumeForSlot(int slot) const override { return m_channel->sendVolumeForSlot(slot); }
    float alternateSendVolumeForSlot(int slot) const override;
    SendMode sendModeForSlot(int slot) const override { return m_channel->sendModeForSlot(slot); }
    bool sendIsMutedForSlot(int slot) const override { return m_channel->sendIsMutedForSlot(slot); }

    std::optional<WsChannelRoute> getInputIndex() const override { return m_channel->getInputIndex(); }
    QString nameForInputWithIndexNumChannelsAbbreviate(int index, int numChannels, bool abbreviate) const override;
    QString nameForInputBusAtIndex(int index) const override;
    QString sourceName() const override { return m_channel->sourceName(); }
    bool isInputAvailable() const override;
    std::optional<WsChannelRoute> getOutputIndex() const override { return m_channel->getOutputIndex(); }
    bool isOutputAvailable() const override;
    QString nameForOutputWithIndexAbbreviate(int index, bool abbreviate) const override;
    QString nameForOutputBusAtIndex(int index) const override { return m_channel->nameForOutputBusAtIndex(index); }
    int numChannels() const override { return m_channel->numChannels(); }
    bool canCreateMultiOutputAux() const override
    {
        // The extra 1 is the output that the instrument's own channel plays. With 4 outputs and 2
        // auxes, 3 < 4 allows another; with 3 auxes, 4 < 4 does not.
        return m_channel->numUsedMultiOutputs() + 1 < m_channel->numMultiOutputs();
    }
    // Needs at least one aux that the instrument feeds, since the channel's own output cannot be
    // deleted this way.
    bool canDeleteMultiOutputAux() const override { return m_channel->numUsedMultiOutputs() > 0; }

    WsMIDIPortReference MIDIOutputPort() const override { return m_channel->MIDIOutputPort(); }
    QString nameForMIDIOutputPort(WsMIDIPortReference port) const override;
    int MIDIOutputChannel() const override { return m_channel->MIDIOutputChannel(); }
    QString nameForMIDIChannelAbbreviatePort(int channel, bool abbreviate, WsMIDIPortReference port) const override;
    bool multitimbralEnabled() const override;

    int numLevels() const override { return m_channel->numLevels(); }
    float levelAtIndex(int index) const override { return m_channel->levelAtIndex(index); }
    float peakLevelAtIndex(int index) const override { return m_channel->peakLevelAtIndex(index); }
    float msecProcessingDelay() const override { return m_channel->msecProcessingDelay(); }
    bool shouldInhibitExternalUpdates() const override { return m_channel->shouldInhibitExternalUpdates(); }

    int expression() const override { return m_channel->expression(); }
    int pan() const override { return m_channel->intPan(); }
    // The centre, in the same units as pan().
    int alternatePan() const override { return 0; }
    qint32 volume() const override { return m_channel->longVolume(); }
    qint32 alternateVolume() const override;
    bool isMuted() const override { return m_channel->isMuted(); }
    bool isSoloed() const override { return m_channel->isSoloed(); }

private:
    // Shared ownership: the channel lives at least as long as its controller, even after it has
    // left its node.
    const std::shared_ptr<WsAbstractChannel> m_channel;
    // A plain reference, used for the channel for tuning and the shared editor.
    WsMixerViewController& m_mixerController;
    std::weak_ptr<WsAbstractNode> m_node;
    // Written by willDisplayInNode(). Until its first call the channel counts as foreign and has
    // no number.
    bool m_isLocal = false;  // the channel belongs to the shown node
    // Filled by updateBadges(); the strip reads it by index, so the order here is the order of the
    // indexes.
    std::vector<MixerImage> m_badges;
    // Starts as the setting of the whole strip, with slot -1. It is kept for each channel, but
    // getLibraryIndicator() hides it if the channel has no settings.
    LibraryIndicator m_libraryIndicator;
};
