// The read-only interface between a mixer strip and its channel; changes go through the editor. Units are those of
// ChannelParameters.h and WsAbstractChannel.h. Main thread only.
#pragma once

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Views/Strip/WsMixerResourceProvider.h"

class WsChannelStripEditor;

// What the library shows: the setting of the whole strip, or a plug-in.
struct LibraryIndicator {
    enum Type { Setting = 0, PlugIn = 1 };
    Type type = Setting;
    int slot = -1;

    friend bool operator==(const LibraryIndicator& a, const LibraryIndicator& b)
    {
        return a.type == b.type && (a.type == Setting || a.slot == b.slot);
    }
};

class WsChannelStripDataSource {
public:
    virtual ~WsChannelStripDataSource() = default;

    // All strips of a mixer share one editor, which can be switched to another strip at any time. So do not store it:
    // call this for each change.
    virtual WsChannelStripEditor& currentEditor() = 0;

    virtual WsChannelType type() const = 0;
    virtual qint32 index() const = 0;
    virtual QString name() const = 0;
    virtual QColor color() const = 0;
    // The position in the shown node; empty for a channel of another node.
    virtual QString numberString() const = 0;
    virtual QString labelAbbreviated(bool abbreviated) const = 0;
    virtual WsGroupingPart groupingPart() const = 0;
    // Empty if the channel has no icon.
    virtual QString iconImagePath() const = 0;
    virtual int countOfBadges() const = 0;
    virtual MixerImage imageIDForBadgeAtIndex(int index) const = 0;

    // The name of the loaded setting, or "Manual"; empty without a setting.
    virtual QString channelStripTitle() const = 0;
    virtual bool isChannelStripDirty() const = 0;
    // Empty for a channel without settings.
    virtual std::optional<LibraryIndicator> getLibraryIndicator() const = 0;

    virtual int numInsertSlots() const = 0;
    virtual int numUsedPlugInSlots() const = 0;
    virtual int plugInSlotBase() const = 0;
    virtual std::shared_ptr<DfPlugIn> currentPlugInForSlot(int slot) const = 0;
    // WsAbstractChannel::noSlot if there is no EQ.
    virtual int slotForEQ() const = 0;
    virtual QList<QPointF> EQPathPointsForSlot(int slot) const = 0;

    virtual int numSendSlots() const = 0;
    virtual int numUsedSendSlots() const = 0;
    virtual qint32 sendOutputIndexForSlot(int slot) const = 0;
    virtual float sendVolumeForSlot(int slot) const = 0;
    // The original level; or silence if the send already has the original level.
    virtual float alternateSendVolumeForSlot(int slot) const = 0;
    virtual SendMode sendModeForSlot(int slot) const = 0;
    virtual bool sendIsMutedForSlot(int slot) const = 0;

    virtual std::optional<WsChannelRoute> getInputIndex() const = 0;
    virtual QString nameForInputWithIndexNumChannelsAbbreviate(int index, int numChannels, bool abbreviate) const = 0;
    virtual QString nameForInputBusAtIndex(int index) const = 0;
    // The instrument's bus or ReWire source that feeds the channel; empty for other inputs.
    virtual QString sourceName() const = 0;
    // False if the instrument or the input of the audio interface that feeds the channel is missing.
    virtual bool isInputAvailable() const = 0;
    virtual std::optional<WsChannelRoute> getOutputIndex() const = 0;
    // False if the audio interface lacks these outputs.
    virtual bool isOutputAvailable() const = 0;
    virtual QString nameForOutputWithIndexAbbreviate(int index, bool abbreviate) const = 0;
    virtual QString nameForOutputBusAtIndex(int index) const = 0;
    virtual int numChannels() const = 0;
    virtual bool canCreateMultiOutputAux() const = 0;
    virtual bool canDeleteMultiOutputAux() const = 0;

    virtual WsMIDIPortReference MIDIOutputPort() const = 0;
    virtual QString nameForMIDIOutputPort(WsMIDIPortReference port) const = 0;
    virtual int MIDIOutputChannel() const = 0;
    virtual QString nameForMIDIChannelAbbreviatePort(int channel, bool abbreviate, WsMIDIPortReference port) const = 0;
    virtual bool multitimbralEnabled() const = 0;

    virtual int numLevels() const = 0;
    virtual float levelAtIndex(int index) const = 0;
    virtual float peakLevelAtIndex(int index) const = 0;
    virtual float msecProcessingDelay() const = 0;
    // True while the channel itself changes its plug-ins: do not read their values meanwhile.
    virtual bool shouldInhibitExternalUpdates() const = 0;

    virtual int expression() const = 0;
    virtual int pan() const = 0;
    virtual int alternatePan() const = 0;
    virtual qint32 volume() const = 0;
    virtual qint32 alternateVolume() const = 0;
    virtual bool isMuted() const = 0;
    virtual bool isSoloed() const = 0;
};
