// Standard MIDI Files: music as MIDI messages and their times. Files come from anywhere, so one that is damaged in any
// part is refused whole.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct MidiFileMessage {
    uint64_t time = 0;  // in microseconds from the beginning
    size_t track = 0;
    std::vector<uint8_t> bytes;  // one whole message

    bool operator==(const MidiFileMessage&) const = default;
};

struct MidiFile {
    std::vector<std::string> devices;       // by track: the name of the port that it is played to; mostly empty
    std::vector<MidiFileMessage> messages;  // in order of time; those of one time in order of their tracks
};

// None for what is no such file, or a damaged one. Files of independent songs (format 2) are refused, too.
std::optional<MidiFile> readMidiFile(std::span<const uint8_t> data);

// Writes a file of a track for each device. A time is kept to 0.3 ms.
class MidiFileWriter {
public:
    explicit MidiFileWriter(std::span<const std::string> devices);

    // Each track gets its messages in order of time.
    void add(size_t track, uint64_t time, std::span<const uint8_t> message);
    std::vector<uint8_t> data() const;

private:
    struct Track {
        std::vector<uint8_t> bytes;
        uint64_t lastTick = 0;
    };
    std::vector<Track> m_tracks;
};
