/*
 * Packs played messages into chunks of bytes and makes a MIDI file of them on demand. add() only
 * queues a message; collect() later passes it to store(), which appends it and drops the oldest
 * chunks when time or memory runs out. midiFile() collects first, then decodes the chunks twice:
 * once to find the tracks and the start, once to write. It must read the numbers in the order in
 * which store() writes them.
 */
#include "corvina/Source/Engine/Files/MIDIRecorder.h"

#include <algorithm>
#include <array>
#include <map>
#include <span>
#include <string>

#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "platform/midi/MidiFile.h"
#include "platform/midi/MidiMessage.h"

namespace {

// In 7-bit groups, a 64-bit time takes up to 10 bytes and a 32-bit slot up to 5, which leaves 5
// for the length.
constexpr size_t longestHead = 20;  // the largest header of a message: three numbers

// The lowest 7 bits come first, and a set top bit means that more follow: 300 becomes 0xAC 0x02.
void appendNumber(std::vector<uint8_t>& bytes, uint64_t number)
{
    for (; number >= 0x80; number >>= 7)
        bytes.push_back(uint8_t(number | 0x80));
    bytes.push_back(uint8_t(number));
}

// Leaves `place` behind the number. It must be at the start of one from appendNumber(), as only a
// byte below 0x80 ends the loop.
uint64_t takeNumber(const std::vector<uint8_t>& bytes, size_t& place)
{
    uint64_t number = 0;
    for (int shift = 0;; shift += 7) {
        const uint8_t byte = bytes[place++];
        number |= uint64_t(byte & 0x7F) << shift;
        if (byte < 0x80)
            return number;
    }
}

}  // namespace

void MIDIRecorder::add(WsMIDIPortReference port, const CEv& event, uint64_t time)
{
    std::array<uint8_t, 3> room;
    const auto bytes = messageFromEvent(event, room);
    if (bytes.empty() || event.status == midi::Clock || event.status == midi::ActiveSensing)
        return;
    (void)m_new.tryAdd(bytes, {.time = time, .number = port.index});  // events are lost if the main thread hangs
}

void MIDIRecorder::collect()
{
    for (; const auto message = m_new.front(); m_new.pop())
        store(*message);
}

void MIDIRecorder::store(const MidiMessageQueue::Message& message)
{
    const auto& [time, slot] = message.label;
    const size_t length = longestHead + message.bytes.size();
    // A chunk never outgrows what it has reserved, so its capacity stays as counted in
    // m_memoryOfLargeChunks. A message of 200,000 bytes gets a chunk of at least 200,020, of which
    // 68,948 or more count as extra.
    if (m_chunks.empty() || m_chunks.back().bytes.size() + length > sizeOfChunk) {
        auto& chunk = m_chunks.emplace_back(Chunk {.firstTime = time, .lastTime = time});
        chunk.bytes.reserve(std::max(sizeOfChunk, length));
        m_memoryOfLargeChunks += chunk.bytes.capacity() - sizeOfChunk;
    }
    auto& chunk = m_chunks.back();
    // If a time is earlier than the previous one, the unsigned difference would wrap to a huge
    // number.
    const uint64_t now = std::max(time, chunk.lastTime);
    appendNumber(chunk.bytes, now - chunk.lastTime);
    // Without the cast to 32 bits, a negative slot would be extended to 64 bits and take 10 bytes.
    appendNumber(chunk.bytes, uint32_t(slot));
    appendNumber(chunk.bytes, message.bytes.size());
    chunk.bytes.insert(chunk.bytes.end(), message.bytes.begin(), message.bytes.end());
    chunk.lastTime = now;
    // The chunk just written to always stays.
    while (m_chunks.size() > 1 && (m_chunks.front().lastTime + longestTime < now || memory() + sizeOfChunk > mostMemory))
        forgetFirst();
}

void MIDIRecorder::forgetFirst()
{
    m_memoryOfLargeChunks -= m_chunks.front().bytes.capacity() - sizeOfChunk;
    m_chunks.pop_front();
}

std::vector<uint8_t> MIDIRecorder::midiFile()
{
    collect();
    struct Message {
        uint64_t time;
        int32_t slot;
        std::span<const uint8_t> bytes;
    };
    const auto eachMessage = [this](auto take) {
        const uint64_t last = m_chunks.empty() ? 0 : m_chunks.back().lastTime;
        for (const auto& chunk : m_chunks) {
            uint64_t time = chunk.firstTime;
            for (size_t place = 0; place < chunk.bytes.size();) {
                time += takeNumber(chunk.bytes, place);
                const auto slot = int32_t(takeNumber(chunk.bytes, place));
                const auto length = size_t(takeNumber(chunk.bytes, place));
                // Chunks are dropped only as a whole, so the first can hold messages that are too
                // old. The sum avoids last - longestTime, which would wrap if `last` is less than
                // an hour.
                if (time + longestTime >= last)
                    take(Message {time, slot, std::span(chunk.bytes).subspan(place, length)});
                place += length;
            }
        }
    };

    std::map<int32_t, size_t> tracks;
    std::vector<std::string> devices;
    uint64_t start = UINT64_MAX;
    eachMessage([&](const Message& message) {
        start = std::min(start, message.time);
        // A new slot gets the next index in `devices`, so the push below must follow for each one.
        if (!tracks.emplace(message.slot, devices.size()).second)
            return;
        const WsMIDIPortReference port {WsMIDIPortReference::Hardware, message.slot};
        devices.push_back(message.slot > 0 ? WsMIDIPortName(port).toStdString() : std::string());
    });
    // An empty recording still gets one track.
    if (devices.empty())
        devices.emplace_back();
    MidiFileWriter writer(devices);
    eachMessage([&](const Message& message) {
        writer.add(tracks[message.slot], message.time - start, message.bytes);
    });
    return writer.data();
}
