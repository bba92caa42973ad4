#include "platform/midi/MidiMessage.h"

#include <atomic>
#include <utility>

namespace {

constexpr uint8_t beginOfSysEx = 0xF0;
constexpr uint8_t endOfSysEx = 0xF7;

std::atomic<int32_t> g_lastSequence = 0;

uint8_t kindOf(uint8_t status) { return status < 0xF0 ? status & 0xF0 : status; }

// Program changes and pressure, whose only data byte is their value.
bool hasOnlyValue(uint8_t status) { return kindOf(status) == 0xC0 || kindOf(status) == 0xD0; }

int dataBytesOf(uint8_t status)
{
    switch (kindOf(status)) {
    case 0x80: case 0x90: case 0xA0: case 0xB0: case 0xE0: case 0xF2:
        return 2;
    case 0xC0: case 0xD0: case 0xF1: case 0xF3:
        return 1;
    default:
        return 0;
    }
}

uint8_t dataByte(int32_t number) { return number & 0x7F; }

}  // namespace

CEv eventFromMessage(uint8_t status, uint8_t first, uint8_t second)
{
    CEv event {.status = status, .sequence = ++g_lastSequence};
    if (hasOnlyValue(status)) {
        event.value = dataByte(first) << 24;
        return event;
    }
    event.data1 = dataBytesOf(status) > 0 ? dataByte(first) : 0;
    event.value = dataBytesOf(status) > 1 ? dataByte(second) << 24 : 0;
    if (kindOf(status) == 0xE0)
        event.value |= dataByte(first) << 17;
    return event;
}

std::span<const uint8_t> messageFromEvent(const CEv& event, std::array<uint8_t, 3>& room)
{
    if (event.status == beginOfSysEx)
        return {event.sysEx, event.sysExLength};
    if (event.status < 0x80)
        return {};
    const uint8_t value = dataByte(event.value >> 24);
    const bool isPitchBend = kindOf(event.status) == 0xE0;
    const uint8_t first = hasOnlyValue(event.status) ? value : dataByte(isPitchBend ? event.value >> 17 : event.data1);
    room = {event.status, first, value};
    return std::span(room).first(1 + dataBytesOf(event.status));
}

MidiParser::MidiParser() : m_sysEx(std::make_unique_for_overwrite<uint8_t[]>(longestSysEx)) {}

std::optional<CEv> MidiParser::add(uint8_t byte)
{
    if (byte >= 0xF8)
        return eventFromMessage(byte);
    if (byte == beginOfSysEx)
        m_sysExLength = 0;
    if (byte == beginOfSysEx || (m_status == beginOfSysEx && (byte < 0x80 || byte == endOfSysEx)))
        return addToSysEx(byte);
    if (byte >= 0x80) {
        m_status = byte;
        m_first.reset();
        if (dataBytesOf(byte) > 0)
            return {};
        m_status = 0;
        return byte == 0xF6 ? std::optional(eventFromMessage(byte)) : std::nullopt;
    }
    if (m_status == 0)
        return {};
    if (dataBytesOf(m_status) == 2 && !m_first) {
        m_first = byte;
        return {};
    }
    const uint8_t first = std::exchange(m_first, std::nullopt).value_or(byte);
    const auto event = eventFromMessage(m_status, first, byte);
    if (m_status > 0xF0)
        m_status = 0;
    return event;
}

std::optional<CEv> MidiParser::addToSysEx(uint8_t byte)
{
    m_status = beginOfSysEx;
    if (m_sysExLength < longestSysEx)
        m_sysEx[m_sysExLength] = byte;
    ++m_sysExLength;
    if (byte != endOfSysEx)
        return {};
    m_status = 0;
    if (m_sysExLength > longestSysEx)
        return {};
    auto event = eventFromMessage(beginOfSysEx);
    event.sysExLength = static_cast<uint32_t>(m_sysExLength);
    event.sysEx = m_sysEx.get();
    return event;
}
