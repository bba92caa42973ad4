// Sources and destinations of the sampler's modulations. The numbers are used by controls and saved settings.
#pragma once

#include <string>

#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {

// MIDI controllers 1 to 120 are sources with the same number.
enum ModSource : Long {
    kSourceSideChain = -17,
    kSourceMaximum = -16,
    kSourceEnv1 = -14,
    kSourceEnv2 = -13,
    kSourceLFO1 = -12,
    kSourceLFO2 = -11,
    kSourceLFO3 = -10,
    kSourceReleaseVelocity = -8,
    kSourcePressure = -7,
    kSourcePitchBend = -5,
    kSourceKey = -4,
    kSourceVelocity = -3,
    kSourceNone = -1
};

}  // namespace kxaudioengine

enum eModDest : Long {
    kDestNone = 0,
    kDestSampleSelect = 2,
    kDestSampleStart = 4,
    kDestGlideTime = 5,
    kDestPitch = 6,
    kDestDrive = 7,
    kDestCutoff = 8,
    kDestResonance = 9,
    kDestVolume = 10,
    kDestPan = 11,
    kDestRelativeVolume = 12,
    kDestRelativeVolumeAdjusted = 13,  // with compensation by the output volume
    kDestLFO1Delay = 15,
    kDestLFO1Speed = 16,
    kDestLFO2Speed = 17,
    kDestLFO3Speed = 18,
    kDestEnv1Attack = 20,
    kDestEnv1Decay = 21,
    kDestEnv1Release = 22,
    kDestTime = 23,
    kDestEnv2Attack = 24,
    kDestEnv2Decay = 25,
    kDestEnv2Release = 26,
    kDestHold = 28,
    kDestFirstAmount = 31,             // this and the next nine: amounts of the modulation slots
    kDestLevel = 42,                   // velocity to level
    kDestPitcher = 43
};
constexpr int kNumModDests = 44;

// Returns false for sources that a slot does not accept.
bool isSlotSource(Long source);
bool isSlotDestination(Long destination);

// `isShort` asks for a name of at most 12 characters. Some samplers have no side chain.
std::string modSourceName(Long source, bool isShort, bool hasSideChain);
std::string modDestinationName(Long destination, bool isShort);

// The control that belongs to a destination; -1: none.
int ModDest2ControlIndex(Long destination);
