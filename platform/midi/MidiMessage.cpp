/*
 * Turns raw MIDI bytes into CEv events and back. Every event made here passes through the
 * three-byte eventFromMessage(), which draws its number from one atomic counter. MidiParser
 * gathers a stream: m_status tells what the next data byte belongs to, m_first holds the first of
 * two data bytes, and system exclusive bytes collect in the parser's buffer until their end byte.
 */
#include "platform/midi/MidiMessage.h"

#include <atomic>
#include <utility>

namespace {

using namespace midi;

std::atomic<int32_t> g_lastSequence = 0;

// Program changes and pressure, whose only data byte is their value.
bool hasOnlyValue(uint8_t status) { return kindOf(status) == ProgramChange || kindOf(status) == ChannelPressure; }

int dataBytesOf(uint8_t status)
{
    switch (kindOf(status)) {
    case NoteOff: case NoteOn: case KeyPressure: case ControlChange: case PitchBend: case SongPosition:
        return 2;
    case ProgramChange: case ChannelPressure: case QuarterFrame: case SongSelect:
        return 1;
    default:
        return 0;
    }
}

}  // namespace

CEv eventFromMessage(uint8_t status, uint8_t first, uint8_t second)
{
    CEv event {.status = status, .sequence = ++g_lastSequence};
    if (hasOnlyValue(status)) {
        event.setValue7(first);
        return event;
    }
    event.data1 = dataBytesOf(status) > 0 ? dataByte(first) : 0;
    event.setValue7(dataBytesOf(status) > 1 ? second : 0);
    // The low seven bits of a pitch bend come first in the message. messageFromEvent() takes them
    // from value14(), not from data1.
    if (kindOf(status) == PitchBend)
        event.value |= dataByte(first) << 17;
    return event;
}

CEv eventFromMessage(std::span<const uint8_t> message)
{
    const auto byteAt = [&](size_t index) { return index < message.size() ? message[index] : uint8_t(0); };
    CEv event = eventFromMessage(byteAt(0), byteAt(1), byteAt(2));
    if (event.status == SysEx) {
        event.sysEx = message.data();
        event.sysExLength = static_cast<uint32_t>(message.size());
    }
    return event;
}

std::span<const uint8_t> messageFromEvent(const CEv& event, std::array<uint8_t, 3>& room)
{
    if (event.status == SysEx)
        return {event.sysEx, event.sysExLength};
    if (event.isInternal())
        return {};
    const uint8_t value = event.value7();
    const bool isPitchBend = event.kind() == PitchBend;
    const uint8_t first = hasOnlyValue(event.status) ? value : dataByte(isPitchBend ? event.value14() : event.data1);
    room = {event.status, first, value};
    return std::span(room).first(1 + dataBytesOf(event.status));
}

MidiParser::MidiParser() : m_sysEx(std::make_unique_for_overwrite<uint8_t[]>(longestSysEx)) {}

std::optional<CEv> MidiParser::add(uint8_t byte)
{
    // Handled before any state is touched, so a clock byte between two data bytes or inside a
    // system exclusive message disturbs neither.
    if (isRealTime(byte))
        return eventFromMessage(byte);
    if (byte == SysEx)
        m_sysExLength = 0;
    if (byte == SysEx || (m_status == SysEx && (!isStatus(byte) || byte == EndOfSysEx)))
        return addToSysEx(byte);
    // Any status byte that gets here also breaks off an unfinished system exclusive message, which
    // is then never returned.
    if (isStatus(byte)) {
        m_status = byte;
        m_first.reset();
        if (dataBytesOf(byte) > 0)
            return {};
        m_status = 0;
        return byte == TuneRequest ? std::optional(eventFromMessage(byte)) : std::nullopt;
    }
    if (m_status == 0)
        return {};
    if (dataBytesOf(m_status) == 2 && !m_first) {
        m_first = byte;
        return {};
    }
    // Emptying m_first lets running status begin a new pair: 90 3C 40 3E 40 gives two notes. For
    // messages with one data byte it is empty already, and `byte` is the first.
    const uint8_t first = std::exchange(m_first, std::nullopt).value_or(byte);
    const auto event = eventFromMessage(m_status, first, byte);
    if (m_status > SysEx)
        m_status = 0;
    return event;
}

std::optional<CEv> MidiParser::addToSysEx(uint8_t byte)
{
    m_status = SysEx;
    // The length counts on when the buffer is full, so that an overlong message is recognized and
    // dropped at its end byte.
    if (m_sysExLength < longestSysEx)
        m_sysEx[m_sysExLength] = byte;
    ++m_sysExLength;
    if (byte != EndOfSysEx)
        return {};
    m_status = 0;
    if (m_sysExLength > longestSysEx)
        return {};
    auto event = eventFromMessage(SysEx);
    event.sysExLength = static_cast<uint32_t>(m_sysExLength);
    event.sysEx = m_sysEx.get();
    return event;
}
