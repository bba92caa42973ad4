// Reads and writes Standard MIDI Files. Files are untrusted input: a file that is damaged in any part is rejected as a
// whole.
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
    std::vector<std::string> devices;       // for each track, the name of its output port; usually empty
    std::vector<MidiFileMessage> messages;  // sorted by time, then by track
};

// Returns nullopt if the data are no MIDI file or damaged. Also rejects files of independent songs (format 2).
std::optional<MidiFile> readMidiFile(std::span<const uint8_t> data);

// Writes a file with one track for each device. Times are accurate to 0.3 ms.
class MidiFileWriter {
public:
    explicit MidiFileWriter(std::span<const std::string> devices);

    // Messages must be added in order of time within each track.
    void add(size_t track, uint64_t time, std::span<const uint8_t> message);
    std::vector<uint8_t> data() const;

private:
    struct Track {
        std::vector<uint8_t> bytes;
        uint64_t lastTick = 0;
    };
    std::vector<Track> m_tracks;
};
