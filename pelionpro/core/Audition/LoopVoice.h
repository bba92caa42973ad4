// One playing loop: read ahead from its file, stretched to the song's tempo and transposed to the requested key.
// Created on the main thread, then used by one real-time thread.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "frameworks/KxDSP/CElasticAudio.h"
#include "frameworks/KxDSP/Loops/SoundStream.h"
#include "pelionpro/core/Audition/LoopReader.h"

namespace pelion {

// The song's position and speed at one frame, in quarter notes, so that it stays valid when the tempo changes.
struct SongMoment {
    bool isPlaying = false;
    double quarters = 0;  // since the start of the song
    double quartersPerFrame = 0;

    SongMoment after(int32_t frames) const
    {
        return {isPlaying, quarters + frames * quartersPerFrame, quartersPerFrame};
    }
};

class LoopVoice {
public:
    // Opens the file and buffers its beginning, so that it can be played at once. Returns null if it cannot be played,
    // or if the disk is too slow (then `isTooSlow` is set). `key` is a PnAuditionKey.
    static std::shared_ptr<LoopVoice> open(
        const std::string& path, int32_t key, double sampleRate, double bpm, bool& isTooSlow);
    // Restarts the same file from its buffered beginning, without waiting for the disk. At most two voices of a file
    // can play at a time.
    std::shared_ptr<LoopVoice> again(int32_t key, double bpm) const;

    // True if reading the file has failed. Thread-safe.
    bool hasFailed() const { return m_file.reader->hasFailed(); }

    // ---- Real-time thread

    // Starts with the next frame; `now` is the song's position there.
    void start(const SongMoment& now);
    // Renders the next frames, at most kMostFrames.
    static constexpr int32_t kMostFrames = 256;
    void render(float* const* outputs, int32_t frames, const SongMoment& now);

    // True while the loop is in sync with the song's beats. Becomes false when the song jumps, starts or stops.
    bool isOnBeat() const { return m_startedAt.has_value(); }
    // False for files without a tempo, which are played only once.
    bool isLoop() const { return m_framesPerQuarter > 0; }
    bool hasEnded() const { return m_tail == 0; }
    // Prefetches the next data.
    void readOn()
    {
        if (m_file.stream->follow(m_frame, isLoop()))
            m_file.reader->wake();
    }
    // Stops reading; the buffered rest is used to fade out.
    void end() { m_file.stream->keepEnding(m_frame); }

private:
    struct Facts {
        double quarters = 0;   // length of the loop; 0: no tempo
        int32_t rootNote = 0;  // MIDI note; 0: unknown
    };
    static Facts factsOf(const std::string& path);
    // An open file with its reading thread.
    struct File {
        std::shared_ptr<SoundStream> stream;
        Facts facts;
        std::shared_ptr<LoopReader> reader;
        double sampleRate = 0;
    };
    struct Opening;

    LoopVoice(const File& file, int voice, int32_t key, double bpm);

    void read(float* const* channels, int32_t frames);

    const File m_file;
    const int m_voice;                // voice number in the stream
    const double m_framesPerQuarter;  // in the file; 0: no tempo
    const std::unique_ptr<CElasticAudio> m_elastic;
    int64_t m_frame = 0;                // next frame to read
    int32_t m_tail;                     // frames left to play after the end of the file was read
    std::optional<double> m_startedAt;  // song position of the start, in quarter notes
    double m_expected = 0;              // expected song position at the next block
};

}  // namespace pelion
