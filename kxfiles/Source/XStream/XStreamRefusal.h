// Why the sound of a file is not played, for those who tell the user.
#pragma once

#include <string>

// An open flag of streams: a file that does not say how long it is gets the length that its first frame suggests.
constexpr uint32_t kXStreamAcceptsEstimates = 1;

enum class XStreamRefusal {
    None,           // it opens
    Unknown,        // it is damaged, or of a kind that streams do not know
    SampleRate,     // a file that must have 44100 Hz has another rate
    BitRate,        // it is compressed too much
    UnknownLength,  // it does not say how long it is to the frame
};

// Opens the file once more, as XStreamOpen() does with these flags.
XStreamRefusal XStreamGetRefusal(const std::string& path, uint32_t flags = 0);
