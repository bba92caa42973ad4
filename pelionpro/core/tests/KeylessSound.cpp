/*
 * Checks the gain that KeylessSound gives an instrument whose patch may have been left: 1 while a
 * held key, a pedal or a dying note accounts for its sound, 0 once it merely sounds on by itself.
 * Time is simulated: pass() reports the peak of block after block and returns the last gain,
 * send() adds MIDI messages between them, and `isInPlay` tells whether the patch is in use. State
 * carries over between these calls, so their order matters. What is heard before a note shows
 * whether the instrument sounds without keys.
 */
#include "pelionpro/core/PlugIns/KeylessSound.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

namespace {

using namespace pelion;

class Instrument : public testing::Test {
protected:
    // Returns its level after a while in which it sounds, or is silent. `fall`: how much softer it gets in each second.
    float pass(double seconds, float peak, float fall = 1)
    {
        constexpr Long rate = 48000;
        constexpr Long block = 64;
        float level = 1;
        // A block lasts 1.33 ms, so ten seconds are 7500 updates. For zero seconds there is no
        // update and the result is 1. Callers also pass true and false as the peak, which become 1
        // and 0.
        for (double time = 0; time < seconds; time += double(block) / rate)
            level = sound.update(peak * std::pow(fall, float(time)), block, rate);
        return level;
    }
    void send(uint8_t status, uint8_t data1, uint8_t data2)
    {
        sound.play({.status = status, .data1 = data1, .data2 = data2});
    }
    void panic() { send(midi::EngineCommand, midi::killVoices, 127); }

    KeylessSound sound;
};

TEST_F(Instrument, thatSoundsByItselfEndsWithItsPatch)
{
    EXPECT_EQ(pass(10, true), 1);
    send(0x90, 60, 100);
    sound.isInPlay = false;
    EXPECT_EQ(pass(10, true), 1) << "the key is still held";
    send(0x80, 60, 0);
    EXPECT_EQ(pass(2, true), 1) << "the note rings out";
    // Six seconds after the key was let go, at a level that never falls, it no longer counts as
    // ringing out.
    EXPECT_EQ(pass(4, true), 0);
    sound.isInPlay = true;
    EXPECT_EQ(pass(1, true), 1);
}

TEST_F(Instrument, soundsOnWhileAPedalHoldsItsNotes)
{
    for (const uint8_t pedal : {midi::Sustain, midi::Sostenuto}) {
        sound.isInPlay = true;
        pass(1, false);
        send(0x90, 60, 100);
        // After the note on, because a sostenuto pedal holds only keys that are already down.
        send(0xB0, pedal, 127);
        send(0x80, 60, 0);
        sound.isInPlay = false;
        EXPECT_EQ(pass(30, true), 1) << int(pedal);
        send(0xB0, pedal, 0);
        EXPECT_EQ(pass(30, true), 0) << int(pedal);
    }
}

TEST_F(Instrument, holdsNoKeysAfterAllNotesOff)
{
    pass(1, true);
    send(0x90, 60, 100);
    send(0xB0, midi::AllNotesOff, 0);
    sound.isInPlay = false;
    EXPECT_EQ(pass(6, true), 0);
}

// Unlike in the first test, it is silent before the key, so its sound comes from playing. Then
// even one that grows from 0.01 to 0.38 in 20 seconds may go on.
TEST_F(Instrument, thatIsPlayedRingsOutHoweverLongItTakes)
{
    pass(1, false);
    send(0x90, 60, 100);
    pass(0.01, false);  // a slow attack
    pass(1, true);
    send(0x80, 60, 0);
    sound.isInPlay = false;
    EXPECT_EQ(pass(20, 0.01F, 1.2F), 1) << "it leads into the next patch";
    EXPECT_EQ(pass(60, 1, 0.9F), 1);
}

TEST_F(Instrument, thatIsTappedRingsOutThoughItStartsLateOrEchoes)
{
    pass(5, false);
    send(0x90, 60, 100);
    send(0x80, 60, 0);
    pass(0.5, false);
    pass(0.1, true);
    pass(1, false);
    sound.isInPlay = false;
    EXPECT_EQ(pass(60, 1, 0.9F), 1);
}

TEST_F(Instrument, thatBeatsOrIsLatchedEndsWithItsPatch)
{
    for (const double pause : {0.0, 1.9}) {
        sound.isInPlay = true;
        pass(1, false);
        send(0x90, 60, 100);
        pass(0.1, true);
        send(0x80, 60, 0);
        // A round takes two seconds, for instance 1.9 of silence and 0.1 of sound. With a pause of
        // 0 the sound is continuous, as of a latched note.
        const auto beat = [&](int seconds) {
            float level = 1;
            for (int i = 0; i < seconds / 2; ++i) {
                pass(pause, false);
                level = pass(2 - pause, true);
            }
            return level;
        };
        EXPECT_EQ(beat(20), 1) << pause;
        sound.isInPlay = false;
        EXPECT_EQ(beat(2), 1) << "it may only ring out";
        // Its result is ignored: when exactly the gain drops in these 16 seconds is left open.
        beat(16);
        EXPECT_EQ(beat(20), 0) << pause << " seconds between the beats";
        sound.isInPlay = true;
        EXPECT_EQ(beat(2), 1) << "its patch is back";
    }
}

TEST_F(Instrument, isSilentAfterAPanicUntilItIsPlayedAgain)
{
    pass(1, true);
    panic();
    EXPECT_EQ(pass(0.1, true), 0);
    // A controller is not playing, so it must not end the silence; a note on does.
    send(0xB0, midi::Modulation, 0);
    EXPECT_EQ(pass(10, true), 0);
    send(0x90, 60, 100);
    EXPECT_EQ(pass(0.1, true), 1);
    panic();
    EXPECT_EQ(pass(0.1, true), 0);
    sound.isInPlay = false;
    pass(1, true);
    sound.isInPlay = true;
    EXPECT_EQ(pass(0.1, true), 1) << "its patch begins again";
    panic();
    pass(0.1, false);
    send(0x90, 60, 100);
    // Read before any update, so the gain must be back with the note itself.
    EXPECT_EQ(sound.gain(), 1) << "the attack comes in full";
}

TEST_F(Instrument, thatSwellsOrBeatsSlowlyEndsWithItsPatch)
{
    constexpr double pi = 3.14159265;
    // Between 0.03 and 0.17, over 13 seconds. The gong is struck every 6 seconds and falls to a
    // fifth in each. Both get softer for seconds at a time, like a note that rings out, but then
    // louder again.
    const auto swell = [](double time) { return float(0.1 + 0.07 * std::sin(2 * pi * time / 13)); };
    const auto gong = [](double time) { return 0.1F * std::pow(0.2F, float(std::fmod(time, 6))); };
    for (const auto& loudness : {std::function<float(double)>(swell), std::function<float(double)>(gong)}) {
        sound.isInPlay = true;
        pass(3, false);
        send(0x90, 60, 100);
        pass(0.1, 0.1F);
        send(0x80, 60, 0);
        sound.isInPlay = false;
        float level = 1;
        for (double time = 0; time < 100; time += 0.1) {
            level = pass(0.1, loudness(time));
            EXPECT_TRUE(time > 5 || level == 1) << "it may only ring out";
        }
        EXPECT_EQ(level, 0);
    }
}

}  // namespace
