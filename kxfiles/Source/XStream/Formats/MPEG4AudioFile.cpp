/*
 * Reads and writes the sound track of an MPEG-4 movie as packets, where packet n is the track's
 * sample n + 1. Opening parses the movie, picks the first sound track, and takes format, cookie,
 * valid range and packet sizes from it. A new file starts as a movie with an empty track; the
 * first packets written create its media from the format and the cookie, so both must be set
 * before. The movie goes to the data source only in Close. m_isNew separates the two modes:
 * packets can be read only from an opened file and written only to a new one.
 */
#include "kxfiles/Source/XStream/Formats/MPEG4AudioFile.h"

#include <utility>

#include "kxfiles/Source/MP4/MP4Movie.h"
#include "kxfiles/Source/MP4/MP4Track.h"
#include "kxfiles/Source/XStream/Formats/LosslessCookie.h"
#include "kxfiles/Source/XStream/Utility/CAChannelLayout.h"
#include "platform/audio/codecs/AudioFormats.h"
#include "platform/audio/codecs/AudioSpecificConfig.h"

using bytes::fourCC;

namespace {

constexpr uint32_t kSoundHandler = fourCC("soun");
constexpr uint32_t kM4A = fourCC("m4af");
constexpr uint32_t kFlagsOfAAC = 2;
// This rate and the bit rate below are required on opening, unless the caller passes
// kXStreamAcceptsAnyMovie.
constexpr uint32_t kOnlyRate = 44100;
constexpr uint32_t kLowestBitRate = 64000;
constexpr uint32_t kFramesOfAAC = 1024;

}  // namespace

MPEG4AudioFile::MPEG4AudioFile(uint32_t fileType) : XStreamFile(fileType) {}
MPEG4AudioFile::~MPEG4AudioFile() = default;

bool MPEG4AudioFile::IsDataFormatSupported(const AudioStreamBasicDescription& format) const
{
    return (format.formatID == kFormatAAC && format.formatFlags == kFlagsOfAAC)
        || (m_fileType == kM4A && format.formatID == kFormatLossless);
}

// ---- Opening

OSStatus MPEG4AudioFile::OpenFromDataSource(uint32_t flags, uint32_t permissions)
{
    // Nothing is parsed without the right to read, yet opening succeeds. The movie's properties
    // and packets are not loaded then.
    if (!(permissions & kXStreamRead))
        return 0;
    m_acceptsAny = flags & kXStreamAcceptsAnyMovie;
    const OSStatus status = parseMovie();
    if (status != 0)
        m_movie.reset();
    return status;
}

OSStatus MPEG4AudioFile::parseMovie()
{
    // The order of the steps matters: findSound sets the track and media that the others use, and
    // readValidFrames needs the sample rate from the description. Only the first sample
    // description of the track is used.
    std::vector<uint8_t> entry;
    if (const OSStatus status =
            MP4MovieOpenWithDataSource(m_movie, m_path, *DataSource(), m_acceptsAny ? uint32_t(kMP4AnyContent) : 0))
        return status;
    if (const OSStatus status = findSound())
        return status;
    if (const OSStatus status = MP4MediaGetSampleDescription(*m_media, 1, entry))
        return status;
    const auto type = bytes::loadBig<uint32_t>(&entry[4]);
    const OSStatus status = type == kFormatLossless ? readLosslessDescription(entry)
        : type == fourCC("mp4a")                    ? readAACDescription()
                                                    : refuse(XStreamRefusal::Codec);
    if (status != 0)
        return status;
    readValidFrames();
    return countPackets();
}

// Finds the first sound track.
OSStatus MPEG4AudioFile::findSound()
{
    for (uint32_t index = 1; MP4MovieGetIndexedTrack(*m_movie, index, m_track) == MP4ErrNone; ++index) {
        uint32_t handlerType = 0;
        // A track whose media cannot be had ends the search; later tracks are not tried.
        if (MP4TrackGetMedia(*m_track, m_media) != MP4ErrNone)
            break;
        if (MP4MediaGetHandlerDescription(*m_media, handlerType) == MP4ErrNone && handlerType == kSoundHandler)
            return 0;
    }
    // The status from refuse is not passed on: the caller gets kXStreamUnspecified.
    refuse(XStreamRefusal::NoSound);
    return kXStreamUnspecified;
}

OSStatus MPEG4AudioFile::readLosslessDescription(std::span<const uint8_t> entry)
{
    // The format comes from the configuration atom, not from the fixed fields of the entry, where
    // toSampleEntry writes the same channels and bits for any sound.
    const auto description = losslesscookie::describe(entry);
    if (!description)
        return kXStreamUnsupportedFormat;
    if (description->format.sampleRate != kOnlyRate && !m_acceptsAny)
        return refuse(XStreamRefusal::SampleRate);
    m_magicCookie = losslesscookie::fromSampleEntry(entry);
    if (description->layoutTag)
        setLayoutTag(*description->layoutTag);
    return UpdateDataFormat(description->format);
}

OSStatus MPEG4AudioFile::readAACDescription()
{
    constexpr size_t kAtomHeaderSize = 12;
    MP4DecoderSettings settings;
    if (const OSStatus status = MP4MediaGetDecoderConfig(*m_media, 1, settings))
        return status;
    // The lower of the two counts, so a rate left at 0 also leads to refusal: a maximum of 128000
    // with an average of 0 gives 0.
    if (std::min(settings.maxBitrate, settings.avgBitrate) < kLowestBitRate && !m_acceptsAny)
        return refuse(XStreamRefusal::BitRate);
    if (const OSStatus status = MP4MediaGetSampleDescriptionESD(*m_media, 1, m_magicCookie))
        return status;
    // Without the atom's header, the cookie begins with the ES descriptor. The two parsers below
    // need it so, and so does prepareWriting when the cookie is given to a new file.
    m_magicCookie.erase(m_magicCookie.begin(), m_magicCookie.begin() + kAtomHeaderSize);

    audioformat::ESDescriptorInfo info;
    CABitReader reader(m_magicCookie);
    const auto stream = audioformat::describeESDescriptor(m_magicCookie);
    // Two results are needed: `stream` has the rate to check and the channel layout, `info` the
    // decoder's configuration from which the data format is made.
    if (audioformat::ParseESDescriptor(reader, info) != 0 || !stream)
        return refuse(XStreamRefusal::Codec);
    if (stream->format.sampleRate != kOnlyRate && !m_acceptsAny)
        return refuse(XStreamRefusal::SampleRate);
    setLayoutTag(stream->layoutTag);
    return UpdateDataFormat(audioformat::DescriptionFromAudioSpecificConfig(info.decoder.audio));
}

void MPEG4AudioFile::setLayoutTag(uint32_t tag)
{
    // Only the fixed part of the layout is kept, cut or filled with zeros to
    // sizeof(AudioChannelLayout), so the property has the same size for every tag.
    const CAChannelLayout layout {AudioChannelLayoutTag(tag)};
    m_channelLayout.assign(layout.Bytes().begin(), layout.Bytes().end());
    m_channelLayout.resize(sizeof(AudioChannelLayout));
}

OSStatus MPEG4AudioFile::countPackets()
{
    const auto* sizes = m_media->mediaInformation->sampleTable->sampleSizeAtom;
    if (!sizes)
        return MP4ErrNotFound;
    // The atom has either one size for all samples or a list with a size of 0 here, so one of the
    // two parts adds nothing. A list of 300, 400 and 350 gives 1050 bytes and a largest packet of
    // 400. The product of two 32-bit numbers fits in 64 bits.
    uint64_t numBytes = uint64_t(sizes->sampleSize) * sizes->sampleCount;
    m_maxPacketSize = sizes->sampleSize;
    for (const uint32_t size : sizes->entrySizes) {
        numBytes += size;
        m_maxPacketSize = std::max(m_maxPacketSize, size);
    }
    SetNumPackets(sizes->sampleCount);
    SetNumBytes(int64_t(std::min<uint64_t>(numBytes, INT64_MAX)));  // a damaged file can state any size
    return 0;
}

// ---- Which frames are sound

void MPEG4AudioFile::readValidFrames()
{
    // The one edit that has content; empty ones are passed over. Where no single range can be
    // derived, m_validFrames stays unset, and frameCount finds the length in another way.
    const MP4EditListAtom::Edit* edit = nullptr;
    if (!m_track->editList())
        return;
    for (const auto& candidate : m_track->editList()->edits()) {
        if (edit && !candidate.isEmpty())
            return;  // the sound has several parts, which one range cannot describe
        if (!candidate.isEmpty())
            edit = &candidate;
        if (edit && edit->duration == 0)
            break;  // a movie in fragments: the edit extends to the end of the last one
    }
    uint32_t movieTimeScale = 0, mediaTimeScale = 0, total = 0;
    MP4MovieGetTimeScale(*m_movie, movieTimeScale);
    MP4MediaGetTimeScale(*m_media, mediaTimeScale);
    MP4MediaGetDecodeDuration(*m_media, total);
    const auto rate = uint32_t(m_dataFormat.sampleRate);
    // The movie's time scale and the rate are divisors, so they must not be 0. A frame must also
    // be a whole number of media units, or the start of the edit could not be converted exactly.
    if (!edit || edit->mediaTime >= total || movieTimeScale == 0 || rate == 0 || mediaTimeScale % rate != 0)
        return;
    // With spectral band replication, the media counts the frames that come out of the decoder: twice as many.
    const uint32_t unitsOfFrame = std::max(mediaTimeScale / rate, 1U);
    // From media units to frames: at a rate of 22050 and a time scale of 44100, a frame has 2
    // units, and an edit that starts at 2112 skips 1056 frames.
    const int64_t first = edit->mediaTime / unitsOfFrame, left = total / unitsOfFrame - first;
    // The edit's duration is rounded to the movie's coarse units: one that leaves out less than such a unit goes to the
    // end.
    const double framesOfUnit = double(rate) / movieTimeScale;
    const double wanted = double(edit->duration) * framesOfUnit;
    // With 600 units per second at 44100 Hz, a unit is 73.5 frames. If 100000 frames are left, a
    // duration of 1360 gives 99960, less than a unit short, and all 100000 are valid. A duration
    // of 1350 gives 99225, and the other 775 are the remainder.
    const auto valid = edit->duration == 0 || wanted + framesOfUnit > double(left) ? left : int64_t(wanted);
    // The frames skipped at both ends are stored in 32 bits. A range that is empty or does not fit
    // is dropped.
    if (valid > 0 && std::max(first, left - valid) <= INT32_MAX)
        m_validFrames = {valid, int32_t(first), int32_t(left - valid)};
}

// Unknown values are estimated: most encoders add the same number of frames.
int64_t MPEG4AudioFile::frameCount()
{
    constexpr int64_t kPacketsAddedToAAC = 2, kFramesAddedToAAC = 322, kFramesAddedToLossless = 1370;
    uint32_t duration = 0;
    if (m_validFrames)
        return m_validFrames->validFrames;
    const bool isLossless = m_dataFormat.formatID == kFormatLossless;
    // The duration is used as a number of frames, which holds where the time scale is the sample
    // rate, as prepareWriting sets it.
    if (isLossless && m_media && MP4MediaGetDecodeDuration(*m_media, duration) == MP4ErrNone && duration > 0)
        return duration;
    if (m_acceptsAny)  // other encoders may add less, and the end of the sound must not be cut off
        return GetNumPackets() * m_dataFormat.framesPerPacket;
    const int64_t packets = GetNumPackets() - (isLossless ? 0 : kPacketsAddedToAAC);
    const int64_t added = isLossless ? kFramesAddedToLossless : kFramesAddedToAAC;
    // 100 AAC packets of 1024 frames give 98 * 1024 - 322 = 100030. For 2 packets the result would
    // be negative, so it becomes 0.
    return std::max<int64_t>(packets * m_dataFormat.framesPerPacket - added, 0);
}

// ---- Packets

OSStatus MPEG4AudioFile::ReadBytes(XStreamAccess, int64_t, std::span<uint8_t>, uint32_t& numBytes)
{
    // Sound is reached by packet only, so reading and writing by bytes both fail and report 0
    // bytes.
    numBytes = 0;
    return kXStreamUnspecified;
}

OSStatus MPEG4AudioFile::WriteBytes(XStreamAccess, int64_t, std::span<const uint8_t>, uint32_t& numBytes)
{
    numBytes = 0;
    return kXStreamUnspecified;
}

OSStatus MPEG4AudioFile::ReadPackets(XStreamAccess, PacketRead& read)
{
    // The count is cleared first, so that every early return reports no packets.
    const uint32_t wanted = std::exchange(read.numPackets, 0);
    read.numBytes = 0;
    if (!m_media || m_isNew || read.startPacket < 0)
        return kFileBadParameter;
    if (read.startPacket >= GetNumPackets())
        return kFileEnd;
    const auto available = uint32_t(std::min<int64_t>(wanted, GetNumPackets() - read.startPacket));
    size_t position = 0;
    uint32_t count = 0;
    for (; count < available; ++count) {
        MP4Sample sample;
        // Samples are numbered from 1, packets from 0.
        const auto number = uint32_t(read.startPacket + count + 1);
        const auto room = read.buffer.subspan(position);
        const OSStatus status = MP4MediaGetSample(*m_media, number, room, sample);
        // The next packet does not fit: those before it are still returned. With room for 1000
        // bytes and packets of 400, 380 and 390, the caller gets two packets and 780 bytes. The
        // size is compared because the same status could have another cause.
        if (status == MP4ErrBadArgument && sample.size > room.size())
            break;
        // Any other error fails the whole read, and both counts stay 0 even if earlier packets are
        // already in the buffer.
        if (status != 0)
            return status;
        if (read.descriptions)
            read.descriptions[count] = {int64_t(position), 0, sample.size};
        position += sample.size;
    }
    // Not even the first packet fits. Success with 0 packets would leave the caller no reason to
    // bring a larger buffer.
    if (count == 0 && available > 0)
        return kXStreamWrongSize;
    read.numPackets = count;
    read.numBytes = uint32_t(position);
    return 0;
}

// ---- Writing

OSStatus MPEG4AudioFile::Create(
    const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags, uint32_t permissions)
{
    // The base class goes first: the movie is then built for the file that it has created.
    const OSStatus status = XStreamFile::Create(path, format, flags, permissions);
    return status != 0 ? status : InitializeDataSource();
}

OSStatus MPEG4AudioFile::InitializeDataSource()
{
    // The track gets no media yet. That needs the sample rate and the cookie, which can still be
    // changed until the first packets are written.
    m_isNew = true;
    const auto create = m_fileType == kM4A ? MP4MovieCreateM4A : MP4MovieCreate;
    if (const OSStatus status = create(m_movie, {.objectDescriptorID = 1}))
        return status;
    if (const OSStatus status = MP4MovieNewTrack(*m_movie, MP4TrackAtom::kAudio, m_track))
        return status;
    return MP4TrackAddToMovieIOD(*m_track);
}

OSStatus MPEG4AudioFile::WritePackets(XStreamAccess, PacketWrite& write)
{
    const uint32_t count = std::exchange(write.numPackets, 0);
    if (!m_movie || !m_isNew || !write.descriptions)
        return kFileBadParameter;
    // Samples are only added at the end, so a write must start exactly where the last one ended.
    if (write.startPacket != GetNumPackets())
        return kFileFailed;
    if (count == 0)
        return 0;
    std::vector<uint8_t> data, description;
    std::vector<uint32_t> sizes, durations;
    for (const auto& packet : std::span(write.descriptions, count)) {
        // The size is subtracted from the length instead of added to the offset, so that a huge
        // offset cannot overflow. For 100 bytes of data and a packet of 40, offsets up to 60 pass;
        // a packet larger than the data leaves a negative limit and fails.
        if (packet.startOffset < 0 || packet.startOffset > std::ssize(write.data) - int64_t(packet.dataByteSize))
            return kXStreamInvalidPacket;
        const auto content = write.data.subspan(size_t(packet.startOffset), packet.dataByteSize);
        // The packets are put together without gaps, since the batch describes them by their sizes
        // alone.
        data.insert(data.end(), content.begin(), content.end());
        sizes.push_back(packet.dataByteSize);
        durations.push_back(framesIn(content));
    }
    // Only the batch that creates the media has a sample description; later ones pass an empty
    // one.
    if (!m_media)
        if (const OSStatus status = prepareWriting(description))
            return status;
    const MP4SampleBatch batch {.count = count, .durations = durations, .sizes = sizes, .description = description};
    if (const OSStatus status = MP4MediaAddSamples(*m_media, batch, data))
        return status;
    // The counts change only after the samples have been added. The next write is checked against
    // them.
    m_maxPacketSize = std::max(m_maxPacketSize, std::ranges::max(sizes));
    SetNumPackets(GetNumPackets() + count);
    SetNumBytes(GetNumBytes() + std::ssize(data));
    write.numPackets = count;
    return 0;
}

uint32_t MPEG4AudioFile::framesIn(std::span<const uint8_t> packet) const
{
    // A lossless packet can state its own number of frames, so each one is asked; AAC packets all
    // count the same.
    if (m_dataFormat.formatID == kFormatLossless)
        return losslesscookie::framesIn(packet);
    return m_dataFormat.framesPerPacket > 0 ? m_dataFormat.framesPerPacket : kFramesOfAAC;
}

OSStatus MPEG4AudioFile::prepareWriting(std::vector<uint8_t>& description)
{
    const auto sampleRate = uint32_t(m_dataFormat.sampleRate);
    if (m_magicCookie.empty())
        return kXStreamUnsupportedFormat;  // without it, the file could not be decoded
    // With the sample rate as time scale, a media unit is one frame, and the durations from
    // framesIn can be used as they are.
    if (const OSStatus status = MP4TrackNewMedia(*m_track, m_media, kSoundHandler, sampleRate))
        return status;
    if (m_dataFormat.formatID == kFormatLossless) {
        description = losslesscookie::toSampleEntry(m_magicCookie, sampleRate);
        return 0;
    }
    MP4InputStream stream(m_magicCookie);
    std::unique_ptr<MP4Descriptor> cookie;
    if (const OSStatus status = MP4ParseDescriptor(stream, cookie))
        return status;
    // The cookie must be an ES descriptor. Of its contents, only the decoder's part goes into the
    // new sample description.
    const auto* descriptor = dynamic_cast<const MP4ES_Descriptor*>(cookie.get());
    if (!descriptor || !descriptor->decoderConfig)
        return kXStreamUnsupportedFormat;
    const auto& config = *descriptor->decoderConfig;
    MP4DecoderSettings settings {.objectType = config.objectTypeIndication,
        .streamType = config.streamType,
        .bufferSize = config.bufferSizeDB * 2,
        .maxBitrate = config.maxBitrate,
        .avgBitrate = config.avgBitrate};
    if (config.decoderSpecificInfo)
        if (const OSStatus status = config.decoderSpecificInfo->serialise(settings.decoderSpecificInfo))
            return status;
    return MP4TrackNewSampleDescription(*m_track, description, 1, settings);
}

OSStatus MPEG4AudioFile::Close()
{
    // The media exists only after a write has begun, so a new file without packets gets no movie.
    const bool wasWritten = m_movie && m_media && m_isNew;
    const OSStatus written = wasWritten ? finishMovie() : 0;
    // Track and media were taken from the movie, so they are cleared before it is released.
    m_media = nullptr;
    m_track = nullptr;
    m_movie.reset();
    // The base class closes last, as finishMovie still needs the data source. It is called even
    // after a failed write, whose status is then the one returned.
    const OSStatus closed = XStreamFile::Close();
    return written != 0 ? written : closed;
}

OSStatus MPEG4AudioFile::finishMovie()
{
    uint64_t duration = 0;
    int32_t trackStart = 0, firstFrame = 0;
    if (const OSStatus status = MP4MediaEndEdits(*m_media))
        return status;
    if (const OSStatus status = MP4MediaGetDuration(*m_media, duration))
        return status;
    if (m_validFrames && m_validFrames->validFrames > 0) {
        // An edit excludes the frames that the encoder has added. It is exact if the movie's time unit is a frame.
        m_movie->movieAtom->movieHeader->timeScale = uint32_t(m_dataFormat.sampleRate);
        // The edit stores only start and length; readValidFrames gets the remainder back from the
        // total. With 434 packets of 1024 frames, 2112 priming and 441000 valid frames, that is
        // 444416 - 2112 - 441000 = 1304.
        duration = uint64_t(m_validFrames->validFrames);
        firstFrame = m_validFrames->primingFrames;
        constexpr int32_t kAtEnd = -1;  // creates an edit even if the sound starts with the first frame
        trackStart = kAtEnd;
    }
    if (const OSStatus status = MP4TrackInsertMedia(*m_track, trackStart, firstFrame, duration, 1))
        return status;
    return MP4MovieWriteToDataSource(*m_movie, *DataSource());
}

// ---- Properties

OSStatus MPEG4AudioFile::GetPropertyInfo(uint32_t id, XStreamPropertyInfo& info)
{
    switch (id) {
    case kXStreamPacketTableInfo:
        info = {sizeof(XStreamPacketTableInfo), m_isNew};
        // An opened file has this property only if its edit list gave a single range. A new file
        // always has it, and only there can it be set.
        return !m_isNew && !m_validFrames ? OSStatus(kXStreamUnsupportedProperty) : 0;
    case kXStreamByteCount:
    case kXStreamPacketCount: info = {sizeof(int64_t), false}; return 0;
    default: return XStreamFile::GetPropertyInfo(id, info);
    }
}

OSStatus MPEG4AudioFile::GetProperty(uint32_t id, XStreamPropertyCell cell)
{
    switch (id) {
    case kXStreamFrameCount: return cell.put(frameCount());
    case kXStreamPacketTableInfo:
        if (m_validFrames)
            return cell.put(*m_validFrames);
        // Until a range is set, a new file counts all frames of its packets as valid.
        return !m_isNew ? OSStatus(kXStreamUnsupportedProperty)
                        : cell.put(XStreamPacketTableInfo {GetNumPackets() * m_dataFormat.framesPerPacket, 0, 0});
    default: return XStreamFile::GetProperty(id, cell);
    }
}

OSStatus MPEG4AudioFile::SetProperty(uint32_t id, std::span<const uint8_t> data)
{
    if (id == kXStreamDataFormat || id == kXStreamMagicCookie)
        return XStreamFile::SetProperty(id, data);
    if (id != kXStreamPacketTableInfo || !m_isNew)
        return kXStreamUnsupportedProperty;
    return xstream::withValue<XStreamPacketTableInfo>(data, [this](const auto& info) {
        // The three numbers must add up to the packets written so far, so the range is to be set
        // after the last packet. The check is not repeated when more are written.
        const int64_t total = GetNumPackets() * m_dataFormat.framesPerPacket;
        if (info.validFrames < 0 || info.primingFrames < 0
            || info.remainderFrames != total - info.validFrames - info.primingFrames)
            return OSStatus(kFileBadParameter);
        m_validFrames = info;
        return OSStatus(0);
    });
}

OSStatus MPEG4AudioFile::GetMagicCookieDataInfo(XStreamPropertyInfo& info)
{
    info = {uint32_t(m_magicCookie.size()), true};
    return 0;
}

OSStatus MPEG4AudioFile::GetMagicCookieData(std::vector<uint8_t>& cookie)
{
    cookie = m_magicCookie;
    return 0;
}

OSStatus MPEG4AudioFile::SetMagicCookieData(std::span<const uint8_t> cookie)
{
    // Once there is a media, the cookie has been used for the sample description, or was read from
    // it, and a new one would no longer match.
    if (m_media)
        return kXStreamUnspecified;
    m_magicCookie.assign(cookie.begin(), cookie.end());
    // The layout belongs to the cookie before. It stays empty unless the new one is a lossless
    // cookie with a layout atom, and the layout property is then unsupported.
    m_channelLayout.clear();
    if (const auto lossless = losslesscookie::describe(cookie); lossless && lossless->layoutTag)
        setLayoutTag(*lossless->layoutTag);
    return 0;
}

OSStatus MPEG4AudioFile::GetChannelLayoutInfo(XStreamPropertyInfo& info)
{
    info = {uint32_t(m_channelLayout.size()), false};
    return m_channelLayout.empty() ? OSStatus(kXStreamUnsupportedProperty) : 0;
}

OSStatus MPEG4AudioFile::GetChannelLayout(std::vector<uint8_t>& layout)
{
    layout = m_channelLayout;
    return layout.empty() ? OSStatus(kXStreamUnsupportedProperty) : 0;
}

// ---- Blobs

OSStatus MPEG4AudioFile::GetBlobCount(uint32_t type, uint32_t& count)
{
    // Blobs are the user data of the movie, so they need a movie that is open or being written.
    return m_movie ? MP4MovieGetUserDataEntryCount(*m_movie, type, count) : kFileBadParameter;
}

OSStatus MPEG4AudioFile::GetBlobTypeCount(uint32_t& count)
{
    return m_movie ? MP4MovieGetUserDataTypeCount(*m_movie, count) : kFileBadParameter;
}

OSStatus MPEG4AudioFile::GetBlobSize(uint32_t type, uint32_t index, uint32_t& size)
{
    std::vector<uint8_t> data;
    // Blobs are counted from 0, user data items from 1. The size is found by fetching the whole
    // item.
    const OSStatus status = m_movie ? MP4MovieGetUserDataItem(*m_movie, type, index + 1, data) : kFileBadParameter;
    size = uint32_t(data.size());
    return status;
}

OSStatus MPEG4AudioFile::ReadBlob(uint32_t type, uint32_t index, XStreamPropertyCell cell)
{
    std::vector<uint8_t> data;
    const OSStatus status = m_movie ? MP4MovieGetUserDataItem(*m_movie, type, index + 1, data) : kFileBadParameter;
    return status != 0 ? status : cell.putBytes(data);
}

OSStatus MPEG4AudioFile::WriteBlob(uint32_t type, uint32_t, std::span<const uint8_t> data)
{
    // The index is ignored: the data is added as a further item and replaces none. It reaches the
    // file when Close writes the movie, so only in a new file that has packets.
    return m_movie ? MP4MovieAddUserDataItem(*m_movie, type, data) : kFileBadParameter;
}
