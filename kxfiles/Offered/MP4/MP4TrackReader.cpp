#include "kxfiles/Offered/MP4/MP4TrackReader.h"

#include "kxfiles/Source/MP4/MP4Movie.h"
#include "kxfiles/Source/MP4/MP4ObjectDescriptorStream.h"

using bytes::fourCC;

MP4Err MP4CreateTrackReader(MP4TrackAtom& track, std::unique_ptr<MP4TrackReader>& reader)
{
    MP4MediaAtom* media = nullptr;
    if (const MP4Err error = MP4TrackGetMedia(track, media))
        return error;
    std::unique_ptr<MP4TrackReader> made(new MP4TrackReader(track, *media));
    const MP4Err error = made->start();
    if (error == MP4ErrNone)
        reader = std::move(made);
    return error;
}

MP4TrackReader::~MP4TrackReader()
{
    if (m_media.mediaInformation)
        m_media.mediaInformation->closeDataHandler();
}

MP4Err MP4TrackReader::start()
{
    uint32_t handlerType = 0;
    if (const MP4Err error = MP4MediaGetHandlerDescription(m_media, handlerType))
        return error;
    m_rewritesCommands = handlerType == fourCC("odsm");
    if (const MP4Err error = MP4MediaCheckDataReferences(m_media))
        return error;
    if (!m_track.editList())
        return MP4MediaGetSampleCount(m_media, m_stretch.lastSample);
    m_numEdits = uint32_t(m_track.editList()->edits().size());
    return loadEdit();
}

MP4Err MP4TrackReader::loadEdit()
{
    uint32_t movieTimeScale = 0, mediaTimeScale = 0, sampleCount = 0;
    if (!m_track.movie)
        return MP4ErrNotFound;
    if (const MP4Err error = MP4MovieGetTimeScale(*m_track.movie, movieTimeScale))
        return error;
    if (const MP4Err error = MP4MediaGetTimeScale(m_media, mediaTimeScale))
        return error;
    if (const MP4Err error = MP4MediaGetSampleCount(m_media, sampleCount))
        return error;
    if (movieTimeScale == 0)
        return MP4ErrNotFound;

    uint64_t start = 0;
    const auto& edits = m_track.editList()->edits();
    m_track.editList()->getEdit(m_edit, start);
    for (; m_edit <= m_numEdits && edits[m_edit - 1].isEmpty(); ++m_edit)
        start += edits[m_edit - 1].duration;
    if (m_edit > m_numEdits)
        return MP4ErrNotFound;
    const auto* edit = &edits[m_edit - 1];
    const auto inMediaUnits = [&](uint64_t time) { return time * mediaTimeScale / movieTimeScale; };
    m_stretch = {.trackStart = inMediaUnits(start),
        .mediaStart = uint64_t(edit->mediaTime),
        .trackEnd = inMediaUnits(start + edit->duration)};
    const int64_t mediaEnd = edit->mediaTime + int64_t(inMediaUnits(edit->duration));
    if (const MP4Err error = MP4MediaTimeToSampleNumber(m_media, edit->mediaTime, m_stretch.nextSample))
        return error;
    if (const MP4Err error = MP4MediaTimeToSampleNumber(m_media, mediaEnd, m_stretch.lastSample))
        return error;
    // The time at the end belongs to no sample.
    if (m_stretch.lastSample == 0 || m_stretch.lastSample > sampleCount)
        m_stretch.lastSample = sampleCount;
    return m_stretch.nextSample == 0 || m_stretch.lastSample < m_stretch.nextSample ? MP4ErrNotFound : MP4ErrNone;
}

MP4Err MP4TrackReader::getNextAccessUnit(MP4Handle& data, MP4Sample& sample)
{
    const bool hasEdits = m_numEdits > 0;
    if (hasEdits ? m_edit > m_numEdits : m_stretch.nextSample > m_stretch.lastSample)
        return kMP4EndOfStream;
    if (const MP4Err error = MP4MediaGetSample(m_media, m_stretch.nextSample, data, sample))
        return error;
    const auto* reference = MP4TrackGetReferenceAtom(m_track, fourCC("mpod"));
    if (m_rewritesCommands && reference) {
        if (const MP4Err error = MP4RewriteODCommands(
                m_track, data, int64_t(sample.decodeTime), *reference, m_slConfig ? &*m_slConfig : nullptr))
            return error;
        sample.size = uint32_t(data.size());
    }
    ++m_stretch.nextSample;
    // A sample that begins before its edit counts from the edit's start.
    sample.decodeTime = m_stretch.trackStart + sample.decodeTime - std::min(m_stretch.mediaStart, sample.decodeTime);
    const bool endsEdit =
        m_stretch.nextSample > m_stretch.lastSample || sample.decodeTime + sample.duration >= m_stretch.trackEnd;
    if (!hasEdits || !endsEdit || ++m_edit > m_numEdits)
        return MP4ErrNone;
    const MP4Err error = loadEdit();
    const bool onlySilenceFollows = m_edit > m_numEdits;
    return onlySilenceFollows ? MP4ErrNone : error;
}

MP4Err MP4TrackReader::getNextPacket(MP4Handle& packet)
{
    enum Flags : uint8_t { kHasCompositionTime = 1, kHasBothTimes = 3, kIsSyncSample = 4 };
    constexpr uint8_t kHighestNumber = 31;
    MP4Handle data;
    MP4Sample sample;
    if (m_slConfig)
        return MP4ErrUnsupported;
    if (const MP4Err error = getNextAccessUnit(data, sample))
        return error;
    m_packetNumber = uint8_t((m_packetNumber + 1) & kHighestNumber);
    const bool hasDecodeTime = sample.flags & MP4Sample::kHasCompositionOffset;
    ByteWriter writer;
    writer.write<uint8_t>(uint8_t(m_packetNumber << 3 | (sample.flags & MP4Sample::kIsNoSyncSample ? 0 : kIsSyncSample)
        | (hasDecodeTime ? kHasBothTimes : kHasCompositionTime)));
    if (hasDecodeTime)
        writer.write<uint32_t>(uint32_t(sample.decodeTime));
    writer.write<uint32_t>(uint32_t(sample.compositionTime()));
    writer.writeBytes(data);
    packet = writer.takeData();
    return MP4ErrNone;
}
