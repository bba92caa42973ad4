/*
 * Forwards plain function calls to the one Audition object of the shared runtime.
 * PnAuditionStart() adds the current engine and transport, and PnAuditionMatch() computes its
 * score here from the song's tempo.
 */
#include "pelionpro/core/Audition/PnAudition.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"

namespace {

pelion::Audition& audition() { return PnRuntime::shared().audition; }

}  // namespace

bool PnAuditionStart(const std::string& path, int32_t key)
{
    auto& runtime = PnRuntime::shared();
    return audition().start(runtime.audio.engine(), runtime.transport(), path, key);
}

bool PnAuditionWasTooSlow() { return audition().wasTooSlow(); }
void PnAuditionStop() { audition().stop(); }
bool PnAuditionIsPlaying() { return audition().isPlaying(); }
void PnAuditionSetVolume(float volume) { audition().setVolume(volume); }
float PnAuditionGetVolume() { return audition().volume(); }

// A loop with twice or half the tempo does not match at all; one that is a tritone away matches by half.
int32_t PnAuditionMatch(int32_t rootNote, double bpm)
{
    // At 90 bpm in a song of 120, this is |log2(0.75)| = 0.415, so the tempo fits by 0.585.
    const double octaves = bpm > 0 ? std::abs(std::log2(bpm / audition().tempo())) : 0;
    const int32_t semitones = rootNote >= 0 ? std::abs(rootNote - kPnProjectKey) % 12 : 0;
    const double tempoFits = std::max(1 - octaves, 0.0);
    // The shorter way around the octave counts: 7 semitones are 5 downwards, which gives 1 - 5 /
    // 12 = 0.583. With the tempo above, the result is 34.
    const double keyFits = 1 - std::min(semitones, 12 - semitones) / 12.0;
    return int32_t(std::lround(100 * tempoFits * keyFits));
}

void PnAuditionRegisterCallbacks(PnAuditionCallbacks callbacks) { audition().callbacks = std::move(callbacks); }
