// The middle of an AudioConverter: pulls frames from the decoder, silences damaged samples, trims the frames to the
// requested range, and converts their sample type, channels and rate with libswresample.
#pragma once

#include "platform/audio/codecs/stages/Stages.h"

struct SwrContext;

namespace codecs {

class FrameSupply {
public:
    FrameSupply(std::unique_ptr<Decoder> decoder, const AudioStreamBasicDescription& source);

    // Fills `room`; returns fewer frames only at the end or with an error. `framesWanted` is how much the caller will
    // read in total, so that the input can be requested in one call.
    OSStatus read(const AudioConverter::Input& input, Samples room, uint32_t framesWanted, uint32_t& framesRead);

    void reset(AudioConverter::Range range);
    void setInputSpeakers(audioformat::Speakers speakers);
    void setOutputSpeakers(audioformat::Speakers speakers);
    Decoder& decoder() { return *m_decoder; }

private:
    struct ContextDeleter {
        void operator()(SwrContext* context) const;
    };

    OSStatus decodeMore(const AudioConverter::Input& input, uint32_t packetsWanted);
    void silenceDamage();
    void cutToRange();
    OSStatus prepareContext(const SampleFormat& output);
    int convert(Samples& room);
    bool changesRate() const { return m_input.rate != m_output.rate; }

    std::unique_ptr<Decoder> m_decoder;
    const AudioStreamBasicDescription m_source;
    audioformat::Speakers m_inputSpeakers;
    audioformat::Speakers m_outputSpeakers;
    double m_framesToSkip = 0;  // at the rate that the source states, like the next one
    double m_framesLeft = double(AudioConverter::Range().length);
    Samples m_decoded;              // decoded but not yet converted
    std::vector<uint8_t> m_mended;  // its samples, if some of them were damaged
    bool m_hasEnded = false;

    // Created when the first frames are decoded: some codecs report their real rate and channels only then.
    std::unique_ptr<SwrContext, ContextDeleter> m_context;
    SampleFormat m_input;
    SampleFormat m_output;
};

}  // namespace codecs
