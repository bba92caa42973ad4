// A loop as it is heard: read ahead from its file, in the song's tempo and in the wanted key. The main thread makes it,
// and one playing thread has it then.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "frameworks/KxDSP/CElasticAudio.h"
#include "frameworks/KxDSP/Loops/SoundStream.h"
#include "pelionpro/core/Audition/LoopReader.h"

namespace pelion {

// The song at one frame of the sound. It goes on by the quarter, also where its tempo changes.
struct SongMoment {
    bool isPlaying = false;
    double quarters = 0;  // from its start
    double quartersPerFrame = 0;

    SongMoment after(int32_t frames) const
    {
        return {isPlaying, quarters + frames * quartersPerFrame, quartersPerFrame};
    }
};

class LoopVoice {
public:
    // Reads the file's beginning, so that it can be played at once. Null when it cannot be played, or, with `isTooSlow`
    // set, when its disk takes too long. The key is a PnAuditionKey.
    static std::shared_ptr<LoopVoice> open(
        const std::string& path, int32_t key, double sampleRate, double bpm, bool& isTooSlow);
    // The same file from its beginning, which is in memory: the disk is not waited for. Two can be heard at a time.
    std::shared_ptr<LoopVoice> again(int32_t key, double bpm) const;

    // Its file could not be read on. Any thread.
    bool hasFailed() const { return m_file.reader->hasFailed(); }

    // ---- The playing thread

    // From the next frame on; `now` is the song there.
    void start(const SongMoment& now);
    // The next frames. There are at most kMostFrames of them.
    static constexpr int32_t kMostFrames = 256;
    void render(float* const* outputs, int32_t frames, const SongMoment& now);

    // Its beats are those of the song; no longer when that has jumped, or was started or stopped.
    bool isOnBeat() const { return m_startedAt.has_value(); }
    // What is no loop has no tempo, and is heard once.
    bool isLoop() const { return m_framesPerQuarter > 0; }
    bool hasEnded() const { return m_tail == 0; }
    // Has fetched what comes next.
    void readOn()
    {
        if (m_file.stream->follow(m_frame, isLoop()))
            m_file.reader->wake();
    }
    // Another one takes over, and this one fades out. It reads on no more.
    void end() { m_file.stream->keepEnding(m_frame); }

private:
    struct Facts {
        double quarters = 0;   // the loop's length; 0 for what has no tempo
        int32_t rootNote = 0;  // a MIDI note; 0 for none
    };
    static Facts factsOf(const std::string& path);
    // Open, and read on.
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
    const int m_voice;                // of the stream
    const double m_framesPerQuarter;  // of the file; 0 for what has no tempo
    const std::unique_ptr<CElasticAudio> m_elastic;
    int64_t m_frame = 0;                // where it reads on
    int32_t m_tail;                     // frames until it has ended, once all is read
    std::optional<double> m_startedAt;  // quarters of the song
    double m_expected = 0;              // and where that is to be next
};

}  // namespace pelion
