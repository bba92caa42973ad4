// The engine on the system's default output, without a choice of devices and without inputs: plays 16-bit stereo sound
// at 32 kHz through an AudioQueue with three buffers.
#pragma once

#include <array>
#include <atomic>
#include <optional>

#include "kxaudioengine/Engine/Devices/DeviceMoment.h"
#include "kxaudioengine/Engine/MD.h"
#include "platform/audio/Offered/AudioQueue.h"

class MDAudioQueueDriver : public MD {
public:
    MDAudioQueueDriver(Long sampleRate, Long framesPerBuffer);
    ~MDAudioQueueDriver() override;

    Long Init(int fileBlockFactor, bool dspHost32) override;
    Long Exit() override;
    // Does nothing.
    Long Idle() override;
    // Fills the three buffers.
    void PrepareForStart(Long touchMemory) override;
    Long Start(unsigned char mode) override;
    Long Stop(unsigned char mode) override;
    Position GetDriverLocation() override;
    Long GetObjectName(short kind, short index, short size, char* name) override;
    Long DrvGetInfo(short selector) override;

private:
    void fill(std::span<int16_t> buffer);

    const Long m_rateWanted;
    std::array<std::vector<float>, 2> m_channels;  // channels of the buffer that is being filled
    Relaxed<Position> m_time = 0;                         // end position of the last filled buffer
    std::atomic<DeviceMoment> m_filled {DeviceMoment()};  // m_time with its time stamp
    std::optional<AudioQueue> m_queue;
};

CDriver* NewAudioQueueDriver(Long sampleRate, Long framesPerBuffer);

// Converts one channel to interleaved 16-bit stereo, with clipping.
void AudioQueueWriteChannel16(int16_t* destination, const float* source, Long frames);
