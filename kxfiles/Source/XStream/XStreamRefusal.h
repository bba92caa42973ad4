// Reasons why a file's sound cannot be played, for error messages.
#pragma once

#include <string>

enum XStreamOpenFlags : uint32_t {
    // Accept files that do not state the exact length, and use the length of all frames.
    kXStreamAcceptsEstimates = 1,
    // Accept MPEG-4 files with any sample rate and bit rate, and with chapters and pictures.
    kXStreamAcceptsAnyMovie = 2,
};

enum class XStreamRefusal {
    None,           // the file can be opened
    Unknown,        // damaged, or of an unknown type
    NoSound,        // a movie without sound
    Codec,          // the compression is not supported
    OtherContent,   // a movie that also has chapters or pictures
    SampleRate,     // a file that must have 44100 Hz has another rate
    BitRate,        // the bit rate is too low
    UnknownLength,  // its exact length in frames is unknown
};

// Opens the file once more, as XStreamOpen() does with these flags.
XStreamRefusal XStreamGetRefusal(const std::string& path, uint32_t flags = 0);
