// Sounds that several clients share, and the transients that are kept with them.
#include "frameworks/KxCore/core/ByteSwap.h"
#include "kxfiles/Offered/Samples/CFileServer.h"
#include "kxfiles/Offered/Samples/Transients.h"
#include "kxfiles/tests/XStream/Streams.h"

namespace fs = std::filesystem;

using namespace streamtest;

namespace {

using Positions = std::vector<int64_t>;
using ClientIDs = CFileServer::ClientIDs;

class SharedSounds : public testing::Test {
protected:
    CFileRef at(const std::string& name) const { return CFileRef((folder.path() / name).c_str()); }
    // A file of another program's making.
    CFileRef sine(const std::string& name, const std::string& form = "-r 44100 -c 2", double seconds = 0.1) const
    {
        // sox does not create folders, so names such as a/take.aif need theirs made first.
        fs::create_directories((folder.path() / name).parent_path());
        // At 44100 frames a second a sine of 441 Hz has a period of exactly 100 frames, and the
        // default 0.1 seconds give 4410 frames; the first test relies on both.
        outputOf("sox -n " + form + " '" + (folder.path() / name).string() + "' synth " + std::to_string(seconds)
            + " sine 441 vol 0.5");
        return at(name);
    }

    TemporaryFolder folder;
};

TEST_F(SharedSounds, areLoadedOnceAndStayUntilTheLastClientGoes)
{
    CFileServer server(10);
    const auto file = sine("take.aif"), other = sine("other.wav", "-r 22050 -c 1");
    EXPECT_EQ(server.CreateNewClientId(), 1U);
    // The result is the number of clients that now share the file, so it is 2 for client 5 below,
    // and still 2 when that client registers the same file again.
    EXPECT_EQ(server.Register(3, &file), 1);
    const auto info = server.GetFileInfo(&file);
    ASSERT_TRUE(info.samples);
    EXPECT_EQ(info.frames, 4410);
    EXPECT_EQ(info.channels, 2U);
    EXPECT_EQ(info.rate, 44100);
    // The channels are interleaved, so frame 25 starts at index 50. A quarter of the 100 frames of
    // a period brings the sine to its peak, the volume of 0.5.
    EXPECT_NEAR(info.samples[2 * 25], 0.5, 0.01) << "a quarter of the first period";
    EXPECT_EQ(info.samples[2 * 25], info.samples[2 * 25 + 1]);

    EXPECT_EQ(server.Register(5, &file), 2);
    EXPECT_EQ(server.Register(5, &file), 2);
    EXPECT_EQ(server.Register(5, &other), 1);
    EXPECT_EQ(server.GetFileInfoVector(5).size(), 2U);
    // Client 5 still has the file, so its samples may be neither freed nor moved: a client may go
    // on using the pointer it was given.
    EXPECT_EQ(server.UnRegister(3), 0);
    EXPECT_EQ(server.GetFileInfo(&file).samples, info.samples) << "the same copy at the same place";
    EXPECT_EQ(server.GetFileNameFromFirstRef(5, false), "take");
    EXPECT_EQ(server.GetFileNameFromFirstRef(5, true), "take.aif");
    EXPECT_EQ(server.GetFileNameFromFirstRef(3, true), "");
    // Client 5 was the last one with either file, so this has to free both.
    server.UnRegister(5);
    EXPECT_FALSE(server.GetFileInfo(&file).fileRef.IsValid());
}

TEST_F(SharedSounds, whatCannotBeSharedIsRefused)
{
    // There is room for two files, which kick.dws and take.aif fill further down. The ones refused
    // before that must not take up any of it.
    CFileServer server(2);
    const auto file = sine("take.aif"), folderItself = at(""), missing = at("gone.aif");
    const auto empty = CFileRef(folder.write("empty.wav", waveFile(waveFormat(1, 1, 16, 44100))).c_str());
    const auto settings = CFileRef(folder.write("kick.dws", "any settings").c_str());
    EXPECT_EQ(server.Register(0, &file), -1);
    EXPECT_EQ(server.Register(1, nullptr), -1);
    EXPECT_EQ(server.Register(1, &folderItself), -1);
    EXPECT_EQ(server.Register(1, &missing), -1);
    // A proper WAV file without a single sample gives 0, unlike the -1 for what cannot be
    // registered at all.
    EXPECT_EQ(server.Register(1, &empty), 0);
    EXPECT_EQ(server.CreateNewClientId(), 1U) << "nothing is left of a client whose file was refused";

    EXPECT_EQ(server.Register(1, &settings), 1);
    EXPECT_TRUE(server.GetFileInfo(&settings).fileRef.IsValid());
    // A file that is no sound is kept by reference only, so callers have to be ready for missing
    // samples.
    EXPECT_FALSE(server.GetFileInfo(&settings).samples);
    EXPECT_EQ(server.Register(1, &file), 1);
    EXPECT_EQ(server.Register(2, &file), -1) << "a full server refuses files that it has, too";
}

TEST_F(SharedSounds, clientsChangePlaces)
{
    CFileServer server(10);
    const auto file = sine("take.aif");
    for (const uint32_t client : {1U, 2U, 4U})
        server.Register(client, &file);
    // The gap between 2 and 4 is filled; the new number is not simply one more than the highest.
    EXPECT_EQ(server.CreateNewClientId(), 3U);
    server.UnRegister(2);
    server.UnRegister(4);
    // Client 2 has no file at this moment, so the swap hands it the one of client 1 and leaves
    // client 1 with none.
    server.SwapClients(1, 2);
    EXPECT_EQ(server.GetFileInfoVector(1).size(), 0U);
    EXPECT_EQ(server.GetFileInfoVector(2).size(), 1U);
    EXPECT_EQ(server.CreateNewClientId(), 3U) << "2 has a file now, which a new client must not free";
}

TEST_F(SharedSounds, followTheirFilesToOtherFolders)
{
    XStreamInitialize(0);
    CFileServer server(10);
    // a/take.aif shares only the name, as it has another sample rate. b/take.aif comes from the
    // same command as take.aif and so holds the same sound.
    const auto file = sine("take.aif"), sameName = sine("a/take.aif", "-r 48000 -c 2"), copy = sine("b/take.aif");
    const auto beat = sine("beat.wav", "-r 44100 -c 2", 2);
    const auto mp3 = CFileRef((folder.path() / "beat.mp3").c_str());
    // Without the Xing header the MP3 does not say how many frames it has.
    outputOf("ffmpeg -v error -i " + std::string(beat) + " -write_xing 0 " + std::string(mp3));
    fs::create_directory(folder.path() / "c");
    fs::copy(std::string(mp3), folder.path() / "c/beat.mp3");
    const auto copiedMP3 = at("c/beat.mp3");
    for (const uint32_t client : {7U, 2U})
        server.Register(client, &file);
    ASSERT_EQ(server.Register(3, &mp3), 1);

    CFileRef old;
    // The name alone is not enough: the sound differs, so no client is moved and the list is
    // empty.
    EXPECT_EQ(server.UpdateAudioFileInfo(&sameName, old), ClientIDs());
    const auto* samples = server.GetFileInfo(&file).samples;
    // Both clients follow, listed in the order in which they registered and not by number. The
    // samples stay where they are, as only the reference changes, and the former one comes back in
    // "old".
    EXPECT_EQ(server.UpdateAudioFileInfo(&copy, old), (ClientIDs {7, 2}));
    EXPECT_EQ(old, file);
    EXPECT_EQ(server.GetFileInfo(&copy).samples, samples);
    EXPECT_FALSE(server.GetFileInfo(&file).fileRef.IsValid());
    EXPECT_EQ(server.UpdateAudioFileInfo(&copiedMP3, old), ClientIDs {3}) << "its length is only estimated";

    // Both are loaded: neither loses its place to the other.
    server.Register(9, &file);
    // take.aif is loaded anew for client 9 beside b/take.aif, which has the same name and sound.
    // An exact match of the path has to win, so only client 9 is reported.
    EXPECT_EQ(server.UpdateAudioFileInfo(&file, old), ClientIDs {9});
    EXPECT_EQ(old, file);
    EXPECT_EQ(server.GetFileInfo(&copy).samples, samples);
}

Positions positionsOf(const CTransients& transients)
{
    Positions positions;
    for (const auto& transient : transients)
        positions.push_back(int64_t(transient.position));  // a copy, as it stands unaligned
    return positions;
}

// Stored transients: a head that says nothing here, then entries, whose other bytes say nothing either.
std::string stored(const std::vector<std::pair<int64_t, float>>& entries, const std::string& rest = {})
{
    // The head takes 1024 bytes. Each entry then has 36, big-endian: 8 for the position, 4 for the
    // value and 24 that are skipped.
    std::string data(1024, 'h');
    for (const auto& [position, value] : entries)
        data += big(position, value, std::string(24, 'x'));
    return data + rest;
}

TEST_F(SharedSounds, haveTheirOwnTransientsOrThoseThatWereStored)
{
    const auto sound = waveFormat(1, 1, 16, 44100) + waveChunk("data", zeros(2000));
    // The second position needs more than 32 bits, and the third is smaller again, so positions
    // must be neither narrowed nor sorted. The 13 bytes at the end are too few for an entry and
    // have to be ignored.
    const auto chunk = stored({{5, 0.25F}, {int64_t(1) << 40, 0.5F}, {700, 0.75F}}, "half an entry");
    const auto own =
        aiffCommon(1, 16, 44100) + aiffSound(2000) + loopDescription(8, 57, 4, 4, 1) + loopTransients({0, 500, 900}, 3);
    // The rows fix which source counts. A side file is used for the MP3 but not for the WAV, even
    // when the WAV has no transients itself. The AIFF file's own transients win over its chunk,
    // and a head without entries counts as nothing found.
    const struct {
        const char* name;
        std::string file;
        std::string sideFile;
        Positions positions;
        float value;
    } cases[] = {
        {"chunk.wav", waveFile(sound + waveChunk("PNBM", chunk)), "", {5, int64_t(1) << 40, 700}, 0.25F},
        {"none.wav", waveFile(sound), chunk, {}, 0},
        {"head.wav", waveFile(sound + waveChunk("PNBM", zeros(1024))), "", {}, 0},
        {"side.mp3", "ID3" + zeros(100), chunk, {5, int64_t(1) << 40, 700}, 0.25F},
        {"own.aif", aiffFile(own + aiffChunk("PNBM", chunk)), "", {0, 500, 900}, 1},
    };
    for (const auto& c : cases) {
        const auto path = folder.write(c.name, c.file);
        // The side file has the sound's name with the extension pbm, so side.mp3 goes with
        // side.pbm.
        if (!c.sideFile.empty())
            folder.write(fs::path(c.name).replace_extension("pbm"), c.sideFile);
        CTransients found(2);
        EXPECT_EQ(LoadTransientsFromFilePath(&found, path.c_str()), !c.positions.empty()) << c.name;
        EXPECT_EQ(positionsOf(found), c.positions) << c.name;
        if (!found.empty()) {
            EXPECT_EQ(found[0].value, c.value) << c.name;
            EXPECT_EQ(found[0].one, 1) << c.name;
        }
    }
    CTransients found(2);
    EXPECT_FALSE(LoadTransientsFromFilePath(&found, at("gone.wav").GetPath()));
    EXPECT_FALSE(LoadTransientsFromFilePath(&found, nullptr));
    // Failed loads leave the list empty, so a caller cannot mistake earlier transients for those
    // of the file.
    EXPECT_TRUE(found.empty());
    EXPECT_FALSE(LoadTransientsFromFilePath(nullptr, "any"));
}

}  // namespace
