/*
 * Converts between batches of samples and the runs of a movie fragment. When writing, addSamples
 * or addSampleReferences turns each batch into a run through addRun, and prepare() then picks
 * defaults and sets the flags that decide which fields codeFields stores. When reading, the stored
 * flags steer codeFields, and mergeIntoMedia rebuilds batches from the runs and adds them to the
 * tables of the media. Flags and values must therefore agree: a value whose flag is missing is not
 * written, and its default counts instead.
 */
#include "kxfiles/Source/MP4/Atoms/MP4FragmentAtoms.h"

using bytes::fourCC;
using mp4::SampleDefaults;

void MP4TrackExtendsAtom::codeFields(MP4Coder& coder)
{
    coder.field(trackID, "trackID");
    coder.field(defaults.descriptionIndex, "default_sample_description_index");
    coder.field(defaults.duration, "default_sample_duration");
    coder.field(defaults.size, "default_sample_size");
    coder.field(defaults.flags, "default_sample_flags");
}

void MP4TrackFragmentHeaderAtom::codeFields(MP4Coder& coder)
{
    coder.field(trackID, "trackID");
    if (flags & kHasBaseDataOffset)
        coder.field(base_data_offset, "base_data_offset");
    if (flags & kHasDescriptionIndex)
        coder.field(defaults.descriptionIndex, "sample_description_index");
    if (flags & kHasDuration)
        coder.field(defaults.duration, "default_sample_duration");
    if (flags & kHasSize)
        coder.field(defaults.size, "default_sample_size");
    if (flags & kHasFlags)
        coder.field(defaults.flags, "default_sample_flags");
}

// ---- Runs

void MP4TrackFragmentRunAtom::codeFields(MP4Coder& coder)
{
    // The order of this table is the order in which the values of a sample are stored.
    const std::pair<uint32_t, uint32_t Sample::*> fields[] = {{kHasDurations, &Sample::duration},
        {kHasSizes, &Sample::size}, {kHasSampleFlags, &Sample::flags},
        {kHasTimeOffsets, &Sample::compositionTimeOffset}};
    const uint32_t count = coder.count(samples, "samplecount");
    if (flags & kHasDataOffset)
        coder.field(data_offset, "data_offset");
    if (flags & kHasFirstFlags)
        coder.field(first_sample_flags, "first_sample_flags");
    // A run can announce samples without having a byte for each.
    if (coder.isReading() && !coder.stream().claim(count))
        coder.fail(MP4ErrMalformed);
    // Stops before the resize, so that a rejected count allocates nothing.
    if (coder.status() != MP4ErrNone)
        return;
    // When reading, values whose flag is not set stay 0 here. mergeRun takes durations, sizes and
    // flags from the header's defaults instead; a time offset has no default and remains 0.
    samples.resize(count);
    for (auto& sample : samples)
        for (const auto& [flag, field] : fields)
            if (flags & flag)
                coder.field(sample.*field);
}

// A default of 0 counts as not yet set, so when this is called for several runs, the first nonzero
// value wins.
void MP4TrackFragmentRunAtom::fillDefaults(SampleDefaults& defaults, size_t flagsFromSample) const
{
    if (samples.empty())
        return;
    if (defaults.duration == 0)
        defaults.duration = samples.front().duration;
    if (defaults.size == 0)
        defaults.size = samples.front().size;
    if (defaults.flags == 0 && samples.size() >= flagsFromSample)
        defaults.flags = samples[flagsFromSample - 1].flags;
}

// Needs the final defaults, so prepare() calls it after they have been chosen.
void MP4TrackFragmentRunAtom::computeFlags(const SampleDefaults& defaults)
{
    flags = data_offset != 0 ? kHasDataOffset : 0;
    if (samples.empty())
        return;
    first_sample_flags = samples.front().flags;
    if (first_sample_flags != defaults.flags)
        flags |= kHasFirstFlags;
    for (const auto& sample : samples) {
        if (sample.duration != defaults.duration)
            flags |= kHasDurations;
        if (sample.size != defaults.size)
            flags |= kHasSizes;
        // The first sample is left out because first_sample_flags already covers it. If only that
        // one differs, no sample needs flags of its own.
        if (sample.flags != defaults.flags && &sample != &samples.front())
            flags |= kHasSampleFlags;
        if (sample.compositionTimeOffset != 0)
            flags |= kHasTimeOffsets;
    }
}

// Relies on the run's flags: without kHasSizes the sizes in the samples are ignored, so 10 samples
// with a default of 20 give 200.
uint64_t MP4TrackFragmentRunAtom::getDataSize(const SampleDefaults& defaults) const
{
    if (!(flags & kHasSizes))
        return uint64_t(samples.size()) * defaults.size;
    uint64_t total = 0;
    for (const auto& sample : samples)
        total += sample.size;
    return total;
}

// ---- Fragment of a track

MP4Err MP4TrackFragmentAtom::adopt(MP4Atom& child)
{
    switch (child.type) {
    case fourCC("tfhd"): return replace(header, child);
    case fourCC("trun"): return placeIn(m_runs, child);
    default: return MP4ErrMalformed;
    }
}

// Uses the values of the first samples as defaults, and omits those that the 'trex' atom already states.
void MP4TrackFragmentAtom::prepare()
{
    if (!header)
        return;
    auto& defaults = header->defaults;
    // Clears the values of an earlier call, which fillDefaults would otherwise keep, but retains
    // the chosen description.
    defaults = {.descriptionIndex = defaults.descriptionIndex};
    // Flags come from second samples first, since the first sample often differs as a sync sample.
    // With flags 0, 0x10000, 0x10000 the default becomes 0x10000, and only first_sample_flags must
    // be stored. The second pass takes first samples if no flags were found, for example when runs
    // have a single sample.
    for (const size_t flagsFromSample : {2, 1})
        for (const auto* run : m_runs)
            if (flagsFromSample == 2 || defaults.flags == 0)
                run->fillDefaults(defaults, flagsFromSample);

    using Header = MP4TrackFragmentHeaderAtom;
    // The base offset is always stored; the other fields only if they differ from the track's
    // defaults.
    header->flags = Header::kHasBaseDataOffset
        | (defaults.descriptionIndex != trackDefaults.descriptionIndex ? Header::kHasDescriptionIndex : 0U)
        | (defaults.duration != trackDefaults.duration ? Header::kHasDuration : 0U)
        | (defaults.size != trackDefaults.size ? Header::kHasSize : 0U)
        | (defaults.flags != trackDefaults.flags ? Header::kHasFlags : 0U);
    for (auto* run : m_runs)
        run->computeFlags(defaults);
}

MP4Err MP4TrackFragmentAtom::addSamples(const MP4SampleBatch& batch, std::span<const uint8_t> data)
{
    if (!batch.description.empty() || m_mode == Mode::HasReferences || !mediaData)
        return MP4ErrMalformed;
    m_mode = Mode::HasData;
    // Must be read before the data are added, as the old size is where the new samples begin. The
    // run keeps it in a signed 32-bit field, hence the limit.
    const uint64_t offset = mediaData->dataSize();
    if (offset > INT32_MAX)
        return MP4ErrSizeTooLarge;
    const MP4Err error = addRun(batch, int32_t(offset));
    return error != MP4ErrNone ? error : mediaData->addData(data);
}

MP4Err MP4TrackFragmentAtom::addSampleReferences(const MP4SampleBatch& batch, uint64_t offset)
{
    if (!batch.description.empty() || m_mode == Mode::HasData || !header)
        return MP4ErrMalformed;
    m_mode = Mode::HasReferences;
    // The first reference fixes the base, and runs store their distance from it. With a base of
    // 5000, an offset of 5200 gives 200 and one of 4900 gives -100.
    if (header->base_data_offset == 0)
        header->base_data_offset = offset;
    return addRun(batch, int32_t(uint32_t(offset) - uint32_t(header->base_data_offset)));
}

// Turns a batch into a run with one full record per sample; computeFlags later decides which
// values are stored.
MP4Err MP4TrackFragmentAtom::addRun(const MP4SampleBatch& batch, int32_t dataOffset)
{
    // A list has either one item for all samples or one item for each. Sync positions count from
    // 1, so 0 is invalid, and the check here keeps the indexing below in range.
    const auto suits = [&](const auto& list) { return list.size() == 1 || list.size() == batch.count; };
    const auto isOutside = [&](uint32_t position) { return position == 0 || position > batch.count; };
    if (!suits(batch.durations) || !suits(batch.sizes) || (batch.decodingOffsets && !suits(*batch.decodingOffsets))
        || (batch.paddingBits && !suits(*batch.paddingBits))
        || (batch.syncSamples && std::ranges::any_of(*batch.syncSamples, isOutside)))
        return MP4ErrBadArgument;
    const auto itemOf = [](const auto& list, size_t i) { return list.size() > i ? list[i] : list.front(); };

    auto run = std::make_unique<MP4TrackFragmentRunAtom>();
    run->data_offset = dataOffset;
    run->samples.resize(batch.count);
    for (size_t i = 0; auto& sample : run->samples) {
        // Without a list of sync samples, all are sync samples. With one, even an empty one, each
        // sample is first marked as no sync sample, and the loop below clears the mark for those
        // listed.
        sample = {.duration = itemOf(batch.durations, i),
            .size = itemOf(batch.sizes, i),
            .flags = (batch.paddingBits ? uint32_t(itemOf(*batch.paddingBits, i)) << mp4::kPaddingShift : 0)
                | (batch.syncSamples ? mp4::kIsNoSyncSample : 0),
            .compositionTimeOffset = batch.decodingOffsets ? itemOf(*batch.decodingOffsets, i) : 0};
        ++i;
    }
    if (batch.syncSamples)
        for (const uint32_t position : *batch.syncSamples)
            run->samples[position - 1].flags &= ~mp4::kIsNoSyncSample;
    return addAtom(std::move(run));
}

MP4Err MP4TrackFragmentAtom::shiftChunkOffsets(MP4OffsetShifts shifts)
{
    if (!header)
        return MP4ErrBadArgument;
    // Run offsets count from the start of the fragment's own data, so the base becomes the
    // position of these data in the file. It is assigned, not added, and referenced samples keep
    // their absolute base.
    if (m_mode == Mode::HasData && !shifts.empty())
        header->base_data_offset = uint64_t(shifts.front().delta);
    return MP4ErrNone;
}

uint64_t MP4TrackFragmentAtom::getDataSize() const
{
    uint64_t total = 0;
    for (const auto* run : m_runs)
        total += run->getDataSize(header ? header->defaults : SampleDefaults());
    return total;
}

// ---- Merging

MP4Err MP4TrackFragmentAtom::mergeIntoMedia(MP4MediaAtom& media)
{
    for (auto* run : m_runs)
        if (const MP4Err error = mergeRun(media, *run))
            return error;
    return MP4ErrNone;
}

// Rebuilds a batch from a parsed run. The batch only refers to the local lists, so they must live
// until the media has taken the samples.
MP4Err MP4TrackFragmentAtom::mergeRun(MP4MediaAtom& media, MP4TrackFragmentRunAtom& run) const
{
    using Run = MP4TrackFragmentRunAtom;
    constexpr uint32_t kPaddingBits = 7;
    if (!header || !media.mediaInformation || !media.mediaInformation->sampleTable)
        return MP4ErrNotFound;
    if (run.samples.empty())
        return MP4ErrNone;
    std::vector<uint32_t> durations, sizes, timeOffsets, syncSamples;
    MP4Handle paddingBits;
    for (const auto& sample : run.samples) {
        // The durations are still empty only for the first sample. Its special flags take
        // precedence over its own, and those over the default.
        const bool hasFirstFlags = run.flags & Run::kHasFirstFlags && durations.empty();
        const uint32_t flags = hasFirstFlags   ? run.first_sample_flags
            : run.flags & Run::kHasSampleFlags ? sample.flags
                                               : header->defaults.flags;
        durations.push_back(run.flags & Run::kHasDurations ? sample.duration : header->defaults.duration);
        sizes.push_back(run.flags & Run::kHasSizes ? sample.size : header->defaults.size);
        timeOffsets.push_back(sample.compositionTimeOffset);
        // Flags of 0x70000 give 3 padding bits, and as bit 0x10000 is set, the sample is no sync
        // sample.
        paddingBits.push_back(uint8_t(flags >> mp4::kPaddingShift & kPaddingBits));
        // The duration is already added, so the size of that list is the sample's position,
        // counted from 1.
        if (!(flags & mp4::kIsNoSyncSample))
            syncSamples.push_back(uint32_t(durations.size()));
    }
    MP4SampleBatch batch {.count = uint32_t(run.samples.size()), .durations = durations, .sizes = sizes};
    if (std::ranges::adjacent_find(sizes, std::not_equal_to<>()) == sizes.end())
        batch.sizes = batch.sizes.first(1);  // so that the media needs no table of sizes
    if (run.flags & Run::kHasTimeOffsets)
        batch.decodingOffsets = timeOffsets;
    // If all are sync samples, the list is left out, which has the same meaning. An empty list
    // would mean that none is.
    if (syncSamples.size() < run.samples.size())
        batch.syncSamples = syncSamples;
    if (std::ranges::any_of(paddingBits, [](uint8_t bits) { return bits != 0; }))
        batch.paddingBits = paddingBits;
    // Must come before the samples are added, so that they use the fragment's description.
    media.mediaInformation->sampleTable->selectSampleDescription(header->defaults.descriptionIndex);
    // Widening with the sign lets a negative offset point before the base: 1000 and -8 give 992.
    return media.addSampleReferences(batch, header->base_data_offset + uint64_t(int64_t(run.data_offset)));
}
