/*
 * Builds movies in memory, or has FFmpeg encode them, and opens them again to compare the result
 * with ffprobe, with the bytes that went in or with an expected error. The usual path is to fill a
 * NewMovie, take its bytes with file() and open those as a second MP4Movie, so that writing and
 * parsing are both passed through. The helpers turn a sample table or the sound of a track into
 * one string, which makes a whole track a single comparison. Tests that need real files or
 * commands work in the folder of the fixture.
 */
#include "kxfiles/Source/MP4/MP4Movie.h"

#include <fcntl.h>

#include <fstream>

#include "kxfiles/Source/MP4/MP4Track.h"
#include "kxfiles/Source/XStream/Sources/XStreamFileSource.h"
#include "kxfiles/tests/MP4/MP4Files.h"
#include "kxfiles/tests/MP4/NewMovie.h"
#include "kxfiles/tests/XStream/Streams.h"
#include "platform/testing/LargestMemory.h"

using MP4Movies = streamtest::StreamTest;

namespace {

// Has ffprobe list the time, duration, size and position of each sample.
std::string probe(const std::string& name, int stream)
{
    // The grep keeps the four leading numbers of a line and drops whatever follows them, so that
    // the output has the form of tableOf. Streams count from 0 here but tracks from 1 there:
    // probe(name, 0) belongs to tableOf(movie, 1).
    return "ffprobe -v quiet -select_streams a:" + std::to_string(stream)
        + " -show_entries packet=dts,duration,size,pos -of csv=p=0 " + name + " | grep -oE '^-?[0-9]+(,[0-9]+){3}'";
}

// The same of ours.
std::string tableOf(const MP4Movie& movie, uint32_t trackIndex)
{
    MP4TrackAtom* track = nullptr;
    uint32_t count = 0;
    std::string table;
    EXPECT_EQ(MP4MovieGetIndexedTrack(movie, trackIndex, track), MP4ErrNone);
    MP4MediaGetSampleCount(*track->mediaAtom, count);
    // Sample numbers start at 1, so the loop includes count itself.
    for (uint32_t number = 1; number <= count; ++number) {
        MP4Sample sample;
        EXPECT_EQ(MP4MediaGetSampleReference(*track->mediaAtom, number, sample), MP4ErrNone) << number;
        table += std::to_string(sample.decodeTime) + "," + std::to_string(sample.duration) + ","
            + std::to_string(sample.size) + "," + std::to_string(sample.offset) + "\n";
    }
    return table;
}

// Reads the first track until a sample cannot be had, which is how the end is found. A sample that
// fails earlier ends the loop too and shows as shorter content, not as an error, so callers
// compare the length or the text.
std::string contentOf(MP4Movie& movie)
{
    MP4Handle data;
    MP4Sample sample;
    std::string content;
    auto& media = *movie.movieAtom->tracks().at(0)->mediaAtom;
    for (uint32_t number = 1; MP4MediaGetSample(media, number, data, sample) == MP4ErrNone; ++number)
        content += textOf(data);
    return content;
}

// Gives up the movie at once, as just the status of the opening counts.
MP4Err openStatus(const std::string& file)
{
    std::unique_ptr<MP4Movie> movie;
    return MP4MovieOpenFromHandle(movie, handleOf(file), 0);
}

}  // namespace

TEST_F(MP4Movies, writtenHereHaveTheirSamplesWhereFFprobeFindsThem)
{
    NewMovie movie;
    auto &first = movie.addTrack(), &second = movie.addTrack();
    // The batches of the two tracks alternate, so the samples of the first track do not lie in one
    // piece and a wrong chunk offset shows up in the positions.
    movie.addSamples(first, 3, 100);
    movie.addSamples(second, 2, 70, 512);
    movie.addSamples(first, 1, 50, 2048);
    EXPECT_EQ(movie.addSamples(first, 2, {60, 80}, {1024, 100}), MP4ErrNone);
    folder.write("a.m4a", movie.file());
    // The durations add up to 3 * 1024 + 2048 + 1024 + 100 = 6244 for the first track and 2 * 512
    // = 1024 for the second.
    EXPECT_EQ(run("ffprobe -v quiet -of csv=p=0 -show_entries stream=duration_ts a.m4a"), "6244\n1024\n");

    std::unique_ptr<MP4Movie> opened;
    ASSERT_EQ(MP4MovieOpenFromHandle(opened, handleOf(movie.file()), kMP4NoMediaData), MP4ErrNone);
    EXPECT_EQ(run(probe("a.m4a", 0)), tableOf(*opened, 1));
    EXPECT_EQ(run(probe("a.m4a", 1)), tableOf(*opened, 2));
    // Pins the beginning to a known value, since the two comparisons above would also hold for two
    // empty tables.
    EXPECT_THAT(tableOf(*opened, 1), testing::StartsWith("0,1024,100,"));

    uint64_t duration = 0;
    EXPECT_EQ(MP4MovieGetDuration(*movie.movie, duration), MP4ErrNone);
    // The longest track decides, converted from 44100 to 600 units a second and rounded down:
    // 84.95 becomes 84.
    EXPECT_EQ(duration, 6244 * 600 / 44100);
}

TEST_F(MP4Movies, ofFFmpegHaveTheSameTable)
{
    // The second file has its movie atom in front of the sound, the first one behind it, so both
    // orders are parsed.
    encodeWithFFmpeg({"-b:a 128k a.m4a", "-b:a 128k -movflags faststart a.mp4"});
    for (const std::string name : {"a.m4a", "a.mp4"}) {
        SCOPED_TRACE(name);
        const auto file = contentsOf(path(name));
        const int descriptor = open(path(name).c_str(), O_RDONLY);
        XStreamFileSource source(descriptor, kXStreamRead, true);
        std::unique_ptr<MP4Movie> movie;
        ASSERT_EQ(MP4MovieOpenWithDataSource(movie, "file://" + path(name), source, kMP4NoMediaData), MP4ErrNone);
        const auto table = tableOf(*movie, 1);
        // ffprobe counts from behind the leading frames.
        std::string shifted;
        // Only the time in front of the first comma changes, as stoi stops there:
        // "-1024,1024,300,44" becomes "0,1024,300,44".
        std::istringstream lines(run(probe(name, 0)));
        for (std::string line; std::getline(lines, line);)
            shifted += std::to_string(std::stoi(line) + 1024) + line.substr(line.find(',')) + "\n";
        EXPECT_EQ(table, shifted);

        // Taken before the movie is opened again with other flags and a plain path in place of the
        // URL, because that replaces the movie. Both ways must give the same sound, and it must be
        // found in one piece in the file.
        const auto unrebased = contentOf(*movie);
        ASSERT_EQ(MP4MovieOpenWithDataSource(movie, path(name), source, 0), MP4ErrNone);
        EXPECT_EQ(contentOf(*movie), unrebased);
        EXPECT_NE(file.find(unrebased), std::string::npos);
    }
}

TEST_F(MP4Movies, canHaveTheirSamplesInSeveralAtoms)
{
    NewMovie movie;
    auto& track = movie.addTrack();
    movie.addSamples(track, 2, 10);
    movie.addSamples(track, 3, 10);
    auto file = movie.file();
    std::unique_ptr<MP4Movie> opened;
    ASSERT_EQ(MP4MovieOpenFromHandle(opened, handleOf(file), 0), MP4ErrNone);
    const auto content = contentOf(*opened);
    ASSERT_EQ(content.size(), 50U);

    // The second chunk moves by the header of an atom of its own.
    const size_t second = file.find("stco") + 16, data = file.size() - 50;
    bytes::storeBig(&file[second], bytes::loadBig<uint32_t>(&file[second]) + 8);
    // Cuts off the old header of 8 bytes and wraps the chunks of 20 and 30 bytes separately. The
    // first chunk keeps its place, as its new header is as long as the old one.
    file = file.substr(0, data - 8) + atom("mdat", file.substr(data, 20)) + atom("mdat", file.substr(data + 20));
    ASSERT_EQ(MP4MovieOpenFromHandle(opened, handleOf(file), 0), MP4ErrNone);
    EXPECT_EQ(contentOf(*opened), content);
    MP4Handle written;
    EXPECT_EQ(MP4MovieWriteToHandle(*opened, written), MP4ErrNone);
    // Writing joins the sound in one atom again and moves the offsets back, so the result equals
    // the file before it was split.
    EXPECT_EQ(textOf(written), movie.file());
}

TEST_F(MP4Movies, neverReadOtherFiles)
{
    NewMovie movie;
    // The track names another file as the place of its data. The sample has 6 bytes, as many as
    // that file holds, so a size that does not fit cannot be the reason for the failure below.
    auto& track = movie.addTrack(folder.write("secret", "secret"));
    EXPECT_EQ(movie.addSamples(track, 1, 6), MP4ErrNone);
    std::unique_ptr<MP4Movie> opened;
    ASSERT_EQ(MP4MovieOpenFromHandle(opened, handleOf(movie.file()), 0), MP4ErrNone);
    MP4Handle data;
    MP4Sample sample;
    auto& media = *opened->movieAtom->tracks().at(0)->mediaAtom;
    // The reference itself passes the check; reading through it is what fails, and the handle
    // stays empty.
    EXPECT_EQ(MP4MediaCheckDataReferences(media), MP4ErrNone);
    EXPECT_EQ(MP4MediaGetSample(media, 1, data, sample), MP4ErrFailed);
    EXPECT_TRUE(data.empty());
}

TEST_F(MP4Movies, areRefusedWhenTheyAreNotWhole)
{
    const auto file = NewMovie().file();
    // An atom begins with its size as a big-endian number, which here tells where the first atom
    // ends and the rest of the movie begins.
    const size_t typeSize = bytes::loadBig<uint32_t>(file.data());
    const auto type = file.substr(0, typeSize), movie = file.substr(typeSize);
    EXPECT_EQ(openStatus(file), MP4ErrNone);
    EXPECT_EQ(openStatus(atom("uuid", zeros(20)) + file), MP4ErrNone);
    // 1 and 4 bytes are too few for an atom header of 8, while 12 hold a complete one whose size
    // and type are zero. All are tolerated behind a whole movie.
    for (const size_t left : {1, 4, 12})
        EXPECT_EQ(openStatus(file + zeros(left)), MP4ErrNone) << left << " bytes behind the last atom";
    EXPECT_EQ(openStatus(""), MP4ErrNotFound);
    EXPECT_EQ(openStatus(type), MP4ErrNotFound);
    // Two type atoms or two movie atoms are malformed, whereas a missing one of the required atoms
    // is reported as not found.
    EXPECT_EQ(openStatus(type + file), MP4ErrMalformed);
    EXPECT_EQ(openStatus(file + movie), MP4ErrMalformed);
    EXPECT_EQ(openStatus(file.substr(0, file.size() - 1)), MP4ErrMalformed);
    EXPECT_EQ(openStatus(type + atom("moov", "")), MP4ErrNotFound);
}

TEST_F(MP4Movies, doNotFillTheMemoryWithWhatIsNoSound)
{
    const auto file = NewMovie().file();
    constexpr uint32_t huge = 1 << 30;
    const auto status = [&](uint32_t size, int count) {  // of a movie before atoms that are holes
        const auto path = folder.write("movie", file);
        for (int i = 0; i < count; ++i) {
            // The temporary stream is closed at the end of the statement, so the header is in the
            // file before its size is read. Growing the file by the other size - 8 bytes then
            // leaves a hole and writes no data.
            std::ofstream(path, std::ios::app) << big(size, "free");
            std::filesystem::resize_file(path, std::filesystem::file_size(path) + size - 8);
        }
        XStreamFileSource source(::open(path.c_str(), O_RDONLY), kXStreamRead, true);
        std::unique_ptr<MP4Movie> movie;
        return MP4MovieOpenWithDataSource(movie, path, source, 0);
    };
    const auto before = largestMegabytes();
    // One atom of 1 GiB is accepted, but 100 atoms of 8 MiB, 800 MiB together, are refused. Memory
    // may grow by less than 100 MB over both.
    EXPECT_EQ(status(huge, 1), MP4ErrNone);
    EXPECT_EQ(status(1 << 23, 100), MP4ErrSizeTooLarge);
    EXPECT_LT(largestMegabytes() - before, 100);
}

TEST_F(MP4Movies, ofAllBrandsBeginWithThem)
{
    std::unique_ptr<MP4Movie> movie;
    // The argument is evaluated before the body runs, so movie already holds the new movie when it
    // is written.
    const auto start = [&](MP4Err error) {
        MP4Handle file;
        EXPECT_EQ(error, MP4ErrNone);
        MP4MovieWriteToHandle(*movie, file);
        // The lowest byte of the size is enough for a first atom of less than 256 bytes: 8 + 4 + 4
        // + 8 = 24 for "mp42".
        return textOf(file).substr(0, file[3]);
    };
    EXPECT_EQ(start(MP4MovieCreate(movie, {})), atom("ftyp", "mp42" + zeros(4) + "mp42isom"));
    EXPECT_EQ(start(MP4MovieCreateM4A(movie, {})), atom("ftyp", "M4A " + zeros(4) + "M4A mp42isom"));
    EXPECT_EQ(start(MP4MovieCreateMJ2(movie)), atom("jP  ", big(0x0D0A870A)));
    EXPECT_EQ(start(MP4MovieCreateLX(movie)), atom("ftyp", "lx  " + zeros(4) + "lx  isom"));
    EXPECT_EQ(start(MP4MovieCreate3GPP(movie, 5)), atom("ftyp", "3gp5" + zeros(4) + "3gp5isom"));
    EXPECT_EQ(MP4MovieCreate3GPP(movie, 7), MP4ErrUnsupported);
}

TEST_F(MP4Movies, keepUserDataAndReferences)
{
    NewMovie movie;
    auto &first = movie.addTrack(), &second = movie.addTrack();
    uint32_t index = 0, count = 0;
    EXPECT_EQ(MP4MovieGetUserDataTypeCount(*movie.movie, count), MP4ErrBadArgument);
    EXPECT_EQ(MP4MovieAddUserDataItem(*movie.movie, fourCC("name"), handleOf("Lead")), MP4ErrNone);
    // A track that is already referenced keeps its place: the second 5 gives index 1 again and
    // adds nothing.
    for (const auto& [trackID, place] : std::vector<std::pair<uint32_t, uint32_t>> {{5, 1}, {2, 2}, {5, 1}}) {
        EXPECT_EQ(MP4TrackAddReference(first, trackID, fourCC("sync"), index), MP4ErrNone);
        EXPECT_EQ(index, place);
    }
    EXPECT_EQ(MP4TrackSetStartOffset(second, 600), MP4ErrNone);

    std::unique_ptr<MP4Movie> opened;
    ASSERT_EQ(MP4MovieOpenFromHandle(opened, handleOf(movie.file()), 0), MP4ErrNone);
    MP4Handle item;
    EXPECT_EQ(MP4MovieGetUserDataItem(*opened, fourCC("name"), 1, item), MP4ErrNone);
    EXPECT_EQ(textOf(item), "Lead");
    MP4TrackAtom *track = nullptr, *referenced = nullptr;
    MP4MovieGetIndexedTrack(*opened, 1, track);
    EXPECT_EQ(MP4TrackGetReferencedTrack(*track, fourCC("sync"), 2, referenced), MP4ErrNone);
    EXPECT_EQ(MP4TrackGetID(*referenced), 2U);
    // The start offset of 600 is one second at the movie's time scale of 600, so time 300 lies in
    // the empty edit before the sound, for which -1 stands.
    int64_t mediaTime = 0;
    EXPECT_EQ(MP4TrackMovieTimeToMediaTime(*referenced, 300, mediaTime), MP4ErrNone);
    EXPECT_EQ(mediaTime, -1);
}

TEST_F(MP4Movies, canBePrintedWhileTheyAreParsed)
{
    NewMovie movie;
    std::unique_ptr<MP4Movie> opened;
    // Between here and GetCapturedStdout only an EXPECT may stand: an ASSERT that fails would
    // return with the output still captured.
    testing::internal::CaptureStdout();
    EXPECT_EQ(MP4MovieOpenFromHandle(opened, handleOf(movie.file()), kMP4Debug), MP4ErrNone);
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
        testing::AllOf(
            testing::HasSubstr("    atom type is 'moov'\n"), testing::HasSubstr("        timeScale = 600\n")));
}
