// Reads and writes sound files for plug-ins of the DSP library: see CHost.
#pragma once

#include <memory>
#include <string>

#include "frameworks/KxDSP/CHost.h"

inline namespace kxaudioengine {

// If the sample rate differs, the file is resampled as a continuous loop, so that loops stay seamless.
std::unique_ptr<KxDSPSoundFile> openSoundFile(const std::string& path, double sampleRate);

// True if openSoundFile() can open the file. Files without a header are no sound, as any file could be one.
bool isSoundFile(const std::string& path);

// Writes a WAVE file of floats into the folder of the user's loops. Empty if that fails.
std::string writeSoundFile(double sampleRate, int32_t channels, int64_t frames, const CHost::SoundSupply& supply);

}  // namespace kxaudioengine
