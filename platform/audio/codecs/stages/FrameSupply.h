// The middle of an AudioConverter: pulls frames from the decoder, cuts them to a range, and converts their type,
// channels and rate with libswresample.
#pragma once

#include "platform/audio/codecs/stages/Stages.h"

struct SwrContext;

namespace codecs {

class FrameSupply {
public:
    FrameSupply(std::unique_ptr<Decoder> decoder, const AudioStreamBasicDescription& source);

    // Fills `room`; less comes only with a status or at the end. `framesWanted` is how much the caller will read in
    // all, so that the input is asked for it at once.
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
    void cutToRange();
    OSStatus prepareContext(const SampleFormat& output);
    int convert(Samples& room);
    bool changesRate() const { return m_input.rate != m_output.rate; }

    std::unique_ptr<Decoder> m_decoder;
    const AudioStreamBasicDescription m_source;
    audioformat::Speakers m_inputSpeakers;
    audioformat::Speakers m_outputSpeakers;
    AudioConverter::Range m_range;  // what is left of it
    Samples m_decoded;              // not yet converted
    bool m_hasEnded = false;

    // Made from the first decoded frames: some codecs tell their true rate and channels no sooner.
    std::unique_ptr<SwrContext, ContextDeleter> m_context;
    SampleFormat m_input;
    SampleFormat m_output;
};

}  // namespace codecs
