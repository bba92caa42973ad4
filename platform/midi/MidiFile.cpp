/*
 * Converts between the bytes of a standard MIDI file and messages with a track and a time in
 * microseconds. For reading, the header is checked first. Then each track is split into events
 * whose bytes go through a parser into one shared song, which also gathers the tempo changes of
 * all tracks. Only when all tracks are read can ticks become times, as a tempo change in one track
 * counts for the others. The writer gathers the bytes of each track as messages arrive, and adds
 * the header and the track ends when the file is asked for.
 */
#include "platform/midi/MidiFile.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "platform/base/Bytes.h"
#include "platform/midi/MidiMessage.h"

namespace {

constexpr std::string_view headerName = "MThd", trackName = "MTrk";
// In a file these bytes begin events of their own: 0xFF is not a reset here, and 0xF7 starts raw
// bytes with a length.
constexpr uint8_t metaEvent = 0xFF, escapedBytes = midi::EndOfSysEx;
enum Meta : uint8_t { Name = 0x03, Device = 0x09, EndOfTrack = 0x2F, Tempo = 0x51 };
constexpr uint32_t usualTempo = 500'000;  // microseconds for a beat
// A file with more takes many seconds and gigabytes. The recording of an hour has as many as a MIDI cable can carry.
constexpr size_t mostMessages = 1 << 22;

// ---- Reading

// Reads a number of variable length: seven bits in each byte, at most four bytes.
uint32_t readLength(ByteReader& bytes)
{
    uint32_t result = 0;
    for (int i = 0; i < 4; ++i) {
        const auto next = bytes.read<uint8_t>();
        // The highest bits come first: 0x81 0x48 gives 1 << 7 | 0x48 = 200.
        result = result << 7 | (next & 0x7F);
        if (next < 0x80)
            return result;
    }
    bytes.skip(bytes.left() + 1);  // fails
    return 0;
}

struct TempoChange {
    uint64_t tick = 0;
    uint32_t beat = usualTempo;
};

struct TimedMessage {
    uint64_t tick = 0;
    // Also the index in Song::devices.
    size_t track = 0;
    std::vector<uint8_t> bytes;
};

struct Song {
    std::vector<std::string> devices;
    std::vector<TimedMessage> messages;
    std::vector<TempoChange> tempi;
};

// The bytes of a system exclusive message can stand in several events, and single real-time messages among them: what a
// cable would carry is parsed as from there.
void parse(MidiParser& parser, std::span<const uint8_t> bytes, uint64_t tick, Song& song)
{
    for (const uint8_t byte : bytes) {
        // One event can hold very many messages, so the limit counts here for each byte too.
        // Beyond it nothing more is stored, and the loop in readTrack ends and refuses the file.
        const auto event = song.messages.size() > mostMessages ? std::nullopt : parser.add(byte);
        if (!event)
            continue;
        std::array<uint8_t, 3> room;
        const auto message = messageFromEvent(*event, room);
        song.messages.push_back({tick, song.devices.size() - 1, {message.begin(), message.end()}});
    }
}

// Reads a meta event. Returns false if it is damaged.
bool readMeta(uint8_t type, std::span<const uint8_t> data, uint64_t tick, Song& song)
{
    if (type == Device)
        song.devices.back().assign(data.begin(), data.end());
    if (type != Tempo)
        return type < 0x80;
    if (data.size() != 3)
        return false;
    // 0x07 0xA1 0x20 gives 500,000 microseconds. A beat of 0 refuses the whole file, as time would
    // stand still.
    const uint32_t beat = uint32_t(data[0]) << 16 | uint32_t(data[1]) << 8 | data[2];
    song.tempi.push_back({tick, beat});
    return beat > 0;
}

// Succeeds only at an empty end-of-track event; bytes after it are ignored.
bool readTrack(ByteReader bytes, Song& song)
{
    // Comes first, as parse() and readMeta() take the last device for that of the current track.
    song.devices.emplace_back();
    MidiParser parser;
    uint8_t runningStatus = 0;
    uint64_t tick = 0;
    while (bytes.left() > 0 && !bytes.failed() && song.messages.size() + song.tempi.size() <= mostMessages) {
        tick += readLength(bytes);
        // Looks ahead with a copy of the reader, so that a data byte under running status stays
        // unread. Without a running status, the status is 0 and the last branch refuses it.
        const auto next = ByteReader(bytes).read<uint8_t>();
        const uint8_t status = midi::isStatus(next) ? bytes.read<uint8_t>() : runningStatus;
        if (status == metaEvent) {
            const auto type = bytes.read<uint8_t>();
            const auto data = bytes.readBytes(readLength(bytes));
            if (bytes.failed() || !readMeta(type, data, tick, song))
                return false;
            if (type == EndOfTrack)
                return data.empty();
        } else if (status == midi::SysEx || status == escapedBytes) {
            const auto data = bytes.readBytes(readLength(bytes));
            // The file has this status before the length, so it is not among the data. Escaped
            // bytes go to the parser as they are.
            if (status == midi::SysEx)
                parse(parser, std::array {status}, tick, song);
            parse(parser, data, tick, song);
            runningStatus = 0;
        } else if (midi::isChannelStatus(status)) {
            runningStatus = status;
            const auto kind = midi::kindOf(status);
            const auto data = bytes.readBytes(kind == midi::ProgramChange || kind == midi::ChannelPressure ? 1 : 2);
            if (bytes.failed() || std::ranges::any_of(data, midi::isStatus))
                return false;
            // The parser gets the status even where the file leaves it out.
            parse(parser, std::array {status}, tick, song);
            parse(parser, data, tick, song);
        } else {
            return false;
        }
    }
    return false;  // the end is missing, or there is too much
}

std::optional<Song> readTracks(ByteReader& bytes, size_t count)
{
    Song song;
    // Counts tracks by their devices. Chunks with other names are skipped and do not count; if the
    // data ends too early, reading fails.
    while (song.devices.size() < count) {
        const auto name = bytes.readBytes(trackName.size());
        const auto content = bytes.readBytes(bytes.read<uint32_t>());
        if (bytes.failed())
            return {};
        if (std::ranges::equal(name, trackName) && !readTrack(ByteReader(content), song))
            return {};
    }
    return song;
}

// The times of ticks, asked for in order.
class Ticks {
public:
    // `division` is that of the header: the ticks of a beat, or for film the pictures of a second, below 0, and the
    // ticks of a picture.
    Ticks(uint32_t division, std::vector<TempoChange> tempi) : m_tempi(std::move(tempi))
    {
        // Of several changes at one tick, the last one read applies from there on.
        std::ranges::stable_sort(m_tempi, {}, &TempoChange::tick);
        if (division < 0x8000) {
            m_ticksOfBeat = division;
            m_tickLength = m_ticksOfBeat > 0 ? usualTempo / m_ticksOfBeat : 0;
            return;
        }
        // With film time, a tick has a fixed length, whatever the tempo.
        m_tempi.clear();
        // The high byte is a negative number: 0xE728 means 0x100 - 0xE7 = 25 pictures of 40 ticks,
        // so 1000 microseconds for a tick.
        const int pictures = 0x100 - int(division >> 8);
        const double ofSecond = pictures == 29 ? 30 / 1.001 : pictures;
        m_ticksOfBeat = division & 0xFF;
        m_tickLength = m_ticksOfBeat > 0 ? 1e6 / ofSecond / m_ticksOfBeat : 0;
    }

    bool isValid() const { return m_tickLength > 0; }

    // Ticks must not decrease between calls, as passed changes are not taken back. With 480 ticks
    // for a beat and a change to 250,000 at tick 480, tick 960 is at 500,000 + 250,000 = 750,000.
    uint64_t timeOf(uint64_t tick)
    {
        for (; m_next < m_tempi.size() && m_tempi[m_next].tick <= tick; ++m_next) {
            const auto& change = m_tempi[m_next];
            m_time += double(change.tick - m_tick) * m_tickLength;
            m_tick = change.tick;
            m_tickLength = change.beat / m_ticksOfBeat;
        }
        // Only the result is rounded; m_time keeps its fraction, so errors do not add up.
        return uint64_t(m_time + double(tick - m_tick) * m_tickLength + 0.5);
    }

private:
    std::vector<TempoChange> m_tempi;
    size_t m_next = 0;
    double m_ticksOfBeat = 0;
    double m_tickLength = 0;  // in microseconds
    uint64_t m_tick = 0;      // of the last change of tempo
    double m_time = 0;
};

// ---- Writing

constexpr uint64_t writtenTicksOfBeat = 960;

void appendLength(std::vector<uint8_t>& bytes, uint64_t length)
{
    // Leaves out leading groups that are zero: 200 becomes 0x81 0x48. The length must fit in 28
    // bits.
    for (int shift = 21; shift > 0; shift -= 7) {
        if (length >> shift)
            bytes.push_back(uint8_t(0x80 | (length >> shift & 0x7F)));
    }
    bytes.push_back(length & 0x7F);
}

void appendMeta(std::vector<uint8_t>& bytes, Meta type, std::string_view data)
{
    // The 0 is the pause before the event.
    bytes.insert(bytes.end(), {0, metaEvent, type});
    appendLength(bytes, data.size());
    bytes.insert(bytes.end(), data.begin(), data.end());
}

}  // namespace

std::optional<MidiFile> readMidiFile(std::span<const uint8_t> data)
{
    ByteReader bytes(data);
    const auto name = bytes.readBytes(headerName.size());
    // A reader of its own, so that a longer header is skipped to its end.
    ByteReader header(bytes.readBytes(bytes.read<uint32_t>()));
    const auto format = header.read<uint16_t>(), tracks = header.read<uint16_t>(), division = header.read<uint16_t>();
    if (header.failed() || !std::ranges::equal(name, headerName) || format > 1 || (format == 0 && tracks != 1))
        return {};
    auto song = readTracks(bytes, tracks);
    if (!song)
        return {};
    Ticks ticks(division, std::move(song->tempi));
    if (!ticks.isValid())
        return {};

    MidiFile file {.devices = std::move(song->devices), .messages = {}};
    // Merges the tracks into the order that timeOf() needs. Messages at the same tick keep their
    // order within a track.
    std::ranges::stable_sort(song->messages, {}, &TimedMessage::tick);
    file.messages.reserve(song->messages.size());
    for (auto& message : song->messages)
        file.messages.push_back({ticks.timeOf(message.tick), message.track, std::move(message.bytes)});
    return file;
}

MidiFileWriter::MidiFileWriter(std::span<const std::string> devices)
{
    for (const auto& device : devices) {
        auto& track = m_tracks.emplace_back();
        if (device.empty())
            continue;
        appendMeta(track.bytes, Name, device);
        appendMeta(track.bytes, Device, device);
    }
}

void MidiFileWriter::add(size_t track, uint64_t time, std::span<const uint8_t> message)
{
    constexpr uint64_t longestPause = 0xFFF'FFFF;
    if (message.empty())
        return;
    auto& [bytes, lastTick] = m_tracks[track];
    // Rounds to the nearest tick: 1,000,000 microseconds are tick 1920. A time before the last
    // message counts as that message's tick, so the unsigned pause cannot wrap around.
    const uint64_t tick = std::max(lastTick, (time * writtenTicksOfBeat + usualTempo / 2) / usualTempo);
    appendLength(bytes, std::min(tick - lastTick, longestPause));
    lastTick = tick;
    const uint8_t status = message.front();
    if (midi::isChannelStatus(status)) {
        bytes.insert(bytes.end(), message.begin(), message.end());
        return;
    }
    // Other system messages have no event type, and are stored as escaped bytes.
    const auto content = status == midi::SysEx ? message.subspan(1) : message;
    // F0 7E F7 is stored as F0 02 7E F7, and a single F8 as F7 01 F8.
    bytes.push_back(status == midi::SysEx ? status : escapedBytes);
    appendLength(bytes, content.size());
    bytes.insert(bytes.end(), content.begin(), content.end());
}

std::vector<uint8_t> MidiFileWriter::data() const
{
    ByteWriter file;
    file.writeText(headerName);
    file.write<uint32_t>(6);
    file.write<uint16_t>(1);
    file.write<uint16_t>(uint16_t(m_tracks.size()));
    // No tempo is written, so readers assume usualTempo, with which add() calculates.
    file.write<uint16_t>(writtenTicksOfBeat);
    for (const auto& track : m_tracks) {
        // A copy, so that messages can still be added after this call.
        auto bytes = track.bytes;
        appendMeta(bytes, EndOfTrack, {});
        file.writeText(trackName);
        file.write<uint32_t>(uint32_t(bytes.size()));
        file.writeBytes(bytes);
    }
    return file.takeData();
}
