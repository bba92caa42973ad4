// What a project takes along into its folder, and what becomes of that when the project is renamed or cleaned up.
#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <future>
#include <thread>

#include "frameworks/KxDSP/Loops/Loopback.h"
#include "frameworks/KxDSP/Loops/Playback.h"
#include "kxfiles/Source/FileStatus.h"
#include "kxfiles/Source/ResourceFork.h"
#include "pelionpro/core/Files/FileCollector.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/Files/ProjectFile.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"
#include "pelionpro/core/tests/Playing.h"
#include "pelionpro/core/tests/SquareInstrument.h"
#include "platform/base/Folders.h"
#include "platform/base/ReadFile.h"
#include "platform/base/ReplaceFile.h"
#include "platform/base/WorkFolder.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/FileSizeLimit.h"
#include "platform/testing/ItemExchange.h"
#include "platform/testing/LargestMemory.h"

namespace fs = std::filesystem;

namespace {

// Originals lie in library and the project in gigs/Show, both in the stage's temporary folder. The
// concert's bytes are kept in data: save fills it and open reads it. A concert file exists on the
// disk only where a test writes one, which the tests do before they rename a project.
struct ProjectFolders : testing::Test {
    void SetUp() override
    {
        fs::create_directories(show);
        fs::create_directories(library);
        // With all of these set, a save copies instruments, samples and loops into the project.
        // Tests about plain concerts switch some of them off again.
        for (const auto flag : {kPnIsProject, kPnCopiesInstruments, kPnCopiesSamples, kPnCopiesLoops})
            PnDocumentSetFlag(stage.document, flag, true);
    }

    void load(int32_t strip, const fs::path& file)
    {
        ASSERT_EQ(PnPlugInLoadFile(stage.document, strip, 0, file), 0);
        wait();
    }
    // As the user does in a menu or dialog.
    void choose(int32_t strip, const fs::path& file)
    {
        // Differs from load in that the document learns that the user picked this file himself.
        // The tests about closed files depend on that: a file that was only loaded is one that the
        // concert may have named.
        load(strip, file);
        PnDocumentDidChooseFile(stage.document, file);
    }
    void wait()
    {
        // Instruments load while the stage plays. The 0.1 seconds at the end are played in any
        // case, also if nothing was waiting.
        while (PnRuntime::shared().instruments.progress().numWaiting > 0)
            stage.play(0.05);
        stage.play(0.1);
    }
    void addSong(const fs::path& file)
    {
        // Songs get strips 0, 1, 2 and so on. A test that adds strips of the same type itself has
        // to keep clear of these numbers.
        const int32_t instance = PnStripCreate(stage.document, kPnInstStrip, numSongs++);
        EXPECT_TRUE(PnInsertSet(stage.document, instance, 0, plugInWithID(kPnPlayback)));
        load(instance, file);
    }
    // Others can read the project, but not the song.
    void addClosedSong()
    {
        const auto home = stage.folder.path() / "home";
        fs::create_directories(home);
        addSong(makeSound(stage.folder, "home/Song.wav", "synth 0.1 sine 440"));
        // The song is made first and its folder closed afterwards. With the outer folder open to
        // all, it is this one folder that keeps others from the song.
        fs::permissions(home, fs::perms(0700));
        fs::permissions(stage.folder.path(), fs::perms(0755));
    }
    // As a program does that keeps the project's bytes as the concert.
    bool save(const fs::path& path, PnSaveKind kind = kPnSave, bool canBeWritten = true)
    {
        // Preparing copies the files, and concluding tells the document whether the concert could
        // be written. The bytes are taken in between, so that they belong to the copies just made.
        // If canBeWritten is false, data keeps the concert of the last good save.
        PnSaveToken token;
        if (PnDocumentPrepareSave(stage.document, kind, path, token) != 0)
            return false;
        if (canBeWritten)
            data = PnDocumentGetData(stage.document);
        PnDocumentConcludeSave(stage.document, canBeWritten, token);
        return canBeWritten;
    }
    void open(const fs::path& path)
    {
        // The document is closed first, so nothing of its state can help to find files. The path
        // tells where the project lies; the contents come from data, not from the disk.
        PnDocumentClose(stage.document);
        stage.play(0.2);
        ASSERT_EQ(PnDocumentOpen(data, path, stage.document), 0);
        wait();
    }
    Sound listen(int32_t strip)
    {
        stage.press(strip, 69);
        stage.play(0.5);
        stage.release(strip, 69);
        // The measurement starts 0.1 seconds after the attack and ends before the release.
        Sound sound = stage.measure(0.1, 0.3);
        // The pitch is worked out again from the samples that sox reads from the recording: its
        // first channel, over the same stretch as the peak.
        const auto samples = samplesOf("sox '" + stage.file().string() + "' -t f32 - remix 1 trim 0.1 0.3");
        sound.frequency = frequencyOf(samples);
        // Lets the note fade, so that it does not reach into what a test measures next.
        stage.play(0.3);
        return sound;
    }
    // In Sound Designer II format, which has its sample rate and width in a sidecar.
    void makeSong(const fs::path& path) const
    {
        const auto sound = makeSound(stage.folder, "song.wav", "synth 2 sine 330 gain -6");
        // The converter chooses the format by the extension of the target, so the path has to end
        // in .sd2.
        outputOf("sndfile-convert '" + sound.string() + "' '" + path.string() + "'");
    }
    // Puts the project's folder on a disk of 1 MB, for this process only. Returns false if the user may not do that.
    bool mountSmallDisk() const
    {
        // The process first gets its own view of the mounted disks. That view is then made
        // private, as a new mount could otherwise spread to the rest of the system, and only then
        // is the small disk mounted. Tests that call this have to unmount it again before the
        // temporary folder is removed.
        return ::unshare(CLONE_NEWNS) == 0 && ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0
            && ::mount("tmpfs", show.c_str(), "tmpfs", 0, "size=1m") == 0;
    }
    // All files in the folder, as they look from there. A collector that still exists has a work folder, too.
    static std::set<std::string> filesIn(const fs::path& folder)
    {
        std::set<std::string> files;
        for (const auto& entry : fs::recursive_directory_iterator(folder)) {
            // A link to a folder counts as a folder here and is not entered, so neither it nor its
            // contents appear. A link to a file is listed like a file. The paths are relative,
            // which makes the results of a renamed project comparable.
            if (!entry.is_directory() && entry.path().filename() != WorkFolder::mark)
                files.insert(entry.path().lexically_relative(folder).string());
        }
        return files;
    }

    LoopStage stage;
    // The user's own data folder is moved into the temporary one. Without that, the tests would
    // find the instruments of whoever runs them, and would fill that user's trash.
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", stage.folder.path() / "data"};
    const fs::path library = stage.folder.path() / "library";
    const fs::path show = stage.folder.path() / "gigs/Show";
    const fs::path concert = show / "Show.concert";
    std::vector<uint8_t> data;
    int32_t numSongs = 0;
};

using Files = std::set<std::string>;

constexpr double kSquareFrequency = 441;  // without its instrument, the sampler plays 440 Hz

}  // namespace

// The program stores such values only for plug-ins that have no settings, and the name of an instrument with its path.
TEST_F(ProjectFolders, ofStrangersRecordNothingAndTakeNoInstrumentsOfTheConcertBefore)
{
    load(stage.addSampler(1), writeSquareInstrument(library));
    pelion::ProjectData gift;
    // Takes the strip of a loaded sampler, then removes the path and leaves the rest. A program
    // that fills in what is missing from the instruments already loaded would find the one from
    // the first line.
    gift.strips.push_back(stage.document->data().strips.back());
    gift.strips.back().plugInSlots[0]->instrumentPath.clear();
    for (const auto flag : {kPnIsProject, kPnCopiesInstruments, kPnCopiesSamples})
        gift.song.flags |= 1U << flag;
    auto& strip = gift.strips.emplace_back();
    strip.instance = PnInstance(kPnInstStrip, 0);
    const auto add = [&](size_t slot, int32_t plugIn, std::vector<int32_t> values) {
        auto& data = strip.plugInSlots[slot].emplace();
        data.typeCode = uint32_t(PnPlugInRecordAt(plugIn)->typeCode);
        data.makerCode = uint32_t(PnPlugInRecordAt(plugIn)->makerCode);
        data.values = std::move(values);
    };
    add(0, plugIn("SAM1"), {1});
    add(1, plugInWithID(kPnLoopback), {0, 0, 600, 1});
    data = writeProject(gift);
    // Unlike open, this does not close the former concert first. Its instrument is still there
    // when the new one is read, which is the case to be tested.
    ASSERT_EQ(PnDocumentOpen(data, concert, stage.document), 0);
    wait();
    EXPECT_EQ(PnStripGetParam(stage.document, strip.instance, 1, Loopback::Record), 0);
    ASSERT_TRUE(save(concert));
    // The flags of the concert ask for copies, but it names no file by a path, so there is nothing
    // to take.
    EXPECT_EQ(filesIn(show), Files());
}

TEST_F(ProjectFolders, soundTheSameElsewhereWithoutTheOriginals)
{
    const auto square = writeSquareInstrument(library);
    const int32_t piano = stage.addSampler(1);
    load(piano, square);
    const Sound before = listen(piano);
    const int32_t track = stage.addPlugIn(kPnPlayback);
    load(track, makeSound(stage.folder, "library/Intro.wav", "synth 2 sine 330 sine 330 gain -6"));
    const auto original = readFile(square);

    ASSERT_TRUE(save(concert));
    // A sample keeps the name of its own folder below the project's Samples.
    // library/Samples/Square.wav therefore becomes Samples/Samples/Square.wav.
    EXPECT_EQ(filesIn(show), Files({"Audio Files/Intro.wav", "Sampler Instruments/Square.ovt", "Samples/Samples/Square.wav"}));
    EXPECT_EQ(readFile(show / "Samples/Samples/Square.wav"), readFile(library / "Samples/Square.wav"));
    EXPECT_EQ(readFile(square), original) << "the original is not changed";
    // Saving again must not write the instrument anew. The number of files alone would not show
    // that, but the time of the last change does.
    const auto time = fs::last_write_time(show / "Sampler Instruments/Square.ovt");
    ASSERT_TRUE(save(concert));
    EXPECT_EQ(filesIn(show).size(), 3U);
    EXPECT_EQ(fs::last_write_time(show / "Sampler Instruments/Square.ovt"), time);

    const auto home = stage.folder.path() / "other home";
    fs::create_directories(home);
    // The project gets another place and the originals disappear. From here on, sound can come
    // only from copies that are found relative to the concert.
    fs::rename(show, home / "Show");
    fs::remove_all(library);
    open(home / "Show/Show.concert");
    const Sound after = listen(piano);
    EXPECT_NEAR(before.frequency, kSquareFrequency, 0.2);
    EXPECT_NEAR(after.frequency, kSquareFrequency, 0.2);
    EXPECT_NEAR(after.peak, before.peak, 0.001);
    stage.set(track, Playback::Play, 1);
    stage.play(0.5);
    // The first half second is for the song to start; measure looks at the last stretch that was
    // played.
    stage.play(0.5);
    EXPECT_NEAR(stage.measure().frequency, 330, 1);
    ASSERT_TRUE(save(home / "Show/Show.concert"));
    EXPECT_EQ(filesIn(home / "Show").size(), 3U) << "what is there is not copied again";
}

TEST_F(ProjectFolders, haveNamesThatUSBSticksTake)
{
    const fs::path kit = library / "Kit: A", file = writeSquareInstrument(library), square = library / "Why?.ovt";
    fs::rename(library / "Samples", kit);
    fs::rename(kit / "Square.wav", kit / "\"Square\"?.wav");
    // The sample was renamed behind the instrument's back, so the instrument is loaded, pointed at
    // the new name and saved under a name that also has a forbidden character.
    CSamplerInst instrument(false);
    ASSERT_EQ(instrument.Load(CFileRef(file.c_str())), 0);
    instrument.all<CSamplerFile>().front().SetFileRef(CFileRef((kit / "\"Square\"?.wav").c_str()));
    const CFileRef target(square.c_str());
    ASSERT_EQ(instrument.Save(&target), 0);
    const int32_t piano = stage.addSampler(1);
    load(piano, square);
    load(stage.addPlugIn(kPnPlayback), makeSound(stage.folder, "library/Take: 1.wav", "synth 2 sine 330 gain -6"));
    // The second round shows that the changed names are recognised. Otherwise, the copies would
    // get numbers or appear twice.
    for (int times = 0; times < 2; ++times) {
        ASSERT_TRUE(save(concert));
        // Each character that such a stick refuses becomes an underscore: a quote, a quote and a
        // question mark turn "Square"? into _Square__. Names of folders are treated in the same
        // way.
        EXPECT_EQ(filesIn(show),
            Files({"Audio Files/Take_ 1.wav", "Sampler Instruments/Why_.ovt", "Samples/Kit_ A/_Square__.wav"}));
    }
    fs::remove_all(library);
    open(concert);
    EXPECT_NEAR(listen(piano).frequency, kSquareFrequency, 0.2);
}

TEST_F(ProjectFolders, loseNoSongOnAUSBStickThatIgnoresCase)
{
    for (const fs::path song : {"330/Intro.wav", "440/intro.wav", "550/INTRO.wav"}) {
        fs::create_directory(stage.folder.path() / song.parent_path());
        // The folder's name is also the pitch, so the three songs differ in contents while their
        // names differ only in case.
        addSong(makeSound(stage.folder, song, "synth 2 sine " + song.parent_path().string()));
    }
    for (int times = 0; times < 2; ++times) {
        ASSERT_TRUE(save(concert));
        // The names keep their own case, and the number decides. Without it, the second song would
        // replace the first on a disk that takes Intro and intro for the same.
        EXPECT_EQ(
            filesIn(show), Files({"Audio Files/Intro.wav", "Audio Files/intro 2.wav", "Audio Files/INTRO 3.wav"}));
    }
}

// As on the way by a Mac's disk.
TEST_F(ProjectFolders, areCompleteWhenTheAccentsInTheirNamesAreStoredDifferently)
{
    const int32_t track = stage.addPlugIn(kPnPlayback);
    load(track, makeSound(stage.folder, "library/\u00C9t\u00E9.wav", "synth 2 sine 330 sine 330 gain -6"));
    ASSERT_TRUE(save(concert));
    const auto present = stage.folder.path() / "Mac";
    fs::rename(show, present);
    fs::remove_all(library);
    // Replaces the accented letters by plain ones with a separate accent. It looks the same but
    // has other bytes, so a simple comparison of names would not find the file.
    fs::rename(present / "Audio Files/\u00C9t\u00E9.wav", present / "Audio Files/E\u0301te\u0301.wav");
    open(present / "Show.concert");
    stage.set(track, Playback::Play, 1);
    stage.play(1);
    EXPECT_NEAR(stage.measure().frequency, 330, 1);
    ASSERT_TRUE(save(present / "Show.concert"));
    // If the save did not recognise the renamed file, there would be a second one here.
    EXPECT_EQ(filesIn(present), Files({"Audio Files/E\u0301te\u0301.wav"}));

    // The user is told where to look for what is missing.
    fs::rename(present / "Audio Files/E\u0301te\u0301.wav", stage.folder.path() / "away.wav");
    fs::rename(present, show);
    std::string told;
    // The comma collects the text first and then answers no. The handler refers to a local string,
    // so it has to be removed before the test ends.
    PnApplicationSetAlertHandler([&](const PnAlert& alert) { return told += alert.text, false; });
    open(concert);
    // The alert is not shown by open itself but by a later idle call, hence the repeated attempts.
    EXPECT_TRUE(eventually([&] { return told.find((show / "Audio Files").string()) != std::string::npos; },
        [&] { PnApplicationIdle(stage.document); }))
        << told;
    PnApplicationSetAlertHandler(nullptr);
}

// Until it is opened again, a project plays the originals, so it has to be saved when they change.
TEST_F(ProjectFolders, areOutdatedWhenAnOriginalHasChanged)
{
    // The work reads the files, and hasFoundChange then brings the result to the document. It
    // reports a change once, so a second check without a new change is false.
    const auto hasChanged = [&] {
        const auto check = PnDocumentCheckFiles(stage.document);
        check.work();
        return check.hasFoundChange(stage.document);
    };
    const auto square = writeSquareInstrument(library);
    load(stage.addSampler(1), square);
    const int32_t track = stage.addPlugIn(kPnPlayback);
    const auto song = makeSound(stage.folder, "library/Intro.wav", "synth 2 sine 330 gain -6");
    load(track, song);
    ASSERT_TRUE(save(concert));
    EXPECT_FALSE(hasChanged());

    const fs::path sample = library / "Samples/Square.wav";
    // The song, the instrument and the sample that the instrument uses are changed in turn. The
    // sample is not named by the concert itself, so it has to be watched through the instrument.
    const std::pair<fs::path, std::function<void()>> changes[] = {
        // none changes the size
        {song, [&] { makeSound(stage.folder, "library/Intro.wav", "synth 2 sine 350 gain -6"); }},
        {square, [&] { writeSquareInstrument(library, 2); }},
        {sample, [&] { fs::remove(sample), writeSound(sample, std::vector<float>(44100, 0.25F)); }},
    };
    for (const auto& [file, change] : changes) {
        // A new time alone is no change, so the contents have to be compared before the user is
        // told to save.
        fs::last_write_time(file, fs::last_write_time(file) + std::chrono::hours(1));
        EXPECT_FALSE(hasChanged()) << file << " was only touched";
        change();
        // The time is set explicitly, as a change made within the same moment could leave the old
        // one and go unnoticed.
        fs::last_write_time(file, fs::last_write_time(file) + std::chrono::hours(2));
        EXPECT_TRUE(hasChanged()) << file;
        EXPECT_FALSE(hasChanged()) << file << " is reported once";
        ASSERT_TRUE(save(concert));
        EXPECT_FALSE(hasChanged()) << file << " is copied again";
    }
    fs::remove_all(library);
    EXPECT_FALSE(hasChanged()) << "the project has its copies";
    open(concert);
    // The song was changed after its first copy was made. The new contents got a second name, and
    // the concert plays that one.
    ASSERT_EQ(PnPlugInUsedFiles(stage.document, track, 0), std::vector {(show / "Audio Files/Intro 2.wav").string()});
}

TEST_F(ProjectFolders, doNotMissASampleOfWhichTheyHaveACopy)
{
    static std::vector<std::string> alerts;
    alerts.clear();
    PnApplicationSetAlertHandler([](const PnAlert& alert) { return alerts.push_back(alert.text), false; });
    const auto own = stage.folder.path() / "home/Library/Own";  // where no search looks for its sample in the project
    load(stage.addSampler(1), writeSquareInstrument(own));
    ASSERT_TRUE(save(concert));
    // The instrument is found at its old place but its sample is not. As the project has a copy of
    // the sample, no alert may appear; that changes when the copy is removed, too.
    fs::remove_all(own / "Samples");  // the instrument itself stays
    ASSERT_TRUE(save(concert));
    EXPECT_EQ(alerts, std::vector<std::string>());
    fs::remove_all(show / "Samples");
    ASSERT_TRUE(save(concert));
    EXPECT_EQ(alerts.size(), 1U) << "now it is really gone";
    PnApplicationSetAlertHandler(nullptr);
}

TEST_F(ProjectFolders, replaceADeletedSongWhenTheEngineStartsAnew)
{
    const int32_t track = stage.addPlugIn(kPnPlayback);
    load(track, makeSound(stage.folder, "library/Intro.wav", "synth 2 sine 330 gain -6"));
    ASSERT_TRUE(save(concert));
    fs::remove_all(library);
    // The engine has to load its songs again while the document stays open. As the original is
    // gone by then, it must turn to the copy.
    stage.document->engineWillStop();
    stage.document->engineDidStart();
    stage.set(track, Playback::Play, 1);
    stage.play(0.5);
    EXPECT_NEAR(stage.measure().frequency, 330, 1);
}

// As when the originals are on a USB stick, which somebody pulls out during the song.
TEST_F(ProjectFolders, playOnWhenTheDiskOfTheOriginalsIsGone)
{
    const int32_t track = stage.addPlugIn(kPnPlayback);
    // The song lasts longer than the 11 seconds that are played, so silence cannot mean that it
    // has ended.
    const auto song = makeSound(stage.folder, "library/Intro.wav", "synth 30 sine 330 gain -6");
    load(track, song);
    ASSERT_TRUE(save(concert));
    stage.set(track, Playback::Play, 1);
    stage.play(1);
    // A deleted file could still be read by a program that has it open. Shortening it first takes
    // the sound away from that program as well, as pulling out the stick does.
    fs::resize_file(song, 100);
    fs::remove_all(library);
    for (int i = 0; i < 10; ++i) {
        stage.play(1);
        // The song has a peak of about 0.5, as it was made 6 dB below full level. Each of the ten
        // seconds must be near that.
        ASSERT_GT(stage.measure(0, 0.9).peak, 0.4) << i;
    }
    // The concert still names the original; playing the copy in its place is a matter of the
    // moment.
    EXPECT_EQ(PnPlugInUsedFiles(stage.document, track, 0), std::vector<std::string> {song});
}

// The program still has the files open. In the file manager, the user tidies up the project's folder.
TEST_F(ProjectFolders, keepSongsAndLoopsThatAreRenamedOrSortedWhileTheyAreOpen)
{
    const int32_t track = stage.addPlugIn(kPnPlayback), loop = stage.addSampler(50);
    load(track, makeSound(stage.folder, "library/Intro.wav", "synth 2 sine 330 sine 330 gain -6"));
    ASSERT_TRUE(PnInsertSet(stage.document, loop, 1, plugInWithID(kPnLoopback)));
    const auto take = makeSound(stage.folder, "library/Take.wav", "synth 2 sine 550 sine 550 gain -6");
    // A loop is normally recorded, but the test gives the looper a finished file. Its pitch
    // differs from that of the song, so mixing up the two would be heard at the end.
    ASSERT_EQ(pelion::slotAt(stage.document, loop, 1)->plugIn()->SetUsedFiles({CFileRef(take.c_str())}), 0);
    ASSERT_TRUE(save(concert));
    fs::remove_all(library);
    open(concert);

    const auto sounds = show / "Audio Files";
    fs::create_directory(sounds / "First Set");
    // One file is moved to a folder that did not exist before, the other gets a new name. The save
    // has to follow both rather than copy them again.
    fs::rename(sounds / "Intro.wav", sounds / "First Set/Intro.wav");
    fs::rename(sounds / "Take.wav", sounds / "Solo.wav");
    ASSERT_TRUE(save(concert));
    EXPECT_EQ(filesIn(show), Files({"Audio Files/First Set/Intro.wav", "Audio Files/Solo.wav"}));
    // The second open cannot rely on open files or on the old place of the folder, only on what
    // the save has written.
    fs::rename(show, show.parent_path() / "Tour");  // as on another computer
    open(show.parent_path() / "Tour/Show.concert");
    for (const auto& [strip, slot, pitch] : {std::tuple(track, 0, 330), {loop, 1, 550}}) {
        PnStripSetParam(stage.document, strip, slot, Playback::Play, 1);
        stage.play(1);
        EXPECT_NEAR(stage.measure(0.3).frequency, pitch, 2);
        PnStripSetParam(stage.document, strip, slot, Playback::Play, 0);
        stage.play(0.3);
    }
}

TEST_F(ProjectFolders, giveWayToAChangedOriginalInABackupCopy)
{
    const int32_t track = stage.addPlugIn(kPnPlayback);
    const auto song = makeSound(stage.folder, "library/Intro.wav", "synth 2 sine 330 gain -6");
    load(track, song);
    ASSERT_TRUE(save(concert));
    makeSound(stage.folder, "library/Intro.wav", "synth 1 sine 350 gain -6");
    const auto check = PnDocumentCheckFiles(stage.document);
    check.work();
    ASSERT_TRUE(check.hasFoundChange(stage.document));
    // Takes the bytes without preparing a save, so no new copy is made. The concert has to name
    // the changed original itself, because the copy in the project is outdated.
    data = PnDocumentGetData(stage.document);
    open(concert);
    EXPECT_EQ(PnPlugInUsedFiles(stage.document, track, 0), std::vector {song.string()});
}

TEST_F(ProjectFolders, areNotNeededByAConcertThatIsSavedBesideThem)
{
    const int32_t piano = stage.addSampler(1);
    const int32_t track = stage.addPlugIn(kPnPlayback);
    const auto song = makeSound(stage.folder, "library/Intro.wav", "synth 2 sine 330 gain -6");
    const auto other = show.parent_path() / "Other.concert";
    load(piano, writeSquareInstrument(library));
    load(track, song);
    // The second round first opens the project and renames its folder. The concert then knows its
    // files by more than one former place, and must still lead back to the originals.
    for (const bool isReopened : {false, true}) {
        PnDocumentSetFlag(stage.document, kPnIsProject, true);
        ASSERT_TRUE(save(concert, kPnSaveAs));
        if (isReopened) {
            open(concert);
            // Renaming works on the disk, where the fixture has not put a concert.
            std::ofstream(concert) << "concert";
            ASSERT_EQ(PnDocumentRenameProject(stage.document, "Tour", kPnRenameFolder), 1);
        }
        PnDocumentSetFlag(stage.document, kPnIsProject, false);
        ASSERT_TRUE(save(other, kPnSaveAs));
        open(other);
        // Opening and saving once more shows that the way to the originals survives, not just the
        // first save after the flag was cleared.
        ASSERT_TRUE(save(other));
        // The project lies in either of these two folders, depending on the round. Removing one
        // that does not exist does nothing.
        fs::remove_all(show);
        fs::remove_all(show.parent_path() / "Tour");
        open(other);
        EXPECT_NEAR(listen(piano).frequency, kSquareFrequency, 0.2);
        EXPECT_EQ(PnPlugInFiles(stage.document, track, 0).at(0).path, song);
    }
}

TEST_F(ProjectFolders, areUsedAgainAfterTheConcertWasSavedWithoutThem)
{
    const int32_t track = stage.addPlugIn(kPnPlayback);
    load(track, makeSound(stage.folder, "library/Intro.wav", "synth 2 sine 330 gain -6"));
    ASSERT_TRUE(save(concert));
    fs::remove_all(library);
    const auto away = stage.folder.path() / "away";
    fs::rename(show, away);
    // With originals and project both absent, the concert can only keep what it knows about the
    // copies. This save must not forget it, or the project would be useless when it returns.
    open(concert);
    ASSERT_TRUE(save(concert));
    fs::remove_all(show);
    fs::rename(away, show);
    open(concert);
    EXPECT_EQ(PnPlugInFiles(stage.document, track, 0).at(0).path, show / "Audio Files/Intro.wav");
}

TEST_F(ProjectFolders, giveFilesOfOneNameTwoNamesAndCopyEachOnce)
{
    const auto first = writeSquareInstrument(library / "A");
    const auto second = writeSquareInstrument(library / "B", 1);
    // Both instruments name a sample called Square.wav. The bytes at the end make the second one
    // different, so one copy cannot serve for both.
    std::ofstream(library / "B/Samples/Square.wav", std::ios::app) << "more";
    // Strips 0, 2 and 4 get the first instrument, 1 and 3 the second. Five strips thus lead to two
    // instruments and two samples.
    for (int32_t strip = 0; strip < 5; ++strip)
        load(stage.addSampler(strip), strip % 2 == 0 ? first : second);
    ASSERT_TRUE(save(concert));
    EXPECT_EQ(filesIn(show), Files({"Sampler Instruments/Square.ovt", "Sampler Instruments/Square 2.ovt",
                                 "Samples/Samples/Square.wav", "Samples/Samples/Square 2.wav"}));
}

// As when a backup on another disk takes the place of the project.
TEST_F(ProjectFolders, takeNoOtherSongForTheirCopy)
{
    const auto song = makeSound(stage.folder, "library/River.wav", "synth 2 sine 330");
    addSong(song);
    ASSERT_TRUE(save(concert));
    const auto copy = show / "Audio Files/River.wav";
    const auto time = fs::last_write_time(copy);
    fs::remove(copy);
    fs::copy_file(makeSound(stage.folder, "Old.wav", "synth 2 sine 220"), copy);
    // The other song has the expected name but is a day older than the copy that was made. The
    // save must not take it for the copy, nor write over it, so the song gets the number 2.
    fs::last_write_time(copy, time - std::chrono::hours(24));

    ASSERT_TRUE(save(concert));
    const auto other = show / "Audio Files/River 2.wav";
    EXPECT_TRUE(pelion::haveSameContents(song, other));
    EXPECT_EQ(stage.document->storedPath(song), other);
}

TEST_F(ProjectFolders, takeNoOtherSongForOneThatIsMissingOrRenamed)
{
    const auto songs = show / "Audio Files";
    for (const char* name : {"Missing.wav", "Renamed.wav"})
        addSong(makeSound(stage.folder, name, "synth 2 sine 330"));
    ASSERT_TRUE(save(concert));
    open(concert);
    fs::remove(songs / "Missing.wav");
    fs::rename(songs / "Renamed.wav", songs / "River.wav");
    // These lie where the first two originals were but have other contents. The former strips
    // still name the old copies, so the new ones get numbers instead of the names that seem to be
    // free.
    for (const char* name : {"Missing.wav", "Renamed.wav"})
        addSong(makeSound(stage.folder, name, "synth 2 sine 220"));
    ASSERT_TRUE(save(concert));
    EXPECT_EQ(
        filesIn(show), Files({"Audio Files/Missing 2.wav", "Audio Files/Renamed 2.wav", "Audio Files/River.wav"}));
}

// The guide says that new mixes are to be exported there.
TEST_F(ProjectFolders, keepANewMixThatWasExportedOverTheirCopy)
{
    addSong(makeSound(stage.folder, "library/River.wav", "synth 2 sine 330"));
    ASSERT_TRUE(save(concert));
    const auto copy = show / "Audio Files/River.wav", mix = makeSound(stage.folder, "Mix.wav", "synth 3 sine 220");
    fs::copy_file(mix, copy, fs::copy_options::overwrite_existing);
    // The mix is newer than the save, so it counts as the user's new version and is kept as it is.
    // A file a day older under the same name is treated as a stranger in
    // takeNoOtherSongForTheirCopy.
    fs::last_write_time(copy, fs::file_time_type::clock::now() + std::chrono::seconds(3));
    ASSERT_TRUE(save(concert));
    EXPECT_EQ(filesIn(show), Files {"Audio Files/River.wav"});
    open(concert);
    EXPECT_TRUE(pelion::haveSameContents(mix, copy));
}

TEST_F(ProjectFolders, findAnInstrumentWhoseCopyGotAnotherName)
{
    const int32_t piano = stage.addSampler(0);
    load(piano, writeSquareInstrument(library / "A"));
    ASSERT_TRUE(save(concert));
    // The new instrument has the name of the former one. Its copy becomes Square 2, while the
    // original path still ends in Square, so the name alone does not lead to the right copy.
    load(piano, writeSquareInstrument(library / "B", 1));
    ASSERT_TRUE(save(concert));
    std::vector<std::string> alerts;
    PnApplicationSetAlertHandler([&](const PnAlert& alert) {
        alerts.push_back(alert.text);
        return false;
    });
    open(concert);
    PnApplicationSetAlertHandler(nullptr);
    EXPECT_EQ(alerts, std::vector<std::string>());
    EXPECT_EQ(PnPlugInUsedFiles(stage.document, piano, 0),
        std::vector<std::string> {show / "Sampler Instruments/Square 2.ovt"});
}

TEST_F(ProjectFolders, offerTheirInstrumentsWhereTheUserHasNone)
{
    const int32_t piano = stage.addSampler(0);
    load(piano, writeSquareInstrument(library));
    ASSERT_TRUE(save(concert));
    open(concert);
    const int32_t sampler = PnInsertGet(stage.document, piano, 0)->plugIn;
    // Without a document, the list has only what the user has; with one, the instruments in the
    // project are added.
    const auto numSquares = [&](PNDOCUMENT document) {
        return std::ranges::count_if(PnSamplerInstrumentPaths(sampler, document),
            [](const auto& path) { return path.ends_with("/Square.ovt"); });
    };
    EXPECT_EQ(numSquares(nullptr), 0);
    EXPECT_EQ(numSquares(stage.document), 1);
    // This folder lies in the temporary one, as the fixture has set the place of the user's data.
    const auto own = writeSquareInstrument(
        fs::path(applicationSupportFolder(Domain::User)) / "Pelion/Sampler/Sampler Instruments", 1);
    EXPECT_EQ(numSquares(nullptr), 1);
    EXPECT_EQ(numSquares(stage.document), 2) << "the user's own, and somebody else's";
    load(piano, own);
    ASSERT_TRUE(save(concert));
    open(concert);
    EXPECT_TRUE(fs::exists(show / "Sampler Instruments/Square 2.ovt"));
    // The project now has a copy of an instrument that is on the user's own list. It must not be
    // offered twice.
    EXPECT_EQ(std::ranges::count(PnSamplerInstrumentPaths(sampler, stage.document),
                  (show / "Sampler Instruments/Square 2.ovt").string()),
        0)
        << "a copy of the user's own, which may be newer";
    // Empty files are enough, as a list is made from names. There are 2000, of which fewer than
    // 1500 may be shown.
    for (int i = 0; i < 2000; ++i)
        std::ofstream(show / "Sampler Instruments" / (std::to_string(i) + ".ovt"));
    EXPECT_LT(PnSamplerInstrumentPaths(sampler, stage.document).size(), 1500U) << "a menu has to open at once";
    PnDocumentSetFlag(stage.document, kPnIsProject, false);
    EXPECT_EQ(numSquares(stage.document), 1);
}

// As the recordings of a drum kit that begin with the same silence.
TEST_F(ProjectFolders, readHundredsOfNearlyEqualFilesOnlyOnceOrTwice)
{
    constexpr size_t count = 300, length = 25000;
    pelion::UsedFiles used;
    std::vector<float> samples(length);
    for (size_t i = 0; i < count; ++i) {
        // Only the last sample differs, so comparing two files means reading them to the end. With
        // 300 files of one size there are 44,850 pairs; comparing them all would read the same
        // data hundreds of times.
        samples.back() = float(i) / count;
        used.sounds.insert(std::string(writeSound(library / std::to_string(i) / "Snare.wav", samples)));
    }
    const auto bytesRead = [] {
        std::ifstream file("/proc/self/io");
        std::string name;
        uint64_t bytes = 0;
        // The first line of this file has a label and the number of bytes that the process has
        // read so far, including those that came from the cache.
        file >> name >> bytes;
        return bytes;
    };
    pelion::FileCollector collector(pelion::ProjectFolder(concert), {.sounds = true}, {});
    const auto before = bytesRead();
    ASSERT_EQ(collector.run(used), kFileOk);
    const auto sizeOfAll = count * fs::file_size(*used.sounds.begin());
    // Copying reads each file once. The limit leaves room for a few more passes, but not for
    // comparisons between all pairs.
    EXPECT_LT(bytesRead() - before, 4 * sizeOfAll);
    EXPECT_EQ(filesIn(show).size(), count);
}

TEST_F(ProjectFolders, areLeftAsTheyWereByASaveThatFails)
{
    const int32_t piano = stage.addSampler(0);
    load(piano, writeSquareInstrument(library));
    const auto before = PnDocumentGetData(stage.document);
    // The files are copied before the concert is written, so they exist when the writing fails.
    // They stay, while the document must not change.
    EXPECT_FALSE(save(concert, kPnSaveAs, false));
    const Files copies {"Sampler Instruments/Square.ovt", "Samples/Samples/Square.wav"};
    EXPECT_EQ(filesIn(show), copies) << "somebody else may have saved a concert that uses them";
    // A file where a folder is needed makes the save fail already when the project's folder is to
    // be made.
    std::ofstream(stage.folder.path() / "no folder") << "x";
    EXPECT_FALSE(save(stage.folder.path() / "no folder/Show.concert"));
    EXPECT_EQ(PnDocumentGetData(stage.document), before);

    // A copy for others does not change where the open concert finds its files, and one for a crash copies none.
    ASSERT_TRUE(save(concert, kPnSaveTo));
    EXPECT_EQ(filesIn(show).size(), 2U);
    EXPECT_EQ(PnDocumentGetData(stage.document), before);
    ASSERT_TRUE(save(stage.folder.path() / "autosaved/Show.concert", kPnAutosave));
    // Not even the project's folder may be made for an autosave.
    EXPECT_FALSE(fs::exists(stage.folder.path() / "autosaved"));
}

TEST_F(ProjectFolders, keepNoIncompleteCopyWhenTheUserCancels)
{
    load(stage.addSampler(0), writeSquareInstrument(library));
    const auto before = PnDocumentGetData(stage.document);
    const auto cancel = [&](bool isAtTheEnd) {
        PnSaveToken token;
        std::function<void()> work;
        EXPECT_EQ(PnDocumentPrepareSave(stage.document, kPnSave, concert, token,
                      [&](const PnCopying& copying) {
                          // The work is a function of its own, which the caller can still run
                          // after the save has been cancelled. Returning false cancels. Copying
                          // the function is needed, as the argument ends with the call.
                          work = copying.work;
                          if (isAtTheEnd)
                              work();
                          return false;
                      }),
            kFileUserCancelled);
        // This is the case of a disk that answers after the user has given up. The work then runs
        // to its end, but must leave nothing in the project.
        if (!isAtTheEnd)
            work();  // its disk has answered
    };
    cancel(false);
    EXPECT_EQ(filesIn(show), Files());
    cancel(true);
    // Here the copies were complete when the user cancelled. They may stay, as after a save that
    // fails, but the document does not use them.
    EXPECT_EQ(filesIn(show), Files({"Sampler Instruments/Square.ovt", "Samples/Samples/Square.wav"}));
    EXPECT_EQ(PnDocumentGetData(stage.document), before);
}

TEST_F(ProjectFolders, tellHowMuchOfALargeFileIsCopied)
{
    const auto sound = makeSound(stage.folder, "library/Long.wav", "synth 100 sine 330");
    const auto half = fs::file_size(sound) / 2;
    pelion::UsedFiles used;
    used.sounds = {sound};
    pelion::FileCollector collector(pelion::ProjectFolder(concert), {.sounds = true}, {});
    // Writing stops at half the size, so the run ends in the middle of the file. The share then
    // has to be about one half, and not 0 or 1 as it would be if only whole files counted.
    const FileSizeLimit limit(half);
    EXPECT_NE(collector.run(used), kFileOk);
    EXPECT_NEAR(collector.share(), 0.5, 0.1);
}

// As a film that the concert plays the sound of.
TEST_F(ProjectFolders, areSavedWithoutWhatTheirDiskHasNoRoomFor)
{
    // A second has 44,100 * 2 * 3 = 264,600 bytes, so the film needs about 16 MB of a disk of 1
    // MB. The song needs about 26 KB and still fits.
    const auto film = makeSound(stage.folder, "library/Film.wav", "synth 60 sine 330");
    const auto song = makeSound(stage.folder, "library/Intro.wav", "synth 0.1 sine 330");
    if (!mountSmallDisk())
        GTEST_SKIP() << "only the administrator can mount a disk";
    pelion::FileCollector collector(pelion::ProjectFolder(concert), {.sounds = true}, {});
    // The run counts as successful. What has found no room is listed in tooLarge, and the other
    // files are copied all the same.
    EXPECT_EQ(collector.run({.sounds = {film, song}}), kFileOk);
    EXPECT_EQ(filesIn(show), Files({"Audio Files/Intro.wav"}));
    EXPECT_EQ(collector.tooLarge, std::vector<std::string> {film});
    EXPECT_EQ(collector.copies.size(), 1U);
    ::umount2(show.c_str(), MNT_DETACH);
}

TEST_F(ProjectFolders, canBeSavedAgainWhenTheirDiskHasRoomForAllFiles)
{
    addSong(makeSound(stage.folder, "library/Song.wav", "synth 1 sine 440"));
    if (!mountSmallDisk())
        GTEST_SKIP() << "only the administrator can mount a disk";
    const auto film = show / "Film.mkv";
    // 900 of 1024 KB are taken, and the song needs about 260 KB. It fits as soon as the film is
    // gone.
    std::ofstream(film) << std::string(900 << 10, 'x');
    const auto lacksFiles = [&] {
        PnSaveToken token;
        // The token tells after the preparation whether files are missing. The first attempt must
        // not be remembered in a way that keeps the second from copying the song.
        return PnDocumentPrepareSave(stage.document, kPnSave, concert, token) == 0 && PnSaveLacksFiles(token);
    };
    EXPECT_TRUE(lacksFiles());
    fs::remove(film);
    EXPECT_FALSE(lacksFiles());
    EXPECT_TRUE(fs::exists(show / "Audio Files/Song.wav"));
    ::umount2(show.c_str(), MNT_DETACH);
}

// The next save of a full disk changes nothing there.
TEST_F(ProjectFolders, keepTheInstrumentOfASampleThatFindsNoRoom)
{
    const auto square = writeSquareInstrument(library);
    const CFileRef file(square.c_str()), film(makeSound(stage.folder, "library/Film.wav", "synth 60 sine 330").c_str());
    CSamplerInst instrument(false);
    ASSERT_EQ(instrument.Load(file), kFileOk);
    // The instrument now has one sample that fits on the small disk and one that does not.
    addSample(instrument, film);
    ASSERT_EQ(instrument.Save(&file), kFileOk);
    if (!mountSmallDisk())
        GTEST_SKIP() << "only the administrator can mount a disk";
    pelion::FileCopies copies;
    // The second round gets the copies of the first, as a later save of the same concert would. In
    // between, 2 MB are written to a disk of 1 MB, so nothing is left for a new version of the
    // instrument. The one that is there must still count as used.
    for (const bool isFull : {false, true}) {
        if (isFull)
            std::ofstream(show / "rest") << std::string(2 << 20, 'x');
        pelion::FileCollector collector(pelion::ProjectFolder(concert), {.instruments = true, .samples = true}, copies);
        EXPECT_EQ(collector.run({.instruments = {square}}), kFileOk);
        EXPECT_EQ(collector.tooLarge, std::vector<std::string> {std::string(film)});
        EXPECT_TRUE(collector.copies[square].isUsed);
        copies = collector.copies;
    }
    ::umount2(show.c_str(), MNT_DETACH);
}

// On a full disk, neither this concert nor others there could be saved.
TEST_F(ProjectFolders, leaveRoomForTheConcert)
{
    pelion::UsedFiles songs;
    // 14 songs of about 93 KB need 1.3 MB, more than the disk has. The last ones have to stay out
    // although each alone is small.
    for (int i = 0; i < 14; ++i)
        songs.sounds.insert(makeSound(stage.folder, "library/" + std::to_string(i) + ".wav", "synth 0.35 sine 330"));
    if (!mountSmallDisk())
        GTEST_SKIP() << "only the administrator can mount a disk";
    pelion::FileCollector collector(pelion::ProjectFolder(concert), {.sounds = true}, {});
    EXPECT_EQ(collector.run(songs), kFileOk);
    EXPECT_GT(collector.copies.size(), 1U);
    EXPECT_GT(collector.tooLarge.size(), 1U);
    const auto disk = fs::space(show);
    // The collector stops while a tenth of the disk is still free, instead of filling it to the
    // last byte.
    EXPECT_GE(disk.available, disk.capacity / 10);
    ::umount2(show.c_str(), MNT_DETACH);
}

// A concert from a stranger can name any file of the user, and its folder can contain links.
TEST_F(ProjectFolders, takeOnlySoundAndInstruments)
{
    const auto diary = stage.folder.write("Documents/diary.txt", "secret");
    // Named like a sound, but its contents are text. The name must not be enough to have it
    // copied.
    const auto program = stage.folder.write("extra/evil.wav", "[Desktop Entry]\nExec=evil");
    const auto song = makeSound(stage.folder, "library/Intro.wav", "synth 0.1 sine 330");
    // The song itself is fine, but what should be its resources leads to the diary. The song is
    // copied without them.
    fs::create_symlink(diary, sidecarPath(song));
    pelion::FileCollector collector(pelion::ProjectFolder(concert), {true, true, true}, {});
    EXPECT_EQ(collector.run({.instruments = {diary, program}, .sounds = {diary, program, song}}), kFileOk);
    EXPECT_EQ(filesIn(show), Files({"Audio Files/Intro.wav"}));
    EXPECT_EQ(collector.copies.size(), 1U);
    // Both files appear twice, as they were named once among the instruments and once among the
    // sounds.
    EXPECT_EQ(collector.unreadable, std::vector<std::string>({diary, program, diary, program}));
}

// As file servers do.
TEST_F(ProjectFolders, sayWhichSongsSomebodyElseIsUsing)
{
    const auto song = makeSound(stage.folder, "library/Intro.wav", "synth 0.1 sine 330").string();
    const Descriptor holder(::open(song.c_str(), O_RDWR | O_CLOEXEC));
    // When another program opens the file, the kernel sends a signal to the holder of the lease.
    // The usual one would end this process; SIGURG is ignored by default.
    ASSERT_EQ(::fcntl(holder.get(), F_SETSIG, SIGURG), 0);
    // With this lease, nobody else can open the file until the holder gives it up, which it does
    // not. The collector has to report the song as in use instead of waiting, and not as
    // unreadable.
    ASSERT_EQ(::fcntl(holder.get(), F_SETLEASE, F_WRLCK), 0);
    pelion::FileCollector collector(pelion::ProjectFolder(concert), {true, true, true}, {});
    EXPECT_EQ(collector.run({.sounds = {song}}), kFileOk);
    EXPECT_EQ(collector.inUse, std::vector {song});
    EXPECT_TRUE(collector.unreadable.empty());
}

// Somebody else can write to the folder of the songs, and exchanges one while it is copied.
TEST_F(ProjectFolders, takeWhatWasLookedAt)
{
    const fs::path song = makeSound(stage.folder, "library/Intro.wav", "synth 0.1 sine 330");
    const fs::path other = stage.folder.path() / "other", letter = stage.folder.write("letter", "dear");
    const auto isLeftOut = [&](const std::function<void()>& make) {
        make();
        std::atomic<bool> ends = false;
        std::thread mate([&] {
            // The exchange is a single step, so there is a file under both names at any moment.
            // What changes is whether the song's name means the song or the other item.
            while (!ends)
                ::renameat2(AT_FDCWD, song.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE);
        });
        int numWrong = 0;
        for (int i = 0; i < 200; ++i) {
            pelion::FileCollector collector(pelion::ProjectFolder(concert), {true, true, true}, {});
            EXPECT_EQ(collector.run({.sounds = {song}}), kFileOk);
            // A link in the project is wrong, and so is a file below 100 bytes, as the letter has
            // only four. A song that was left out is fine.
            for (const auto& file : filesIn(show))
                numWrong += fs::is_symlink(show / file) || fs::file_size(show / file) < 100;
            // The next round has to copy again, not just find the copy of this one.
            fs::remove_all(show / "Audio Files");
        }
        ends = true;
        mate.join();
        // After an odd number of exchanges, the song lies under the other name. It is put back, as
        // the second call needs it at its own place.
        if (fs::is_symlink(song) || fs::file_size(song) < 100)
            fs::rename(other, song);
        fs::remove(other);
        return numWrong == 0;
    };
    EXPECT_TRUE(isLeftOut([&] { fs::create_symlink(letter, other); }));
    EXPECT_TRUE(isLeftOut([&] { fs::copy_file(letter, other); }));
}

// Two mates save the same project. They may even have the same user number, and computers of the same name.
TEST_F(ProjectFolders, areFilledBySeveralAtOnce)
{
    constexpr int numSongs = 60;
    const fs::path piano = makeSound(stage.folder, "piano.wav", "synth 0.5 sine 330");
    const fs::path drums = makeSound(stage.folder, "drums.wav", "synth 0.5 sine 110");
    // The originals are made here, on the calling thread; only the collecting runs on another one.
    // All songs of a group have equal contents, while the two groups differ.
    const auto collect = [&](const fs::path& sound, const char* name) {
        pelion::UsedFiles songs;
        for (int i = 0; i < numSongs; ++i) {
            const auto song = stage.folder.path() / name / (name + std::to_string(i) + ".wav");
            fs::create_directories(song.parent_path());
            fs::copy_file(sound, song);
            songs.sounds.insert(song);
        }
        return std::async(std::launch::async, [=, this] {
            pelion::FileCollector collector(pelion::ProjectFolder(concert), {true, true, true}, {});
            // A failing run starts at -60, so it cannot reach 60 even if all the copies that it
            // lists are right.
            int numRight = collector.run(songs) == kFileOk ? 0 : -numSongs;
            for (const auto& [original, copy] : collector.copies)
                numRight += pelion::haveSameContents(original, copy.path);
            return numRight;
        });
    };
    auto first = collect(piano, "piano"), second = collect(drums, "drums");
    EXPECT_EQ(first.get(), numSongs);
    EXPECT_EQ(second.get(), numSongs);
    // Two groups of 60 make 120 files. A leftover of the work, or a song copied twice, would raise
    // the number.
    EXPECT_EQ(filesIn(show).size(), 2U * numSongs) << "nothing is left over";
}

TEST_F(ProjectFolders, tellOfAFileThatIsNotThereOnlyOnce)
{
    const auto song = makeSound(stage.folder, "library/Intro.wav", "synth 0.1 sine 330");
    load(stage.addPlugIn(kPnPlayback), song);
    // Counts the alerts of a single save.
    const auto times = [&] {
        int times = 0;
        PnApplicationSetAlertHandler([&](const PnAlert&) { return ++times, false; });
        EXPECT_TRUE(save(concert));
        return times;
    };
    const auto disk = fs::path(song).parent_path(), away = stage.folder.path() / "away";
    // The second round shows that the memory of what was told ends when the file returns. When it
    // is missing again, the user is told again.
    for (int i = 0; i < 2; ++i) {
        fs::remove_all(show / "Audio Files");
        fs::copy(disk, away);  // an open file that is only moved is found
        fs::remove_all(disk);
        EXPECT_EQ(times(), 1);
        EXPECT_EQ(times(), 0);
        // Brings the file back and frees the name that the next round copies to.
        fs::rename(away, disk);
        EXPECT_EQ(times(), 0);
    }
    PnApplicationSetAlertHandler(nullptr);
}

// Such a file takes no room on the disk, and a few bytes in an archive.
TEST_F(ProjectFolders, areCleanedUpWithoutReadingAHugeFileThatIsNamedLikeASetting)
{
    ASSERT_TRUE(save(concert));
    constexpr int64_t size = int64_t(3) << 30;
    std::ofstream(show / "Bass.cst") << "x";
    // The file gets a size of 3 GB with a single byte written. Reading it whole would need as much
    // memory, which the comparison of the largest use before and after would show.
    fs::resize_file(show / "Bass.cst", size);
    const auto before = largestMegabytes();
    EXPECT_EQ(PnDocumentCleanUpProject(stage.document), 1);
    EXPECT_LT(largestMegabytes(), before + 700);
}

// A mate can put any number of files into the folder, for which the window must not stand still.
TEST_F(ProjectFolders, areCleanedUpOnAnotherThreadForAsLongAsTheUserWaits)
{
    ASSERT_TRUE(save(concert));
    fs::create_directories(show / "Audio Files");
    const fs::path song = makeSound(stage.folder, "gigs/Show/Audio Files/Old.wav", "synth 0.1 sine 330");
    const auto findOthers = [mainThread = std::this_thread::get_id()] {
        // Looking for other projects can take long, so it must not happen on the thread that
        // handles the window.
        EXPECT_NE(std::this_thread::get_id(), mainThread);
        return std::vector<PnStoredProject>();
    };
    const auto isAllowed = [](const auto& names) { return names.size() == 1; };
    for (int patience = 0; patience <= 2; ++patience) {
        EXPECT_TRUE(fs::exists(song)) << patience;
        int numRuns = 0;
        // Patience is the number of pieces of work for which the user waits. With 0, he gives up
        // at once, with 1 after the first piece, and with 2 the cleaning gets through.
        const auto run = [&](const PnCopying& cleaning) { return numRuns++ < patience && runToTheEnd(cleaning); };
        // Giving up is no error, so the result is 1 in all rounds. Whether the song is gone is
        // checked at the start of the next round and after the last.
        EXPECT_EQ(PnDocumentCleanUpProject(stage.document, findOthers, {}, isAllowed, run), 1);
    }
    EXPECT_FALSE(fs::exists(song));
}

// His samples are copied first, and the concert that uses them comes last.
TEST_F(ProjectFolders, areNotCleanedUpWhileAMateSaves)
{
    ASSERT_TRUE(save(concert));
    const fs::path song = makeSound(stage.folder, "library/Intro.wav", "synth 0.1 sine 330");
    const auto copy = show / "Audio Files/Intro.wav";
    const auto work = [&](const std::string& prefix) { return show / (prefix + "abc"); };
    // The collector lives until the end of the test, and so does its work folder in the project.
    // The folder of the own process does not prevent the cleaning at the end, unlike those of
    // others.
    pelion::FileCollector collector(pelion::ProjectFolder(concert), {true, true, true}, {});
    EXPECT_EQ(collector.run({.sounds = {song}}), kFileOk);
    const auto ownFolder = std::ranges::find_if(fs::directory_iterator(show), fs::directory_iterator(),
        [](const auto& item) { return item.path().filename().native().starts_with(WorkFolder::prefix(::getpid())); });
    EXPECT_NE(ownFolder, fs::directory_iterator()) << "the mate sees that the save has not ended";
    const auto cloneOfThisComputer = work(WorkFolder::prefix() + "1-2-");
    // The folders stand for another process on this computer, for another computer, and for one
    // that has the same name as this one but other numbers.
    for (const auto& mates :
        {work(WorkFolder::prefix(::getppid())), work(".corvina-saving-1-2-3-"), cloneOfThisComputer}) {
        fs::create_directory(mates);
        EXPECT_EQ(PnDocumentCleanUpProject(stage.document), kFileBusy);
        EXPECT_TRUE(fs::exists(copy));
        fs::remove(mates);
    }
    // The clock of the other computer may have been wrong.
    for (const auto& [name, hours] : {std::pair(".corvina-saving-1-2-3-", 25), {".corvina-saving-1-2-4-", -25}}) {
        fs::create_directory(work(name));
        fs::last_write_time(work(name), fs::file_time_type::clock::now() - std::chrono::hours(hours));
    }
    EXPECT_EQ(PnDocumentCleanUpProject(stage.document), 1);
    EXPECT_FALSE(fs::exists(copy));
}

// The owner's disk, and his mask, may close files to the others who play the project.
TEST_F(ProjectFolders, haveCopiesForAllWhoMayReadTheFolder)
{
    const fs::path song = library / "Intro.sd2";
    makeSong(song);
    fs::permissions(song, fs::perms(0600));
    fs::permissions(sidecarPath(song), fs::perms(0600));
    fs::create_directories(show);
    fs::permissions(show, fs::perms(0755));
    // With this mask, new files would be readable for the user alone, as the originals are. The
    // copies must follow the project's folder instead: open to read at 0755, so 0644. The mask
    // belongs to the whole process and is restored at once.
    const mode_t usual = ::umask(0077);
    pelion::FileCollector collector(pelion::ProjectFolder(concert), {true, true, true}, {});
    EXPECT_EQ(collector.run({.sounds = {song}}), kFileOk);
    ::umask(usual);
    for (const auto* name : {"Intro.sd2", "._Intro.sd2"})
        EXPECT_EQ(fs::status(show / "Audio Files" / name).permissions(), fs::perms(0644)) << name;
    EXPECT_EQ(fs::status(show / "Audio Files").permissions(), fs::perms(0755));
}

// There, a mate can give a closed file of the user the name of a song, or of what belongs to one, and a closed folder
// that of one with songs.
TEST_F(ProjectFolders, openNothingThatIsClosedInASharedFolder)
{
    const fs::path song = makeSound(stage.folder, "library/Intro.wav", "synth 0.1 sine 330");
    const fs::path closed = makeSound(stage.folder, "library/Own.wav", "synth 0.1 sine 440");
    // This is where the resources of the song would be. The file is closed although the song is
    // open, so it may not be taken along with it.
    const fs::path diary = song.parent_path() / "._Intro.wav";
    std::ofstream(diary) << "Dear diary, this is long enough to be read as something else.";
    for (const auto& file : {closed, diary})
        fs::permissions(file, fs::perms(0600));
    fs::permissions(song.parent_path(), fs::perms(0777));
    fs::permissions(stage.folder.path(), fs::perms(0755));
    fs::create_directories(library / "Takes");
    const fs::path take = makeSound(stage.folder, "library/Takes/Take.wav", "synth 0.1 sine 550");
    fs::permissions(take, fs::perms(0644));
    // The take itself is readable for all, but its folder keeps others out. It counts as closed,
    // just like the file with closed permissions.
    fs::permissions(take.parent_path(), fs::perms(0700));
    fs::create_directories(show);
    fs::permissions(show, fs::perms(0777));
    pelion::FileCollector collector(pelion::ProjectFolder(concert), {true, true, true}, {});
    EXPECT_EQ(collector.run({.sounds = {song, closed, take}}), kFileOk);
    const auto copies = show / "Audio Files";
    // The open song gets the rights of the folder, 0777 without the right to execute. The two
    // closed ones are copied, but nobody else can read the copies.
    for (const auto& [name, permissions] : {std::pair("Intro.wav", 0666), {"Own.wav", 0600}, {"Take.wav", 0600}})
        EXPECT_EQ(fs::status(copies / name).permissions(), fs::perms(permissions)) << name;
    EXPECT_FALSE(fs::exists(copies / "._Intro.wav"));
}

// There, a mate can also give another file of the user the name of a song's resources.
TEST_F(ProjectFolders, deleteNoFileThatIsOnlyNamedLikeResources)
{
    constexpr const char* diary = "Dear diary, this is long enough to be read as something else.";
    const auto songs = show / "Audio Files";
    fs::create_directories(songs);
    const fs::path song = makeSound(stage.folder, "library/Intro.wav", "synth 0.1 sine 330");
    const fs::path other = library / "Intro.sd2";
    makeSong(other);
    // Both names of resources are taken before anything is copied. A song in the Sound Designer
    // format needs that name for itself, so it has to get another name together with its
    // resources.
    for (const auto& file : {song, other})
        std::ofstream(songs / ("._" + file.filename().string())) << diary;
    pelion::FileCollector collector(pelion::ProjectFolder(concert), {true, true, true}, {});
    EXPECT_EQ(collector.run({.sounds = {song, other}}), kFileOk);
    for (const auto& file : {song, other}) {
        const auto text = readFile(songs / ("._" + file.filename().string()));
        EXPECT_EQ(text ? std::string(text->begin(), text->end()) : "gone", diary) << file;
        EXPECT_TRUE(fs::exists(collector.copies[file].path)) << file;
    }
    // The resources have to exist beside the song, wherever that went, as it cannot be played
    // without them.
    EXPECT_TRUE(fs::exists(sidecarPath(collector.copies[other].path)));

    // This time the diary lies beside the original. Moving the song deletes the original, but its
    // neighbour stays, as it holds no resources.
    std::ofstream(sidecarPath(song)) << diary;
    ASSERT_TRUE(save(concert));
    load(stage.addPlugIn(kPnPlayback), song);
    const PnConsolidation move {.loops = kPnMoveFiles};
    EXPECT_EQ(PnDocumentConsolidateProject(stage.document, move, [&] { return save(concert); }), 1);
    EXPECT_FALSE(fs::exists(song));
    EXPECT_TRUE(fs::exists(sidecarPath(song)));
}

// As after a stay on a Mac, which stores the accent of a letter by itself.
TEST_F(ProjectFolders, missNoInstrumentUnderANameThatOnlyLooksTheSame)
{
    const auto glasses = library / "Gl\u00e4ser.ovt";
    // The file is copied, not renamed, so the instrument finds its sample beside it as before.
    fs::copy_file(writeSquareInstrument(library), glasses);
    const int32_t piano = stage.addSampler(1);
    load(piano, glasses);
    ASSERT_TRUE(save(concert));
    static std::vector<std::string> alerts;
    alerts.clear();
    PnApplicationSetAlertHandler([](const PnAlert& alert) { return alerts.push_back(alert.text), false; });
    const auto folder = show / "Sampler Instruments";
    // The visible name stays the same, but the letter and its dots are now two characters. The
    // concert still has the form with one.
    fs::rename(folder / glasses.filename(), folder / "Gla\u0308ser.ovt");
    open(concert);
    EXPECT_NEAR(listen(piano).frequency, kSquareFrequency, 0.5);
    EXPECT_EQ(alerts, std::vector<std::string>());
    PnApplicationSetAlertHandler(nullptr);
}

// Whoever has written the concert can have named a recording of the user in it.
TEST_F(ProjectFolders, askBeforeTheyShareAClosedFileThatTheUserHasNotChosen)
{
    const auto home = stage.folder.path() / "home";
    fs::create_directories(home);
    const fs::path take = makeSound(stage.folder, "home/Take.wav", "synth 0.1 sine 440");
    fs::permissions(home, fs::perms(0700));
    fs::permissions(stage.folder.path(), fs::perms(0755));
    static std::vector<std::string> questions;
    static bool answer = false;
    questions.clear();
    PnApplicationSetAlertHandler([](const PnAlert& alert) {
        questions.push_back(alert.text);
        return answer;
    });
    const auto copy = show / "Audio Files/Take.wav";
    const int32_t playback = stage.addPlugIn(kPnPlayback);
    choose(playback, take);
    ASSERT_TRUE(save(concert));
    EXPECT_TRUE(fs::exists(copy)) << "he has chosen it himself";
    EXPECT_TRUE(questions.empty());

    fs::remove_all(show);
    // Removes what the document knows of the earlier copy, so the next save has to decide anew.
    stage.document->copies.clear();
    stage.document->chosenFiles.clear();  // as when the concert is opened again
    for (const bool isFirst : {true, false}) {
        ASSERT_TRUE(save(concert));
        EXPECT_FALSE(fs::exists(copy));
        // A refused file is remembered in filesNotCopied. The test clears that list where it wants
        // the question to be asked again.
        EXPECT_EQ(questions.size(), 1U) << (isFirst ? "asks" : "only once");
    }
    stage.document->filesNotCopied.clear();
    PnDocumentDidChooseFile(stage.document, take);
    // The folder above the closed one can now be written to by all. The user's choice no longer
    // settles the matter, as the path may lead to something else than what he chose.
    fs::permissions(stage.folder.path(), fs::perms(0777));
    ASSERT_TRUE(save(concert));
    EXPECT_EQ(questions.size(), 2U) << "somebody else may have given a closed folder the name of the one that he knows";
    const fs::path other = makeSound(stage.folder, "home/Other.wav", "synth 0.1 sine 550");
    const int32_t second = PnStripCreate(stage.document, kPnInstStrip, 20);
    ASSERT_TRUE(PnInsertSet(stage.document, second, 0, plugInWithID(kPnPlayback)));
    choose(second, other);
    answer = true;
    ASSERT_TRUE(save(concert));
    EXPECT_TRUE(fs::exists(copy.parent_path() / "Other.wav"));
    // The take was refused before and was not named in this question, so the yes does not apply to
    // it. After the list is cleared, it is asked about and copied.
    EXPECT_FALSE(fs::exists(copy)) << "the answer was for the other file";
    stage.document->filesNotCopied.clear();
    ASSERT_TRUE(save(concert));
    EXPECT_TRUE(fs::exists(copy));
    PnApplicationSetAlertHandler(nullptr);
}

// The folder of a band is often closed to all others, while what its members make in it belongs to them alone.
TEST_F(ProjectFolders, shareWithABandWhatItsMembersCanReadAndNothingElse)
{
    constexpr gid_t band = 4322;
    const fs::path shared = stage.folder.path() / "band", home = stage.folder.path() / "home";
    const fs::path project = shared / "Show", mates = shared / "mates";
    for (const auto& folder : {project, mates, home})
        fs::create_directories(folder);
    // Gives the folder to a group that is not the user's own. Only the administrator may do so
    // with any number.
    if (::chown(shared.c_str(), 0, band) != 0)
        GTEST_SKIP() << "needs the administrator";
    const fs::path take = makeSound(stage.folder, "home/Take.wav", "synth 0.1 sine 440");
    const fs::path song = makeSound(stage.folder, "band/mates/Song.wav", "synth 0.1 sine 550");
    for (const auto& item : {mates, song})
        ASSERT_TRUE(giveToStranger(item));
    for (const auto& folder : {stage.folder.path(), mates})
        fs::permissions(folder, fs::perms(0755));
    // Members of the band may read and write here, and nobody else. Others than the user can
    // therefore read the project, although it is closed to the rest of the world.
    fs::permissions(shared, fs::perms(0770));
    fs::permissions(home, fs::perms(0700));
    fs::permissions(project, fs::perms(0777));
    static std::vector<std::string> questions;
    questions.clear();
    PnApplicationSetAlertHandler([](const PnAlert& alert) { return questions.push_back(alert.text), false; });
    addSong(take);
    addSong(song);
    ASSERT_TRUE(save(project / "Show.concert"));
    EXPECT_FALSE(fs::exists(project / "Audio Files/Take.wav"));
    ASSERT_EQ(questions.size(), 1U) << testing::PrintToString(questions);
    // The song belongs to a member and lies where the band can read it, so it is copied without a
    // question. The take in the closed home folder needs one.
    EXPECT_EQ(questions[0].find("Song"), std::string::npos);
    EXPECT_EQ(fs::status(project / "Audio Files/Song.wav").permissions(), fs::perms(0666));

    const PnConsolidation move {.loops = kPnMoveFiles};
    EXPECT_EQ(PnDocumentConsolidateProject(stage.document, move, [&] { return save(project / "Show.concert"); }), 1);
    // The move must not take the original of a file that was not copied.
    EXPECT_TRUE(fs::exists(take));
    PnApplicationSetAlertHandler(nullptr);
}

// A mate has closed his folder to all but this user, by an access control list. Even if he has no rights there himself,
// he can take them back.
TEST_F(ProjectFolders, askBeforeTheyShareAClosedFileWithTheOwnerOfAFolder)
{
    const fs::path home = stage.folder.path() / "home", mates = stage.folder.path() / "mates";
    for (const auto& folder : {home, mates})
        fs::create_directories(folder);
    // From here on, the folder belongs to another user, while the administrator who runs the test
    // can still write to it.
    if (!giveToStranger(mates))
        GTEST_SKIP() << "needs the administrator";
    fs::permissions(stage.folder.path(), fs::perms(0755));
    fs::permissions(home, fs::perms(0700));
    static int questions = 0;
    questions = 0;
    PnApplicationSetAlertHandler([](const PnAlert&) { return ++questions < 0; });
    const auto take = makeSound(stage.folder, "home/Take.wav", "synth 0.1 sine 440");
    addSong(take);
    for (const auto rights : {fs::perms(0700), fs::perms::none}) {
        fs::permissions(mates, rights);
        // The project is either the mate's folder itself or a new one inside it. A new folder is
        // the user's own, but what lies above it belongs to the mate. Two kinds of rights and two
        // places make four questions.
        for (const auto& concert : {mates / "Show.concert", mates / "Show/Show.concert"}) {
            // Without this, the first refusal would also answer for the three other cases.
            stage.document->filesNotCopied.clear();
            ASSERT_TRUE(save(concert));
            EXPECT_FALSE(fs::exists(concert.parent_path() / "Audio Files/Take.wav")) << concert;
        }
    }
    EXPECT_EQ(questions, 4);

    const PnConsolidation move {.loops = kPnMoveFiles};
    const auto saveThere = [&] { return save(mates / "Show/Show.concert"); };
    EXPECT_EQ(PnDocumentConsolidateProject(stage.document, move, saveThere), 1);
    EXPECT_TRUE(fs::exists(take));
    PnApplicationSetAlertHandler(nullptr);
}

// The user has taken a mate's project home, and chooses one of its instruments.
TEST_F(ProjectFolders, shareNoClosedRecordingThatSomebodyElsesInstrumentNames)
{
    const fs::path home = stage.folder.path() / "home", instruments = home / "Mates/Sampler Instruments";
    const fs::path take = home / "Music/Samples/Square.wav", copy = show / "Samples/Samples/Square.wav";
    fs::create_directories(instruments);
    fs::create_directories(home / "Mates/Samples");
    fs::create_directories(take.parent_path());
    const fs::path made = writeSquareInstrument(home / "Music");
    // The instrument is moved away from its sample, which stays in the user's music. It still
    // names the recording there by its path, as an instrument made by somebody else could.
    fs::rename(made, instruments / "Strings.ovt");
    fs::permissions(home, fs::perms(0700));
    fs::permissions(stage.folder.path(), fs::perms(0755));
    fs::permissions(show, fs::perms(0777));
    static std::vector<std::string> questions;
    questions.clear();
    PnApplicationSetAlertHandler([](const PnAlert& alert) { return questions.push_back(alert.text), false; });
    // The user has chosen the instrument, but not the sample that it names. His choice must not
    // stand for both.
    choose(stage.addSampler(1), instruments / "Strings.ovt");
    ASSERT_TRUE(save(concert));
    EXPECT_FALSE(fs::exists(copy));
    ASSERT_EQ(questions.size(), 1U) << testing::PrintToString(questions);
    EXPECT_NE(questions[0].find("Square.wav"), std::string::npos);

    const PnConsolidation move {.instruments = kPnMoveFiles};
    EXPECT_EQ(PnDocumentConsolidateProject(stage.document, move, [&] { return save(concert); }), 1);
    // The recording was not copied, so the instrument's move has to leave it where it is.
    EXPECT_TRUE(fs::exists(take));
    PnApplicationSetAlertHandler(nullptr);
}

// The user has taken a mate's concert home, which names one of his recordings, and later saves it for the mate.
TEST_F(ProjectFolders, askBeforeTheyShareAClosedFileThatWasCopiedWhereNobodyElseCanRead)
{
    static int questions = 0;
    PnApplicationSetAlertHandler([](const PnAlert&) { return ++questions < 0; });
    addClosedSong();
    const auto expectQuestion = [&] {
        questions = 0;
        stage.document->filesNotCopied.clear();
        ASSERT_TRUE(save(concert));
        EXPECT_EQ(questions, 1);
        EXPECT_FALSE(fs::exists(show / "Audio Files/Song.wav"));
    };
    const auto closed = stage.folder.path() / "home/Show", aside = stage.folder.path() / "aside";
    ASSERT_TRUE(save(closed / "Show.concert"));
    // Nobody else can enter this folder, so the copy is made without a question. The consent that
    // this implies ends there: the same song needs a question in the open project.
    EXPECT_TRUE(fs::exists(closed / "Audio Files/Song.wav"));
    expectQuestion();

    // The mate can put a closed folder in the project's place for a moment.
    fs::rename(show, aside);
    fs::create_directory(show);
    // The new folder has the path of the project but is closed. The copy made in it must not count
    // as permission when the open folder is back at this path.
    fs::permissions(show, fs::perms(0700));
    ASSERT_TRUE(save(concert));
    EXPECT_TRUE(fs::exists(show / "Audio Files/Song.wav"));
    fs::remove_all(show);
    fs::rename(aside, show);
    expectQuestion();
    PnApplicationSetAlertHandler(nullptr);
}

// The mate can put a closed folder in its place just while the program looks who can read there.
TEST_F(ProjectFolders, askBeforeTheyShareAClosedFileAlsoWhileTheyAreExchanged)
{
    PnApplicationSetAlertHandler([](const PnAlert&) { return false; });
    addClosedSong();
    const auto closed = stage.folder.path() / "gigs/closed";
    fs::create_directory(closed);
    fs::permissions(closed, fs::perms(0700));
    {
        const ItemExchange exchange(show, closed);
        for (int i = 0; i < 600; ++i) {
            // Every other save starts without knowing any copies, so the exchange meets both ways:
            // a new copy, and a copy that is believed to be there already.
            if (i % 2 == 0)
                stage.document->copies.clear();
            save(concert);
        }
    }
    // After the last exchange, either folder can have either name. The rights tell them apart, and
    // in the open one there must be no song.
    const auto& open = fs::status(show).permissions() == fs::perms(0700) ? closed : show;
    EXPECT_FALSE(fs::exists(open / "Audio Files/Song.wav"));
    PnApplicationSetAlertHandler(nullptr);
}

TEST_F(ProjectFolders, areFilledWithoutMovingAClosedFileWhileTheirFoldersAreExchanged)
{
    // The answer is yes this time, so the song may be copied. What is tested is whether the
    // original survives.
    PnApplicationSetAlertHandler([](const PnAlert&) { return true; });
    addClosedSong();
    fs::permissions(show, fs::perms(0777));
    ASSERT_TRUE(save(concert));
    const auto closed = show / "closed", song = stage.folder.path() / "home/Song.wav";
    fs::create_directory(closed);
    fs::permissions(closed, fs::perms(0700));
    // The folder of the copies changes places with an empty closed one, again and again. A move
    // must not delete the original on the strength of a copy that it saw in one of them.
    const ItemExchange exchange(show / "Audio Files", closed);
    // Ends early if the song has disappeared, as the check below then fails anyway.
    for (int i = 0; i < 500 && fs::exists(song); ++i)
        PnDocumentConsolidateProject(stage.document, {.loops = kPnMoveFiles}, [] { return true; });
    EXPECT_TRUE(fs::exists(song));
    PnApplicationSetAlertHandler(nullptr);
}

// In a shared folder, somebody else can rename the user's closed project and make an open folder of that name.
TEST_F(ProjectFolders, askBeforeTheyShareAClosedFileWhereMorePeopleCanReadThanBefore)
{
    const fs::path home = stage.folder.path() / "home", copy = show / "Audio Files/Take.wav";
    fs::create_directories(home);
    const fs::path take = makeSound(stage.folder, "home/Take.wav", "synth 0.1 sine 440");
    fs::permissions(home, fs::perms(0700));
    fs::permissions(stage.folder.path(), fs::perms(0755));
    static int questions = 0;
    PnApplicationSetAlertHandler([](const PnAlert&) { return ++questions < 0; });
    choose(stage.addPlugIn(kPnPlayback), take);
    fs::create_directories(show);
    fs::permissions(show, fs::perms(0700));
    // Records who could read the folder when the concert was there. The save gets this as a limit,
    // so a folder with wider rights at the same path is treated as another one.
    const auto limits = HeldFolder(show).permissions();
    const auto saveInPlace = [&] {
        PnSaveToken token;
        return PnDocumentPrepareSave(stage.document, kPnSave, concert, token, runToTheEnd, limits) == 0
            && PnDocumentConcludeSave(stage.document, true, token) == 0;
    };
    // In the second round, the copy is known from the first. Neither needs a question, as the
    // folder is closed and the file was chosen.
    for (const bool isFirst : {true, false}) {
        ASSERT_TRUE(saveInPlace());
        EXPECT_TRUE(fs::exists(copy)) << (isFirst ? "new" : "known");
        EXPECT_EQ(questions, 0);
    }
    fs::rename(show, stage.folder.path() / "former");
    fs::create_directories(show);
    // The path is the same, but anyone can read here now. Although the user has chosen the take,
    // he has to be asked.
    fs::permissions(show, fs::perms(0777));
    ASSERT_TRUE(saveInPlace());
    EXPECT_FALSE(fs::exists(copy));
    EXPECT_EQ(questions, 1);
    PnApplicationSetAlertHandler(nullptr);
}

// Where others can delete the copy, there would be none left.
TEST_F(ProjectFolders, areFilledWithoutMovingWhatOnlyTheUserCanDeleteAndHasNotChosen)
{
    const PnConsolidation move {.instruments = kPnMoveFiles, .loops = kPnMoveFiles};
    const fs::path song = makeSound(stage.folder, "library/Intro.wav", "synth 0.1 sine 330");
    const fs::path instrument = writeSquareInstrument(library), sample = library / "Samples/Square.wav";
    fs::permissions(stage.folder.path(), fs::perms(0755));
    fs::permissions(show, fs::perms(0777));
    load(stage.addSampler(1), instrument);
    load(stage.addPlugIn(kPnPlayback), song);
    const auto areMoved = [&] {
        // The song's copy has to be made anew in each call, so that the consolidation has
        // something to do.
        fs::remove_all(show / "Audio Files");
        EXPECT_EQ(PnDocumentConsolidateProject(stage.document, move, [&] { return save(concert); }), 1);
        EXPECT_TRUE(fs::exists(show / "Audio Files/Intro.wav"));
        // Song, instrument and sample must share one fate. The return value then speaks for all
        // three.
        EXPECT_EQ(fs::exists(song), fs::exists(instrument));
        EXPECT_EQ(fs::exists(song), fs::exists(sample));
        return !fs::exists(song);
    };
    ASSERT_TRUE(save(concert));
    EXPECT_FALSE(areMoved());
    for (const auto& file : {song, instrument})
        PnDocumentDidChooseFile(stage.document, file);
    EXPECT_TRUE(areMoved());
}

// One answer is for the files that the question has named.
TEST_F(ProjectFolders, doNotShareWhatTheUserHasRefusedBefore)
{
    const auto home = stage.folder.path() / "home";
    fs::create_directories(home);
    fs::permissions(home, fs::perms(0700));
    fs::permissions(stage.folder.path(), fs::perms(0755));
    static std::vector<std::string> questions;
    static bool answer = false;
    questions.clear();
    PnApplicationSetAlertHandler([](const PnAlert& alert) { return questions.push_back(alert.text), answer; });
    // The first file is refused and the second one allowed. Two questions are expected, and the
    // second must not name the first file again, as a yes would then cover both.
    for (const std::string name : {"Diary", "Song"}) {
        addSong(makeSound(stage.folder, "home/" + name + ".wav", "synth 0.1 sine 440"));
        answer = name == "Song";
        ASSERT_TRUE(save(concert));
    }
    ASSERT_EQ(questions.size(), 2U) << testing::PrintToString(questions);
    EXPECT_EQ(questions[1].find("Diary"), std::string::npos);
    EXPECT_TRUE(fs::exists(show / "Audio Files/Song.wav"));
    EXPECT_FALSE(fs::exists(show / "Audio Files/Diary.wav"));
    ASSERT_TRUE(save(concert));
    // A plain save does not repeat the question about the refused file.
    EXPECT_EQ(questions.size(), 2U);

    // Save As and Consolidate are there to copy files, so these ask again.
    answer = false;
    ASSERT_TRUE(save(concert, kPnSaveAs));
    EXPECT_EQ(questions.size(), 3U);
    answer = true;
    // Copying files is the purpose of this command. It asks about the diary once more and, with a
    // yes this time, copies it.
    const PnConsolidation copy {.instruments = kPnCopyFiles, .loops = kPnCopyFiles};
    EXPECT_EQ(PnDocumentConsolidateProject(stage.document, copy, [&] { return save(concert); }), 1);
    EXPECT_EQ(questions.size(), 4U);
    EXPECT_TRUE(fs::exists(show / "Audio Files/Diary.wav"));
    PnApplicationSetAlertHandler(nullptr);
}

TEST_F(ProjectFolders, nameEachClosedFileInAQuestionThatFitsIntoAnAlert)
{
    const auto home = stage.folder.path() / "home";
    fs::create_directories(home);
    const auto sound = makeSound(stage.folder, "sound.wav", "synth 0.1 sine 440");
    for (int i = 10; i < 60; ++i) {
        // A name has 2 + 55 + 4 = 61 characters, so 50 of them make 3050. That does not fit into
        // one alert of less than 2500, so the names have to be spread over several questions.
        const auto song = home / (std::to_string(i) + std::string(55, 'o') + ".wav");
        fs::copy_file(sound, song);
        addSong(song);
    }
    fs::permissions(home, fs::perms(0700));
    fs::permissions(stage.folder.path(), fs::perms(0755));
    static std::string asked;
    asked.clear();
    PnApplicationSetAlertHandler([](const PnAlert& alert) {
        EXPECT_LT(alert.text.size(), 2500U);
        asked += alert.text;
        return true;
    });
    ASSERT_TRUE(save(concert));
    // The digits at the start of the name identify the file. Each has to have been asked about in
    // one of the alerts.
    for (int i = 10; i < 60; ++i)
        EXPECT_NE(asked.find(std::to_string(i) + "oo"), std::string::npos) << i;
    PnApplicationSetAlertHandler(nullptr);
}

TEST_F(ProjectFolders, askAfterThePerformanceAboutAClosedFileThatWasNotCopiedMeanwhile)
{
    addClosedSong();
    PnApplicationSetAlertHandler([](const PnAlert&) { return true; });
    for (const bool isLive : {true, false}) {
        // In live mode, no question may interrupt, so the song stays where it is. The save must
        // not count that as a refusal: the next one, outside live mode, asks and copies.
        PnApplicationSetLiveMode(isLive);
        ASSERT_TRUE(save(concert));
        EXPECT_NE(fs::exists(show / "Audio Files/Song.wav"), isLive);
    }
    PnApplicationSetAlertHandler(nullptr);
}

TEST_F(ProjectFolders, askAgainAboutAClosedFileIfTheUserCancelsTheSaveAfterHisAnswer)
{
    addClosedSong();
    static int numQuestions = 0;
    numQuestions = 0;
    PnApplicationSetAlertHandler([](const PnAlert&) { return ++numQuestions > 0; });
    // Does the work as long as nothing was asked, and cancels as soon as the user has answered.
    // The save thus ends between the answer and the copying that it has allowed.
    const auto copyUntilTheAnswer = [](const PnCopying& copying) {
        if (numQuestions == 0)
            copying.work();
        return numQuestions == 0;
    };
    PnSaveToken token;
    EXPECT_EQ(PnDocumentPrepareSave(stage.document, kPnSave, concert, token, copyUntilTheAnswer), kFileUserCancelled);
    EXPECT_EQ(numQuestions, 1);
    ASSERT_TRUE(save(concert));
    EXPECT_TRUE(fs::exists(show / "Audio Files/Song.wav"));
    // An answer given in a save that was cancelled is not kept, so the second save asks again.
    EXPECT_EQ(numQuestions, 2);
    PnApplicationSetAlertHandler(nullptr);
}

// Many systems give each user a group for himself alone, which may read his home folder and write to all in it.
TEST_F(ProjectFolders, takeNobodyForAnotherUserWhoIsOnlyInTheUsersOwnGroup)
{
    static std::vector<std::string> questions;
    questions.clear();
    PnApplicationSetAlertHandler([](const PnAlert& alert) { return questions.push_back(alert.text), false; });
    const auto stick = stage.folder.path() / "stick", home = stage.folder.path() / "home";
    for (const auto& folder : {stick, home, show})
        fs::create_directories(folder);
    const fs::path song = makeSound(stage.folder, "stick/Song.wav", "synth 0.1 sine 440");
    const fs::path take = makeSound(stage.folder, "home/Take.wav", "synth 0.1 sine 550");
    addSong(song);
    addSong(take);
    fs::permissions(stick, fs::perms(0700));
    // Read by the numbers alone, the group could enter here, and it can write to the home folder
    // and the project. Nobody but the user is in the group, so none of this means that others can
    // read the files.
    fs::permissions(stage.folder.path(), fs::perms(0750));
    for (const auto& folder : {home, show})
        fs::permissions(folder, fs::perms(0775));
    ASSERT_TRUE(save(concert));
    EXPECT_EQ(questions, std::vector<std::string>());
    for (const char* name : {"Song.wav", "Take.wav"})
        EXPECT_EQ(fs::status(show / "Audio Files" / name).permissions(), fs::perms(0664)) << name;
    PnApplicationSetAlertHandler(nullptr);
}

// He may need both for something else.
TEST_F(ProjectFolders, areFilledWithoutMovingWhatIsBehindALinkOfTheUser)
{
    const PnConsolidation move {.loops = kPnMoveFiles};
    const int32_t playback = stage.addPlugIn(kPnPlayback);
    for (const bool isLinkFromTheStart : {true, false}) {
        const auto name = isLinkFromTheStart ? "first.wav" : "second.wav";
        const fs::path song = makeSound(stage.folder, name, "synth 0.5 sine 330");
        const auto link = library / "Intro.wav";
        // In the first round, the strip loads a link. In the second, it loads a true file, which
        // is replaced by a link only after the save, when the document already knows the path.
        isLinkFromTheStart ? fs::create_symlink(song, link) : void(fs::copy_file(song, link));
        load(playback, link);
        ASSERT_TRUE(save(concert));
        fs::remove(link);
        fs::create_symlink(song, link);
        fs::remove_all(show / "Audio Files");
        EXPECT_EQ(PnDocumentConsolidateProject(stage.document, move, [&] { return save(concert); }), 1);
        // The copy has the name of the file to which the link leads, not that of the link.
        EXPECT_TRUE(filesIn(show).contains(std::string("Audio Files/") + name));
        // The link must stay in both rounds; removing it here makes room for the next.
        EXPECT_TRUE(fs::exists(link));
        fs::remove(link);
    }
}

// Somebody who can write to the folder of the songs puts a link in the place of one.
TEST_F(ProjectFolders, takeNoPrivateSongToWhichTheLinkOfSomebodyElseLeads)
{
    const fs::path song = makeSound(stage.folder, "private.wav", "synth 0.5 sine 330");
    const auto link = library / "Intro.wav";
    fs::copy_file(song, link);
    load(stage.addPlugIn(kPnPlayback), link);
    ASSERT_TRUE(save(concert));
    fs::remove(link);
    fs::create_symlink(song, link);
    fs::remove_all(show / "Audio Files");
    // The link now belongs to somebody else. A link of the user himself is followed in the test
    // before, and this one must not be.
    if (!giveToStranger(link))
        GTEST_SKIP() << "only the administrator can make links for others";
    const PnConsolidation move {.loops = kPnMoveFiles};
    EXPECT_EQ(PnDocumentConsolidateProject(stage.document, move, [&] { return save(concert); }), 1);
    EXPECT_TRUE(fs::exists(song));
    EXPECT_EQ(filesIn(show), Files());
}

// A stranger's concert need not guess where a recording lies, if it can name all that is open.
TEST_F(ProjectFolders, takeNothingThatAProgramHasOpen)
{
    const Descriptor recording(::open(makeSound(stage.folder, "show.wav", "synth 0.5 sine 330").c_str(), O_RDONLY));
    const auto number = std::to_string(recording.get());
    const auto link = library / "Intro.wav";
    // Such a path leads to what the process has open, whatever its name. A concert could use it
    // without knowing where the file lies.
    fs::create_symlink("/proc/self/fd/" + number, link);
    const auto strip = stage.addPlugIn(kPnPlayback);
    // The same open file is named directly, with a doubled slash, and by a link in the library. A
    // simple comparison with the start of the path would miss the last two.
    for (const auto& song : {fs::path("/proc/self/fd/" + number), fs::path("/proc//self/fd/" + number), link}) {
        (void)PnPlugInLoadFile(stage.document, strip, 0, song);
        ASSERT_TRUE(save(concert));
        EXPECT_EQ(filesIn(show), Files()) << song;
    }
}

TEST_F(ProjectFolders, areNotRenamedThroughTheLinkOfSomebodyElse)
{
    ASSERT_TRUE(save(concert));
    std::ofstream(concert) << "concert";
    const auto own = stage.folder.path() / "own";
    fs::rename(show, own);
    // The project is now behind a link and closed. Renaming has to work as long as the link is the
    // user's own.
    fs::permissions(own, fs::perms(0700));
    fs::create_directory_symlink(own, show);
    EXPECT_EQ(PnDocumentRenameProject(stage.document, "Tour", kPnRenameConcert), 1) << "the user's own link";
    // The concert gets its first name back, so that the check at the end can use it.
    EXPECT_EQ(PnDocumentRenameProject(stage.document, "Show", kPnRenameConcert), 1);
    if (!giveToStranger(show))
        GTEST_SKIP() << "only the administrator can make links for others";
    EXPECT_LT(PnDocumentRenameProject(stage.document, "Tour", kPnRenameConcert), 1);
    EXPECT_TRUE(fs::exists(own / concert.filename()));
}

TEST_F(ProjectFolders, areNotLeftThroughLinks)
{
    const auto autostart = stage.folder.path() / "autostart";
    fs::create_directories(autostart);
    // The links stand at the top of the project and, for the samples, one folder deeper. Every way
    // by which files come into the project leads outside.
    fs::create_directories(show / "Samples");
    for (const auto* link : {"Audio Files", "Sampler Instruments", "Samples/Samples"})
        fs::create_directory_symlink(autostart, show / link);
    const int32_t piano = stage.addSampler(1);
    load(piano, writeSquareInstrument(library));
    load(stage.addPlugIn(kPnPlayback), makeSound(stage.folder, "library/Intro.wav", "synth 2 sine 330"));

    std::string told;
    PnApplicationSetAlertHandler([&](const PnAlert& alert) { return told += alert.text, false; });
    EXPECT_TRUE(save(concert)) << "the concert uses the files where they are";
    EXPECT_TRUE(save(concert));
    PnApplicationSetAlertHandler(nullptr);
    EXPECT_NE(told.find("Audio Files"), std::string::npos) << told;
    // The folder's name is found at the same place from the front and from the back, so two saves
    // have mentioned it once.
    EXPECT_EQ(told.find("Audio Files"), told.rfind("Audio Files")) << told;
    EXPECT_TRUE(fs::is_empty(autostart));
    open(concert);
    EXPECT_NEAR(listen(piano).frequency, kSquareFrequency, 0.2);
}

// Permissions mean nothing to the administrator, as whom tests often run.
class AsUser {
public:
    // Gives the folder to user 1001 and then works as that user. Only the effective user changes,
    // so the destructor can return to the administrator. If an ordinary user runs the tests,
    // nothing is done.
    explicit AsUser(const fs::path& hisFolder) : m_isAdministrator(::geteuid() == 0)
    {
        if (m_isAdministrator) {
            outputOf("chown -R 1001 " + hisFolder.string());
            EXPECT_EQ(::seteuid(1001), 0);
        }
    }
    ~AsUser()
    {
        if (m_isAdministrator)
            EXPECT_EQ(::seteuid(0), 0);
    }
    // A copy would switch back to the administrator when it ends, while the first one is still
    // needed.
    AsUser(const AsUser&) = delete;
    AsUser& operator=(const AsUser&) = delete;

private:
    const bool m_isAdministrator;
};

// Somebody who shares the project's folder can have made them himself, or have put a file there.
TEST_F(ProjectFolders, areSavedThoughSomeAreClosed)
{
    const int32_t piano = stage.addSampler(1);
    load(piano, writeSquareInstrument(library));
    load(stage.addPlugIn(kPnPlayback), makeSound(stage.folder, "library/Intro.wav", "synth 2 sine 330"));
    fs::create_directories(show);
    // Three kinds of obstacles: a file where a folder is expected, a folder without any rights,
    // and one that can be read but not written to.
    std::ofstream(show / "Samples") << "notes";
    fs::create_directory(show / "Audio Files");
    fs::permissions(show / "Audio Files", fs::perms::none);
    fs::create_directory(show / "Sampler Instruments");
    fs::permissions(show / "Sampler Instruments", fs::perms(0555));

    std::string told;
    PnApplicationSetAlertHandler([&](const PnAlert& alert) { return told += alert.text, false; });
    {
        // The rights apply only while this object exists. It ends before the checks, which have to
        // look into the closed folders again.
        const AsUser user(stage.folder.path());
        EXPECT_TRUE(save(concert)) << "the concert uses the files where they are";
        EXPECT_TRUE(save(concert));
    }
    PnApplicationSetAlertHandler(nullptr);
    for (const char* folder : {"Samples", "Audio Files", "Sampler Instruments"}) {
        EXPECT_NE(told.find(folder), std::string::npos) << told;
        EXPECT_EQ(told.find(folder), told.rfind(folder)) << told;
    }
    // Only the file that stood in the way is left, so no copy was made elsewhere in the project.
    EXPECT_EQ(filesIn(show), Files({"Samples"}));
    open(concert);
    EXPECT_NEAR(listen(piano).frequency, kSquareFrequency, 0.2);
}

TEST_F(ProjectFolders, changeNoInstrumentToWhichTheyLink)
{
    const fs::path own = writeSquareInstrument(library);
    const auto original = readFile(own);
    const int32_t piano = stage.addSampler(1);
    const auto instruments = show / "Sampler Instruments";
    fs::create_directories(show / "Samples/Samples");
    // The project holds another sound under the name of the instrument's sample. The instrument
    // must keep its own at 441 Hz, and looking for samples in the project must not rewrite the
    // linked original.
    makeSound(stage.folder, "gigs/Show/Samples/Samples/Square.wav", "synth 1 sine 330 gain -6");
    // At first, only the instrument is a link in a true folder. Then the folder itself is one, and
    // the path to the instrument passes through it.
    for (const bool isFolderLinked : {false, true}) {
        fs::remove_all(instruments);
        if (isFolderLinked) {
            fs::create_directory_symlink(library, instruments);
        } else {
            fs::create_directories(instruments);
            fs::create_symlink(own, instruments / own.filename());
        }
        load(piano, instruments / own.filename());
        EXPECT_NEAR(listen(piano).frequency, kSquareFrequency, 0.2) << isFolderLinked;
        EXPECT_EQ(readFile(own), original) << isFolderLinked;
    }
}

TEST_F(ProjectFolders, areSavedWithoutWhatIsMissing)
{
    load(stage.addSampler(0), writeSquareInstrument(library / "A"));
    load(stage.addSampler(1), writeSquareInstrument(library / "B", 1));
    // Both instruments have been loaded by now, so the first still plays while its file is gone.
    // The save has to mention it and go on with the other one.
    fs::remove_all(library / "A");
    std::string told;
    PnApplicationSetAlertHandler([&](const PnAlert& alert) { return told += alert.text, false; });
    EXPECT_TRUE(save(concert));
    PnApplicationSetAlertHandler(nullptr);
    EXPECT_NE(told.find("Square.ovt"), std::string::npos) << told;
    // The instrument that is left and its sample.
    EXPECT_EQ(filesIn(show).size(), 2U);
}

TEST_F(ProjectFolders, areRenamedWhileAKeyIsHeld)
{
    const int32_t piano = stage.addSampler(0);
    load(piano, writeSquareInstrument(library));
    ASSERT_TRUE(save(concert));
    std::ofstream(concert) << "concert";
    open(concert);
    const auto rename = [&](const char* name, int32_t mode) { return PnDocumentRenameProject(stage.document, name, mode); };
    // These names are empty, would hide the folder, or would lead out of it. None of them may
    // rename anything.
    for (const auto* name : {"", "  ", ".", "..", ".Tour", "a/b", "../Show"})
        EXPECT_LT(rename(name, kPnRenameBoth), 1) << name;
    fs::create_directories(show.parent_path() / "Taken");
    EXPECT_LT(rename("Taken", kPnRenameBoth), 1);
    // Neither the concert nor the folder is to be renamed, so the result is 0 rather than an
    // error.
    EXPECT_EQ(rename("Tour", 0), 0);
    EXPECT_TRUE(fs::exists(concert));

    stage.press(piano, 69);
    stage.play(0.2);
    // Three renames happen while the key sounds: first to Show/Tour.concert, then to
    // Spring/Tour.concert, and at last to Summer/Summer.concert.
    stage.play(1, [&] {
        EXPECT_EQ(rename("Tour", kPnRenameConcert), 1);
        EXPECT_EQ(rename("Spring", kPnRenameFolder), 1);
        EXPECT_EQ(rename("Summer", kPnRenameBoth), 1);
    });
    const Sound held = stage.measure(0.1, 0.2);
    EXPECT_GT(held.peak, 0.1);
    // The level near the end equals that at the start, so the note was neither cut off nor started
    // anew by the renames.
    EXPECT_NEAR(stage.measure(0.7, 0.2).peak, held.peak, 0.001);
    stage.release(piano, 69);
    const auto summer = show.parent_path() / "Summer/Summer.concert";
    EXPECT_EQ(PnDocumentGetPath(stage.document), summer);
    EXPECT_TRUE(fs::exists(summer));
    EXPECT_EQ(PnRuntime::shared().instruments.progress().numWaiting, 0U) << "nothing is loaded again";

    ASSERT_TRUE(save(summer));
    // The concert, the instrument and its sample: the save has recognised the copies under the new
    // path.
    EXPECT_EQ(filesIn(summer.parent_path()).size(), 3U);
    open(summer);
    EXPECT_GT(listen(piano).peak, 0.1);
}

TEST_F(ProjectFolders, takeTheOriginalsOnlyWhenTheConcertNamesTheCopies)
{
    const int32_t piano = stage.addSampler(0);
    load(piano, writeSquareInstrument(library));
    ASSERT_TRUE(save(concert, kPnSave));
    // Consolidating has to copy the files although the concert itself no longer asks for copies.
    for (const auto flag : {kPnCopiesInstruments, kPnCopiesSamples})
        PnDocumentSetFlag(stage.document, flag, false);
    const PnConsolidation move {.instruments = kPnMoveFiles, .deletesEmptyFolders = true};
    // The callback reports that the concert could not be saved. The originals must stay, as a
    // concert on the disk may still name them.
    EXPECT_LT(PnDocumentConsolidateProject(stage.document, move, [] { return false; }), 1);
    EXPECT_EQ(filesIn(library).size(), 2U);
    EXPECT_EQ(PnDocumentConsolidateProject(stage.document, move, [&] {
        // While the concert is being saved, both originals still exist. They are deleted after the
        // save has succeeded, so there is no moment at which the stored concert names missing
        // files.
        EXPECT_EQ(filesIn(library).size(), 2U);
        return save(concert);
    }), 1);
    EXPECT_FALSE(fs::exists(library));
    EXPECT_GT(listen(piano).peak, 0.1);

    // What undo brings back still knows the old places.
    const auto strip = PnStripGetData(stage.document, piano, "");
    PnStripDelete(stage.document, piano);
    stage.play(0.2);
    stage.addSampler(0);
    ASSERT_TRUE(PnStripSetData(stage.document, piano, strip, true));
    wait();
    EXPECT_NEAR(listen(piano).frequency, kSquareFrequency, 0.2);
    ASSERT_TRUE(save(concert));
    open(concert);
    EXPECT_NEAR(listen(piano).frequency, kSquareFrequency, 0.2);
}

TEST_F(ProjectFolders, keepASongThatIsRenamedAfterItWasMovedThere)
{
    addSong(makeSound(stage.folder, "library/Intro.wav", "synth 2 sine 330 gain -6"));
    // There is just one strip, so the first in the map is the song's.
    const int32_t track = stage.document->strips().begin()->first;
    ASSERT_TRUE(save(concert));
    const PnConsolidation move {.loops = kPnMoveFiles};
    ASSERT_EQ(PnDocumentConsolidateProject(stage.document, move, [&] { return save(concert); }), 1);
    ASSERT_FALSE(fs::exists(library / "Intro.wav"));
    const auto song = show / "Audio Files/Solo.wav";
    fs::rename(show / "Audio Files/Intro.wav", song);
    // A new song now lies in the project's Intro.wav, the name under which the first one was moved
    // there. The first strip must go on with its own file, which is now Solo.wav.
    addSong(makeSound(stage.folder, "Intro.wav", "synth 2 sine 440 gain -6"));  // gets the former place
    ASSERT_TRUE(save(concert));
    open(concert);
    EXPECT_EQ(PnPlugInUsedFiles(stage.document, track, 0), std::vector<std::string> {song});
}

// Mates save into the project meanwhile, and a program that synchronises folders brings new versions.
TEST_F(ProjectFolders, takeNoOriginalWhoseCopyIsAnotherOne)
{
    const auto song = makeSound(stage.folder, "library/Intro.wav", "synth 2 sine 330 gain -6");
    load(stage.addPlugIn(kPnPlayback), song);
    ASSERT_TRUE(save(concert));
    // The first round replaces the original after it was copied, the second replaces the copy. In
    // both, the two files differ, and deleting the original would lose what only it contains.
    for (const bool isOriginalChanged : {true, false}) {
        const PnConsolidation move {.loops = kPnMoveFiles};
        EXPECT_EQ(PnDocumentConsolidateProject(stage.document, move,
                      [&] {
                          const bool isSaved = save(concert);
                          // The document has listed the copy by the path of the original since the
                          // save. The exchange happens after that but before the originals are
                          // deleted.
                          const fs::path copy = stage.document->copies.at(song).path;
                          const auto other = makeSound(
                              stage.folder, "other.wav", isOriginalChanged ? "synth 2 sine 350" : "synth 2 sine 370");
                          fs::copy_file(
                              other, isOriginalChanged ? fs::path(song) : copy, fs::copy_options::overwrite_existing);
                          return isSaved;
                      }),
            1);
        EXPECT_TRUE(fs::exists(song)) << isOriginalChanged;
    }
}

TEST_F(ProjectFolders, takeTheResourcesOfASongAlong)
{
    const auto song = library / "Strings.sd2";
    const auto copy = show / "Audio Files/Strings.sd2";
    makeSong(song);
    const auto resources = readFile(sidecarPath(song));
    ASSERT_TRUE(resources);
    const int32_t track = stage.addPlugIn(kPnPlayback);
    load(track, song);
    ASSERT_TRUE(save(concert));
    EXPECT_EQ(filesIn(show), Files({"Audio Files/Strings.sd2", "Audio Files/._Strings.sd2"}));
    EXPECT_EQ(readFile(sidecarPath(copy)), resources);

    // As an earlier version has left it.
    fs::remove(sidecarPath(copy));
    const PnConsolidation move {.loops = kPnMoveFiles};
    EXPECT_EQ(PnDocumentConsolidateProject(stage.document, move, [&] { return save(concert); }), 1);
    // The resources left the library together with the song.
    EXPECT_EQ(filesIn(library), Files());
    EXPECT_EQ(filesIn(show), Files({"Audio Files/Strings.sd2", "Audio Files/._Strings.sd2"}));
    EXPECT_EQ(readFile(sidecarPath(copy)), resources);
    open(concert);
    stage.set(track, Playback::Play, 1);
    stage.play(0.5);
    stage.play(0.5);
    EXPECT_NEAR(stage.measure().frequency, 330, 1);
}

TEST_F(ProjectFolders, areCleanedOfSongsTogetherWithTheirResources)
{
    const auto songs = show / "Audio Files";
    const std::string old = "Old.sd2";
    fs::create_directories(songs);
    makeSong(songs / "Used.sd2");
    makeSong(songs / old);
    load(stage.addPlugIn(kPnPlayback), songs / "Used.sd2");
    ASSERT_TRUE(save(concert));
    const auto used = PnDocumentUsedFiles(stage.document);
    // The resources count as used by the document, although no strip names them. Otherwise, the
    // cleaning would separate them from their song.
    EXPECT_TRUE(used && used->contains(fs::canonical(songs / "._Used.sd2")));
    EXPECT_EQ(PnDocumentCleanUpProject(stage.document), 1);
    EXPECT_EQ(filesIn(songs), Files({"Used.sd2", "._Used.sd2"}));
    const auto trash = applicationSupportFolder(Domain::User) / "Trash/files";
    // The files go to the trash, and again both together, so the user can bring back a song that
    // plays.
    EXPECT_TRUE(fs::exists(trash / old));
    EXPECT_TRUE(fs::exists(sidecarPath(trash / old)));
}

TEST_F(ProjectFolders, copyWhatComesWithAnyInstallationOfTheProgram)
{
    const auto installation = stage.folder.path() / "second/share/corvina";
    const auto instrument = writeSquareInstrument(installation / "Sampler");
    const auto link = stage.folder.path() / "link";
    fs::create_directory_symlink(installation, link);
    const auto before = filesIn(installation);
    const PnConsolidation move {.instruments = kPnMoveFiles, .deletesEmptyFolders = true};
    int32_t strip = 0;
    // The same instrument is reached by its true path and through a link to the installation. In
    // both cases it may be copied, but a move must not delete anything there.
    for (const auto& path : {fs::path(instrument), link / fs::path(instrument).lexically_relative(installation)}) {
        load(stage.addSampler(strip++), path);
        ASSERT_TRUE(save(concert));
        EXPECT_EQ(PnDocumentConsolidateProject(stage.document, move, [&] { return save(concert); }), 1);
        EXPECT_EQ(filesIn(installation), before) << path;
        EXPECT_GE(filesIn(show).size(), 2U) << "it has been copied";
    }
}

TEST_F(ProjectFolders, keepTheSamplesOfAnInstrumentThatWasTriedWhenTheyAreCleaned)
{
    const int32_t piano = stage.addSampler(0);
    const int32_t organ = stage.addSampler(1);
    load(piano, writeSquareInstrument(library / "A"));
    const auto other = writeSquareInstrument(library / "B", 1);
    // Writes into the middle of the file and keeps its size, so the two samples differ only in
    // contents.
    std::fstream(library / "B/Samples/Square.wav", std::ios::in | std::ios::out).seekp(1000) << "another sample";
    load(organ, other);
    ASSERT_TRUE(save(concert));
    PnStripDelete(stage.document, organ);
    ASSERT_TRUE(save(concert));
    open(concert);
    const auto numSamples = [&] {
        return std::ranges::count_if(fs::recursive_directory_iterator(show / "Samples"),
            [](const auto& entry) { return entry.is_regular_file(); });
    };
    const auto before = numSamples();
    // The instrument is loaded from the project and then replaced by the former one. The strip
    // does not use its sample any more, but undo leads back to it.
    load(piano, show / "Sampler Instruments/Square 2.ovt");
    load(piano, show / "Sampler Instruments/Square.ovt");
    EXPECT_EQ(PnDocumentCleanUpProject(stage.document), 1);
    EXPECT_EQ(numSamples(), before) << "undo can bring it back";
}

TEST_F(ProjectFolders, areCleanedOfWhatNothingUses)
{
    const int32_t piano = stage.addSampler(0);
    const int32_t organ = stage.addSampler(1);
    load(piano, writeSquareInstrument(library / "A"));
    load(organ, writeSquareInstrument(library / "B", 1));
    ASSERT_TRUE(save(concert));
    const auto outside = stage.folder.path() / "outside";
    fs::create_directories(outside);
    std::ofstream(outside / "keep.wav") << "x";
    fs::create_directory_symlink(outside, show / "Samples/link");
    fs::create_directories(show / "Samples/Samples");
    std::ofstream(show / "mine.txt") << "x";
    // The bytes are copied now, while the organ is still in the concert. They later stand for
    // another concert that uses its instrument.
    const auto other = [stored = PnStoredProject {data, concert}] { return std::vector {stored}; };
    open(concert);
    // The organ's strip and its plug-in are kept as two kinds of setting. Both are taken before
    // the strip is deleted.
    const std::pair<fs::path, std::vector<uint8_t>> settings[] {
        {"Mine.patch/Organ/000 Organ.cst", PnStripGetData(stage.document, organ)},
        {"Plug-In Settings/Organ.pst", PnInsertGetData(stage.document, organ, 0)},
    };
    // In the open document, the deletion can still be undone, so the instrument must stay. After
    // saving and opening, this reason is gone, and the following cases need reasons of their own.
    PnStripDelete(stage.document, organ);
    EXPECT_EQ(PnDocumentCleanUpProject(stage.document), 1);
    EXPECT_TRUE(fs::exists(show / "Sampler Instruments/Square 2.ovt")) << "undo can bring it back";

    ASSERT_TRUE(save(concert));
    open(concert);
    EXPECT_EQ(PnDocumentCleanUpProject(stage.document, other), 1);
    EXPECT_TRUE(fs::exists(show / "Sampler Instruments/Square 2.ovt")) << "another concert uses it";
    const auto user = stage.folder.path() / "user";
    const auto none = [] { return std::vector<PnStoredProject>(); };
    for (const auto& [name, setting] : settings) {
        // A setting counts both among the user's own and in the project's folder. It is removed
        // after each check, so that a single one has to protect the instrument.
        for (const auto& place : {user, show}) {
            fs::create_directories((place / name).parent_path());
            ASSERT_FALSE(replaceFile(place / name, setting));
            EXPECT_EQ(PnDocumentCleanUpProject(stage.document, none, user), 1);
            EXPECT_TRUE(fs::exists(show / "Sampler Instruments/Square 2.ovt")) << place / name;
            fs::remove(place / name);
        }
    }
    // A concert that cannot be read might use any of the files. Nothing may be deleted then, and
    // the result is 0, as in live mode.
    const auto damaged = [&] { return std::vector {PnStoredProject {{1, 2, 3}, concert}}; };
    EXPECT_EQ(PnDocumentCleanUpProject(stage.document, damaged), 0);
    PnApplicationSetLiveMode(true);
    EXPECT_EQ(PnDocumentCleanUpProject(stage.document), 0);
    PnApplicationSetLiveMode(false);
    EXPECT_TRUE(fs::exists(show / "Sampler Instruments/Square 2.ovt"));

    EXPECT_EQ(PnDocumentCleanUpProject(stage.document), 1);
    // With all reasons gone, the unused instrument is removed. The one in use stays, as do the
    // file behind the link and the text that is neither a sound nor an instrument.
    EXPECT_FALSE(fs::exists(show / "Sampler Instruments/Square 2.ovt"));
    EXPECT_TRUE(fs::exists(show / "Sampler Instruments/Square.ovt"));
    EXPECT_TRUE(fs::exists(outside / "keep.wav"));
    EXPECT_TRUE(fs::exists(show / "mine.txt"));
    open(concert);
    EXPECT_NEAR(listen(piano).frequency, kSquareFrequency, 0.2);
}

// Whoever shares the folder with the user can move closed files of his among the copies.
TEST_F(ProjectFolders, areCleanedOfNothingThatOnlyTheUserCanRead)
{
    ASSERT_TRUE(save(concert));
    // The first file gets closed permissions and the second a closed folder. The third lies a
    // folder deeper than the project's own samples, which have one folder below Samples.
    const Files own {"Audio Files/Mine.wav", "Samples/Takes/Mine.wav", "Samples/Kit/Ann/Mine.wav"};
    const Files unused {"Audio Files/Old.wav", "Samples/Kit/Old.wav"};
    for (const auto& files : {own, unused}) {
        for (const auto& name : files) {
            fs::create_directories((show / name).parent_path());
            makeSound(stage.folder, "gigs/Show/" + name, "synth 0.1 sine 330");
        }
    }
    fs::permissions(stage.folder.path(), fs::perms(0755));
    fs::permissions(show / "Audio Files/Mine.wav", fs::perms(0600));
    fs::permissions(show / "Samples/Takes", fs::perms(0700));
    EXPECT_EQ(PnDocumentCleanUpProject(stage.document), 1);
    // The unused files that all can read are gone, although nothing but their rights and places
    // sets them apart from the others.
    EXPECT_EQ(filesIn(show), own);
}

TEST_F(ProjectFolders, keepWhatOthersChangeWhileTheUserIsAskedWhatToCleanUp)
{
    ASSERT_TRUE(save(concert));
    const auto songs = show / "Audio Files", mine = stage.folder.path() / "mine";
    for (const auto* name : {"gigs/Show/Audio Files/Old.wav", "gigs/Show/Audio Files/New mix.wav",
             "gigs/Show/Audio Files/Of a mate.wav", "gigs/Show/Samples/Kit/Snare.wav", "mine/Kit/Snare.wav"}) {
        fs::create_directories((stage.folder.path() / name).parent_path());
        makeSound(stage.folder, name, "synth 0.1 sine 330");
    }
    const int32_t track = stage.addPlugIn(kPnPlayback);
    load(track, songs / "Of a mate.wav");
    // The mate's concert is made from this document while the strip with the song exists. The
    // strip is then deleted, so here nothing uses the song.
    const PnStoredProject ofMate {PnDocumentGetData(stage.document), concert};
    PnStripDelete(stage.document, track);
    ASSERT_TRUE(save(concert));
    open(concert);

    std::vector<PnStoredProject> others;
    // Runs in place of the user's answer and changes three things meanwhile: a mix is written
    // anew, another concert begins to use a song, and the folder of the samples becomes a link to
    // other files.
    const auto change = [&](const std::vector<std::string>& names) {
        EXPECT_EQ(names.size(), 4U);
        makeSound(stage.folder, "gigs/Show/Audio Files/New mix.wav", "synth 0.2 sine 330");
        others = {ofMate};
        fs::rename(show / "Samples", show / "away");
        fs::create_directory_symlink(mine, show / "Samples");
        return true;
    };
    // The other concerts are handed over as a function, so they can be looked up again after the
    // answer. A list made before the question would not have the mate's.
    EXPECT_EQ(PnDocumentCleanUpProject(
                  stage.document, [&] { return others; }, {}, change),
        1);
    // Of the four files that were offered, only Old.wav is still what the user has agreed to. The
    // snare remains both in the moved folder and behind the link.
    EXPECT_EQ(filesIn(songs), Files({"New mix.wav", "Of a mate.wav"}));
    EXPECT_TRUE(fs::exists(mine / "Kit/Snare.wav"));
    EXPECT_TRUE(fs::exists(show / "away/Kit/Snare.wav"));
}

TEST_F(ProjectFolders, keepTheirOwnFilesWhenAnotherHadTheNameBefore)
{
    const int32_t piano = stage.addSampler(0);
    load(piano, writeSquareInstrument(library));
    // The file has to be written for each rename, as the fixture keeps the concert in memory.
    const auto renameFolder = [&](const char* name) {
        std::ofstream(concert) << "concert";
        return PnDocumentRenameProject(stage.document, name, kPnRenameFolder);
    };
    ASSERT_TRUE(save(concert));
    open(concert);
    ASSERT_EQ(renameFolder("First"), 1);
    // Now there is a second project at the path that the first one had before its rename. What the
    // document knows about the former place must not be applied to the new one.
    fs::create_directories(show);
    ASSERT_TRUE(save(concert, kPnSaveAs));
    ASSERT_EQ(renameFolder("Second"), 1);
    const auto second = show.parent_path() / "Second";
    ASSERT_TRUE(save(second / "Show.concert"));
    EXPECT_EQ(filesIn(second).size(), 3U) << "what is there is not copied again";

    PnDocumentClose(stage.document);
    // Without the first project and the library, the instrument can come only from the second
    // project's own files.
    fs::remove_all(show.parent_path() / "First");
    fs::remove_all(library);
    open(second / "Show.concert");
    EXPECT_GT(listen(piano).peak, 0.1);
}

TEST_F(ProjectFolders, leaveOtherProjectsTheirCopies)
{
    load(stage.addSampler(0), writeSquareInstrument(library));
    ASSERT_TRUE(save(concert));
    std::ofstream(concert) << "concert";
    open(concert);
    const auto files = filesIn(show);
    const auto tour = stage.folder.path() / "Tour";
    fs::create_directories(tour);
    const PnConsolidation move {.instruments = kPnMoveFiles, .deletesEmptyFolders = true};
    // The new concert does not ask for copies, so after Save As it still uses files of the first
    // project. Consolidating then has to copy them, even though it was told to move.
    for (const auto flag : {kPnCopiesInstruments, kPnCopiesSamples})
        PnDocumentSetFlag(stage.document, flag, false);
    ASSERT_TRUE(save(tour / "Tour.concert", kPnSaveAs));
    EXPECT_EQ(PnDocumentConsolidateProject(stage.document, move, [&] { return save(tour / "Tour.concert"); }), 1);
    EXPECT_EQ(filesIn(tour).size(), 2U);
    // The first project is compared as a whole, including its concert: no file of it may be taken
    // away.
    EXPECT_EQ(filesIn(show), files);
}

TEST_F(ProjectFolders, leaveOtherConcertsTheSongsThatLieInThem)
{
    fs::create_directories(stage.folder.path() / "Old.concert/Nodes");
    // The song lies inside another concert, which is a folder here. Taking it out would damage
    // that concert, so the move becomes a copy.
    const auto song = makeSound(stage.folder, "Old.concert/Nodes/song.wav", "synth 1 sine 330");
    load(stage.addPlugIn(kPnPlayback), song);
    const PnConsolidation move {.loops = kPnMoveFiles};
    ASSERT_TRUE(save(concert));
    EXPECT_EQ(PnDocumentConsolidateProject(stage.document, move, [&] { return save(concert); }), 1);
    EXPECT_TRUE(fs::exists(show / "Audio Files/song.wav"));
    EXPECT_TRUE(fs::exists(song));
}
