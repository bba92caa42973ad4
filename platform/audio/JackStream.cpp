#include "platform/audio/JackStream.h"

#include <algorithm>
#include <utility>

#include "platform/audio/JackDevices.h"

std::unique_ptr<JackStream> JackStream::open(JackDevices& owner, std::shared_ptr<JackDevice> device,
    AudioStreamSetup setup)
{
    const bool lacksSide = (setup.hasInputs && !device->format(AudioSide::Input))
        || (setup.hasOutputs && !device->format(AudioSide::Output));
    if (!setup.procedure || setup.frames == 0 || setup.frames > Reblocker::longestCycle || lacksSide)
        return nullptr;
    std::lock_guard lock(owner.m_mutex);
    const bool isInUse = std::any_of(owner.m_streams.begin(), owner.m_streams.end(), [&](const JackStream* other) {
        return other->m_device == device
            && ((setup.hasInputs && !other->m_inputs.empty()) || (setup.hasOutputs && !other->m_outputs.empty()));
    });
    if (isInUse)
        return nullptr;
    std::unique_ptr<JackStream> stream(new JackStream(owner, std::move(device), std::move(setup)));
    owner.m_streams.push_back(stream.get());
    owner.publishStreams();
    return stream;
}

JackStream::JackStream(JackDevices& owner, std::shared_ptr<JackDevice> device, AudioStreamSetup setup)
    : m_owner(owner),
      m_device(std::move(device)),
      m_frames(setup.frames),
      m_inputs(makeChannels(AudioSide::Input, setup.hasInputs)),
      m_outputs(makeChannels(AudioSide::Output, setup.hasOutputs)),
      m_inputBuffers(m_inputs.size()),
      m_outputBuffers(m_outputs.size()),
      m_reblocker(static_cast<uint32_t>(m_inputs.size()), static_cast<uint32_t>(m_outputs.size()), setup.frames,
          std::move(setup.procedure)),
      m_clock([this] { playOnClock(); })
{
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
        std::vector<std::vector<std::string>> connections;
        for (const auto& channel : side == AudioSide::Input ? m_inputs : m_outputs)
            connections.push_back(channel.port->connections());
        if (!connections.empty())
            m_device->keepConnections(side, std::move(connections));
    }
}

JackStream::Channels JackStream::makeChannels(AudioSide side, bool isUsed) const
{
    Channels channels;
    if (!isUsed)
        return channels;
    const bool isInput = side == AudioSide::Input;
    for (const auto& connections : m_device->connections(side)) {
        const auto name = (isInput ? "in " : "out ") + std::to_string(channels.size() + 1);
        const auto kind = isInput ? JackPortKind::AudioInput : JackPortKind::AudioOutput;
        channels.push_back(
            {m_owner.m_jack.addPort(name, kind, connections), std::vector<float>(Reblocker::longestCycle)});
    }
    return channels;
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
