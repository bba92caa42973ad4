/*
 * Tests the atoms that tell where and when each sample is, first one by one and then joined in a
 * sample table. Tables are filled through their add methods or parsed from handmade bytes, and
 * then compared as runs, as lookups or as the bytes they are written to. Numbers of samples and
 * chunks start at 1, and equal neighbours share a run, so many expectations are about when a run
 * is continued and when a new one begins.
 */
#include "kxfiles/Source/MP4/Atoms/MP4EditAtoms.h"
#include "kxfiles/Source/MP4/Atoms/MP4SampleTableAtom.h"
#include "kxfiles/tests/MP4/MP4Files.h"

namespace {

using Numbers = std::vector<uint32_t>;

// Brings a table to the state in which it takes samples: child atoms first, then a description for
// the samples to refer to.
MP4SampleTableAtom& withDescription(MP4SampleTableAtom& table)
{
    EXPECT_EQ(table.createDefaultChildren(), MP4ErrNone);
    table.addSampleDescription(std::make_unique<MP4AudioSampleEntryAtom>());
    return table;
}

// Adds one batch, and thus one chunk at the offset, of samples that all last 1024 and have 100
// bytes.
MP4Err add(MP4SampleTableAtom& table, uint32_t count, uint64_t offset = 0, std::optional<Numbers> syncSamples = {})
{
    const uint32_t duration = 1024, size = 100;
    MP4SampleBatch batch {.count = count, .durations = {&duration, 1}, .sizes = {&size, 1}};
    if (syncSamples)
        batch.syncSamples = *syncSamples;
    return table.addSamples(batch, offset);
}

}  // namespace

TEST(MP4Tables, timesAndSamplesFindEachOther)
{
    MP4TimeToSampleAtom table;
    EXPECT_EQ(table.addDurations(2, Numbers {10}), MP4ErrNone);
    EXPECT_EQ(table.addDurations(3, Numbers {20, 20, 20}), MP4ErrNone);
    // Three equal durations given singly become one run, just as a single duration given for
    // several samples does.
    EXPECT_EQ(table.runs(), (std::vector<MP4TimeToSampleAtom::Run> {{2, 10}, {3, 20}}));
    uint64_t time = 0;
    uint32_t duration = 0;
    // The samples start at 0, 10, 20, 40 and 60. Sample 6 does not exist and gets the largest
    // number as its time.
    for (const auto& [sample, expected] :
        std::map<uint32_t, uint64_t> {{4, 40}, {2, 10}, {5, 60}, {6, UINT64_MAX}, {1, 0}}) {
        table.getDecodeTime(sample, time, duration);
        EXPECT_EQ(time, expected) << sample;
    }

    constexpr uint64_t kNone = MP4TimeToSampleAtom::kNoTime;
    struct Case {
        int64_t time;
        uint64_t previous, exact, next;
        uint32_t sample;
    };
    // Time 15 falls into sample 2, which lasts from 10 to 20. The end of the last sample, 80,
    // still counts as an exact time, with the number 6 that a next sample would have; beyond it
    // and before 0 the sample is 0.
    for (const auto& wanted :
        std::initializer_list<Case> {{-1, kNone, kNone, 0, 0}, {0, kNone, 0, 10, 1}, {15, 10, kNone, 20, 2},
            {20, 10, 20, 40, 3}, {25, 20, kNone, 40, 3}, {80, 60, 80, kNone, 6}, {90, 80, kNone, kNone, 0}}) {
        const auto place = table.findSampleAtTime(wanted.time);
        EXPECT_EQ((std::tuple(place.previous, place.exact, place.next, place.sample)),
            (std::tuple(wanted.previous, wanted.exact, wanted.next, wanted.sample)))
            << wanted.time;
    }
}

TEST(MP4Tables, samplesAreFoundInTheirChunks)
{
    MP4SampleToChunkAtom table;
    MP4SampleToChunkAtom::Place place;
    EXPECT_EQ(table.findChunk(1, place), MP4ErrNone);
    EXPECT_EQ(place.chunk, 0U);
    // An entry holds the first chunk, the samples per chunk and the description. The second
    // continues the first and is dropped, so chunks 1 and 2 hold 10 samples each and those from 3
    // on hold 5.
    for (const auto& entry : std::vector<MP4SampleToChunkAtom::Entry> {{1, 10, 1}, {2, 10, 1}, {3, 5, 2}})
        table.addEntry(entry);
    EXPECT_EQ(table.entries().size(), 2U);
    // The order jumps back and forth, so a lookup must not depend on the one before. Sample 26 is
    // the first of chunk 4, as 10 + 10 + 5 samples come before it.
    for (const auto& [sample, chunk, first] :
        std::vector<std::array<uint32_t, 3>> {{26, 4, 26}, {20, 2, 11}, {21, 3, 21}, {25, 3, 21}, {1, 1, 1}}) {
        EXPECT_EQ(table.findChunk(sample, place), MP4ErrNone);
        EXPECT_EQ((std::pair(place.chunk, place.firstSample)), (std::pair(chunk, first))) << sample;
    }
    EXPECT_EQ(rewritten(fullAtom("stsc", big(2, 2, 5, 1, 2, 6, 1))), "error -6");  // chunks that do not advance
    // With no samples in a chunk no number of chunks would reach sample 1, so the lookup reports
    // an error.
    Parsed<MP4SampleToChunkAtom> empty(fullAtom("stsc", big(1, 1, 0, 1)));
    EXPECT_EQ(empty->findChunk(1, place), MP4ErrMalformed);
}

TEST(MP4Tables, oneSizeNeedsNoTable)
{
    MP4SampleSizeAtom sizes;
    uint32_t size = 0;
    uint64_t offset = 0;
    sizes.addSizes(100, Numbers {417});
    sizes.addSizes(50, Numbers {417});
    EXPECT_EQ(written(sizes), fullAtom("stsz", big(417, 150)));
    // The field size matters only once there is a table: as long as all sizes are equal, the same
    // short atom is written.
    sizes.setFieldSize(16);
    EXPECT_EQ(written(sizes), fullAtom("stsz", big(417, 150)));
    sizes.addSizes(1, Numbers {418});
    // The offset counts from the start of sample 148, so three samples come before 151: 3 * 417 =
    // 1251.
    EXPECT_EQ(sizes.getSampleSizeAndOffset(151, 148, size, offset), MP4ErrNone);
    EXPECT_EQ((std::pair(size, offset)), (std::pair(418U, uint64_t(1251))));
    EXPECT_EQ(sizes.getSampleSizeAndOffset(149, 148, size, offset), MP4ErrNone);
    EXPECT_EQ(offset, 417U);
    // 418 differs, so each of the 151 samples now has an entry of 2 bytes behind 20 bytes of
    // header and fields.
    EXPECT_EQ(written(sizes).substr(0, 20), big(20 + 2 * 151, "stz2", 0, 16, 151));
    EXPECT_EQ(sizes.getSampleSize(152, size), MP4ErrBadArgument);
    EXPECT_EQ(sizes.addSizes(3, Numbers {1, 2}), MP4ErrBadArgument);
}

TEST(MP4Tables, narrowValuesShareBytes)
{
    // Values of four bits fill the high half of a byte first: 3, 5 and 7 become 0x35 0x70, with
    // the last half left zero.
    const std::string sizes[] = {fullAtom("stz2", big(4, 3, uint8_t(0x35), uint8_t(0x70))),
        fullAtom("stz2", big(8, 2, uint8_t(3), uint8_t(5))), fullAtom("stz2", big(16, 1, uint16_t(300))),
        fullAtom("padb", big(3, uint8_t(0x12), uint8_t(0x30)))};
    for (const auto& file : sizes)
        EXPECT_EQ(rewritten(file), file);
    EXPECT_EQ((Parsed<MP4SampleSizeAtom>(sizes[0])->entrySizes), (Numbers {3, 5, 7}));
    EXPECT_EQ((Parsed<MP4PaddingBitsAtom>(sizes[3])->paddingValues), (MP4Handle {1, 2, 3}));
}

TEST(MP4Tables, chunkOffsetsAreShiftedWithinARange)
{
    // Offsets from 100 up to but not including 200 move by 50, so 199 becomes 249 while 50 and 200
    // stay.
    const MP4OffsetShift shift {100, 200, 50};
    Parsed<MP4ChunkOffsetAtom> narrow(fullAtom("stco", big(4, 50, 100, 199, 200)));
    EXPECT_EQ(narrow->shiftOffsets(1, 3, {&shift, 1}), MP4ErrNone);
    EXPECT_EQ(written(*narrow.record), fullAtom("stco", big(4, 50, 150, 249, 200)));
    EXPECT_EQ(narrow->shiftOffsets(3, 2, {&shift, 1}), MP4ErrNone);
    EXPECT_EQ(narrow->shiftOffsets(0, 2, {&shift, 1}), MP4ErrBadArgument);
    // The atom has 32 bits for an offset, so a sum that needs more is refused.
    EXPECT_EQ(narrow->addOffset(uint64_t(1) << 32), MP4ErrSizeTooLarge);
    // The lower 32 bits of the second offset are 150 as well; it must stay, which shows that the
    // whole number is compared.
    Parsed<MP4ChunkOffsetAtom> wide(fullAtom("co64", big(2, int64_t(150), int64_t(1) << 32 | 150)));
    EXPECT_EQ(wide->shiftOffsets(1, 2, {&shift, 1}), MP4ErrNone);
    EXPECT_EQ(written(*wide.record), fullAtom("co64", big(2, int64_t(200), int64_t(1) << 32 | 150)));
}

TEST(MP4Tables, decodingOffsetsCoverTheSamplesBeforeThem)
{
    using Runs = std::vector<MP4DecodingOffsetAtom::Run>;
    const Numbers offset {512};
    MP4DecodingOffsetAtom table;
    table.addDecodingOffsets(1, 4, offset);
    // Starts at sample 7 although 4 are covered: samples 5 and 6 are filled with 0, and the two
    // added without offsets continue that run, giving {4, 0}.
    table.addDecodingOffsets(7, 2, {});
    EXPECT_EQ(table.runs(), (Runs {{4, 512}, {4, 0}}));
    EXPECT_EQ(table.addDecodingOffsets(5, 3, Numbers {1, 2}), MP4ErrBadArgument);
    EXPECT_EQ(table.getDecodingOffset(5), 0U);
    EXPECT_EQ(table.getDecodingOffset(9), std::nullopt);
    MP4DecodingOffsetAtom late;
    late.addDecodingOffsets(3, 1, offset);
    EXPECT_EQ(late.runs(), (Runs {{2, 0}, {1, 512}}));
}

TEST(MP4Tables, eachBatchOfSamplesIsAChunk)
{
    using Entries = std::vector<MP4SampleToChunkAtom::Entry>;
    MP4SampleTableAtom table;
    // Without a description there is nothing the samples could refer to.
    EXPECT_EQ(add(table, 1), MP4ErrNotFound);
    withDescription(table);
    EXPECT_EQ(add(table, 10, 1000), MP4ErrNone);
    EXPECT_EQ(add(table, 5, 5000), MP4ErrNone);
    EXPECT_EQ(add(table, 5, 6000), MP4ErrNone);
    // Chunk 3 has 5 samples like chunk 2 and needs no entry of its own, although its offset is
    // listed.
    EXPECT_EQ(table.sampleToChunkAtom->entries(), (Entries {{1, 10, 1}, {2, 5, 1}}));
    uint64_t offset = 0;
    table.chunkOffsetAtom->getOffset(3, offset);
    EXPECT_EQ(offset, 6000U);

    // The description that is selected counts, not the last one.
    table.addSampleDescription(std::make_unique<MP4AudioSampleEntryAtom>());
    table.selectSampleDescription(1);
    EXPECT_EQ(add(table, 7), MP4ErrNone);
    EXPECT_EQ(table.sampleToChunkAtom->entries().back(), (MP4SampleToChunkAtom::Entry {4, 7, 1}));
}

TEST(MP4Tables, syncSamplesAreListedOnceSomeAreNot)
{
    MP4SampleTableAtom table;
    withDescription(table);
    EXPECT_EQ(add(table, 4, 0, Numbers {1, 2, 3, 4}), MP4ErrNone);
    // A missing list means that all samples are sync samples, so none is created yet.
    EXPECT_EQ(table.syncSampleAtom, nullptr);
    EXPECT_EQ(add(table, 4, 0, Numbers {1, 3}), MP4ErrNone);
    // The numbers given count within the batch: 1 and 3 become 5 and 7 behind four samples. The
    // earlier four must now be listed too, or they would no longer count as sync samples.
    EXPECT_EQ(table.syncSampleAtom->sampleNumbers, (Numbers {1, 2, 3, 4, 5, 7}));
    // A batch of 4 has no sample 5.
    EXPECT_EQ(add(table, 4, 0, Numbers {5}), MP4ErrBadArgument);
}

TEST(MP4Tables, editsMapTheMovieToTheMedia)
{
    using Edits = std::vector<MP4EditListAtom::Edit>;
    MP4EditListAtom list;
    // The list is empty, so the gap before 300 is filled with an empty edit.
    EXPECT_EQ(list.insertSegment(300, {1200, 0}), MP4ErrNone);
    EXPECT_EQ(list.edits(), (Edits {{300}, {1200, 0}}));
    // A segment that would begin inside the existing edits is refused and changes nothing, as the
    // total below shows.
    EXPECT_EQ(list.insertSegment(0, {500, 1000}), MP4ErrUnsupported);
    MP4EditListAtom::Place place;
    for (const auto& [time, mediaTime] : std::map<uint64_t, int64_t> {{200, -1}, {450, 0}, {900, 44100}, {2000, -1}}) {
        EXPECT_EQ(list.mapMovieTime(time, 600, 44100, place), MP4ErrNone);
        EXPECT_EQ(place.mediaTime, mediaTime) << time;
    }
    // Replaces the empty edit of 300 instead of adding another: 600 + 1200 = 1800. A list without
    // edits gets one for the media as well, with the duration given.
    list.setInitialEmptyEdit(600, 0);
    EXPECT_EQ(list.getTotalDuration(), 1800U);
    MP4EditListAtom fresh;
    fresh.setInitialEmptyEdit(600, 9000);
    EXPECT_EQ(fresh.edits(), (Edits {{600}, {9000, 0}}));

    // A media time of 2^32 needs the 64-bit form of the atom, which must survive being rewritten.
    const auto wide = atom("elst", big(0x01000000, 1, int64_t(5), int64_t(1) << 32, 0x00010000));
    EXPECT_EQ(rewritten(wide), wide);
    // A rate stored as plain 1 is written as 0x00010000, which is 1 with 16 bits of fraction.
    EXPECT_EQ(rewritten(fullAtom("elst", big(1, 5, -1, 1))), fullAtom("elst", big(1, 5, -1, 0x00010000)));
}
