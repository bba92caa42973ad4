/*
 * Presents a client of the JACK server as an audio device. update() stores a new snapshot of the
 * hardware and announces how it differs from the last one, while the methods that describe
 * formats, rates, block sizes and latency each work on a copy from hardware(), so that one answer
 * never mixes two states. As the server has one rate and one period, these offer no choice.
 */
#include "platform/audio/JackDevice.h"

#include <algorithm>
#include <sstream>
#include <utility>

#include "platform/audio/JackDevices.h"
#include "platform/audio/JackStream.h"
#include "platform/base/Bytes.h"

JackDevice::JackDevice(JackDevices& owner, std::string client) : m_owner(owner), m_client(std::move(client)) {}

void JackDevice::update(JackHardware hardware)
{
    JackHardware before;
    {
        std::lock_guard lock(m_mutex);
        // Copied, not moved, because the comparisons below still need it. The new state is stored
        // before anything is announced, so a listener that asks the device finds it.
        before = std::exchange(m_hardware, hardware);
    }
    if (hardware.isThere != before.isThere)
        announce(AudioProperty::Alive);
    if (hardware.isOutputUnconnected != before.isOutputUnconnected)
        announce(AudioProperty::Connections);
    if (hardware.period != before.period)
        announce(AudioProperty::BlockSizes);
    for (const auto side : {AudioSide::Output, AudioSide::Input}) {
        // Compares the number of ports, so new names alone do not count. A device that has gone
        // announces no format.
        if (hardware.isThere && hardware.of(side).size() != before.of(side).size())
            announce(AudioProperty::Format, side);
    }
    // The server's rate cannot be set back, so streams have to take the new one.
    if (hardware.rate != before.rate) {
        announce(AudioProperty::Rate);
        announce(AudioProperty::Configuration);
    }
}

JackHardware JackDevice::hardware() const
{
    std::lock_guard lock(m_mutex);
    return m_hardware;
}

// Avoids confusion with the "System Default" device.
std::string JackDevice::name() const { return m_client == "system" ? "JACK" : m_client; }

std::string JackDevice::hardwareId() const
{
    const auto now = hardware();
    // Three lines, in the order in which hasHardwareId() reads them back: model, serial number,
    // location.
    return now.id.isEmpty() ? std::string() : now.model + "\n" + now.id.serialNumber + "\n" + now.id.location;
}

bool JackDevice::hasHardwareId(const std::string& id) const
{
    std::istringstream lines(id);
    std::string model;
    HardwareId other;
    // Lines that the text lacks leave their strings empty.
    std::getline(std::getline(std::getline(lines, model), other.serialNumber), other.location);
    const auto now = hardware();
    return now.model == model && now.id.isSameAs(other);
}

// 'bltn' (built-in) marks the device to which programs fall back if their chosen one is missing.
std::optional<uint32_t> JackDevice::transport() const
{
    return hardware().isFirst ? bytes::fourCC("bltn") : bytes::fourCC("jack");
}

// The same number from each of these devices, which marks them as sharing a clock.
uint32_t JackDevice::clockDomain() const { return bytes::fourCC("jack"); }

std::vector<AudioFormat> JackDevice::formats(AudioSide side) const
{
    const auto only = format(side);
    return only ? std::vector {*only} : std::vector<AudioFormat>();
}

std::optional<AudioFormat> JackDevice::format(AudioSide side) const
{
    const auto now = hardware();
    // Without ports on a side there is no format, which also empties formats() and makes
    // AudioDevices pass over the device when it looks for that side's default.
    if (now.of(side).empty())
        return {};
    return AudioFormat {static_cast<double>(now.rate), static_cast<uint32_t>(now.of(side).size())};
}

std::vector<AudioRange<double>> JackDevice::rates() const
{
    const double only = hardware().rate;
    return {{only, only}};
}

AudioRange<uint32_t> JackDevice::blockSizes() const
{
    // With equal ends, clamp() turns any wish into the server's period: 512 becomes 256 if that is
    // the period.
    const uint32_t only = hardware().period;
    return {only, only};
}

// Stores nothing: blockSizes() returns the old period until update() brings another.
bool JackDevice::requestBlockSize(uint32_t frames) { return m_owner.m_jack.requestPeriod(frames); }

std::optional<uint32_t> JackDevice::latency(AudioSide side) const
{
    const auto now = hardware();
    // Takes the slowest port: latencies of 300 and 384 with a period of 256 give 128. The inner
    // minimum keeps the unsigned difference from wrapping, so a latency of 100 gives 0, as does a
    // side without ports.
    uint32_t longest = 0;
    for (const auto& port : now.of(side))
        longest = std::max(longest, port.latency);
    // JACK's latency includes the period, which latency() excludes as the stream's own block.
    return longest - std::min(longest, now.period);
}

std::unique_ptr<AudioStream> JackDevice::open(AudioStreamSetup setup)
{
    // shared_from_this() requires that a shared_ptr already owns the device.
    return JackStream::open(m_owner, shared_from_this(), std::move(setup));
}
