// The desktop's own program for sound and MIDI devices: the patch bay of JACK or PipeWire, or the sound settings. Main
// thread only.
#pragma once

#include <QString>

enum class AudioSide : uint8_t;

// False when none is installed.
bool hasAudioMIDISetup();
// Starts it, where it can with the devices of that side in front. Logs a failure.
void openAudioMIDISetup(AudioSide side);
