// Time stretching and pitch shifting: changes speed and pitch of a sound independently:
//
//     const auto loop = CElasticAudio::CreateElasticAudioObject(eElasticAudioType::Rhythm, 48000);
//     const auto source = [&](float* const* channels, int32_t frames) { ... the next frames ... };
//     loop->Begin(source);                        // takes some milliseconds, so call it before the loop plays
//     loop->SetSpeed(songTempo / loopTempo);      // can change before any block, without clicks
//     loop->Render(outputs, frames, source);      // real-time safe
//
// Changes become audible after Latency() frames. To keep a loop in sync with a song whose tempo or position can change,
// pass the position that it must have by then in each block:
//
//     loop->Follow(loopPositionAt(now + loop->Latency()), songTempo / loopTempo);
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

namespace RubberBand {
class RubberBandStretcher;
}

// The type of sound. Types for rhythmic sounds preserve transients and need a third of the CPU time of the others,
// which preserve chords.
enum class eElasticAudioType : int32_t {
    Slices = 0,  // loops with beat markers
    Rhythm = 1,
    Solo = 2,  // a single voice; preserves formants, like the next two
    Chords = 3,
    Drums = 4,
    Voice = 5,
    TunedVoice = 6
};

// The transposition from one key to another in semitones, in the direction that is shorter. A tritone goes down.
constexpr int32_t semitonesBetween(int32_t from, int32_t to)
{
    const int32_t up = ((to - from) % 12 + 12) % 12;
    return up < 6 ? up : up - 12;
}

class CElasticAudio {
public:
    static constexpr double kSlowest = 0.25;
    static constexpr double kFastest = 4;

    // For one or two channels. Returns null if the type is unknown.
    static std::unique_ptr<CElasticAudio> CreateElasticAudioObject(
        eElasticAudioType type, double sampleRate, int32_t channels = 2);
    ~CElasticAudio();

    void SetSpeed(double speed);
    void SetPitch(double semitones);

    // Delay in frames until a change of speed becomes audible.
    int32_t Latency() const { return m_latency; }
    // Requests that the source is at `position` (in frames since Begin()) after Latency() frames, and continues at
    // `speed`. Small deviations are corrected within a tenth of a second; for jumps call Begin() again.
    void Follow(double position, double speed);

    // Resets the player. The next sound starts with its first frame. Not real-time safe.
    template <typename Source>
    void Begin(Source&& source)
    {
        restart();
        while (m_toDrop > 0) {
            fill(source);
            drop();
        }
        fill(source);
    }

    template <typename Source>
    void Render(float* const* outputs, int32_t frames, Source&& source)
    {
        for (int32_t done = 0; done < frames;) {
            fill(source);
            done += retrieve(outputs, done, frames - done);
        }
    }

private:
    static constexpr int32_t kMostWanted = 512;

    CElasticAudio(int options, double sampleRate, int32_t channels);

    template <typename Source>
    void fill(Source& source)
    {
        while (const int32_t wanted = numWanted()) {
            source(m_inputs.data(), wanted);
            process(wanted);
        }
    }
    void restart();
    int32_t numWanted() const;
    void process(int32_t frames);
    void drop();
    int32_t retrieve(float* const* outputs, int32_t offset, int32_t frames);

    const int32_t m_channels;
    const double m_sampleRate;
    const std::unique_ptr<RubberBand::RubberBandStretcher> m_stretcher;
    std::vector<float> m_memory;
    std::array<float*, 2> m_inputs {};
    int32_t m_latency = 0;
    int32_t m_toDrop = 0;
    double m_speed = 1;
    int64_t m_taken = 0;       // frames read from the source
    int32_t m_window = 0;      // length of the stretcher's analysis window
    double m_windowScale = 1;  // source frames per frame of the window
    double m_position = 0;     // source position at the start of the last rendered sound plus Latency() frames
    int32_t m_made = 0;        // frames rendered of that sound
};
