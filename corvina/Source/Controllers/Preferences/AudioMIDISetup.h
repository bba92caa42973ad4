// Starts the desktop's own program for sound and MIDI devices: a patch bay for JACK or PipeWire, or the sound settings.
// Main thread only.
#pragma once

#include <QString>

enum class AudioSide : uint8_t;

// False if none is installed.
bool hasAudioMIDISetup();
// If possible, the program opens with the devices for this direction. Logs a failure.
void openAudioMIDISetup(AudioSide side);
