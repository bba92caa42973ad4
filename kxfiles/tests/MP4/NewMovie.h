// A movie of sound that a test builds. The samples are counted through, so that each byte tells its place.
#pragma once

#include <gmock/gmock.h>

#include "kxfiles/Source/MP4/MP4Movie.h"
#include "kxfiles/Source/MP4/MP4Track.h"
#include "kxfiles/tests/MP4/MP4Files.h"

inline namespace mp4_tests {

// Wraps a movie under construction: addTrack() first, then addSamples() as often as needed, each
// call adding one batch, and file() for the bytes. The movie is public, so that tests can change
// what the helpers do not cover.
class NewMovie {
public:
    NewMovie() { EXPECT_EQ(MP4MovieCreateM4A(movie, {.objectDescriptorID = 1}), MP4ErrNone); }

    MP4TrackAtom& addTrack(const std::string& location = {})
    {
        MP4TrackAtom* track = nullptr;
        MP4MediaAtom* media = nullptr;
        EXPECT_EQ(MP4MovieNewTrack(*movie, MP4TrackAtom::kAudio, track), MP4ErrNone);
        EXPECT_EQ(MP4TrackAddToMovieIOD(*track), MP4ErrNone);
        EXPECT_EQ(MP4TrackNewMedia(*track, media, fourCC("soun"), 44100, location), MP4ErrNone);
        // The reference stays owned by the movie and must not outlive it.
        return *track;
    }

    // One size and duration for all, or one for each.
    MP4Err addSamples(MP4TrackAtom& track, uint32_t count, std::vector<uint32_t> sizes, std::vector<uint32_t> durations,
        std::optional<std::vector<uint32_t>> syncSamples = {})
    {
        MP4Handle description;
        const MP4DecoderSettings aac {.objectType = 0x40,
            .streamType = 5,
            .maxBitrate = 128000,
            .avgBitrate = 128000,
            .decoderSpecificInfo = {5, 2, 0x12, 0x10}};
        uint32_t numSamples = 0;
        // The description is made for the first batch alone; later ones pass an empty handle and
        // go on with the one the track has.
        MP4MediaGetSampleCount(*track.mediaAtom, numSamples);
        if (numSamples == 0)
            EXPECT_EQ(MP4TrackNewSampleDescription(track, description, 1, aac), MP4ErrNone);
        MP4SampleBatch batch {.count = count, .durations = durations, .sizes = sizes, .description = description};
        if (syncSamples)
            batch.syncSamples = *syncSamples;
        MP4Handle data;
        // The modulo repeats a single size for all samples, so sizes must not be empty. Since
        // resize fills just the new bytes, each sample consists of its own number: sizes {2, 3}
        // give 1 1 2 2 2.
        for (uint32_t i = 0; i < count; ++i)
            data.resize(data.size() + sizes[i % sizes.size()], ++m_lastSample);
        const MP4Err error = MP4MediaAddSamples(*track.mediaAtom, batch, data);
        // The edits are ended only after the samples were added, and the first error is the one
        // returned.
        return error != MP4ErrNone ? error : MP4MediaEndEdits(*track.mediaAtom);
    }
    MP4Err addSamples(MP4TrackAtom& track, uint32_t count, uint32_t size, uint32_t duration = 1024)
    {
        return addSamples(track, count, std::vector {size}, std::vector {duration});
    }

    std::string file()
    {
        MP4Handle handle;
        EXPECT_EQ(MP4MovieWriteToHandle(*movie, handle), MP4ErrNone);
        return textOf(handle);
    }

    std::unique_ptr<MP4Movie> movie;

private:
    // Shared by all tracks, so a second track goes on counting where the first one stopped. After
    // 255 it wraps to 0.
    uint8_t m_lastSample = 0;
};

}  // namespace mp4_tests
