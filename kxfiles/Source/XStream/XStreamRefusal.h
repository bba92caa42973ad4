// Reasons why a file's sound cannot be played, for error messages.
#pragma once

#include <string>

enum XStreamOpenFlags : uint32_t {
    // A file that does not say how long its sound is may open with the length of all its frames.
    kXStreamAcceptsEstimates = 1,
    // An MPEG-4 file may have sound of any rate and bit rate, and chapters and pictures beside it.
    kXStreamAcceptsAnyMovie = 2,
};

enum class XStreamRefusal {
    None,           // it opens
    Unknown,        // it is damaged, or of a kind that streams do not know
    NoSound,        // a movie of pictures alone
    Codec,          // its kind of compression is not known
    OtherContent,   // a movie that also has chapters or pictures
    SampleRate,     // a file that must have 44100 Hz has another rate
    BitRate,        // the bit rate is too low
    UnknownLength,  // its exact length in frames is unknown
};

// Opens the file once more, as XStreamOpen() does with these flags.
XStreamRefusal XStreamGetRefusal(const std::string& path, uint32_t flags = 0);
