// The tuner for players who hear it instead of seeing it: a note in words, once it has settled.
#pragma once

#include <QString>

#include "corvina/Source/Workspace/Controls/Tuner/WsPTunerPlugin.h"

class SpokenPitch {
public:
    // For example "F sharp 3, 12 cents flat"; "No Note" while none sounds.
    static QString text(const TunerReading& reading);

    // Call it 10 times a second. Returns what to say: a note that has been steady for half a second, and was not said
    // since it began, or has changed audibly.
    QString advance(const TunerReading& reading);

private:
    TunerReading m_reading;  // since when it is steady
    int m_numSteady = 0;     // calls
    TunerReading m_said;     // note 0: nothing since the last silence
};
