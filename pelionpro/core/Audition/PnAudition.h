// Plays a loop alongside the active project, in its tempo and, while the song is playing, in sync with its beats. The
// loop belongs to no strip and no project: nothing is changed or stored, and solo does not silence it. It stops when
// the project or the engine ends. Main thread only, unless noted.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

// The key to which a loop is transposed: 0 to 11 (semitones above C) or one of these.
namespace PnAuditionKey {
enum : int32_t { Project = -2, Original = -1 };
}

// The project's key. Concerts have none, so this is C.
constexpr int32_t kPnProjectKey = 0;

// Plays the file, repeatedly if it is a loop, instead of the current one: at once, or from the next beat on. Returns
// false, and changes nothing, if the file cannot be played.
bool PnAuditionStart(const std::string& path, int32_t key);
// True if the last PnAuditionStart() failed because the disk was too slow. Reading that file may then block.
bool PnAuditionWasTooSlow();
void PnAuditionStop();

// Volume from 0 to 1, also for later loops.
void PnAuditionSetVolume(float volume);
float PnAuditionGetVolume();

// How well a loop fits the active project, from 0 to 100: the less its tempo and key would have to be changed, the
// better. `rootNote` is 0 to 11, or -1 for none; a `bpm` of 0 or less means no tempo. Missing values always match.
// Thread-safe.
int32_t PnAuditionMatch(int32_t rootNote, double bpm);

struct PnAuditionCallbacks {
    std::function<void()> ended;             // the loop has ended, for any reason
    std::function<void()> transportChanged;  // the active project's transport has changed
    std::function<void()> matchesChanged;    // results of PnAuditionMatch() have changed
};
void PnAuditionRegisterCallbacks(PnAuditionCallbacks callbacks);

// ---- Offered: Corvina does not call these ----

bool PnAuditionIsPlaying();
