// A tune as others write MIDI files, heard by a program that tells pitches.
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "kxaudioengine/tests/Sampler/PlayedSampler.h"
#include "platform/testing/Command.h"

// Runs the tools abc2midi, midicsv and aubiopitch, so the test needs all three on the machine.
TEST(Melody, isHeardAsWritten)
{
    const TemporaryFolder folder;
    const auto path = [&](const char* name) { return (folder.path() / name).string(); };
    std::ofstream(path("ode.abc")) << "X:1\nT:Ode to Joy\nC:Ludwig van Beethoven\nM:4/4\nL:1/4\nQ:1/4=120\nK:D\n"
                                      "FFGA|AGFE|DDEF|F>EE2|FFGA|AGFE|DDEF|E>DD2|]\n";
    outputOf("abc2midi " + path("ode.abc") + " -o " + path("ode.mid"));

    SineInstrument sine;
    auto& played = sine.played;
    // Key 69 plays the sine at its own pitch, and the other keys are tuned from there.
    sine.zone->data.rootKey = 69;
    sine.begin();
    played.set(kControlLevelVelocity, -24);
    struct Note {
        double begin;
        double end;
        int key;
    };
    std::vector<Note> notes;
    std::istringstream events(outputOf("midicsv " + path("ode.mid")));
    for (std::string event; std::getline(events, event);) {
        int time = 0;
        int key = 0;
        int velocity = 0;
        char kind[20];
        // Only note events of track 1 and channel 0 fill all four fields. Any other line fills
        // fewer and is passed over.
        if (std::sscanf(event.c_str(), "1, %d, Note_%[^,], 0, %d, %d", &time, kind, &key, &velocity) != 4)
            continue;
        // 120 quarters a minute are 2 a second, at 480 ticks each.
        const double seconds = time / 960.0;
        if (velocity > 0) {
            notes.push_back({ seconds, 0, key });
            played.press(key, velocity, seconds);
        } else {
            // The tune has one voice, so the note that ends is the one begun last.
            notes.back().end = seconds;
            played.release(key, seconds);
        }
    }
    // Each half has 4 + 4 + 4 + 3 notes.
    ASSERT_EQ(notes.size(), 30);
    played.play(notes.back().end);

    writeSound(path("ode.wav"), played.sound[0]);
    std::istringstream pitches(outputOf("aubiopitch --pitch yinfft --pitch-unit midi -i " + path("ode.wav")));
    int numHeard = 0;
    auto note = notes.begin();
    for (double time = 0, pitch = 0; pitches >> time >> pitch;) {
        while (note != notes.end() && time > note->end - 0.05)
            ++note;
        // Judges only the middle of a note: one from 1.0 to 1.5 seconds counts from 1.1 to 1.45,
        // away from the changes of pitch.
        if (note == notes.end() || time < note->begin + 0.1)
            continue;
        ASSERT_NEAR(pitch, note->key, 0.2) << time;
        ++numHeard;
    }
    // Without this, a tool that prints nothing would let the test pass.
    EXPECT_GT(numHeard, 1000);
}
