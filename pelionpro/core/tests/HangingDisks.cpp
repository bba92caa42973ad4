// Projects with files on a server that hangs.
#include <chrono>

#include "frameworks/KxDSP/Loops/Playback.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerFile.h"
#include "kxaudioengine/Sampler/Samples/SampleSearch.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/tests/Playing.h"
#include "pelionpro/core/tests/SquareInstrument.h"
#include "platform/testing/HangingServer.h"

namespace {

// The piano's instrument and the song lie on the server, the organ's instrument beside it. The
// organ thus shows whether the rest goes on while the server hangs. The stage is declared before
// the server, whose folder it provides, and is destroyed after it.
struct HangingDisks : testing::Test {
    void SetUp() override
    {
        // Skipping here also keeps the test itself from running.
        if (!server.isThere)
            GTEST_SKIP() << "nothing can be mounted here";
        song = makeSound(stage.folder, "disk/song.wav", "synth 60 sine 330 sine 330 gain -6");
        piano = stage.addSampler(5);
        organ = stage.addSampler(6);
        track = stage.addPlugIn(kPnPlayback);
        load(piano, writeSquareInstrument(server.path));
        load(organ, writeSquareInstrument(stage.folder.path() / "local"));
        load(track, song);
    }
    void load(int32_t strip, const std::string& file)
    {
        ASSERT_EQ(PnPlugInLoadFile(stage.document, strip, 0, file), 0);
        // Instruments load in the background, so the stage plays on until none is waiting.
        while (PnRuntime::shared().instruments.progress().numWaiting > 0)
            stage.play(0.05);
        stage.play(0.1);
    }
    // Listens to the middle of a note of half a second. The pause after the release keeps it from
    // being heard in the next call.
    bool plays(int32_t strip)
    {
        stage.press(strip, 69);
        stage.play(0.5);
        stage.release(strip, 69);
        stage.pass(0.3);
        return stage.measure(0.1, 0.3).peak > 0.1;
    }

    LoopStage stage;
    const HangingServer server {stage.folder};
    std::string song;
    int32_t piano = -1, organ = -1, track = -1;
};

}  // namespace

TEST_F(HangingDisks, doNotHoldUpWhatShowsTheNamesOfTheirFiles)
{
    stage.set(track, Playback::Play, 1);
    server.hang();
    // Asked repeatedly, since one quick answer does not show that the next is quick too. The
    // server answers only at the end, so a call that waited for it would not come back.
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(PnPlugInUsedFiles(stage.document, track, 0), std::vector {song});
        EXPECT_EQ(PnPlugInUsedFiles(stage.document, piano, 0).at(0), server.path + "/Square.ovt");
    }
    EXPECT_TRUE(plays(organ));
    server.answer();
}

TEST_F(HangingDisks, doNotHoldUpTheChoiceOfACopyOnAnotherOne)
{
    const auto copy = stage.folder.path() / "copy/song.wav";
    std::filesystem::create_directory(copy.parent_path());
    // Has to be copied before the server hangs, as this reads the song from it.
    std::filesystem::copy(song, copy);
    server.hang();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(PnPlugInLoadFile(stage.document, track, 0, copy), 0);
    // Allows for a few waits that time out, but not for one without an end.
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10 * diskTimeout);
    server.answer();
}

// As with a button on the stage that steps through them.
TEST_F(HangingDisks, doNotHoldUpTheChoiceOfTheirFiles)
{
    const auto setting = server.path + "/Setting.pst", instrument = server.path + "/Square.ovt";
    ASSERT_EQ(PnPlugInSaveFile(stage.document, piano, 0, setting), 0);
    server.hang();
    EXPECT_NE(PnPlugInLoadFile(stage.document, organ, 0, setting), 0);
    EXPECT_NE(PnPlugInLoadFile(stage.document, organ, 0, instrument), 0);
    // A choice that failed must leave the organ with the instrument it had.
    EXPECT_TRUE(plays(organ));
    server.answer();
}

TEST_F(HangingDisks, areMissingFromAProjectUntilTheyAnswer)
{
    const auto data = PnDocumentGetData(stage.document);
    PnDocumentClose(stage.document);
    stage.pass(0.2);
    server.hang();
    // Opening succeeds although files cannot be reached; the names stay in the project, so nothing
    // is lost if it is saved now.
    ASSERT_EQ(PnDocumentOpen(data, stage.folder.path() / "Show.concert", stage.document), 0);
    EXPECT_TRUE(eventually([&] { return plays(organ); }));
    EXPECT_FALSE(plays(piano));
    EXPECT_EQ(PnPlugInUsedFiles(stage.document, track, 0), std::vector {song});
    server.answer();
    // Nobody loads the instrument again: the project has to notice by itself that the server is
    // back.
    EXPECT_TRUE(eventually([&] { return plays(piano); }));
    EXPECT_TRUE(eventually([&] {
        // Sent on each try, as a start before the song is loaded may have no effect.
        stage.set(track, Playback::Play, 1);
        stage.play(0.3);
        return stage.measure(0.1, 0.2).peak > 0.1;
    }));
}

TEST_F(HangingDisks, doNotHoldUpTheSaveOfAProjectOnAnotherOne)
{
    for (const auto flag : {kPnIsProject, kPnCopiesInstruments, kPnCopiesSamples, kPnCopiesLoops})
        PnDocumentSetFlag(stage.document, flag, true);
    // The second step runs only if the first one succeeded, with the token that it filled in.
    const auto save = [&] {
        PnSaveToken token;
        const auto path = stage.folder.path() / "Show/Show.concert";
        return PnDocumentPrepareSave(stage.document, kPnSave, path, token) == 0
            && PnDocumentConcludeSave(stage.document, true, token) == 0;
    };
    const auto copy = stage.folder.path() / "Show/Audio Files/song.wav";
    server.hang();
    EXPECT_TRUE(save());
    EXPECT_TRUE(std::filesystem::exists(stage.folder.path() / "Show/Sampler Instruments/Square.ovt"));
    // The save counts as done without the song, and the next one after the server is back makes up
    // for it. The third then works although the server hangs again.
    EXPECT_FALSE(std::filesystem::exists(copy));
    server.answer();
    EXPECT_TRUE(save());
    EXPECT_TRUE(std::filesystem::exists(copy));
    server.hang();
    EXPECT_TRUE(save());
    EXPECT_TRUE(PnDocumentUsedFiles(stage.document));
    server.answer();
}

// An instrument on the server may need samples that lie elsewhere.
TEST_F(HangingDisks, keepAllOriginalsThatAnotherConcertMayNeed)
{
    // Stays open until the end, as it is the other concert whose needs are unknown while the
    // server hangs.
    const PNDOCUMENT other = PnDocumentCreate();
    const int32_t strip = PnStripCreate(other, kPnInstStrip, 0);
    ASSERT_TRUE(PnInsertSet(other, strip, 0, plugIn("SAM1")));
    ASSERT_EQ(PnPlugInLoadFile(other, strip, 0, server.path + "/Square.ovt"), 0);
    PnDocumentSetFlag(stage.document, kPnIsProject, true);
    const auto path = stage.folder.path() / "Show/Show.concert";
    const auto consolidate = [&] {
        const PnConsolidation move {.instruments = kPnMoveFiles, .loops = kPnMoveFiles};
        return PnDocumentConsolidateProject(stage.document, move, [&] {
            PnSaveToken token;
            return PnDocumentPrepareSave(stage.document, kPnSave, path, token) == 0
                && PnDocumentConcludeSave(stage.document, true, token) == 0;
        });
    };
    const auto original = stage.folder.path() / "local/Square.ovt";
    PnSaveToken token;
    ASSERT_EQ(PnDocumentPrepareSave(stage.document, kPnSave, path, token), 0);  // gives it a path
    ASSERT_EQ(PnDocumentConcludeSave(stage.document, true, token), 0);
    server.hang();
    // The local instrument is not used by the other concert, but that cannot be told without
    // reading the one on the server. It is therefore kept now and moved in the second run, while
    // the server's own file stays, since the other concert uses it.
    EXPECT_EQ(consolidate(), 1);
    EXPECT_TRUE(std::filesystem::exists(original));
    server.answer();
    EXPECT_EQ(consolidate(), 1);
    EXPECT_FALSE(std::filesystem::exists(original));
    EXPECT_TRUE(std::filesystem::exists(server.path + "/Square.ovt"));
    EXPECT_FALSE(std::filesystem::exists(song));
    PnDocumentDelete(other);
}

TEST_F(HangingDisks, holdUpTheSearchForSamplesOnlyOnce)
{
    // The path has 25 folders. A search that tried its many endings below the server and waited
    // anew for each would exceed the ten timeouts allowed here.
    const CSamplerFile missing(CFileRef("/a/b/c/d/e/f/g/h/i/j/k/l/m/n/o/p/q/r/s/t/u/v/w/x/y/z.wav"), AudioFileInfo());
    SampleSearch search(CFileRef((stage.folder.path() / "local/Square.ovt").c_str()), {{.root = server.path}});
    server.hang();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(search.find(missing));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10 * diskTimeout);
    server.answer();
}
