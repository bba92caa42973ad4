#include "kxaudioengine/Engine/Disk/ElasticPlayer.h"

#include <algorithm>

namespace {

constexpr Long kInputFrames = 4096;

ElasticSegment inMap(int64_t position, const ElasticTimeMap* map, int64_t fileFrames)
{
    static constexpr ElasticTimeMap start;
    const ElasticTimeMap* before = &start;
    for (; map && map->playback <= position; map = map->next)
        before = map;
    if (map)
        return {before->source, std::max(map->source - before->source, 1), before->playback,
            std::max(map->playback - before->playback, 1)};
    const int64_t rest = std::max<int64_t>(fileFrames - before->source, 1);
    return {before->source, rest, before->playback, position < before->playback + rest ? rest : INT64_C(1) << 40};
}

}  // namespace

ElasticSegment ElasticSegment::at(int64_t position, const ElasticTimeMap* map, const MDFile& file, bool isSliced)
{
    const ElasticSegment whole = inMap(position, map, file.numFrames());
    const auto& markers = file.elastic().markers;
    if (!isSliced || markers.empty())
        return whole;
    const int64_t frame = whole.source + (position - whole.playback) * whole.sourceLength / whole.playbackLength;
    const int64_t shortest = file.info().sampleRate / 20;
    const int64_t end = whole.source + whole.sourceLength;
    int64_t first = whole.source;
    int64_t last = end;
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
    const int64_t begin = playbackOf(first);
    return {first, std::max<int64_t>(last - first, 1), begin, std::max<int64_t>(playbackOf(last) - begin, 1)};
}

Long ElasticPlayer::read(MDFile& file, const AREGION& region, Long position, Long frames, float* samples)
{
    const Long channels = file.numChannels();
    std::fill_n(samples, int64_t(frames) * channels, 0.0F);
    if (&file != m_file || position != m_next)
        m_next = -1;
    m_file = &file;
    Long result = kNoErr;
    for (Long done = 0; done < frames;) {
        const int64_t now = int64_t(position) + done;
        const auto segment = ElasticSegment::at(now, region.timeMap, file, !(region.flags & kRegionNotSliced));
        const int64_t offset = now - segment.playback;
        auto count = Long(std::clamp<int64_t>(segment.playbackLength - offset, 1, frames - done));
        float* const to = samples + int64_t(done) * channels;
        if (mode == Vari) {
            const Long error = readVaried(file, segment, now, count, to);
            result = result ? result : error;
        } else if (offset < segment.sourceLength) {
            count = Long(std::min<int64_t>(count, segment.sourceLength - offset));
            const Long error = file.read(to, Long(segment.source + offset), count);
            result = result ? result : error;
        }
        done += count;
        m_next = int64_t(position) + done;
    }
    return result;
}

Long ElasticPlayer::readVaried(
    MDFile& file, const ElasticSegment& segment, int64_t position, Long frames, float* samples)
{
    const Long channels = file.numChannels();
    const Long used = std::min(channels, 2);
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
        const Long error = file.read(m_input.data(), Long(m_source), kInputFrames);
        result = result ? result : error;
        const Long count =
            m_converter.ProcessBest(m_output[0].data() + made, frames - made, double(segment.playbackLength),
                m_input.data(), kInputFrames, double(segment.sourceLength), Long(position + made), channels,
                used > 1 ? m_output[1].data() + made : nullptr, used > 1 ? m_input.data() + 1 : nullptr);
        m_source += m_converter.consumed;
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
