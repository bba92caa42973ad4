/*
 * Checks movies whose later samples are stored in fragments, both those written by the library and
 * those it has to refuse. Movies are made in memory with NewMovie, turned into bytes by file() and
 * opened again from a handle, so writer and reader are tested together. contentOf reduces a movie
 * to its sound and a table of its samples, which lets a fragmented movie be compared with one
 * written whole. Other tests have ffmpeg decode the result, compare the bytes of a single
 * fragment, or append handmade fragments to a movie.
 */
#include "kxfiles/tests/MP4/NewMovie.h"
#include "kxfiles/tests/XStream/Streams.h"

using MP4Fragments = streamtest::StreamTest;

namespace {

struct Content {
    std::string data;
    std::vector<std::array<uint64_t, 5>> table;  // of each sample: time, duration, size, offset, flags

    friend bool operator==(const Content&, const Content&) = default;
};

Content contentOf(const std::string& file)
{
    std::unique_ptr<MP4Movie> movie;
    Content content;
    // Not an ASSERT, which cannot be used in a function that returns a value; a movie that failed
    // to open gives empty content instead.
    EXPECT_EQ(MP4MovieOpenFromHandle(movie, handleOf(file), 0), MP4ErrNone);
    if (!movie)
        return content;
    MP4Handle data;
    MP4Sample sample;
    auto& media = *movie->movieAtom->tracks().at(0)->mediaAtom;
    // Samples are numbered from 1, and the first error of whatever kind ends the loop. Callers
    // should check the number of samples too, since two empty contents are equal.
    for (uint32_t number = 1; MP4MediaGetSample(media, number, data, sample) == MP4ErrNone; ++number) {
        content.data += textOf(data);
        content.table.push_back({sample.decodeTime, sample.duration, sample.size, sample.offset, sample.flags});
    }
    return content;
}

MP4TrackFragmentHeaderAtom& withHeader(MP4TrackFragmentAtom& fragment)
{
    fragment.mediaData = std::make_shared<MP4MediaDataAtom>();
    return fragment.require(fragment.header);
}

}  // namespace

TEST_F(MP4Fragments, mergeIntoTheTableOfTheWholeMovie)
{
    NewMovie whole, fragmented;
    for (auto* movie : {&whole, &fragmented}) {
        auto& track = movie->addTrack();
        // Does nothing for the whole movie, so both get the same samples in the same order and
        // differ just in where they are stored.
        const auto next = [&] {
            EXPECT_EQ(movie == &whole ? MP4ErrNone : MP4MovieStartFragment(*movie->movie), MP4ErrNone);
        };
        // No fragment can be started until the track has its defaults, which are set next.
        if (movie == &fragmented)
            EXPECT_EQ(MP4MovieStartFragment(*movie->movie), MP4ErrBadArgument);
        MP4TrackSetFragmentDefaults(track, 1024, 0, true, 0);
        EXPECT_EQ(movie->addSamples(track, 3, 100), MP4ErrNone);
        next();
        EXPECT_EQ(movie->addSamples(track, 3, {10, 20, 30}, {1024}), MP4ErrNone);
        EXPECT_EQ(movie->addSamples(track, 2, 40, 512), MP4ErrNone);
        next();
        // Sync samples are numbered within the batch: 1 and 3 are samples 9 and 11 of the track.
        EXPECT_EQ(movie->addSamples(track, 3, {5}, {1024}, std::vector {1U, 3U}), MP4ErrNone);
    }
    const auto content = contentOf(whole.file());
    // 3 + 3 + 2 + 3 samples. Without this, the comparison below would also hold if neither file
    // could be read.
    EXPECT_EQ(content.table.size(), 11U);
    EXPECT_EQ(contentOf(fragmented.file()), content);
}

TEST_F(MP4Fragments, playInFFmpeg)
{
    encodeWithFFmpeg({"-b:a 128k a.m4a"});
    std::unique_ptr<MP4Movie> source;
    ASSERT_EQ(MP4MovieOpenFromHandle(source, handleOf(contentsOf(path("a.m4a"))), 0), MP4ErrNone);
    auto& media = *source->movieAtom->tracks().at(0)->mediaAtom;
    NewMovie movie;
    auto& track = movie.addTrack();
    MP4TrackSetFragmentDefaults(track, 1024, 0, true, 0);
    MP4Handle description, data;
    MP4Sample sample;
    MP4MediaGetSampleDescription(media, 1, description);
    for (uint32_t number = 1; MP4MediaGetSample(media, number, data, sample) == MP4ErrNone; ++number) {
        // Samples 1 to 9 stay in the movie itself, and new fragments start at 10, 20 and so on.
        if (number % 10 == 0)
            ASSERT_EQ(MP4MovieStartFragment(*movie.movie), MP4ErrNone);
        const uint32_t duration = 1024;
        const MP4SampleBatch batch {
            .count = 1, .durations = {&duration, 1}, .sizes = {&sample.size, 1}, .description = description};
        ASSERT_EQ(MP4MediaAddSamples(*track.mediaAtom, batch, data), MP4ErrNone);
        // The description goes with the first sample only; the later batches pass an empty handle.
        description.clear();
    }
    folder.write("fragmented.m4a", movie.file());
    const auto decoded = decodeWithFFmpeg({{"a.m4a", "-f f32le"}, {"fragmented.m4a", "-f f32le"}});
    const size_t leading = decoded[1].size() - decoded[0].size();  // which only the first file's edit leaves out
    // One packet of 1024 frames, in stereo floats: 8192 bytes.
    EXPECT_EQ(leading, 1024 * 2 * sizeof(float));
    // EXPECT_EQ would print all the sound if it failed.
    EXPECT_TRUE(decoded[1].substr(leading) == decoded[0]);
}

TEST_F(MP4Fragments, ofOtherProgramsAreRefused)
{
    // With empty_moov the moov atom describes no samples; they are all in fragments.
    encodeWithFFmpeg({"-b:a 128k -movflags frag_keyframe+empty_moov a.mp4"});
    std::unique_ptr<MP4Movie> movie;
    EXPECT_EQ(MP4MovieOpenFromHandle(movie, handleOf(contentsOf(path("a.mp4"))), 0), MP4ErrMalformed);
}

TEST_F(MP4Fragments, writeOnlyWhatDiffersFromTheDefaults)
{
    const std::vector<uint32_t> duration {1024}, sizes {100, 120, 90}, syncSamples {1};
    const MP4SampleBatch batch {.count = 3, .durations = duration, .sizes = sizes, .syncSamples = syncSamples};
    MP4TrackFragmentAtom fragment;
    EXPECT_EQ(written(fragment), "");
    withHeader(fragment).trackID = 1;
    // 310 is the sum of the three sizes, 100 + 120 + 90.
    EXPECT_EQ(fragment.addSamples(batch, MP4Handle(310)), MP4ErrNone);
    // 0x204 announces flags for the first sample (0x4) and a size for each (0x200). The first
    // sample is the sync sample, so its flags are 0 and differ from the default 0x10000 of the
    // others.
    const auto run = atom("trun", big(0x204, 3, 0, 100, 120, 90));
    // 0x39 is 0x1 for the data offset plus 0x8, 0x10 and 0x20 for the default duration, size and
    // flags. Once the track has the same defaults, as set below, just 0x1 remains while the run
    // stays the same.
    EXPECT_EQ(written(fragment), atom("traf", atom("tfhd", big(0x39, 1, int64_t(0), 1024, 100, 0x10000)) + run));
    fragment.trackDefaults = {.duration = 1024, .size = 100, .flags = 0x10000};
    EXPECT_EQ(written(fragment), atom("traf", atom("tfhd", big(1, 1, int64_t(0))) + run));
    EXPECT_EQ(fragment.addSampleReferences(batch, 0), MP4ErrMalformed);
}

TEST_F(MP4Fragments, mustBeInOrderAndOfKnownTracks)
{
    NewMovie movie;
    auto& track = movie.addTrack();
    MP4TrackSetFragmentDefaults(track, 1024, 0, true, 0);
    EXPECT_EQ(movie.addSamples(track, 1, 10), MP4ErrNone);
    // Has no samples, so the results below depend on the numbers and the track alone.
    const auto fragment = [](uint32_t number, uint32_t trackID, uint32_t flags = 0) {
        return atom("moof", fullAtom("mfhd", big(number)) + atom("traf", atom("tfhd", big(flags, trackID))));
    };
    const auto statusWith = [&](const std::string& fragments) {
        std::unique_ptr<MP4Movie> opened;
        return MP4MovieOpenFromHandle(opened, handleOf(movie.file() + fragments), 0);
    };
    // Numbers have to rise by one: 1 and 2 are accepted, 1 and 3 are not.
    EXPECT_EQ(statusWith(fragment(1, 1) + fragment(2, 1)), MP4ErrNone);
    EXPECT_EQ(statusWith(fragment(1, 1) + fragment(3, 1)), MP4ErrMalformed);
    EXPECT_EQ(statusWith(fragment(1, 2)), MP4ErrNotFound);
    EXPECT_EQ(statusWith(atom("moof", "")), MP4ErrMalformed);

    std::unique_ptr<MP4Movie> opened;
    // More samples than the file has bytes, of which the fragment would need a table.
    auto endless = movie.file();
    // The count of samples comes 12 bytes after the start of the type: 4 for the type, 4 for
    // version and flags, 4 for the common size. A table of 0xFF000000 sizes with 4 bytes each
    // would take about 17 GB.
    bytes::storeBig(&endless[endless.find("stsz") + 12], 0xFF000000);
    const auto run = fullAtom("trun", big(1));
    // The count alone does no harm, because a common size needs no table. It is the fragment added
    // next that must be refused.
    EXPECT_EQ(MP4MovieOpenFromHandle(opened, handleOf(endless), 0), MP4ErrNone);
    endless += atom("moof", fullAtom("mfhd", big(1)) + atom("traf", atom("tfhd", big(2, 1, 1)) + run));
    EXPECT_EQ(MP4MovieOpenFromHandle(opened, handleOf(endless), 0), MP4ErrMalformed);

    // Silence between two fragments.
    ASSERT_EQ(MP4MovieOpenFromHandle(opened, handleOf(movie.file() + fragment(1, 1, 0x010000)), 0), MP4ErrNone);
    // The fragment's flags 0x010000 say that its duration is empty, so it becomes an empty edit
    // after the one for the movie's sound.
    const auto& edits = opened->movieAtom->tracks().at(0)->editList()->edits();
    ASSERT_EQ(edits.size(), 2U);
    EXPECT_FALSE(edits[0].isEmpty());
    EXPECT_TRUE(edits[1].isEmpty());
}
