#include "platform/audio/JackStream.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "platform/audio/JackDevices.h"
#include "platform/audio/NullDevice.h"

namespace {

using Connections = std::vector<std::vector<std::string>>;  // by channel

// Channels are pairs of left and right. The last of an odd number of outputs, such as a single speaker, plays both.
bool isShared(AudioSide side, size_t numPorts) { return side == AudioSide::Output && numPorts % 2 == 1; }

Connections connectionsTo(const JackDevice& device, AudioSide side, size_t numChannels)
{
    auto connections = device.connections(side);
    if (const size_t numPorts = connections.size(); numPorts < numChannels) {
        connections.resize(numChannels);
        if (isShared(side, numPorts))
            connections[numPorts] = connections[numPorts - 1];
    }
    return connections;
}

}  // namespace

std::unique_ptr<JackStream> JackStream::open(JackDevices& owner, std::shared_ptr<JackDevice> device,
    AudioStreamSetup setup)
{
    const auto isMissing = [&](AudioSide side, bool isWanted) {
        return isWanted && !device->format(side) && setup.minimumChannels[size_t(side)] == 0;
    };
    if (!setup.procedure || setup.frames == 0 || setup.frames > Reblocker::longestCycle
        || isMissing(AudioSide::Input, setup.hasInputs) || isMissing(AudioSide::Output, setup.hasOutputs))
        return nullptr;
    std::lock_guard lock(owner.m_mutex);
    const bool isInUse = std::ranges::any_of(owner.m_streams, [&](const JackStream* other) {
        return (setup.hasInputs && other->isOn(*device, AudioSide::Input))
            || (setup.hasOutputs && other->isOn(*device, AudioSide::Output));
    });
    if (isInUse)
        return nullptr;
    std::unique_ptr<JackStream> stream(new JackStream(owner, device, std::move(setup)));
    owner.m_streams.push_back(stream.get());
    owner.publishStreams();
    return stream;
}

JackStream::JackStream(JackDevices& owner, const std::shared_ptr<JackDevice>& device, AudioStreamSetup setup)
    : m_owner(owner),
      m_devices {setup.hasOutputs ? device : nullptr, setup.hasInputs ? device : nullptr},
      m_frames(setup.frames),
      m_replacesLostOutput(setup.replacesLostOutput),
      m_inputs(makeChannels(AudioSide::Input, setup)),
      m_outputs(makeChannels(AudioSide::Output, setup)),
      m_inputBuffers(m_inputs.size()),
      m_outputBuffers(m_outputs.size()),
      m_reblocker(static_cast<uint32_t>(m_inputs.size()), static_cast<uint32_t>(m_outputs.size()), setup.frames,
          std::move(setup.procedure)),
      m_clock([this] { playOnClock(); })
{
    for (const auto side : {AudioSide::Output, AudioSide::Input})
        m_numConnected[size_t(side)] = m_devices[size_t(side)] ? device->connections(side).size() : 0;
    countSpeakers();
}

JackStream::~JackStream()
{
    stop();
    {
        std::lock_guard lock(m_owner.m_mutex);
        std::erase(m_owner.m_streams, this);
        m_owner.publishStreams();
    }
    for (const auto side : {AudioSide::Output, AudioSide::Input}) {
        Connections connections;
        for (const auto& channel : channelsOf(side))
            connections.push_back(channel.port->connections());
        if (const auto& device = m_devices[size_t(side)])
            device->keepConnections(side, std::move(connections));
    }
}

JackStream::Channels JackStream::makeChannels(AudioSide side, const AudioStreamSetup& setup) const
{
    Channels channels;
    const auto& device = m_devices[size_t(side)];
    if (!device)
        return channels;
    const auto connections = connectionsTo(*device, side, setup.minimumChannels[size_t(side)]);
    const bool isInput = side == AudioSide::Input;
    for (const auto& others : connections) {
        const auto name = (isInput ? "in " : "out ") + std::to_string(channels.size() + 1);
        const auto kind = isInput ? JackPortKind::AudioInput : JackPortKind::AudioOutput;
        channels.push_back({m_owner.m_jack.addPort(name, kind, others), std::vector<float>(Reblocker::longestCycle)});
    }
    return channels;
}

bool JackStream::hasChannelsFor(const JackDevice& device, AudioSide side)
{
    const auto format = device.format(side);
    return !format || format->channels <= channelsOf(side).size();
}

bool JackStream::moveTo(AudioSide side, const std::shared_ptr<AudioDevice>& device)
{
    const auto next = std::dynamic_pointer_cast<JackDevice>(device);
    if ((device && !next && !dynamic_cast<NullDevice*>(device.get())) || (next && !hasChannelsFor(*next, side)))
        return false;
    std::lock_guard lock(m_owner.m_mutex);
    connectTo(next, side);
    return true;
}

bool JackStream::hasLostOutput() const
{
    const auto& device = m_devices[size_t(AudioSide::Output)];
    return device && !device->isAlive();
}

void JackStream::replaceLostOutput(const std::shared_ptr<JackDevice>& next)
{
    if (m_replacesLostOutput && hasChannelsFor(*next, AudioSide::Output))
        connectTo(next, AudioSide::Output);
}

// Connections to other programs stay as they are.
void JackStream::connectTo(const std::shared_ptr<JackDevice>& next, AudioSide side)
{
    auto& channels = channelsOf(side);
    const auto before = std::exchange(m_devices[size_t(side)], next);
    if (next == before)
        return;
    const auto coming = next ? connectionsTo(*next, side, channels.size()) : Connections(channels.size());
    Connections going;
    for (size_t i = 0; i < channels.size(); ++i) {
        auto connections = channels[i].port->connections();
        const auto ofDevice = std::ranges::stable_partition(
            connections, [&](const std::string& other) { return !before || !before->hasPort(other); });
        going.emplace_back(ofDevice.begin(), ofDevice.end());
        connections.erase(ofDevice.begin(), ofDevice.end());
        std::ranges::copy_if(
            coming[i], std::back_inserter(connections), [&](const auto& one) { return next->hasPort(one); });
        channels[i].port->connect(connections);
    }
    m_numConnected[size_t(side)] = next ? next->connections(side).size() : 0;
    countSpeakers();
    // A device that goes can lose its connections long before its ports, as if the user had removed them. When it is
    // back, it must be heard.
    if (before && std::ranges::any_of(going, [](const auto& others) { return !others.empty(); }))
        before->keepConnections(side, std::move(going));
}

void JackStream::connectNewPorts()
{
    for (const auto side : {AudioSide::Output, AudioSide::Input}) {
        const auto& device = m_devices[size_t(side)];
        const auto& channels = channelsOf(side);
        const auto ports = device ? device->hardware().of(side) : std::vector<JackPeer>();
        const auto connect = [&](size_t channel, size_t port) {
            auto connections = channels[channel].port->connections();
            std::erase_if(connections, [&](const std::string& other) { return device->hasPort(other); });
            connections.push_back(ports[port].name);
            channels[channel].port->connect(connections);
        };
        auto& numConnected = m_numConnected[size_t(side)];
        const bool hasNew = numConnected < std::min(ports.size(), channels.size());
        for (; numConnected < std::min(ports.size(), channels.size()); ++numConnected)
            connect(numConnected, numConnected);
        if (hasNew && isShared(side, ports.size()) && ports.size() < channels.size())
            connect(ports.size(), ports.size() - 1);
    }
    countSpeakers();
}

void JackStream::countSpeakers()
{
    const auto& device = m_devices[size_t(AudioSide::Output)];
    m_numSpeakers = device ? device->hardware().of(AudioSide::Output).size() : 0;
}

bool JackStream::isOutputUnconnected() const
{
    const auto isConnected = [](const Channel& channel) { return channel.port->isConnected(); };
    return !m_outputs.empty() && std::ranges::none_of(m_outputs, isConnected);
}

bool JackStream::start()
{
    std::lock_guard lock(m_owner.m_mutex);
    m_isStarted = true;
    updateClock(m_owner.m_jack.isOnline());
    return true;
}

void JackStream::stop()
{
    std::lock_guard lock(m_owner.m_mutex);
    m_isStarted = false;
    m_clock.stop();
    m_owner.m_jack.cycles().wait();
}

bool JackStream::takeOverload() { return m_owner.m_jack.takeOverload(); }

void JackStream::updateClock(bool hasServer)
{
    if (m_isStarted && !hasServer)
        m_clock.start(uint64_t(1'000'000'000) * m_frames / m_owner.m_jack.rate());
    else
        m_clock.stop();
}

void JackStream::play(const JackCycle& cycle)
{
    if (!m_isStarted || cycle.frames > Reblocker::longestCycle)
        return;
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
    const size_t numSpeakers = m_numSpeakers;
    if (!isShared(AudioSide::Output, numSpeakers) || numSpeakers >= m_outputBuffers.size())
        return;
    for (float* const samples : {m_outputBuffers[numSpeakers - 1], m_outputBuffers[numSpeakers]})
        std::transform(samples, samples + frames, samples, [](float sample) { return sample / 2; });
}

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
