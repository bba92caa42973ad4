// Synthesises the sounds of the instruments that come with the program: interleaved frames at 44.1 kHz.
#pragma once

#include <vector>

namespace sounds {

constexpr int rate = 44100;
using Samples = std::vector<float>;

// Melodic sounds for a MIDI key, with equal perceived loudness.
Samples tine(int key, bool isHard);   // an electric piano
Samples pluck(int key, bool isHard);  // a bass, played with the fingers
Samples ensemble(int key);            // a pad, stereo and without a seam
Samples drawbars(int key);            // an organ, the same

// Drums, each at its peak level.
Samples kick();
Samples snare();
Samples sideStick();
Samples clap();
Samples tom(double frequency);
Samples hat(double ringing);  // decay time in seconds, also for the cymbals
Samples crash();
Samples ride();
Samples tambourine();
Samples cowbell();
Samples shaker();

}  // namespace sounds
