// Lets the user hear a loop beside the active project, in its tempo, and on its beats while it plays. The loop is in no
// strip and no project: nothing is changed or stored, and no solo silences it. It ends with the project, with the
// engine, and when it is stopped. Main thread, where nothing else is said.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

// In which key a loop is heard: 0 to 11, which are semitones above C, or one of these.
namespace PnAuditionKey {
enum : int32_t { Project = -2, Original = -1 };
}

// A concert has no key, which counts as C.
constexpr int32_t kPnProjectKey = 0;

// Plays the file, again and again if it is a loop, in place of the one that plays: at once, or from the next beat on.
// False for what cannot be played; then nothing has changed.
bool PnAuditionStart(const std::string& path, int32_t key);
// Why that has failed last: the file's disk took too long. Whoever reads the file now may have to wait for it.
bool PnAuditionWasTooSlow();
void PnAuditionStop();
bool PnAuditionIsPlaying();

// 0 to 1. It stays for the next loops.
void PnAuditionSetVolume(float volume);
float PnAuditionGetVolume();

// How well a loop fits the active project, from 0 to 100: how little its tempo and its key would have to be changed.
// The root note is 0 to 11, or -1 for none, and a tempo of 0 or less is none: what a loop lacks always fits. Any
// thread.
int32_t PnAuditionMatch(int32_t rootNote, double bpm);

struct PnAuditionCallbacks {
    std::function<void()> ended;             // whatever ended it
    std::function<void()> transportChanged;  // of the active project, as the next one
    std::function<void()> matchesChanged;    // PnAuditionMatch() has other results than before
};
void PnAuditionRegisterCallbacks(PnAuditionCallbacks callbacks);
