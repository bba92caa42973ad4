/*
 * Checks what a player gets from a movie, as opposed to what its file stores. A track reader gives
 * samples or packets in the order of the edit list, and object descriptors and commands come with
 * the streams filled in that the file merely refers to. The tests build their movies with
 * NewMovie, whose samples consist of their own number, so the bytes that come out tell which
 * sample was read.
 */
#include "kxfiles/Source/MP4/MP4StreamForm.h"

#include "kxfiles/Offered/MP4/MP4TrackReader.h"
#include "kxfiles/Source/MP4/Descriptors/MP4Commands.h"
#include "kxfiles/Source/MP4/Descriptors/MP4ObjectDescriptor.h"
#include "kxfiles/tests/MP4/NewMovie.h"

namespace {

// The decode times that a reader gives, and the number of the sample that each byte of the first one tells.
std::vector<std::pair<uint64_t, int>> readAll(MP4TrackAtom& track)
{
    // Pairs each decode time with the first byte of the sample, which at() requires to exist.
    // Without a reader the loop is skipped and the last expectation fails as well, as the error is
    // still MP4ErrNone.
    std::unique_ptr<MP4TrackReader> reader;
    std::vector<std::pair<uint64_t, int>> units;
    MP4Handle data;
    MP4Sample sample;
    EXPECT_EQ(MP4CreateTrackReader(track, reader), MP4ErrNone);
    MP4Err error = MP4ErrNone;
    while (reader && (error = reader->getNextAccessUnit(data, sample)) == MP4ErrNone)
        units.emplace_back(sample.decodeTime, data.at(0));
    EXPECT_EQ(error, kMP4EndOfStream);
    return units;
}

using Units = std::vector<std::pair<uint64_t, int>>;

}  // namespace

TEST(MP4StreamForm, samplesComeInTheOrderOfTheEdits)
{
    NewMovie movie;
    auto& track = movie.addTrack();
    // With the same time scale for movie and media, the durations and media times of the edits
    // below are in one unit.
    movie.movie->movieAtom->movieHeader->timeScale = 44100;
    movie.addSamples(track, 4, 10);
    EXPECT_EQ(readAll(track), (Units {{0, 1}, {1024, 2}, {2048, 3}, {3072, 4}}));
    // Silence, the second half, the first half, and silence again.
    EXPECT_EQ(MP4TrackInsertMedia(track, 1000, 2048, 2048, 1), MP4ErrNone);
    // A start of -1 appends the segment, and a media time of -1 makes it silent. The edits are
    // 1000 of silence, media 2048 to 4096, media 0 to 2048 and 500 of silence, so sample 3 comes
    // at 1000 and sample 1 at 1000 + 2048 = 3048.
    EXPECT_EQ(MP4TrackInsertMedia(track, -1, 0, 2048, 1), MP4ErrNone);
    EXPECT_EQ(MP4TrackInsertMedia(track, -1, -1, 500, 1), MP4ErrNone);
    EXPECT_EQ(readAll(track), (Units {{1000, 3}, {2024, 4}, {3048, 1}, {4072, 2}}));

    auto& silent = movie.addTrack();
    movie.addSamples(silent, 1, 10);
    MP4TrackInsertMedia(silent, -1, -1, 500, 1);
    std::unique_ptr<MP4TrackReader> reader;
    // A track whose edits are all silent has no sample to begin with, so the reader is refused at
    // its creation.
    EXPECT_EQ(MP4CreateTrackReader(silent, reader), MP4ErrNotFound);
}

TEST(MP4StreamForm, packetsHaveTheirNumberAndTime)
{
    NewMovie movie;
    auto& track = movie.addTrack();
    // 33 samples are one more than the five bits of the sequence number can count, so the number
    // wraps.
    movie.addSamples(track, 33, 2);
    std::unique_ptr<MP4TrackReader> reader;
    ASSERT_EQ(MP4CreateTrackReader(track, reader), MP4ErrNone);
    MP4Handle packet;
    for (int number = 1; number <= 33; ++number) {
        ASSERT_EQ(reader->getNextPacket(packet), MP4ErrNone);
        const auto sample = std::string(2, char(number));
        // The first byte holds the number above three fixed bits, and four bytes of time follow.
        // Packet 32 has the number 0, and packet 33 has 1, thus the byte 13, and the time 32 *
        // 1024 = 32768.
        EXPECT_EQ(textOf(packet), big(uint8_t(number % 32 << 3 | 5), (number - 1) * 1024) + sample) << number;
    }
    MP4Sample sample;
    // Time 2000 lies in sample 2, which lasts from 1024 to 2047, so the packet states 1024 and not
    // the time asked for. The sequence number 7 is given by the caller.
    EXPECT_EQ(MP4MediaGetSLPacketAtTime(*track.mediaAtom, 7, 2000, packet, sample), MP4ErrNone);
    EXPECT_EQ(textOf(packet), big(uint8_t(7 << 3 | 5), 1024, 2) + "\2\2");
}

TEST(MP4StreamForm, theObjectDescriptorHasTheStreamsOfItsTracks)
{
    NewMovie movie;
    movie.addSamples(movie.addTrack(), 1, 10);
    MP4Handle bytes;
    ASSERT_EQ(MP4MovieGetInitialObjectDescriptor(*movie.movie, nullptr, bytes), MP4ErrNone);
    EXPECT_EQ(bytes.front(), 2);
    MP4InputStream stream(bytes);
    std::unique_ptr<MP4Descriptor> parsed;
    ASSERT_EQ(MP4ParseDescriptor(stream, parsed), MP4ErrNone);
    // A cast to a reference throws when the descriptor is of another type, which fails the test
    // before the members are read.
    const auto& object = dynamic_cast<MP4InitialObjectDescriptor&>(*parsed);
    ASSERT_EQ(object.esDescriptors.size(), 1U);
    const auto& elementary = dynamic_cast<MP4ES_Descriptor&>(*object.esDescriptors[0]);
    EXPECT_EQ(elementary.ESID, 1);
    EXPECT_EQ(elementary.slConfig->config.predefined, 0);
    // The timestamps count in the time scale of the media, 44100, and not in that of the movie.
    EXPECT_EQ(elementary.slConfig->config.timestampResolution, 44100U);
    // The file still has its own form.
    EXPECT_NE(movie.file().find("iods"), std::string::npos);
}

TEST(MP4StreamForm, commandsNameTheirStreamsByReferenceInTheFile)
{
    NewMovie movie;
    auto& sound = movie.addTrack();
    movie.addSamples(sound, 1, 10);
    MP4TrackAtom* objects = nullptr;
    MP4MediaAtom* media = nullptr;
    MP4MovieNewTrack(*movie.movie, 0, objects);
    MP4TrackNewMedia(*objects, media, fourCC("odsm"), 1000);
    MP4Handle description, commands, stored;
    EXPECT_EQ(MP4TrackNewSampleDescription(*objects, description, 1, {.objectType = 1, .streamType = 1}), MP4ErrNone);

    // The command is built as a player would see it, with the whole descriptor of a stream, and is
    // serialised first, because the batch needs its size.
    MP4ESDescriptorUpdate update;
    update.objectDescriptorID = 5;
    auto stream = std::make_unique<MP4ES_Descriptor>();
    stream->ESID = 1;  // the track of the sound
    update.addDescriptor(std::move(stream));
    EXPECT_EQ(update.serialise(commands), MP4ErrNone);
    const uint32_t duration = 1000;
    const auto size = uint32_t(commands.size());
    // The batch points to duration and size, so both must live until the samples are added.
    const MP4SampleBatch batch {
        .count = 1, .durations = {&duration, 1}, .sizes = {&size, 1}, .description = description};
    EXPECT_EQ(MP4MediaAddSamples(*media, batch, commands), MP4ErrNone);

    MP4Sample sample;
    EXPECT_EQ(MP4MediaGetSample(*media, 1, stored, sample), MP4ErrNone);
    const auto header = std::string("\x80\x80\x80");
    // Each 0x80 is a length byte that says another follows, so lengths take four bytes. The outer
    // 9 covers 2 bytes of ID, shifted by 6 as it has ten bits, and the inner 1 + 4 + 2 bytes. The
    // last number is the place in the reference atom, counted from 1, and not the ID of the track.
    EXPECT_EQ(
        textOf(stored), "\3" + header + "\x09" + big(uint16_t(5 << 6)) + "\x0F" + header + "\2" + big(uint16_t(1)));
    EXPECT_EQ(MP4TrackGetReferenceAtom(*objects, fourCC("mpod"))->trackIDs, std::vector {1U});

    // For a player, the reference becomes the descriptor of the sound.
    std::unique_ptr<MP4TrackReader> reader;
    std::unique_ptr<MP4Descriptor> parsed;
    ASSERT_EQ(MP4CreateTrackReader(*objects, reader), MP4ErrNone);
    ASSERT_EQ(reader->getNextAccessUnit(stored, sample), MP4ErrNone);
    MP4InputStream input(stored);
    ASSERT_EQ(MP4ParseCommand(input, parsed), MP4ErrNone);
    const auto& resolved = dynamic_cast<MP4ESDescriptorUpdate&>(*parsed);
    ASSERT_EQ(resolved.esDescriptors.size(), 1U);
    EXPECT_TRUE(resolved.esIdRefs.empty());
    // The object type is the one that NewMovie gives its sound, so the descriptor comes from the
    // sound track and not from the command, which had just the ID.
    EXPECT_EQ(dynamic_cast<MP4ES_Descriptor&>(*resolved.esDescriptors[0]).decoderConfig->objectTypeIndication, 0x40);
}
