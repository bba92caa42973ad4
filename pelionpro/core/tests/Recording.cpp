// Recording what is heard, while somebody plays.
#include "kxfiles/Source/CAudioFileIO.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Engine/PnRecord.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/FileSizeLimit.h"

namespace {

// For recordings that are stopped by hand or refused from the start: if the recorder reports an
// end of its own accord, the test fails.
const auto unexpected = [](PnRecordError) { ADD_FAILURE(); };

TEST(Recording, aPerformanceWithPatchChangesIsOnTheDiskAndNothingIsMuted)
{
    Stage stage;
    const int32_t first = stage.addSampler(0);
    const int32_t second = stage.addSampler(1);
    stage.play(0.2);
    stage.press(first, 69);
    stage.play(0.3);
    const auto file = stage.folder.path() / "show.aif";
    ASSERT_EQ(PnRecordStart(file, 0, unexpected), PnRecordError::None);
    auto& runtime = PnRuntime::shared();
    // Here the recorder itself is asked, not PnRecordStart, and it too must refuse a second file
    // while the first is being written. Were it to change files, the checks of show.aif below
    // would find too little sound.
    EXPECT_EQ(runtime.recorder.start(runtime.audio.engine(), stage.folder.path() / "other.aif", 0, unexpected),
        PnRecordError::NotWritten);
    stage.play(1);
    EXPECT_LT(stage.click(), 1e-3) << "the note sounds on, untouched";
    stage.release(first, 69);
    // The patch changes in the middle of the recording: key 69 sounds in its first second, key 81
    // in its second one, and the one file must have both.
    PnStripSetActive(stage.document, first, false, 0);
    stage.press(second, 81);
    stage.play(1);
    EXPECT_EQ(PnRecordStop(), PnRecordError::None);
    EXPECT_FALSE(PnRecordIsOn());
    stage.play(0.2);
    EXPECT_NEAR(stage.measure().frequency, 880, 5) << "it goes on after the recording, too";

    const auto info = outputOf("ffprobe -v error -show_entries stream=codec_name,channels,sample_rate -of csv=p=0 '"
        + file.string() + "'");
    // ffprobe prints the fields in its own order, the sample rate before the channels, whatever
    // the order in the request.
    EXPECT_EQ(info, "pcm_s24be,44100,2\n");
    EXPECT_GE(measureSound(file).frames, 2 * Stage::kRate);
    // Leaves out the attack and measures 0.6 s within the first second, where 440 Hz sounds. The
    // last half second belongs to key 81, an octave higher.
    EXPECT_NEAR(measureSound(file, 2, "trim 0.1 0.6").frequency, 440, 2);
    EXPECT_NEAR(measureSound(file, 1, "trim -0.5").frequency, 880, 5);
}

TEST(Recording, refusesWhatIsNotThere)
{
    Stage stage;
    EXPECT_EQ(PnRecordStart(stage.folder.path() / "a.aif", 7, unexpected), PnRecordError::NoOutput);
    EXPECT_EQ(PnRecordStart("/nowhere/a.aif", 0, unexpected), PnRecordError::NoFolder);
    // 300 characters are more than the 255 that common file systems take for a name. Which error
    // comes of it is left open.
    EXPECT_NE(PnRecordStart(stage.folder.path() / std::string(300, 'a'), 0, unexpected), PnRecordError::None);
    // A file that is already there must be neither emptied nor replaced: the 8 bytes of "precious"
    // have to remain.
    const auto taken = stage.folder.write("taken.aif", "precious");
    EXPECT_EQ(PnRecordStart(taken, 0, unexpected), PnRecordError::NotWritten);
    EXPECT_EQ(std::filesystem::file_size(taken), 8U);
    EXPECT_EQ(PnRecordStop(), PnRecordError::None);
}

TEST(Recording, goesOnInItsFileWhenTheEngineIsMadeAnew)
{
    Stage stage;
    const int32_t piano = stage.addSampler(0);
    const auto file = stage.folder.path() / "show.aif";
    ASSERT_EQ(PnRecordStart(file, 0, unexpected), PnRecordError::None);
    auto& audio = PnRuntime::shared().audio;
    double heard = 0;
    for (const int key : {69, 81}) {
        const double start = stage.now();
        stage.press(piano, key);
        stage.play(1);
        stage.release(piano, key);
        // Adds up the time that has passed on the stage's clock. The restart comes after this
        // line, so it is not counted as time that was heard.
        heard += stage.now() - start;
        // Just once, between the two notes. So 440 Hz comes from the old engine and 880 Hz from
        // the new one, and both must be in the same file.
        if (key == 69)
            audio.restart(pelion::AudioHost::Choice(audio.choice()));
    }
    EXPECT_TRUE(PnRecordIsOn());
    EXPECT_EQ(PnRecordStop(), PnRecordError::None);
    EXPECT_FALSE(PnRecordIsOn());
    // The change of engines may cost up to 0.2 s of sound, no more.
    EXPECT_GE(double(measureSound(file).frames), (heard - 0.2) * Stage::kRate);
    EXPECT_NEAR(measureSound(file, 1, "trim 0.3 0.5").frequency, 440, 5);
    EXPECT_NEAR(measureSound(file, 1, "trim -0.5").frequency, 880, 5);
}

TEST(Recording, endsInOrderWhenTheSampleRateChanges)
{
    Stage stage;
    const auto file = stage.folder.path() / "cut.aif";
    std::optional<PnRecordError> ended;
    const auto hasEnded = [&](PnRecordError error) {
        ended = error;
        EXPECT_FALSE(PnRuntime::shared().isIdling) << "an alert would hold up all that waits for idle calls";
    };
    ASSERT_EQ(PnRecordStart(file, 0, hasEnded), PnRecordError::None);
    stage.play(0.3);
    // The recording cannot go on in its file at another rate, so it ends, though without an error.
    // Until the callback has been told, a new start is refused.
    PnAudioSetSampleRate(48000);
    EXPECT_EQ(PnRecordStart(stage.folder.path() / "next.aif", 0, unexpected), PnRecordError::NotWritten)
        << "or it would be told of the other's end";
    // The end is told out of idle calls, which the test has to make itself while it waits.
    EXPECT_TRUE(eventually([&] { return ended.has_value(); }, [&] { PnApplicationIdle(stage.document); }));
    EXPECT_EQ(ended, PnRecordError::None);
    EXPECT_FALSE(PnRecordIsOn());
    EXPECT_GT(measureSound(file).frames, Stage::kRate / 5);
}

// Others may be able to write to the folder of recordings.
TEST(Recording, goesOnInItsOwnFileWhateverIsPutInItsPlace)
{
    Stage stage;
    const auto precious = stage.folder.write("private/settings", "precious");
    const auto file = stage.folder.path() / "a.aif", moved = stage.folder.path() / "b.aif";
    ASSERT_EQ(PnRecordStart(file, 0, unexpected), PnRecordError::None);
    stage.pass(0.3);
    // The open file gets another name, and its old path leads to a foreign file. A restart that
    // opened the path anew would write through the link into that one.
    std::filesystem::rename(file, moved);
    std::filesystem::create_symlink(precious, file);
    PnRuntime::shared().audio.restart(pelion::AudioHost::Choice(PnRuntime::shared().audio.choice()));
    // Taken after the restart, so that any growth from here on is the work of the new engine.
    const auto before = std::filesystem::file_size(moved);
    stage.pass(0.3);
    EXPECT_EQ(PnRecordStop(), PnRecordError::None);
    EXPECT_EQ(std::filesystem::file_size(precious), 8U);
    EXPECT_GT(std::filesystem::file_size(moved), before);
    EXPECT_GT(measureSound(moved).frames, Stage::kRate / 5);
}

TEST(Recording, endsInOrderWhenItsFileIsGoneBeforeTheNextEngineStarts)
{
    Stage stage;
    std::optional<PnRecordError> ended;
    ASSERT_EQ(PnRecordStart(stage.folder.path() / "a.aif", 0, [&](PnRecordError error) { ended = error; }),
        PnRecordError::None);
    stage.pass(0.3);
    std::filesystem::remove(stage.folder.path() / "a.aif");
    PnRuntime::shared().audio.restart(pelion::AudioHost::Choice(PnRuntime::shared().audio.choice()));
    EXPECT_TRUE(eventually([&] { return ended.has_value(); }, [&] { PnApplicationIdle(stage.document); }));
    EXPECT_EQ(ended, PnRecordError::Deleted);
    EXPECT_FALSE(PnRecordIsOn());
}

TEST(Recording, leavesNoEmptyFileOnAFullDisk)
{
    Stage stage;
    const auto file = stage.folder.path() / "full.aif";
    std::optional<PnRecordError> ended;
    ASSERT_EQ(PnRecordStart(file, 0, [&](PnRecordError error) { ended = error; }), PnRecordError::None);
    // The limit is the size that the file has now: its header stays, but no sample can follow. As
    // there is no sound in it, the file must be gone at the end.
    const FileSizeLimit diskIsFull(std::filesystem::file_size(file));
    stage.pass(0.3);
    EXPECT_TRUE(eventually([&] { return ended.has_value(); }, [&] { PnApplicationIdle(stage.document); }));
    EXPECT_NE(ended, PnRecordError::None);
    EXPECT_FALSE(std::filesystem::exists(file));
}

// Some disks need room also to write a header anew. It then says that there is no sound.
TEST(Recording, keepsItsSoundOnAFullDiskAlsoIfTheHeaderDoesNotTellOfIt)
{
    Stage stage;
    const auto file = stage.folder.path() / "short.aif";
    std::optional<PnRecordError> ended;
    ASSERT_EQ(PnRecordStart(file, 0, [&](PnRecordError error) { ended = error; }), PnRecordError::None);
    const auto header = std::filesystem::file_size(file);
    // Waits until there is sound behind the header. From then on the file is worth keeping,
    // whatever fails later.
    EXPECT_TRUE(eventually([&] { return std::filesystem::file_size(file) > header; }, [&] { stage.pass(0.1); }));
    const FileSizeLimit nothingCanBeWritten(0);
    stage.pass(0.3);
    EXPECT_TRUE(eventually([&] { return ended.has_value(); }, [&] { PnApplicationIdle(stage.document); }));
    EXPECT_NE(ended, PnRecordError::None);
    EXPECT_TRUE(std::filesystem::exists(file));
}

TEST(Recording, returnsAFailureThatWasNotToldYetWhenItIsStopped)
{
    Stage stage;
    // The failure has to come from PnRecordStop alone. Neither that call nor the idle call at the
    // end may pass it to `unexpected`.
    ASSERT_EQ(PnRecordStart(stage.folder.path() / "full.aif", 0, unexpected), PnRecordError::None);
    stage.pass(0.3);
    {
        // Lasts for the restart only. When PnRecordStop runs there is room again, so the error
        // that it returns was kept from before.
        const FileSizeLimit diskIsFull(0);
        PnRuntime::shared().audio.restart(pelion::AudioHost::Choice(PnRuntime::shared().audio.choice()));
    }
    EXPECT_NE(PnRecordStop(), PnRecordError::None);
    EXPECT_FALSE(PnRecordIsOn());
    PnApplicationIdle(stage.document);
}

// With files of half a second in place of two hours.
class LongRecording : public testing::Test {
protected:
    LongRecording() { recorder.framesPerFile = int32_t(Stage::kRate / 2); }
    // The recorder belongs to the shared runtime. Without this, later tests would get files of
    // half a second, too.
    ~LongRecording() override { recorder.framesPerFile = framesBefore; }

    // The samples of all files, one after the other, without the silence at the start.
    static std::vector<float> soundOf(const std::vector<std::string>& files)
    {
        std::vector<float> sound;
        for (const auto& path : files) {
            CAudioFileIO file(CFileRef(path.c_str()), CFileIO::kReadOnly);
            std::vector<float> samples(size_t(file.info().numFrames) * size_t(file.info().numChannels));
            EXPECT_EQ(file.Read(samples.data(), 0, file.info().numFrames), kFileOk) << path;
            sound.insert(sound.end(), samples.begin(), samples.end());
        }
        const auto isAudible = [](float sample) { return std::abs(sample) > 1e-3F; };
        // Recorder and stage begin at different moments, so both sounds are cut to their first
        // audible sample before they are compared. If nothing is audible, the result is empty.
        sound.erase(sound.begin(), std::ranges::find_if(sound, isAudible));
        return sound;
    }

    pelion::Recorder& recorder = PnRuntime::shared().recorder;
    // Read before the constructor's body changes the value, and after `recorder` is bound, so the
    // order of these members matters.
    const int32_t framesBefore = recorder.framesPerFile;
    Stage stage;
    std::vector<std::string> files {stage.folder.path() / "1.aif"};
};

TEST_F(LongRecording, losesNothingBetweenItsFiles)
{
    // With one file in the list, this adds and returns "2.aif". The path is returned as a copy,
    // which stays valid when the list grows.
    const auto nextPath = [&] {
        return files.emplace_back(stage.folder.path() / (std::to_string(files.size() + 1) + ".aif"));
    };
    const int32_t piano = stage.addSampler(0);
    stage.play(0.2);
    ASSERT_EQ(PnRecordStart(files.front(), 0, unexpected, nextPath), PnRecordError::None);
    stage.play(6, [&] { stage.press(piano, 69); });
    EXPECT_EQ(PnRecordStop(), PnRecordError::None);
    EXPECT_GE(files.size(), 4U);

    const auto recorded = soundOf(files);
    const auto played = soundOf({stage.file()});
    // At least two seconds in two channels, or the comparison could pass on next to nothing.
    ASSERT_GT(played.size(), size_t(2 * 2 * Stage::kRate));
    ASSERT_GE(recorded.size(), played.size());
    float difference = 0;
    for (size_t i = 0; i < played.size(); ++i)
        difference = std::max(difference, std::abs(played[i] - recorded[i]));
    // One step of 24 bits is 1 / 8388608 of full scale. The 1 % on top is for the rounding of
    // floats.
    EXPECT_LE(difference, 1.01F / (1 << 23)) << "no more than the last of 24 bits";
}

TEST_F(LongRecording, staysInItsFileWhenTheNextCannotBeCreated)
{
    int attempts = 0;
    const auto nextPath = [&] {
        ++attempts;
        return "/nowhere/2.aif";
    };
    ASSERT_EQ(PnRecordStart(files.front(), 0, unexpected, nextPath), PnRecordError::None);
    stage.play(3);
    EXPECT_EQ(PnRecordStop(), PnRecordError::None);
    // Three seconds would fill six files. After the first failure no other attempt is made, and
    // the first file takes all of the sound.
    EXPECT_EQ(attempts, 1);
    EXPECT_GE(measureSound(files.front()).frames, 3 * Stage::kRate);
}

}  // namespace
