// The file extensions that the Playback plug-in supports.
#pragma once

#include <array>

inline constexpr std::array playbackFileExtensions {
    "aac", "aif", "aifc", "aiff", "caf", "m4a", "mp3", "mp4", "wav", "wave"};
