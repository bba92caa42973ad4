// Sound files as plug-ins of the DSP library read and write them: see CHost.
#pragma once

#include <memory>
#include <string>

#include "frameworks/KxDSP/CHost.h"

inline namespace kxaudioengine {

// Where the file has another sample rate it is converted as if it began anew at its end, so that a loop stays one.
std::unique_ptr<KxDSPSoundFile> openSoundFile(const std::string& path, double sampleRate);

// Writes a WAVE file of floats into the folder of the user's loops.
std::string writeSoundFile(double sampleRate, int32_t channels, int64_t frames, const CHost::SoundSupply& supply);

}  // namespace kxaudioengine
