/*
 * Reads a region of a file with its timing stretched, and in most modes transposed.
 * ElasticSegment::at() finds the linear piece of source and playback time around a position, from
 * the region's time map and the file's markers. read() clears the output and calls one of two
 * ways: readAtItsPitch() lets a CElasticAudio object pull input through takeInput(), while
 * readInOwnWay() copies or resamples segment by segment. m_file and m_next tell whether a call
 * continues the previous one; if not, the stretching or resampling state starts afresh.
 */
#include "kxaudioengine/Engine/Disk/ElasticPlayer.h"

#include <algorithm>

namespace {

constexpr Long kInputFrames = 4096;

// Modes without a type are kElasticOwn and unknown values. The constructor replaces the latter, so
// readAtItsPitch() can dereference the result.
std::optional<eElasticAudioType> typeOf(ElasticMode mode)
{
    switch (mode) {
    case kElasticSlices: return eElasticAudioType::Slices;
    case kElasticChords: return eElasticAudioType::Chords;
    case kElasticRhythm: return eElasticAudioType::Rhythm;
    case kElasticTunedVoice: return eElasticAudioType::TunedVoice;
    case kElasticVoice: return eElasticAudioType::Voice;
    case kElasticDrums: return eElasticAudioType::Drums;
    case kElasticSolo: return eElasticAudioType::Solo;
    default: return std::nullopt;
    }
}

// The transposition from the file's key, if known, to the region's key.
Long semitonesOf(const AREGION& region, const MDFile& file)
{
    const Long root = file.elastic()->rootKey;
    return region.transpose + (root > 0 ? semitonesBetween(root, region.key) : 0);
}

ElasticSegment inMap(int64_t position, const ElasticTimeMap* map, int64_t fileFrames)
{
    static constexpr ElasticTimeMap start;
    const ElasticTimeMap* before = &start;
    // The map must be sorted by playback time. For entries at source 0, playback 0 and source
    // 1000, playback 2000, position 500 gives 1000 source frames over 2000 playback frames. The
    // lengths are at least 1, as later code divides by them.
    for (; map && map->playback <= position; map = map->next)
        before = map;
    if (map)
        return {before->source, std::max(map->source - before->source, 1), before->playback,
            std::max(map->playback - before->playback, 1)};
    // After the last entry the file runs on frame for frame. Once its rest is used up, the
    // playback length becomes 2^40, so that the source hardly advances.
    const int64_t rest = std::max<int64_t>(fileFrames - before->source, 1);
    return {before->source, rest, before->playback, position < before->playback + rest ? rest : INT64_C(1) << 40};
}

}  // namespace

ElasticSegment ElasticSegment::at(int64_t position, const ElasticTimeMap* map, const MDFile& file, bool isSliced)
{
    const ElasticSegment whole = inMap(position, map, file.numFrames());
    const auto known = file.elastic();
    const auto& markers = known->markers;
    if (!isSliced || markers.empty())
        return whole;
    // The source frame at this position if the whole piece is stretched evenly.
    const int64_t frame = whole.source + (position - whole.playback) * whole.sourceLength / whole.playbackLength;
    // A twentieth of a second, 2205 frames at 44100 Hz. Markers closer than this to either end of
    // the piece are skipped, which avoids tiny slices there; the distance between markers is not
    // checked.
    const int64_t shortest = file.info().sampleRate / 20;
    const int64_t end = whole.source + whole.sourceLength;
    int64_t first = whole.source;
    int64_t last = end;
    // Relies on ascending markers: the last one up to `frame` begins the slice, and the first one
    // after it ends the slice.
    for (const Long marker : markers) {
        if (marker - whole.source < shortest || end - marker < shortest)
            continue;
        if (marker <= frame)
            first = marker;
        else if (last == end)
            last = marker;
    }
    const auto playbackOf = [&](int64_t source) {
        return whole.playback + (source - whole.source) * whole.playbackLength / whole.sourceLength;
    };
    // Both borders use the same mapping, so neighbouring slices meet. Take 44100 source frames
    // over 88200, with markers at 11025 and 22050: position 30000 is frame 15000, and its slice
    // has 11025 source frames from 11025, over 22050 playback frames from 22050.
    const int64_t begin = playbackOf(first);
    return {first, std::max<int64_t>(last - first, 1), begin, std::max<int64_t>(playbackOf(last) - begin, 1)};
}

ElasticPlayer::ElasticPlayer(ElasticMode mode) : m_mode(typeOf(mode) || mode == kElasticOwn ? mode : kElasticSlices) {}

bool ElasticPlayer::changes(const MDFile& file, const AREGION& region) const
{
    if (region.timeMap)
        return true;
    // Without a time map, the engine's own way differs from plain reading only through slices, as
    // it does not transpose. The other modes differ only if they transpose.
    return m_mode == kElasticOwn ? !file.elastic()->markers.empty() && !(region.flags & kRegionNotSliced)
                                 : semitonesOf(region, file) != 0;
}

Long ElasticPlayer::read(MDFile& file, const AREGION& region, Long position, Long frames, float* samples)
{
    // The code below relies on this silence: it leaves gaps after slices, channels above the
    // second and failed starts unwritten.
    std::fill_n(samples, int64_t(frames) * file.numChannels(), 0.0F);
    // -1 marks a jump. This must come before m_file is replaced.
    if (&file != m_file || position != m_next)
        m_next = -1;
    m_file = &file;
    const Long result = m_mode == kElasticOwn ? readInOwnWay(file, region, position, frames, samples)
                                              : readAtItsPitch(file, region, position, frames, samples);
    m_next = int64_t(position) + frames;
    return result;
}

// ---- At its own pitch ----------------------------------------------------------------------------------------------

Long ElasticPlayer::readAtItsPitch(MDFile& file, const AREGION& region, int64_t position, Long frames, float* samples)
{
    constexpr Long kPiece = 256;
    if (m_mode == kElasticSlices && (file.elastic()->samples.empty() || file.elastic()->markers.empty()))
        return kNoErr;
    const auto segmentAt = [&](int64_t time) {
        return ElasticSegment::at(time, region.timeMap, file, !(region.flags & kRegionNotSliced));
    };
    const auto source = [&](float* const* channels, Long count) { takeInput(file, channels, count); };
    const Long semitones = semitonesOf(region, file);
    const double start = segmentAt(position).sourceAt(position);
    m_result = kNoErr;
    // Also starts again if the source position is not the one the last call ended at, for example
    // because the time map was changed, or if the transposition is different.
    if (m_next < 0 || start != m_nextSource || semitones != m_semitones) {
        if (const double rate = file.info().sampleRate; !m_elastic || rate != m_rate) {
            m_elastic = CElasticAudio::CreateElasticAudioObject(*typeOf(m_mode), rate);
            m_rate = rate;
        }
        if (!m_elastic)
            return kParamErr;
        // File reading needs a whole frame, while m_firstFrame keeps the fraction for Follow()
        // below. Clearing m_input makes takeInput() read from the new place.
        m_source = int64_t(start);
        m_firstFrame = start;
        m_input.clear();
        m_semitones = semitones;
        m_elastic->SetPitch(semitones);
        m_elastic->SetSpeed(segmentAt(position).speed());
        m_elastic->Begin(source);
    }
    const Long channels = file.numChannels();
    std::array<std::array<float, kPiece>, 2> output;
    float* const outputs[] = {output[0].data(), output[1].data()};
    for (Long done = 0; done < frames; done += kPiece) {
        // Looks up the segment ahead by the object's latency. This is repeated for every piece, so
        // a new speed is passed on at steps of at most 256 frames.
        const int64_t soon = position + done + m_elastic->Latency();
        const ElasticSegment segment = segmentAt(soon);
        m_elastic->Follow(segment.sourceAt(soon) - m_firstFrame, segment.speed());
        const Long count = std::min(kPiece, frames - done);
        m_elastic->Render(outputs, count, source);
        for (Long i = 0; i < count; ++i) {
            for (Long channel = 0; channel < std::min(channels, 2); ++channel)
                samples[int64_t(done + i) * channels + channel] = output[size_t(channel)][size_t(i)];
        }
    }
    // The next call computes its start in the same way, so an exact comparison of the two works.
    m_nextSource = segmentAt(position + frames).sourceAt(position + frames);
    return m_result;
}

// Reads the next frames of the file. Mono is copied to both outputs.
void ElasticPlayer::takeInput(MDFile& file, float* const* outputs, Long frames)
{
    const Long channels = file.numChannels();
    for (Long done = 0; done < frames; ++done, ++m_inputUsed) {
        // The test for an empty buffer comes first, as m_inputUsed is out of date after a restart.
        if (m_input.empty() || m_inputUsed == kInputFrames) {
            m_input.resize(size_t(kInputFrames * channels));
            const Long error = file.read(m_input.data(), Long(m_source), kInputFrames);
            // Keeps the first error while reading goes on; readAtItsPitch() returns it, as the
            // callback has no result.
            m_result = m_result ? m_result : error;
            m_source += kInputFrames;
            m_inputUsed = 0;
        }
        const float* frame = m_input.data() + int64_t(m_inputUsed) * channels;
        outputs[0][done] = frame[0];
        outputs[1][done] = frame[channels > 1];
    }
}

// ---- In the engine's own way ---------------------------------------------------------------------------------------

Long ElasticPlayer::readInOwnWay(MDFile& file, const AREGION& region, int64_t position, Long frames, float* samples)
{
    const Long channels = file.numChannels();
    Long result = kNoErr;
    for (Long done = 0; done < frames;) {
        const int64_t now = position + done;
        const auto segment = ElasticSegment::at(now, region.timeMap, file, !(region.flags & kRegionNotSliced));
        const int64_t offset = now - segment.playback;
        // Ends at the segment's border or the end of the request. At least one frame is taken, so
        // the loop advances.
        auto count = Long(std::clamp<int64_t>(segment.playbackLength - offset, 1, frames - done));
        float* const to = samples + int64_t(done) * channels;
        if (ownMode == Vari) {
            const Long error = readVaried(file, segment, now, count, to);
            result = result ? result : error;
        } else if (offset < segment.sourceLength) {
            // Plays at the original speed until the slice's source is used up, and leaves the rest
            // silent. In the example in at(), 11025 frames sound and 11025 are silent. If playback
            // is shorter than the source, the slice is cut off.
            count = Long(std::min<int64_t>(count, segment.sourceLength - offset));
            const Long error = file.read(to, Long(segment.source + offset), count);
            result = result ? result : error;
        }
        done += count;
        // Lets readVaried() see the next segment as a continuation, so that the converter is not
        // reset at the border.
        m_next = position + done;
    }
    return result;
}

Long ElasticPlayer::readVaried(
    MDFile& file, const ElasticSegment& segment, int64_t position, Long frames, float* samples)
{
    const Long channels = file.numChannels();
    const Long used = std::min(channels, 2);
    // Only a jump computes the source position anew. Otherwise m_source stays where the converter
    // stopped reading, which is ahead of what has been heard.
    if (position != m_next) {
        m_source = segment.source + (position - segment.playback) * segment.sourceLength / segment.playbackLength;
        m_converter.nextPosition = -1;
    }
    m_input.resize(size_t(kInputFrames * channels));
    for (auto& side : m_output)
        side.resize(size_t(frames));
    Long made = 0;
    Long result = kNoErr;
    while (made < frames) {
        // Reads a full buffer each time but advances only by what the converter consumed, so
        // unused frames are read again.
        const Long error = file.read(m_input.data(), Long(m_source), kInputFrames);
        result = result ? result : error;
        // The segment's lengths serve as unit and step: 1000 source frames over 2000 give a ratio
        // of 0.5, which also lowers the pitch by an octave.
        const Long count =
            m_converter.ProcessBest(m_output[0].data() + made, frames - made, double(segment.playbackLength),
                m_input.data(), kInputFrames, double(segment.sourceLength), Long(position + made), channels,
                used > 1 ? m_output[1].data() + made : nullptr, used > 1 ? m_input.data() + 1 : nullptr);
        m_source += m_converter.consumed;
        // Without this, a pass that neither reads nor writes would repeat forever.
        if (count == 0 && m_converter.consumed == 0)
            break;
        made += count;
    }
    for (Long i = 0; i < made; ++i) {
        for (Long channel = 0; channel < used; ++channel)
            samples[int64_t(i) * channels + channel] = m_output[size_t(channel)][size_t(i)];
    }
    return result;
}
