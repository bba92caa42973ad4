/*
 * Plays the engine's output through an AudioQueue, which asks for sound by calling fill. That runs
 * the engine for one block into float channels and interleaves them as 16-bit samples. Init has to
 * come first, as it allocates the channels; PrepareForStart then creates the queue, and Start runs
 * it. Stop destroys the queue, so another start needs a new preparation. m_time and m_filled carry
 * the position from fill to GetDriverLocation.
 */
#include "kxaudioengine/Offered/MDAudioQueueDriver.h"

#include <algorithm>

#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Engine/Host/Selectors.h"

namespace {

constexpr Long kQueueRate = 32000;

}  // namespace

CDriver* NewAudioQueueDriver(Long sampleRate, Long framesPerBuffer)
{
    return new MDAudioQueueDriver(sampleRate, framesPerBuffer);
}

void AudioQueueWriteChannel16(int16_t* destination, const float* source, Long frames)
{
    // Writes every second sample; the caller shifts the destination by one for the second side.
    // 1.0 becomes 32767, -1.0 becomes -32767, and 0.5 is cut to 16383.
    for (Long i = 0; i < frames; ++i)
        destination[2 * i] = int16_t(std::clamp(source[i], -1.0F, 1.0F) * 32767);
}

MDAudioQueueDriver::MDAudioQueueDriver(Long sampleRate, Long framesPerBuffer) : m_rateWanted(sampleRate)
{
    m_parts.sizes.deviceBlock = framesPerBuffer;
}

MDAudioQueueDriver::~MDAudioQueueDriver() { MDAudioQueueDriver::Exit(); }

Long MDAudioQueueDriver::Init(int fileBlockFactor, bool dspHost32)
{
    if (const MDPref* preferences = CMDConfiguration::GetMDPreference(kPrefRecord, 0))
        m_preferences = preferences;
    m_channels.fill(std::vector<float>(size_t(m_parts.sizes.deviceBlock)));
    m_parts.deviceNumber = 1;
    if (const Long error = MD::Init(fileBlockFactor, dspHost32))
        return error;
    AddAvailableHWSampleRate(kQueueRate);
    SetSampleRate(m_rateWanted);
    return 0;
}

Long MDAudioQueueDriver::Exit()
{
    m_queue.reset();
    m_parts.state.runState = 0;
    return MD::Exit();
}

Long MDAudioQueueDriver::Idle() { return 0; }

void MDAudioQueueDriver::fill(std::span<int16_t> buffer)
{
    const Long frames = m_parts.sizes.deviceBlock;
    const Position position = m_time;
    std::array<float*, 2> outputs;
    for (size_t side = 0; side < outputs.size(); ++side) {
        outputs[side] = m_channels[side].data();
        // Without this, an output that the callback leaves alone would repeat the previous block.
        std::fill(m_channels[side].begin(), m_channels[side].end(), 0.0F);
    }
    m_time = position + frames;
    m_filled = DeviceMoment::now(m_time);
    DriverCallback({ .outputs = { outputs, frames, position } });
    for (size_t side = 0; side < outputs.size(); ++side)
        AudioQueueWriteChannel16(buffer.data() + side, outputs[side], frames);
}

void MDAudioQueueDriver::PrepareForStart(Long touchMemory)
{
    m_queue.reset();
    MD::PrepareForStart(touchMemory);
    // The position is reset before the new queue exists, because creating it fills the buffers and
    // moves m_time on: to 1536 with blocks of 512 frames.
    m_time = 0;
    m_filled = DeviceMoment();
    const auto frames = uint32_t(m_parts.sizes.deviceBlock);
    m_queue.emplace(kQueueRate, frames, [this](std::span<int16_t> buffer) { fill(buffer); });
    EndPrepareForStart();
}

Long MDAudioQueueDriver::Start(unsigned char)
{
    if (!m_queue)
        return kUnsupported;
    // The buffers were filled during preparation, so the time stamp is renewed for the moment when
    // playing begins.
    m_filled = DeviceMoment::now(m_time);
    m_parts.state.runState = 1;
    if (m_queue->start())
        return 0;
    m_parts.state.runState = 0;
    return kUnsupported;
}

Long MDAudioQueueDriver::Stop(unsigned char)
{
    m_parts.state.runState = 0;
    m_queue.reset();
    return 0;
}

// A buffer is refilled when it has been played; the other buffers are still queued.
Position MDAudioQueueDriver::GetDriverLocation()
{
    // The filled position is ahead of the sound by the queued buffers. With blocks of 512 frames
    // it is 1536 at the start, and subtracting the latency of 3 * 512 gives 0.
    return m_filled.load().positionNow(kQueueRate, m_time) - DrvGetInfo(kDrvOutputLatency);
}

Long MDAudioQueueDriver::GetObjectName(short kind, short index, short size, char* name)
{
    if (kind != kOutputStream)
        return MD::GetObjectName(kind, index, size, name);
    return copyText("AudioQueue", size, name);
}

Long MDAudioQueueDriver::DrvGetInfo(short selector)
{
    switch (selector) {
    case kDrvFlag: return 0;
    case kDrvOutputLatency: return Long(AudioQueue::kNumBuffers) * m_parts.sizes.deviceBlock;
    default: return MD::DrvGetInfo(selector);
    }
}
