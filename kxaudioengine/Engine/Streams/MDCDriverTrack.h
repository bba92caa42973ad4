// A track: an audio stream with a volume and a pan. Host thread.
#pragma once

#include <memory>

#include "kxaudioengine/Engine/Host/CDriverTrack.h"

class MDStream;

class MDCDriverTrack : public CDriverTrack {
public:
    explicit MDCDriverTrack(std::shared_ptr<MDStream> stream);
    ~MDCDriverTrack() override;

    const std::shared_ptr<MDStream>& stream() const { return m_stream; }

    int SetFeederValue(void* value) override;
    int SetRecordFeederValue(void* value) override;
    int SetVolume(Long volume) override;
    int SetPan(Long pan, char law) override;
    int SetChannelMode(Long mode) override;
    void SetChannelIDMask(Long mask) override;

private:
    std::shared_ptr<MDStream> m_stream;
    float m_panLeft = 0;
    float m_panRight = 0;
    Long m_volume = 0;
    Long m_pan = -1;
    char m_panLaw = 0;
};

inline namespace kxaudioengine {

// Gains of the left and right channel for a pan position from 0 to 127; 64 is the centre. Pan law 0: balance; 1:
// constant power; 2: constant power with 0 dB in the centre.
struct PanGains {
    float left = 1;
    float right = 1;
};

}  // namespace kxaudioengine
PanGains panGains(Long pan, char law);
