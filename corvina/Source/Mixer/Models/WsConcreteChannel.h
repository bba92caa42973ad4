// A channel with a strip of its own in the engine framework. The mixer model makes them. Main thread only.
//
// The number of the strip follows from the channel's identity, so that a concert's channels find their strips again.
#pragma once

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/model/archives/Coder.h"

class WsUnarchiverDelegate;

class WsConcreteChannel : public WsAbstractChannel {
public:
    // What channels look like before the user has chosen.
    static QColor defaultColorForType(WsChannelType type);
    static int defaultIconIDForType(WsChannelType type);
    // The type of channel that a strip setting is for; none for what is no setting.
    static std::optional<WsChannelType> channelTypeForChannelStripDataDocument(
        const QByteArray& data, const ConcertDocument* document);

    using WsAbstractChannel::WsAbstractChannel;
    void init() override;

    // Takes the strip that the project holds for the channel, or makes one: a new one, or that which deleteStrip() took
    // away, with all its settings. False when there can be no further strip.
    bool createStrip();
    void deleteStrip();

    // Writes the settings of a channel's strip, for a copy or an import.
    static void encodeStrip(const WsAbstractChannel& channel, Coder& coder);
    static bool hasArchivedStrip(Coder& coder);

    // Channels of a concert take the strips that the concert's project holds for them; what it lacks comes from the
    // archive, if that has it, and the reader is told. Copied and imported ones get new
    // strips with the archived settings, and throw WsConcreteChannelCreateException when there can be no more.
    // Where aliases are asked for, reading returns an alias of the archived channel, if the mixer still has that.
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    void restoreStrip(Coder& coder, WsUnarchiverDelegate& delegate);
    void decodeStrip(Coder& coder);
    void decodeNewChannel(Coder& coder, WsUnarchiverDelegate& delegate);
    void decodeSource(Coder& coder, WsUnarchiverDelegate& delegate);

    std::vector<uint8_t> m_stripData;  // of a strip that is to be made
    std::optional<PnStripInput> m_stripInput; // of a deleted one: strip data names no instrument as source
};

// The text is for the user. Who reads the archive takes back the channels that were read before, with the undo group.
class WsConcreteChannelCreateException : public ArchiveError {
public:
    using ArchiveError::ArchiveError;
};
