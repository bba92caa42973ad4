/*
 * Opens a sound file on a helper thread with a time limit and plays it through CElasticAudio,
 * which fetches file frames by calling read(). open() builds the File that all voices of it share,
 * and again() adds a voice to it. On the real-time thread, start() notes the song's position, and
 * each render() compares the position with the expected one, to keep the loop on the beat or let
 * it run freely at the song's speed. Files without a tempo play once and end when their tail is
 * used up.
 */
#include "pelionpro/core/Audition/LoopVoice.h"

#include <algorithm>
#include <cmath>
#include <thread>

#include "kxaudioengine/Engine/PlugIns/PlugInSoundFiles.h"
#include "kxloopmanagement/loop/ReadLoopFile.h"
#include "kxloopmanagement/ztcore/CException.h"
#include "pelionpro/core/Audition/PnAudition.h"
#include "platform/base/Semaphore.h"

namespace pelion {

namespace {

int32_t semitonesTo(int32_t key, int32_t rootNote)
{
    // Without a known root note there is nothing to transpose from, so the pitch stays as it is.
    if (key == PnAuditionKey::Original || rootNote <= 0)
        return 0;
    return semitonesBetween(rootNote, key == PnAuditionKey::Project ? kPnProjectKey : key);
}

}  // namespace

// Sound files without loop information have no tempo and root note.
LoopVoice::Facts LoopVoice::factsOf(const std::string& path)
{
    try {
        const auto file = loop::readLoopFile(path);
        const auto& numbers = file.additionalFileInfo;
        // Six beats of 6/8 are 6 * 4 / 8 = 3 quarters. A bottom number of 0 counts as 1, which
        // avoids a division by zero.
        const double quarters =
            numbers.tempo > 0 ? numbers.numberOfBeats * 4.0 / std::max<int>(file.timeSignature.bottomNumber, 1) : 0;
        return {quarters, numbers.rootNote};
    } catch (const ztcore::CException&) {
        // The file can still be played, but only once and without transposition.
        return {};
    }
}

// Data of the thread that opens a file. The thread can outlive the request.
struct LoopVoice::Opening {
    void run(const std::string& path, double sampleRate)
    {
        if (auto file = openSoundFile(path, sampleRate)) {
            stream = std::make_shared<SoundStream>(SoundStream::Source {path}, std::move(file), sampleRate, false);
            facts = factsOf(path);
            stream->follow(0, facts.quarters > 0);
            // Ends when enough is buffered, when there is no more to read, or when reading fails.
            while (!stream->isReadAhead() && stream->work() == SoundStream::Work::MoreToDo) {}
        }
        // Posted on failure, too; otherwise open() would wait its full second for a file that is
        // no sound file.
        hasEnded.post();
    }

    std::shared_ptr<SoundStream> stream;  // null if the file is not a sound file
    Facts facts;
    Semaphore hasEnded;
};

std::shared_ptr<LoopVoice> LoopVoice::open(
    const std::string& path, int32_t key, double sampleRate, double bpm, bool& isTooSlow)
{
    constexpr uint64_t patience = 1'000'000;  // in microseconds; blocks the main thread
    const auto opening = std::make_shared<Opening>();
    // The lambda copies the path and the shared pointer, so the thread can go on after open() has
    // given up and returned.
    std::thread thread([=] { opening->run(path, sampleRate); });
    isTooSlow = !opening->hasEnded.waitFor(patience);
    if (isTooSlow) {
        thread.detach();
        return nullptr;
    }
    thread.join();
    if (!opening->stream || !opening->stream->isReadable())
        return nullptr;
    // The reader's thread is created only after the opening thread was joined, so the two never
    // call work() on the stream at the same time.
    const File file {opening->stream, opening->facts, std::make_shared<LoopReader>(opening->stream), sampleRate};
    return std::shared_ptr<LoopVoice>(new LoopVoice(file, 0, key, bpm));
}

std::shared_ptr<LoopVoice> LoopVoice::again(int32_t key, double bpm) const
{
    // The voice number alternates between 0 and 1, so the new voice does not share the number of
    // the one it was made from.
    return std::shared_ptr<LoopVoice>(new LoopVoice(m_file, 1 - m_voice, key, bpm));
}

LoopVoice::LoopVoice(const File& file, int voice, int32_t key, double bpm)
    : m_file(file),
      m_voice(voice),
      m_framesPerQuarter(file.facts.quarters > 0 ? double(file.stream->length()) / file.facts.quarters : 0),
      // The other types would take up to half of a short device period.
      m_elastic(CElasticAudio::CreateElasticAudioObject(eElasticAudioType::Rhythm, file.sampleRate))
{
    m_elastic->SetPitch(semitonesTo(key, file.facts.rootNote));
    // A loop of 176400 frames and 8 quarters has 22050 frames per quarter; at 90 bpm and 44100 Hz,
    // its speed is 22050 * 90 / 60 / 44100 = 0.75.
    m_elastic->SetSpeed(isLoop() ? m_framesPerQuarter * bpm / 60 / file.sampleRate : 1);
    m_tail = 2 * m_elastic->Latency();  // the maximum number of frames that it reads ahead
    m_elastic->Begin([this](float* const* channels, int32_t frames) { read(channels, frames); });
}

// ---- The real-time thread ------------------------------------------------------------------------------------------

void LoopVoice::start(const SongMoment& now)
{
    // If the song stands still, m_startedAt stays empty and the loop runs off the beat from the
    // beginning.
    if (now.isPlaying && isLoop())
        m_startedAt = now.quarters;
    m_expected = now.quarters;
}

void LoopVoice::render(float* const* outputs, int32_t frames, const SongMoment& now)
{
    const auto source = [this](float* const* channels, int32_t count) { read(channels, count); };
    if (isLoop()) {
        constexpr double kJump = 0.02;  // in quarters; the delay after a tempo change is shorter
        // Once reset, only another start() sets it again. At 120 bpm, the limit of 0.02 quarters
        // is 10 ms.
        if (!now.isPlaying || std::abs(now.quarters - m_expected) > kJump)
            m_startedAt.reset();
        const double speed = now.quartersPerFrame * m_framesPerQuarter;
        // The target is where the file should be one latency from now, because what is fed in now
        // is heard later. It counts on through all repetitions, unlike m_frame, which wraps.
        if (m_startedAt)
            m_elastic->Follow((now.after(m_elastic->Latency()).quarters - *m_startedAt) * m_framesPerQuarter, speed);
        else
            m_elastic->SetSpeed(speed);
        m_expected = now.after(frames).quarters;
    } else if (m_frame == m_file.stream->length()) {
        // Counts down while read() supplies silence, which pushes out the sound still held by
        // m_elastic.
        m_tail = std::max(m_tail - frames, 0);
    }
    m_elastic->Render(outputs, frames, source);
}

void LoopVoice::read(float* const* channels, int32_t frames)
{
    auto& stream = *m_file.stream;
    for (int32_t done = 0; done < frames;) {
        if (m_frame == stream.length() && isLoop())
            m_frame = 0;
        const int32_t left = frames - done;
        // Past the end of a file that does not repeat, a Frames with only a count stands for
        // silence.
        const auto sound =
            m_frame < stream.length() ? stream.frames(m_frame, m_voice) : SoundStream::Frames {.count = left};
        const int32_t count = std::min(sound.count, left);
        for (const auto& [from, to] : {std::pair(sound.left, channels[0]), std::pair(sound.right, channels[1])}) {
            if (from)
                std::copy_n(from, count, to + done);
            else
                std::fill_n(to + done, count, 0.0F);
        }
        m_frame = std::min(m_frame + count, stream.length());
        done += count;
    }
}

}  // namespace pelion
