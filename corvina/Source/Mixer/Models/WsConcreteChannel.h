// A channel that owns a strip in the engine framework. Created by the mixer model. Main thread only.
//
// The number of the strip is derived from the channel's identity, so that the channels of a loaded concert find theirs.
#pragma once

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/model/archives/Coder.h"

class WsUnarchiverDelegate;

class WsConcreteChannel : public WsAbstractChannel {
public:
    // The default colour and icon.
    static QColor defaultColorForType(WsChannelType type);
    static int defaultIconIDForType(WsChannelType type);
    // The type of channel that the data of a setting is for; empty if the data is not a setting.
    static std::optional<WsChannelType> channelTypeForChannelStripDataDocument(
        const QByteArray& data, const ConcertDocument* document);

    using WsAbstractChannel::WsAbstractChannel;
    void init() override;

    // Connects the channel to its strip in the project, or creates one; after deleteStrip() the deleted strip is
    // restored with all settings. False if there can be no more strips.
    bool createStrip();
    void deleteStrip();

    // Writes the strip's settings, for copies and imports.
    static void encodeStrip(const WsAbstractChannel& channel, Coder& coder);
    static bool hasArchivedStrip(Coder& coder);

    // When a concert is loaded, its channels use the strips in the concert's project. A missing strip is restored from
    // the archive if possible, and the reader is notified. Copied and imported channels get new strips with the
    // archived settings, and throw WsConcreteChannelCreateException if there can be no more. If the reader asks for
    // aliases, reading returns an alias of the archived channel, provided that this is still in the mixer.
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    void restoreStrip(Coder& coder, WsUnarchiverDelegate& delegate);
    void decodeStrip(Coder& coder);
    void decodeNewChannel(Coder& coder, WsUnarchiverDelegate& delegate);
    void decodeSource(Coder& coder, WsUnarchiverDelegate& delegate);

    std::vector<uint8_t> m_stripData;  // for a strip that is still to be created
    std::optional<PnStripInput> m_stripInput; // of a deleted strip: its data does not include an instrument as source
};

// The text is for the user. The reader of the archive must undo the current undo group, to remove the channels that
// were read before.
class WsConcreteChannelCreateException : public ArchiveError {
public:
    using ArchiveError::ArchiveError;
};
