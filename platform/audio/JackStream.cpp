/*
 * Runs a stream's procedure on ports of our JACK client: through play() in the server's cycles, or
 * through playOnClock() on a timer while there is no server. Both fill the same buffer lists and
 * hand them to the reblocker, which was given the stream's own block size. Whatever binds a side
 * to a device ends in connectTo(), which first lets keepChanges() store the present connections
 * with the old device. The owner's mutex guards devices and connections; play() runs without it
 * and shares only atomics with the other threads.
 */
#include "platform/audio/JackStream.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "platform/audio/JackDevices.h"
#include "platform/audio/NullDevice.h"

namespace {

using Names = std::vector<std::string>;

Names portNames(const JackDevice& device, AudioSide side)
{
    // hardware() returns a copy, and of() a reference into it: the local variable keeps it alive
    // during the loop.
    const auto hardware = device.hardware();
    Names names;
    for (const auto& port : hardware.of(side))
        names.push_back(port.name);
    return names;
}

}  // namespace

std::unique_ptr<JackStream> JackStream::open(JackDevices& owner, std::shared_ptr<JackDevice> device,
    AudioStreamSetup setup)
{
    // A side without hardware is accepted if the setup sets a minimum of channels, since
    // makeChannels() then creates that many ports anyway.
    const auto isMissing = [&](AudioSide side, bool isWanted) {
        return isWanted && !device->format(side) && setup.minimumChannels[size_t(side)] == 0;
    };
    // The limit on frames matters to playOnClock(), which writes a whole block into spare buffers
    // of longestCycle samples.
    if (!setup.procedure || setup.frames == 0 || setup.frames > Reblocker::longestCycle
        || isMissing(AudioSide::Input, setup.hasInputs) || isMissing(AudioSide::Output, setup.hasOutputs))
        return nullptr;
    // Held from the check until the stream is registered, so that two callers cannot both get the
    // same side. One stream may use the inputs of a device while another uses its outputs.
    std::lock_guard lock(owner.m_mutex);
    const bool isInUse = std::ranges::any_of(owner.m_streams, [&](const JackStream* other) {
        return (setup.hasInputs && other->isOn(*device, AudioSide::Input))
            || (setup.hasOutputs && other->isOn(*device, AudioSide::Output));
    });
    if (isInUse)
        return nullptr;
    std::unique_ptr<JackStream> stream(new JackStream(owner, device, std::move(setup)));
    // Registered only when fully constructed, as play() may reach it as soon as it is published.
    owner.m_streams.push_back(stream.get());
    owner.publishStreams();
    return stream;
}

// The caller holds the owner's mutex. The initialisers depend on the order of the declarations:
// the buffer lists and the reblocker take their sizes from m_inputs and m_outputs. The number of
// channels stays fixed from here on.
JackStream::JackStream(JackDevices& owner, const std::shared_ptr<JackDevice>& device, AudioStreamSetup setup)
    : m_owner(owner),
      m_frames(setup.frames),
      m_replacesLostOutput(setup.replacesLostOutput),
      m_inputs(setup.hasInputs ? makeChannels(AudioSide::Input, *device, setup) : Channels()),
      m_outputs(setup.hasOutputs ? makeChannels(AudioSide::Output, *device, setup) : Channels()),
      m_inputBuffers(m_inputs.size()),
      m_outputBuffers(m_outputs.size()),
      m_reblocker(static_cast<uint32_t>(m_inputs.size()), static_cast<uint32_t>(m_outputs.size()), setup.frames,
          std::move(setup.procedure)),
      m_clock([this] { playOnClock(); })
{
    if (setup.hasOutputs)
        connectTo(device, AudioSide::Output);
    if (setup.hasInputs)
        connectTo(device, AudioSide::Input);
}

JackStream::~JackStream()
{
    // Comes before the lock, because stop() takes the same mutex.
    stop();
    std::lock_guard lock(m_owner.m_mutex);
    std::erase(m_owner.m_streams, this);
    m_owner.publishStreams();
    for (const auto side : {AudioSide::Output, AudioSide::Input}) {
        const auto& device = m_devices[size_t(side)];
        // Having no connections counts as the user's choice only if the device is still alive.
        keepChanges(side, device && device->isAlive());
        if (channelsOf(side).empty())
            continue;
        // Left for makeChannels() of the next stream. A side that this stream did not have keeps
        // what an earlier one left. Ports of the device itself are taken out, as keepChanges() has
        // handled those.
        auto& others = m_owner.m_otherPrograms[size_t(side)];
        others.clear();
        for (const auto& channel : channelsOf(side)) {
            others.push_back(channel.port->connections());
            std::erase_if(others.back(), [&](const auto& other) { return device && device->hasPort(other); });
        }
    }
}

JackStream::Channels JackStream::makeChannels(
    AudioSide side, const JackDevice& device, const AudioStreamSetup& setup) const
{
    const bool isInput = side == AudioSide::Input;
    const auto kind = isInput ? JackPortKind::AudioInput : JackPortKind::AudioOutput;
    const auto& others = m_owner.m_otherPrograms[size_t(side)];
    // With 2 hardware ports and a minimum of 6 there are 6 channels, "out 1" to "out 6"; with 8
    // ports there are 8.
    const size_t numChannels = std::max<size_t>(device.hardware().of(side).size(), setup.minimumChannels[size_t(side)]);
    Channels channels;
    for (size_t i = 0; i < numChannels; ++i) {
        const auto name = (isInput ? "in " : "out ") + std::to_string(i + 1);
        // Channels beyond those of the last stream start with no other programs. The spare buffer
        // gets its full length now, so that play() need not allocate.
        channels.push_back({m_owner.m_jack.addPort(name, kind, i < others.size() ? others[i] : Names()),
            std::vector<float>(Reblocker::longestCycle)});
    }
    return channels;
}

// A stream with 6 outputs can move to a device with 2, but not the other way round. A device
// without a format for this side passes, as it asks for no channels.
bool JackStream::hasChannelsFor(const JackDevice& device, AudioSide side)
{
    const auto format = device.format(side);
    return !format || format->channels <= channelsOf(side).size();
}

bool JackStream::moveTo(AudioSide side, const std::shared_ptr<AudioDevice>& device)
{
    // Null both for no device and for the NullDevice: either leaves the side unconnected. Other
    // devices that are not JACK's are refused.
    const auto next = std::dynamic_pointer_cast<JackDevice>(device);
    if ((device && !next && !dynamic_cast<NullDevice*>(device.get())) || (next && !hasChannelsFor(*next, side)))
        return false;
    std::lock_guard lock(m_owner.m_mutex);
    connectTo(next, side);
    return true;
}

bool JackStream::hasLostOutput() const
{
    // A stream that was moved to no device has lost nothing, so it is not pulled back to a real
    // output.
    const auto& device = m_devices[size_t(AudioSide::Output)];
    return device && !(device->isAlive() && device->format(AudioSide::Output));
}

void JackStream::replaceLostOutput(const std::shared_ptr<JackDevice>& next)
{
    if (m_replacesLostOutput && hasChannelsFor(*next, AudioSide::Output))
        connectTo(next, AudioSide::Output);
}

// Connections to other programs stay as they are.
void JackStream::connectTo(const std::shared_ptr<JackDevice>& next, AudioSide side)
{
    // Without a next device the lists are empty, and the loop below just removes the connections
    // to the old one.
    const auto ports = next ? portNames(*next, side) : Names();
    const auto before = m_devices[size_t(side)];
    // The order of the ports does not count. This return lets connectChangedPorts() run after each
    // change without touching devices that stayed the same.
    if (next == before && std::ranges::is_permutation(ports, m_ports[size_t(side)]))
        return;
    // A device that goes can lose its connections long before its ports, as if the user had removed them. When it is
    // back, it must be heard.
    keepChanges(side, next == before);
    const auto& channels = channelsOf(side);
    // Follows keepChanges(), since both use the same record when the device stays and only its
    // ports are new.
    const auto connections =
        next ? next->connections(side).connect(ports, channels.size()) : std::vector<Names>(channels.size());
    for (size_t i = 0; i < channels.size(); ++i) {
        // Suppose a port is connected to "system:playback_1" and "recorder:in". On a move from
        // "system" to "usb" the first goes, "recorder:in" stays, and the ports chosen on "usb" are
        // added. Names on the next device are removed too, so that none is listed twice.
        auto all = channels[i].port->connections();
        std::erase_if(all, [&](const std::string& other) {
            return (before && before->hasPort(other)) || (next && next->hasPort(other));
        });
        all.insert(all.end(), connections[i].begin(), connections[i].end());
        channels[i].port->connect(all);
    }
    m_devices[size_t(side)] = next;
    m_ports[size_t(side)] = ports;
    if (side == AudioSide::Output) {
        // With 3 ports, the channels at index 2 and 3 are a pair with one speaker left. If both
        // are connected to the same ports, the value is 3. An odd number is at least 1, which
        // leaves 0 free to mean none.
        const size_t last = ports.size();
        const bool isShared = last % 2 == 1 && last < connections.size() && !connections[last].empty()
            && connections[last] == connections[last - 1];
        m_sharedSpeaker = isShared ? last : 0;
    }
}

void JackStream::keepChanges(AudioSide side, bool mayBeUnconnected)
{
    const auto& device = m_devices[size_t(side)];
    if (!device)
        return;
    std::vector<Names> connections;
    for (const auto& channel : channelsOf(side)) {
        connections.push_back(channel.port->recentConnections());
        std::erase_if(connections.back(), [&](const std::string& other) { return !device->hasPort(other); });
    }
    // If the device may have gone, a state without any connection is not stored, and the earlier
    // record remains.
    if (mayBeUnconnected || !std::ranges::all_of(connections, &Names::empty))
        device->connections(side).keepChanges(connections);
}

void JackStream::connectChangedPorts()
{
    for (const auto side : {AudioSide::Output, AudioSide::Input})
        connectTo(m_devices[size_t(side)], side);
}

bool JackStream::isOutputUnconnected() const
{
    const auto isConnected = [](const Channel& channel) { return channel.port->isConnected(); };
    return !m_outputs.empty() && std::ranges::none_of(m_outputs, isConnected);
}

bool JackStream::start()
{
    std::lock_guard lock(m_owner.m_mutex);
    // Set before updateClock(), which starts the timer only for a started stream.
    m_isStarted = true;
    updateClock(m_owner.m_jack.isOnline());
    return true;
}

void JackStream::stop()
{
    std::lock_guard lock(m_owner.m_mutex);
    // Cleared first, so that cycles that begin from now on return at once. The wait below is for
    // one that had already passed that test.
    m_isStarted = false;
    m_clock.stop();
    m_owner.m_jack.cycles().wait();
}

bool JackStream::takeOverload() { return m_owner.m_jack.takeOverload(); }

void JackStream::updateClock(bool hasServer)
{
    // The interval is in nanoseconds: 512 frames at 48000 Hz give 10,666,666. The product needs 64
    // bits, since 5 frames already exceed 32.
    if (m_isStarted && !hasServer)
        m_clock.start(uint64_t(1'000'000'000) * m_frames / m_owner.m_jack.rate());
    else
        m_clock.stop();
}

void JackStream::play(const JackCycle& cycle)
{
    // A cycle longer than the spare buffers is skipped altogether.
    if (!m_isStarted || cycle.frames > Reblocker::longestCycle)
        return;
    // A port without a buffer gets zeros to read, or a place for output that nobody hears, so the
    // procedure sees the same channels in every cycle.
    const auto buffer = [&cycle](Channel& channel) {
        if (auto* own = static_cast<float*>(channel.port->buffer()))
            return own;
        std::fill_n(channel.spare.begin(), cycle.frames, 0.0F);
        return channel.spare.data();
    };
    std::transform(m_inputs.begin(), m_inputs.end(), m_inputBuffers.begin(), buffer);
    std::transform(m_outputs.begin(), m_outputs.end(), m_outputBuffers.begin(), buffer);
    m_reblocker.play(m_inputBuffers, m_outputBuffers, cycle.frames);
    shareSpeaker(cycle.frames);
}

// JACK adds up what is connected to a speaker, so one that plays a whole pair gets half of each side: their mean.
void JackStream::shareSpeaker(uint32_t frames)
{
    // Read once, because connectTo() may change it on another thread: the test and both indices
    // must use the same value.
    const size_t speaker = m_sharedSpeaker;
    if (speaker == 0)
        return;
    // For a value of 3 these are the outputs at index 2 and 3. Samples of 0.8 and 0.4 reach the
    // speaker as 0.4 + 0.2 = 0.6.
    for (float* const samples : {m_outputBuffers[speaker - 1], m_outputBuffers[speaker]})
        std::transform(samples, samples + frames, samples, [](float sample) { return sample / 2; });
}

// Uses the spare buffers alone and leaves the ports untouched. They are cleared for each block, as
// the procedure wrote into the outputs during the last one.
void JackStream::playOnClock()
{
    const auto buffer = [this](Channel& channel) {
        std::fill_n(channel.spare.begin(), m_frames, 0.0F);
        return channel.spare.data();
    };
    std::transform(m_inputs.begin(), m_inputs.end(), m_inputBuffers.begin(), buffer);
    std::transform(m_outputs.begin(), m_outputs.end(), m_outputBuffers.begin(), buffer);
    m_reblocker.play(m_inputBuffers, m_outputBuffers, m_frames);
}
