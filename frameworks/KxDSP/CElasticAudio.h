// Plays a sound slower or faster at its own pitch, or higher and lower at its own speed:
//
//     const auto loop = CElasticAudio::CreateElasticAudioObject(eElasticAudioType::Rhythm, 48000);
//     const auto source = [&](float* const* channels, int32_t frames) { ... the frames that come next ... };
//     loop->Begin(source);                        // takes some milliseconds, so it is done before the loop plays
//     loop->SetSpeed(songTempo / loopTempo);      // before any block; nothing clicks
//     loop->Render(outputs, frames, source);      // the real-time thread: neither waits nor allocates
//
// A change is heard Latency() frames later. So a loop stays in time with a song that changes its tempo, or is moved,
// when it is told in each block where it is to be by then:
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

// What the sound is. The short ones keep beats sharp and cost a third of the others, which keep chords clear.
enum class eElasticAudioType : int32_t {
    Slices = 0,  // a loop that knows its beats
    Rhythm = 1,
    Solo = 2,  // one voice; its colour stays when its pitch is changed, as for the next two
    Chords = 3,
    Drums = 4,
    Voice = 5,
    TunedVoice = 6
};

// How far a sound has to be moved from one key to another, by the shorter way. Six semitones go down.
constexpr int32_t semitonesBetween(int32_t from, int32_t to)
{
    const int32_t up = ((to - from) % 12 + 12) % 12;
    return up < 6 ? up : up - 12;
}

class CElasticAudio {
public:
    static constexpr double kSlowest = 0.25;
    static constexpr double kFastest = 4;

    // With one or two channels. Null for a type that is not known.
    static std::unique_ptr<CElasticAudio> CreateElasticAudioObject(
        eElasticAudioType type, double sampleRate, int32_t channels = 2);
    ~CElasticAudio();

    void SetSpeed(double speed);
    void SetPitch(double semitones);

    // Frames from a change of speed until it is heard.
    int32_t Latency() const { return m_latency; }
    // Has the source be at `position`, in frames since Begin(), after Latency() frames, and go on at `speed` from
    // there. Small differences are made up within a tenth of a second; for a jump begin anew.
    void Follow(double position, double speed);

    // Forgets what has been played. What follows plays from its first frame on. Not real-time safe.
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
    int64_t m_taken = 0;       // of the source
    int32_t m_window = 0;      // what the stretcher looks at together,
    double m_windowScale = 1;  // and how much of the source a frame of it is
    double m_position = 0;     // of the source, Latency() frames after the sound that was made last begins
    int32_t m_made = 0;        // of that sound
};
