// Projects and settings as bytes: they come back as they were, and damaged ones do no harm.
#include <sys/resource.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <random>

#include "frameworks/KxDSP/Loops/Playback.h"
#include "frameworks/KxDSP/SettingsFiles.h"
#include "kxfiles/Source/FileStatus.h"
#include "pelionpro/core/Files/ProjectFile.h"
#include "pelionpro/core/Files/ProjectFolder.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Time/PnSong.h"
#include "pelionpro/core/tests/SquareInstrument.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/base/Folders.h"
#include "platform/base/SpareMemory.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"

using namespace pelion;

namespace {

using Bytes = std::vector<uint8_t>;

// The parameter number that the tests use for the sampler in insert 0 of the piano strip.
// makeProject() sets it to 321, and the tests look for that value.
constexpr int32_t cutoff = 26;

// A project with something of everything.
PNDOCUMENT makeProject()
{
    // The caller owns the document and has to end it with PnDocumentDelete().
    PNDOCUMENT project = PnDocumentCreate();
    PnSong_SetTempo(project, 93.5);
    PnSong_SetMeter(project, { 7, 8 });
    PnSong_SetPanLaw(project, kPnConstantPower);
    PnDocumentSetFlag(project, kPnCopiesLoops, true);

    // The strip has index 3 and not 0, so tests find it again with PnInstance(kPnInstStrip, 3),
    // and a mix-up of index and position would show.
    const int32_t piano = PnStripCreate(project, kPnInstStrip, 3);
    PnStripSetName(project, piano, "Grand Piano ♪");
    PnStripSetIcon(project, piano, 17);
    PnInsertSet(project, piano, 0, plugIn("SAM1"));
    PnStripSetParam(project, piano, 0, cutoff, 321);
    PnInsertSet(project, piano, 2, plugIn("GAIN"));
    PnStripSetParam(project, piano, 2, 1, 84);
    // Insert -1 means the strip itself. Parameters that exist once for each insert or send are a
    // base plus its index: kPnSendVolume + 4 below belongs to send 4, which is set just before it.
    PnStripSetParam(project, piano, -1, kPnBypass + 2, 1);
    // Volumes have their value in the top byte of 32 bits, so 70 << 24 is 1,174,405,120. The lower
    // 24 bits allow steps in between, and a top byte over 127 would not fit into an int32_t.
    PnStripSetParam(project, piano, -1, kPnVolume, 70 << 24);
    PnStripSetParam(project, piano, -1, kPnPan, 20);
    PnSendSet(project, piano, 4, { 12, PnSend::PostPan });
    PnStripSetParam(project, piano, -1, kPnSendVolume + 4, 50 << 24);
    PnStripSetParam(project, piano, -1, kPnSendMute + 4, 1);

    const int32_t aux = PnStripCreate(project, kPnAuxStrip, 0);
    PnStripSetNumChannels(project, aux, 1);
    // Bus 12 is also where send 4 of the piano goes, so the two strips are connected.
    PnStripSetInput(project, aux, { PnStripInput::Bus, 12 });
    PnStripSetInputBypassed(project, aux, true);
    PnStripSetOutput(project, aux, { PnStripOutput::Bus, 1 });
    PnStripCreate(project, kPnMasterStrip, 0);
    return project;
}

}  // namespace

TEST(Projects, anEmptyOneIsSmall)
{
    const Stage stage;
    const Bytes data = PnDocumentGetData(stage.document);
    EXPECT_LT(data.size(), 100U);
    // The document is opened from its own bytes, which were copied out before, so it needs no
    // second document.
    EXPECT_EQ(PnDocumentOpen(data, "", stage.document), 0);
    EXPECT_TRUE(PnStripInstances(stage.document).empty());
}

TEST(Projects, comeBackAsTheyWere)
{
    const Stage stage;
    PNDOCUMENT first = makeProject();
    const Bytes data = PnDocumentGetData(first);
    PNDOCUMENT second = PnDocumentCreate();
    ASSERT_EQ(PnDocumentOpen(data, "/concerts/A.concert", second), 0);
    PnDocumentSetActiveDocument(second);
    // Equal bytes show that reading loses nothing that was written. They can't show that a value
    // was never written at all, because it would be absent from both sides. That is why single
    // values are compared with those of makeProject() below.
    EXPECT_EQ(PnDocumentGetData(second), data);

    const int32_t piano = PnInstance(kPnInstStrip, 3);
    EXPECT_EQ(PnStripGetName(second, piano), "Grand Piano ♪");
    EXPECT_EQ(PnStripGetParam(second, piano, 0, cutoff), 321);
    EXPECT_EQ(PnStripGetParam(second, piano, 2, 1), 84);
    EXPECT_EQ(PnStripGetParam(second, piano, -1, kPnSendVolume + 4), 50 << 24);
    EXPECT_EQ(PnSendGet(second, piano, 4), (PnSend { 12, PnSend::PostPan }));
    EXPECT_EQ(PnSong_GetTempo(second), 93.5);
    EXPECT_EQ(PnSong_GetMeter(second).numerator, 7);
    EXPECT_TRUE(PnDocumentGetFlag(second, kPnCopiesLoops));
    // makeProject() never sets this flag, so it must not appear just because another one was set.
    EXPECT_FALSE(PnDocumentGetFlag(second, kPnIsProject));
    PnDocumentDelete(first);
    PnDocumentDelete(second);
}

// The program would end with the next thread that it needs itself.
TEST(Projects, keepWhatPlugInsHadForWhichThereAreNoThreads)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "the limit would keep this test from having threads";
    const Stage stage;
    PNDOCUMENT first = makeProject();
    const Bytes data = PnDocumentGetData(first);
    PNDOCUMENT second = PnDocumentCreate();
    struct rlimit limit {};
    ASSERT_EQ(getrlimit(RLIMIT_NPROC, &limit), 0);
    // Only the soft limit goes down to 1. The hard limit stays as it was, so the old soft limit
    // can be set again afterwards. Linux does not hold root to this limit, which is why the test
    // needs root to go on having threads itself.
    const struct rlimit few {
        1, limit.rlim_max
    };
    ASSERT_EQ(setrlimit(RLIMIT_NPROC, &few), 0);
    ASSERT_EQ(PnDocumentOpen(data, "/concerts/A.concert", second), 0);
    PnDocumentSetActiveDocument(second);
    // Opening and activating are done under the limit, and the checks after it run with the usual
    // one.
    setrlimit(RLIMIT_NPROC, &limit);
    // The gainer in insert 2 is there but not loaded. The document still has to write the settings
    // it was opened with, so that saving in this state loses nothing.
    EXPECT_FALSE(PnInsertGet(second, PnInstance(kPnInstStrip, 3), 2)->isLoaded);
    EXPECT_EQ(PnDocumentGetData(second), data);
    PnDocumentDelete(first);
    PnDocumentDelete(second);
}

// A few kilobytes can name thousands of plug-ins with megabytes for each.
TEST(Projects, keepWhatPlugInsHadForWhichThereIsNoMemory)
{
    const Stage stage;
    PNDOCUMENT first = makeProject();
    const Bytes data = PnDocumentGetData(first);
    PNDOCUMENT second = PnDocumentCreate();
    std::vector<std::string> alerts;
    // The handler keeps a reference to the list of alerts, so it must be taken away again before
    // the list goes out of scope.
    PnApplicationSetAlertHandler([&](const PnAlert& alert) {
        alerts.push_back(alert.text);
        return false;
    });
    {
        // The block limits the shortage to opening and activating. The comparison after it has
        // memory again.
        const NoSpareMemory none;
        ASSERT_EQ(PnDocumentOpen(data, "/concerts/A.concert", second), 0);
        PnDocumentSetActiveDocument(second);
    }
    PnApplicationSetAlertHandler(nullptr);
    EXPECT_FALSE(PnInsertGet(second, PnInstance(kPnInstStrip, 3), 2)->isLoaded);
    EXPECT_EQ(PnDocumentGetData(second), data);
    // The project has two plug-ins, yet the user is told only once.
    ASSERT_EQ(alerts.size(), 1U);
    EXPECT_TRUE(alerts[0].starts_with("There is not enough memory")) << alerts[0];
    PnDocumentDelete(first);
    PnDocumentDelete(second);
}

TEST(Projects, areEmptyWhenTheUserCancelsTheirOpening)
{
    const Stage stage;
    PNDOCUMENT first = makeProject();
    const Bytes data = PnDocumentGetData(first);
    PNDOCUMENT second = PnDocumentCreate();
    size_t numMade = 0;
    // Opening asks this again and again. It counts the strips made so far and cancels at the
    // second of the three that makeProject() has, so the opening stops halfway with strips already
    // in place.
    const auto isCancelled = [&] {
        numMade = PnStripInstances(second).size();
        return numMade == 2;
    };
    EXPECT_EQ(PnDocumentOpen(data, "/concerts/A.concert", second, isCancelled), kFileUserCancelled);
    // The count is taken at each call, so it would be 3 if opening had gone on and asked again
    // after the cancellation.
    EXPECT_EQ(numMade, 2U);
    // The two strips that were already made must go again. The same document then has to take the
    // whole project, as if nothing had been tried before.
    EXPECT_TRUE(PnStripInstances(second).empty());
    EXPECT_EQ(PnDocumentOpen(data, "/concerts/A.concert", second), 0);
    EXPECT_EQ(PnDocumentGetData(second), data);
    PnDocumentDelete(first);
    PnDocumentDelete(second);
}

TEST(Projects, comeBackWithTheLongestBars)
{
    const Stage stage;
    // Both parts of the meter are at their limits, so a reader that refuses the limit itself would
    // fail here.
    PnSong_SetMeter(stage.document, {kPnMostBeats, kPnShortestBeat});
    ASSERT_EQ(PnDocumentOpen(PnDocumentGetData(stage.document), "", stage.document), 0);
    EXPECT_EQ(PnSong_GetMeter(stage.document).numerator, kPnMostBeats);
}

TEST(Projects, keepWhatThisVersionDoesNotKnow)
{
    const Stage stage;
    // The data is put together by hand and not by a document, because it needs parts and a plug-in
    // that the program doesn't know.
    ProjectData project;
    project.unknown = { { bytes::fourCC("futr"), { 1, 2, 3 } } };
    StripData& strip = project.strips.emplace_back();
    strip.instance = PnInstance(kPnAudioStrip, 0);
    // This part has no content at all. It has to be written again nevertheless, just like the one
    // with three bytes.
    strip.unknown = { { bytes::fourCC("glow"), {} } };
    PlugInData& plugIn = strip.plugInSlots[5].emplace();
    plugIn.typeCode = bytes::fourCC("Echo");
    plugIn.name = "Somebody's Echo";
    plugIn.settings = { 9, 8, 7 };
    const Bytes data = writeProject(project);
    ASSERT_EQ(PnDocumentOpen(data, "", stage.document), 0);
    const auto insert = PnInsertGet(stage.document, strip.instance, 5);
    ASSERT_TRUE(insert);
    // An insert without a known plug-in has the index -1 but keeps its name, so it can still be
    // shown. Its type code and settings have to survive too, or the bytes compared below would
    // differ.
    EXPECT_EQ(insert->plugIn, -1);
    EXPECT_EQ(insert->name, "Somebody's Echo");
    EXPECT_FALSE(insert->isLoaded);
    EXPECT_EQ(PnDocumentGetData(stage.document), data);
}

// Names come from anywhere: users paste them, and archives hold them.
TEST(Projects, openAgainWhateverTheirNamesAre)
{
    const std::string longName(100'001, 'x');
    // The single x shifts the two-byte characters: 65,535 bytes are the x and 32,767 whole
    // umlauts. Without it, the cut at 65,535 would go through the middle of a character.
    std::string umlauts = "x";
    for (int i = 0; i < 50'000; ++i)
        umlauts += "ü";
    // The first name needs its length of 3, since a string made from the literal alone would end
    // at the null byte. In the project the name does end there. The other two have 100,001 bytes
    // each and are cut to 65,535, the most that 16 bits can count.
    const std::pair<std::string, std::string> cases[] = {
        {std::string("a\0b", 3), "a"}, {longName, longName.substr(0, 65535)}, {umlauts, umlauts.substr(0, 65535)}};
    for (const auto& [name, expected] : cases) {
        const Stage stage;
        const int32_t strip = PnStripCreate(stage.document, kPnAudioStrip, 0);
        PnStripSetName(stage.document, strip, name);
        ASSERT_EQ(PnDocumentOpen(PnDocumentGetData(stage.document), "", stage.document), 0) << expected.size();
        EXPECT_EQ(PnStripGetName(stage.document, strip), expected);
    }
}

TEST(Projects, ofStrangersAreNotReadForMinutes)
{
    ProjectData project;
    StripData& strip = project.strips.emplace_back();
    strip.instance = PnInstance(kPnAudioStrip, 0);
    PlugInData& plugIn = strip.plugInSlots[5].emplace();
    // The project is readable before anything is added, so the refusals below come from the
    // additions. Each addition is removed before the next, so that only one of them can be the
    // reason.
    ASSERT_TRUE(readProject(writeProject(project)));
    plugIn.values.resize(1'000'000);
    EXPECT_FALSE(readProject(writeProject(project))) << "more parameters than a plug-in can have";
    plugIn.values.clear();
    strip.unknown.resize(1'000'000);
    EXPECT_FALSE(readProject(writeProject(project))) << "that each copy of the strip would have, too";

    strip.unknown.clear();
    // Unlike the two lists before, a million entries are allowed here. What counts is the time:
    // they lie in the folder of the concert that is passed to the reader, where looking for each
    // one would be tempting but slow.
    for (int i = 0; i < 1'000'000; ++i)
        project.originals["/concerts/Copy " + std::to_string(i)] = "/music/Song.wav";
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(readProject(writeProject(project), "/concerts/A.concert")) << "without looking for all of these files";
    EXPECT_LT(std::chrono::steady_clock::now() - start, patience);
}

// A limit for each project or setting does not help: a concert has any number of channel strips.
TEST(Projects, ofStrangersSoonStopToLookForTheirFiles)
{
    constexpr int numStrips = 100, numFiles = 2000;
    const Stage stage;
    const int32_t strip = PnStripCreate(stage.document, kPnInstStrip, 0);
    ProjectData project;
    std::vector<Bytes> settings;
    for (int i = 0; i < numStrips; ++i) {
        std::vector<std::string> files;
        // The strip and file numbers are both part of the folder, so all 200,000 paths differ and
        // no answer for one of them serves for another.
        for (int j = 0; j < numFiles; ++j)
            files.push_back("/" + std::to_string(i) + "/" + std::to_string(j) + "/Song.wav");
        auto& data = project.strips.emplace_back();
        data.instance = PnInstance(kPnInstStrip, i);
        data.plugInSlots[0].emplace().settings = settingsWithFiles(Playback().GetSettings(), files);
        settings.push_back(writeStripSetting({data, ""}));
    }
    const auto start = std::chrono::steady_clock::now();
    // Both ways in are measured together: first 100 settings, one after the other, on the same
    // strip, then one project with 100 strips. That makes 400,000 mentions of files within the one
    // time limit, so a limit that starts anew with each setting would not be enough.
    for (const auto& setting : settings)
        EXPECT_TRUE(PnStripSetData(stage.document, strip, setting));
    EXPECT_EQ(PnDocumentOpen(writeProject(project), "", stage.document), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - start, patience);
}

TEST(Projects, damagedOnesAreRefusedOrOpened)
{
    Stage stage;
    PNDOCUMENT project = makeProject();
    const Bytes data = PnDocumentGetData(project);
    // The seed is fixed, so each run damages the same bits and a failure can be repeated.
    std::minstd_rand random(7);
    int numRefused = 0;
    for (int i = 0; i < 3000; ++i) {
        Bytes damaged = data;
        // Counting down from 0, 1 or 2 to 0 flips one to three bits. Two flips can hit the same
        // bit and cancel each other, so an open project is not an error in itself.
        for (int flip = random() % 3; flip >= 0; --flip)
            damaged[random() % damaged.size()] ^= uint8_t(1U << random() % 8);
        // Every tenth copy is cut as well, to anything from no bytes at all to one less than the
        // full length.
        if (i % 10 == 0)
            damaged.resize(random() % damaged.size());
        const auto read = readProject(damaged);
        numRefused += !read;
        // All copies go through the reader, but only every hundredth, 30 in all, is opened in a
        // document.
        if (i % 100 != 0)
            continue;
        const Bytes before = PnDocumentGetData(stage.document);
        const bool isOpen = PnDocumentOpen(damaged, "", stage.document) == 0;
        // The document must agree with the reader about what is readable, and a refused project
        // must leave the open one exactly as it was.
        EXPECT_EQ(isOpen, read.has_value());
        EXPECT_TRUE(isOpen || PnDocumentGetData(stage.document) == before);
        PnApplicationIdle(stage.document);
    }
    // Only 300 copies are cut short, so more refusals than that mean that some copies were refused
    // for flipped bits alone.
    EXPECT_GT(numRefused, 300);
    PnDocumentDelete(project);
}

TEST(Projects, stripSettingsGoToOtherStrips)
{
    const Stage stage;
    PNDOCUMENT project = makeProject();
    const int32_t piano = PnInstance(kPnInstStrip, 3);
    // The piano gets an output of its own, so that it can be seen below whether a setting brings
    // the output along.
    PnStripSetOutput(project, piano, { PnStripOutput::Bus, 2 });
    const Bytes setting = PnStripGetData(project, piano, "Keys");
    const auto info = PnGetStripDataInfo(setting);
    ASSERT_TRUE(info);
    EXPECT_EQ(info->type, kPnInstStrip);
    EXPECT_EQ(info->category, "Keys");

    const int32_t other = PnStripCreate(project, kPnInstStrip, 0);
    PnStripSetName(project, other, "Other");
    // Without the last argument the setting brings plug-ins, volume and sends, but the strip keeps
    // its own name and output. With true, as further below, the output comes too.
    ASSERT_TRUE(PnStripSetData(project, other, setting));
    EXPECT_EQ(PnStripGetName(project, other), "Other");
    EXPECT_EQ(PnStripGetParam(project, other, 0, cutoff), 321);
    EXPECT_EQ(PnStripGetParam(project, other, -1, kPnVolume), 70 << 24);
    EXPECT_EQ(PnSendGet(project, other, 4).bus, 12);
    EXPECT_NE(PnStripGetOutput(project, other), PnStripGetOutput(project, piano));
    ASSERT_TRUE(PnStripSetData(project, other, setting, true));
    EXPECT_EQ(PnStripGetOutput(project, other), PnStripGetOutput(project, piano));

    // Refused are a setting for another type of strip, the bytes of a whole project, and bytes
    // that are no setting.
    EXPECT_FALSE(PnStripSetData(project, PnInstance(kPnAuxStrip, 0), setting)) << "an instrument's";
    EXPECT_FALSE(PnStripSetData(project, other, PnDocumentGetData(project)));
    EXPECT_FALSE(PnGetStripDataInfo(Bytes { 1, 2, 3 }));
    PnDocumentDelete(project);
}

TEST(Projects, plugInSettingsAreFiles)
{
    const Stage stage;
    PNDOCUMENT project = makeProject();
    const int32_t piano = PnInstance(kPnInstStrip, 3);
    const auto path = (stage.folder.path() / "Soft.pst").string();
    ASSERT_EQ(PnPlugInSaveFile(project, piano, 0, path), 0);
    // The value changes after saving, so finding 321 again shows that it came from the file.
    PnStripSetParam(project, piano, 0, cutoff, 1000);
    EXPECT_EQ(PnPlugInLoadFile(project, piano, 0, path), 0);
    EXPECT_EQ(PnStripGetParam(project, piano, 0, cutoff), 321);
    EXPECT_EQ(PnPlugInSettingPath(project, piano, 0), path);
    EXPECT_NE(PnPlugInLoadFile(project, piano, 2, path), 0) << "the gainer takes no sampler's setting";
    EXPECT_NE(PnPlugInLoadFile(project, piano, 0, path + "x"), 0);

    std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
    // The file holds 321. With 500 in the plug-in, the check after the loop shows that not one of
    // the refused files changed anything.
    PnStripSetParam(project, piano, 0, cutoff, 500);
    for (size_t at = 0; at < std::filesystem::file_size(path); ++at) {
        // The byte must be flushed, because loading opens the file by its path and would not see
        // what is still in this stream's buffer. The seek is also what lets the stream change from
        // reading to writing.
        const auto flip = [&](char byte) { file.seekp(std::streamoff(at)).put(byte).flush(); };
        const auto byte = char(file.seekg(std::streamoff(at)).get());
        // One flipped bit in any byte of the file must be noticed. The byte is put back before the
        // next one, so there is only one wrong bit at a time.
        flip(char(byte ^ 0x01));
        EXPECT_NE(PnPlugInLoadFile(project, piano, 0, path), 0) << at;
        flip(byte);
    }
    EXPECT_EQ(PnStripGetParam(project, piano, 0, cutoff), 500);
    PnDocumentDelete(project);
}

TEST(Projects, samplersFindTheirInstrumentAgain)
{
    Stage stage;
    const auto concerts = stage.folder.path() / "old";
    const auto path = writeSquareInstrument(concerts);
    const int32_t square = stage.addSampler(0);
    EXPECT_EQ(PnPlugInLoadFile(stage.document, square, 0, path), 0);
    // Presses a key and plays in short steps until no instrument is waiting, with silence expected
    // as long as one is. That note may have begun without the instrument, so it is released and
    // only a second one is measured. The pause at the end lets it fade before the next call.
    const auto listen = [&] {
        stage.press(square, 69);
        const auto& instruments = PnRuntime::shared().instruments;
        do {
            stage.play(0.05);
            EXPECT_TRUE(instruments.progress().numWaiting == 0 || stage.measure().peak == 0);
        } while (instruments.progress().numWaiting > 0);
        stage.release(square, 69);
        stage.play(0.3);
        stage.press(square, 69);
        stage.play(0.5);
        stage.release(square, 69);
        const Sound sound = stage.measure(0.1, 0.3);
        stage.play(0.3);
        return sound;
    };
    const Sound before = listen();
    EXPECT_GT(before.frequency, 1000) << "a square has more than its 441 Hz";
    // The sound after the move is compared with the one after this change, so the parameter has to
    // come back as well as the instrument.
    PnStripSetParam(stage.document, square, 0, 4, 40);

    // The instrument moves with the concert.
    const Sound softer = listen();
    // Opening the document from its own bytes gives it a path beside the instrument. The bytes
    // taken next are thus those of a concert in the old folder.
    PnDocumentOpen(PnDocumentGetData(stage.document), concerts / "A.concert", stage.document);
    const Bytes data = PnDocumentGetData(stage.document);
    PnDocumentClose(stage.document);
    stage.play(0.1);
    // After this the stored path leads nowhere. The instrument can be found only by its place
    // beside the concert, whose new path is passed when opening.
    std::filesystem::rename(concerts, stage.folder.path() / "new");
    ASSERT_EQ(PnDocumentOpen(data, stage.folder.path() / "new/A.concert", stage.document), 0);
    const Sound after = listen();
    EXPECT_NEAR(after.peak, softer.peak, 0.01);
    EXPECT_NEAR(after.frequency, softer.frequency, 10);
    EXPECT_EQ(PnPlugInUsedFiles(stage.document, square, 0),
        std::vector { (stage.folder.path() / "new/Square.ovt").string() });
}

// As in an older and a newer version of a project.
TEST(Projects, playTheirOwnOfTwoInstrumentsOfOneName)
{
    Stage stage;
    // Both files have the same name and differ only in their folders.
    const auto old = writeSquareInstrument(stage.folder.path() / "Old"),
               now = writeSquareInstrument(stage.folder.path() / "New");
    const int32_t square = stage.addSampler(0);
    const auto load = [&](const std::string& path) {
        ASSERT_EQ(PnPlugInLoadFile(stage.document, square, 0, path), 0);
        while (PnRuntime::shared().instruments.progress().numWaiting > 0)
            stage.play(0.05);
    };
    load(now);
    // These bytes name the new instrument, while the open document changes to the old one. When
    // they are opened in a second document, both are in use at once, and a search by file name
    // alone could hand out the wrong one.
    const Bytes data = PnDocumentGetData(stage.document);
    load(old);
    stage.play(0.1);
    const PNDOCUMENT next = PnDocumentCreate();
    ASSERT_EQ(PnDocumentOpen(data, "", next), 0);
    while (PnRuntime::shared().instruments.progress().numWaiting > 0)
        stage.play(0.05);
    EXPECT_EQ(PnPlugInUsedFiles(next, square, 0), std::vector {now});
    EXPECT_EQ(PnPlugInUsedFiles(stage.document, square, 0), std::vector {old});
    PnDocumentDelete(next);
}

TEST(Projects, endWhileAnInstrumentIsLoading)
{
    // The instrument has a folder of its own and not that of the stage, since it has to be there
    // for both rounds.
    const TemporaryFolder folder;
    const auto path = writeSquareInstrument(folder.path());
    auto& instruments = PnRuntime::shared().instruments;
    // The instruments are shared and outlive each stage. The second round shows that they can load
    // again after the first stage ended in the middle of loading.
    for (int i = 0; i < 2; ++i) {
        {
            const Stage stage;
            instruments.open(path);
            EXPECT_EQ(instruments.progress().numWaiting, 1);
        }
        // The stage went with the block before the instrument was there, and nothing may be left
        // waiting for it.
        EXPECT_EQ(instruments.progress().numWaiting, 0);
    }
}

TEST(Projects, keepAnInstrumentThatIsStillLoading)
{
    Stage stage;
    const auto path = writeSquareInstrument(stage.folder.path());
    const int32_t square = stage.addSampler(0);
    ASSERT_EQ(PnPlugInLoadFile(stage.document, square, 0, path), 0);
    ASSERT_EQ(PnRuntime::shared().instruments.progress().numWaiting, 1);
    // The bytes are taken while the instrument is still on its way, so they must name it already.
    const Bytes data = PnDocumentGetData(stage.document);

    // The pauses in microseconds let the reopening meet the abandoned loading at different
    // moments: at once, shortly after, and when it has had time to end.
    for (const uint64_t pause : {0, 200, 5000}) {
        PnDocumentClose(stage.document);
        EXPECT_EQ(PnRuntime::shared().instruments.progress().numWaiting, 0) << "the next concert would wait for it";
        sleepMicroseconds(pause);
        ASSERT_EQ(PnDocumentOpen(data, "", stage.document), 0);
    }
    while (PnRuntime::shared().instruments.progress().numWaiting > 0)
        stage.play(0.05);
    stage.play(0.1);
    EXPECT_EQ(PnPlugInUsedFiles(stage.document, square, 0), std::vector { path });
    // The path alone could be right without any samples, so the instrument is played too.
    stage.press(square, 69);
    stage.play(0.5);
    stage.release(square, 69);
    EXPECT_GT(stage.measure(0.1, 0.3).frequency, 1000);
}

TEST(Projects, findWhatCameWithTheProgramWhereThatIsNow)
{
    ProjectData project;
    auto& strip = project.strips.emplace_back();
    strip.instance = PnInstance(kPnInstStrip, 0);
    auto& sampler = strip.plugInSlots[0].emplace();
    // Each pair has the stored path and the one expected after reading. A path is replaced only
    // when the program has such a file now; otherwise it stays as stored, so that nothing is lost.
    // The last one ends like the third but lies in a folder called Sampler, and it stays too.
    for (const auto& [stored, found] :
        {
            std::pair {"/gone/share/corvina/pictures", (resourceFolder() / "pictures").string()},
            std::pair {"/gone/share/corvina/no such file", std::string("/gone/share/corvina/no such file")},
            std::pair {"/gone/Show/Sampler Instruments/Organ.ovt", (factoryInstruments() / "Organ.ovt").string()},
            std::pair {"/gone/Show/Sampler Instruments/Own.ovt", std::string("/gone/Show/Sampler Instruments/Own.ovt")},
            std::pair {"/gone/Sampler/Sampler Instruments/Organ.ovt",
                std::string("/gone/Sampler/Sampler Instruments/Organ.ovt")},
        }) {
        sampler.instrumentPath = stored;
        const auto read = readProject(writeProject(project));
        ASSERT_TRUE(read);
        EXPECT_EQ(read->strips[0].plugInSlots[0]->instrumentPath, found);
    }

    // The user has an instrument of his own with such a name, and the project is on a disk that is away.
    const TemporaryFolder home;
    // This must be set before the user's library is asked for, so that the copy below goes to the
    // temporary folder and not among the real user's instruments.
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", home.path()};
    std::filesystem::create_directories(instrumentLibrary(Domain::User));
    std::filesystem::copy(factoryInstruments() / "Organ.ovt", instrumentLibrary(Domain::User));
    sampler.instrumentPath = "/away/Show/Sampler Instruments/Organ.ovt";
    const auto read = readProject(writeProject(project));
    ASSERT_TRUE(read);
    // The same kind of path led to the program's own Organ.ovt above. With an instrument of that
    // name in the user's library, the reader can't tell which one is meant, and the path stays.
    EXPECT_EQ(read->strips[0].plugInSlots[0]->instrumentPath, sampler.instrumentPath);
}

TEST(Projects, twoHundredStripsOpenQuickly)
{
    Stage stage;
    for (int32_t i = 0; i < 200; ++i)
        stage.addSampler(i);
    const Bytes data = PnDocumentGetData(stage.document);
    PnDocumentClose(stage.document);
    // Idling is part of the measured time, so work that opening merely puts off counts as well.
    const auto time = timeOf([&] {
        EXPECT_EQ(PnDocumentOpen(data, "", stage.document), 0);
        PnApplicationIdle(stage.document);
    });
    reportTime("Opening 200 strips", time, Milliseconds(5000));
    // The count makes sure that the time was not short because strips were left out.
    EXPECT_EQ(PnStripInstances(stage.document).size(), 200U);
}
