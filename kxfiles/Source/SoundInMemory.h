// How much memory a file's sound takes if it is loaded whole. A few kilobytes can hold hours of silence.
#pragma once

#include <cstdint>
#include <filesystem>

// In bytes, with floats as samples: what plug-ins need that load the file themselves. They can read more formats than
// this program; for those it is an upper estimate. A file that is no sound counts four times its size, and a SoundFont
// once. Usually reads only the file's ends, but each frame of an MP3 or AAC file. Thread-safe, but not real-time safe.
// At least `kEndlessSound` if the file does not say how long its sound is, as after recording into a pipe.
constexpr int64_t kEndlessSound = int64_t(1) << 40;
int64_t sizeOfSoundInMemory(const std::filesystem::path& path);
