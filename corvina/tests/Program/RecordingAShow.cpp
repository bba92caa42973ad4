// A performance that is recorded with the program's own command, beside what a listener hears.
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>

#include "corvina/tests/Program/RunningProgram.h"
#include "platform/testing/Command.h"

namespace {

using namespace stage;

class RecordingAShow : public testing::Test {
protected:
    std::vector<std::filesystem::path> files() const
    {
        std::vector<std::filesystem::path> found;
        std::error_code isMissing;
        for (const auto& file : std::filesystem::directory_iterator(folder, isMissing))
            found.push_back(file.path());
        std::ranges::sort(found);
        return found;
    }
    // The left side.
    static std::vector<float> samplesOf(const std::filesystem::path& file)
    {
        const std::string raw = outputOf("sox '" + file.string() + "' -t f32 - remix 1");
        std::vector<float> samples(raw.size() / sizeof(float));
        std::memcpy(samples.data(), raw.data(), samples.size() * sizeof(float));
        return samples;
    }
    // Over all that is recorded; 1 when it was never heard.
    static float difference(const std::vector<float>& recorded, const std::vector<float>& heard)
    {
        constexpr float kLastBit = 1.0F / 8'388'608;
        const auto isSame = [](float a, float b) { return std::abs(a - b) <= kLastBit; };
        const auto onset = std::ranges::find_if(recorded, [](float sample) { return std::abs(sample) > 0.01F; });
        if (recorded.end() - onset < rate / 10)
            return 1;
        const auto place = std::search(heard.begin(), heard.end(), onset, onset + rate / 10, isSame);
        const auto before = onset - recorded.begin();
        if (place == heard.end() || place - heard.begin() < before)
            return 1;
        const auto start = place - before;
        const auto count = std::min(recorded.end() - recorded.begin(), heard.end() - start);
        float most = 0;
        for (std::ptrdiff_t i = 0; i < count; ++i)
            most = std::max(most, std::abs(recorded[size_t(i)] - start[i]));
        return most;
    }

    RunningProgram program;
    const std::filesystem::path folder = program.pathOf("Music/Corvina").toStdString();
};

TEST_F(RecordingAShow, isWhatWasHeardThroughPatchChangesAndIsWholeWhenTheProgramQuits)
{
    program.openConcert();
    const auto start = program.sound.now();
    outputOf("xdotool keydown ctrl keydown r sleep 1 keyup r keyup ctrl");  // repeats
    ASSERT_TRUE(eventually([&] { return files().size() == 1; }));
    program.keyboard.play({0x90, 69, 100});
    program.sound.record(1);
    program.press("ctrl+Down");
    program.keyboard.play({0x90, 57, 100});
    program.sound.record(1);
    program.press("ctrl+r");
    program.sound.record(0.5);
    const auto recorded = samplesOf(files().front());
    EXPECT_GT(recorded.size(), size_t(2 * rate));
    EXPECT_LE(difference(recorded, program.sound.since(start).samples()), 1.0F / 8'388'608);

    program.press("ctrl+r");
    ASSERT_TRUE(eventually([&] { return files().size() == 2; }));
    program.sound.record(1);
    EXPECT_EQ(program.quit(), 0);
    EXPECT_GT(samplesOf(files().back()).size(), size_t(rate));
}

TEST_F(RecordingAShow, canBeHeardWhenTheProgramIsKilled)
{
    program.openConcert();
    program.press("ctrl+r");
    program.keyboard.play({0x90, 69, 100});
    ASSERT_TRUE(program.sounds());
    program.sound.record(5);
    program.kill();
    ASSERT_EQ(files().size(), 1);
    const auto recorded = samplesOf(files().front());
    EXPECT_GT(recorded.size(), size_t(2 * rate));
    EXPECT_GT(*std::ranges::max_element(recorded), 0.01F);
}

}  // namespace
