#include "frameworks/KxDSP/Loops/Playback.h"

#include <algorithm>
#include <cmath>
#include <filesystem>

#include "platform/base/HangingDisks.h"
#include "platform/base/MovedFiles.h"
#include "platform/base/WrappedPosition.h"

namespace {

std::span<const KxDSPControl> controls()
{
    static const auto& instance = *new std::vector([] {
        auto controls = LoopPlugIn::sharedControls(LoopPlugIn::Sync + 1);
        controls[LoopPlugIn::Metronome].isStored = true;
        controls[Playback::Cycle] = {"Cycle", "", "", KxDSPControl::Scale::Switch, 1, 0, 1, 0};
        controls[Playback::PreviousMarker] = LoopPlugIn::button("Previous Marker");
        controls[Playback::NextMarker] = LoopPlugIn::button("Next Marker");
        return controls;
    }());
    return instance;
}

constexpr double errorOfTempo = 0.15;  // of an outside clock, in BPM

// Below this level a sound can start or end without a fade.
constexpr float kAlmostSilent = 0.003F;
bool isAlmostSilent(const SoundStream::Frames& frames, int32_t at)
{
    return !frames.left || std::max(std::abs(frames.left[at]), std::abs(frames.right[at])) < kAlmostSilent;
}

// Adds frames of the sound, and moves the gain by `step` at each.
void mix(const SoundStream::Frames& sound, int32_t count, float& gain, float step, float* left, float* right)
{
    if (!sound.left) {
        gain = 0;
    } else if (gain == 1 && step > 0) {
        for (int32_t i = 0; i < count; ++i) {
            left[i] += sound.left[i];
            right[i] += sound.right[i];
        }
    } else {
        for (int32_t i = 0; i < count; ++i) {
            gain = std::clamp(gain + step, 0.0F, 1.0F);
            left[i] += sound.left[i] * gain;
            right[i] += sound.right[i] * gain;
        }
    }
}

// Where a missing file is now, if the user has chosen `chosen` in its place. Stems of several pieces often have the
// same names, as Kyrie/Click.wav and Sanctus/Click.wav. If both folders were moved, and the wrong one was chosen, the
// file is still in a folder of its own name nearby.
std::filesystem::path presentPlace(const std::filesystem::path& missing, const std::filesystem::path& chosen)
{
    auto end = missing.filename();
    auto folder = chosen.parent_path();
    for (auto former = missing.parent_path(); former.has_filename() && folder.has_filename();) {
        end = former.filename() / end;
        former = former.parent_path();
        folder = folder.parent_path();
        if (folder / end != chosen && isThere(folder / end))
            return folder / end;
    }
    return chosen;
}

// If the user has found a missing song in another folder, the other songs of the old folder are found there, too.
void rememberMovedFolder(const std::filesystem::path& former, const std::filesystem::path& chosen)
{
    if (former != chosen && former.has_filename() && former.filename() == chosen.filename()
        && !isThere(presentPath(former)))
        rememberMovedFile(former.parent_path(), presentPlace(former, chosen).parent_path());
}

// Returns where the marker at `frame` is in another version of the file.
std::optional<int64_t> sameMarker(const SoundStream& before, int64_t frame, const SoundStream& now)
{
    const auto marker = std::ranges::find(before.markers(), frame, &LoopView::Marker::frame);
    if (marker == before.markers().end())
        return std::nullopt;
    const auto same = std::ranges::find(now.markers(), marker->name, &LoopView::Marker::name);
    return same == now.markers().end() ? std::nullopt : std::optional(same->frame);
}

}  // namespace

Playback::Playback() : LoopPlugIn(kPlugInID, controls()), m_reading(new Reading {.view = view()}) {}

Playback::~Playback() = default;

// ---- The main thread -----------------------------------------------------------------------------------------------

void Playback::SetSampleRate(float rate)
{
    const bool isOther = rate != float(sampleRate());
    LoopPlugIn::SetSampleRate(rate);
    if (isOther && !m_path.empty())
        play(open(m_path));
}

std::vector<std::string> Playback::GetUsedFiles() const
{
    return m_path.empty() ? std::vector<std::string>() : std::vector {m_path};
}

int32_t Playback::SetUsedFiles(const std::vector<std::string>& paths)
{
    const std::string path = paths.empty() ? "" : paths.front();
    auto stream = path.empty() ? nullptr : open(path);
    if (!path.empty() && !stream)
        return -1;
    if (stream)
        rememberMovedFolder(m_path, path);
    if (std::exchange(m_path, path) != path)
        view()->wantedPosition = LoopView::kNowhere;
    else if (stream && view()->isPlaying)
        stream->readFrom(placeIn(*stream, view()->position));
    play(std::move(stream));
    return 0;
}

// Keeps the path of a missing file, as the file may be available next time.
void Playback::takeStoredFiles(const std::vector<std::string>& paths)
{
    const std::string path = paths.empty() ? "" : paths.front();
    if (path == m_path)
        return;
    if (SetUsedFiles(paths) == 0)
        return;
    m_path = path;
    play(nullptr);
    if (host())
        host()->SoundFileFails(path);
}

std::shared_ptr<SoundStream> Playback::open(const std::string& path)
{
    m_hasTriedCopy = false;
    auto stream = open(path, path);
    return stream ? stream : openCopy(path);
}

// If the song's disk was unplugged, a copy in the project's folder plays on. It keeps the path of the original, which
// is played again once it is back.
std::shared_ptr<SoundStream> Playback::openCopy(const std::string& path)
{
    const auto copy = std::exchange(m_hasTriedCopy, true) ? std::string() : copyOf(path);
    return copy.empty() ? nullptr : open(path, copy);
}

std::shared_ptr<SoundStream> Playback::open(const std::string& path, const std::string& source) const
{
    // While a new mix is being written, a copy plays on. The next start looks at the file again, as it may be whole
    // then.
    const auto before = m_stream.newest();
    const bool isAwaited = source != path && before && before->isGrowing();
    // A disk that hangs would hold up the main thread.
    const auto version =
        !isAwaited && isThere(presentPath(path)) ? SoundStream::Version::of(path) : SoundStream::Version();
    SoundStream::Source known {path, version, source != path};
    auto file = host() ? host()->OpenSoundFile(source, sampleRate()) : nullptr;
    if (!file || file->numFrames <= 0)
        return nullptr;
    auto stream = std::make_shared<SoundStream>(std::move(known), std::move(file), sampleRate());
    return stream->isReadable() ? stream : nullptr;
}

void Playback::play(std::shared_ptr<SoundStream> stream)
{
    {
        const std::lock_guard lock(m_reading->mutex);
        m_reading->stream = stream;
    }
    view()->length = stream ? stream->length() : 0;
    view()->setSound(stream ? LoopView::Sound {stream->overview(), stream->markers()} : LoopView::Sound());
    if (stream && !m_reader)
        m_reader = std::make_unique<ReadingThread>([reading = m_reading] { return reading->work(); });
    m_stream.replace(std::move(stream));
    if (m_reader)
        m_reader->wake();
}

void Playback::Idle()
{
    LoopPlugIn::Idle();
    m_stream.collect();
    tellFailures();
    if (m_reading->isOutdated.exchange(false) && !m_path.empty())
        openAgain();
    if (!m_isMissed.exchange(false) || m_path.empty())
        return;
    // Starts with the next call, when other songs that were started together with this one are open, too.
    if (m_stream.newest()) {
        moveControl(Play, 1);
    } else if (auto stream = open(m_path)) {
        play(std::move(stream));
        m_isMissed = true;
    }
}

// Somebody may be exporting a new mix over the file. Until that has come to the place that is played, what is in memory
// plays on, or a copy in the project's folder.
void Playback::openAgain()
{
    const auto before = m_stream.newest();
    const bool isGrowing = before && before->isGrowing();
    const int64_t place = view()->position;
    auto stream = open(m_path);
    const bool hasEnded = !stream || (stream->length() <= place && !beginsAnewIn(*stream, place));
    if (isGrowing && view()->isPlaying && hasEnded)
        stream = openCopy(m_path);
    if (!stream) {
        if (!isGrowing)
            host()->SoundFileFails(m_path);
        return;
    }
    stream->setGrowing(isGrowing);
    if (view()->isPlaying)
        stream->readFrom(placeIn(*stream, place));
    play(std::move(stream));
    request(HostRequest::FileHasChanged);
}

// Where a song goes on in another version of its file. If that is shorter, what has come to its end there ends.
int64_t Playback::placeIn(const SoundStream& version, int64_t place) const
{
    return beginsAnewIn(version, place) ? 0 : std::min(place, version.length() - 1);
}

// Whether the song was started behind the end of this version just now, as it was stopped there before. One that has
// played on from there keeps its place: somebody is exporting a new mix.
bool Playback::beginsAnewIn(const SoundStream& version, int64_t place) const
{
    constexpr double longestToNotice = 2;  // in seconds
    return m_startedAt >= version.length() && double(std::abs(place - m_startedAt)) < longestToNotice * sampleRate();
}

bool Playback::isReadAhead() const
{
    const auto stream = m_stream.newest();
    return !stream || stream->isReadAhead();
}

void Playback::tellFailures()
{
    std::vector<std::string> failures;
    {
        const std::lock_guard lock(m_reading->mutex);
        failures.swap(m_reading->failures);
    }
    for (const auto& path : failures) {
        if (auto copy = path == m_path ? openCopy(path) : nullptr)
            play(std::move(copy));
        else
            host()->SoundFileFails(path);
    }
}

bool Playback::Reading::work()
{
    std::shared_ptr<SoundStream> current;
    {
        const std::lock_guard lock(mutex);
        current = stream;
    }
    if (!current)
        return false;
    const auto fail = [&] {
        const std::lock_guard lock(mutex);
        failures.push_back(current->path());
    };
    if (mayHaveChanged.exchange(false)) {
        current->setGrowing(false);  // it may have been stopped long ago, while somebody was exporting a new mix
        if (current->isOutdated()) {
            isOutdated = true;
            return false;
        }
    }
    // Until the main thread has opened the file again, what is known of it does not count.
    switch (isOutdated ? SoundStream::Change::None : current->look()) {
    case SoundStream::Change::IsMissed: fail(); break;
    case SoundStream::Change::Written: isOutdated = true; break;
    case SoundStream::Change::None: break;
    }
    switch (current->work()) {
    case SoundStream::Work::MoreToDo: return true;
    case SoundStream::Work::OverviewComplete: ++view->bufferChanges; return true;
    case SoundStream::Work::FileFails:
        if (current->isGrowing())
            return true;  // look() sees to it
        if (current->isOutdated()) {
            if (!isOutdated.exchange(true))
                current->setGrowing(true);
            return false;
        }
        fail();
        return true;
    case SoundStream::Work::Done: break;
    }
    return false;
}

LoopPlugIn::Playing Playback::playing() const
{
    const Voice& voice = m_voices[Main];
    const int64_t frame = voice.stream ? voice.frame : m_rest;
    return {.isOn = isOn(Play),
        .isSounding = voice.stream || m_playsOn,
        .seconds = double(frame) / sampleRate(),
        .needsMetronome = m_needsMetronome,
        .tempo = m_tempoOfFile};
}

void Playback::playOn(const Playing& before)
{
    takeStream();
    m_needsMetronome = before.needsMetronome;
    SoundStream* stream = m_stream.current();
    if (!stream)
        return switchMetronome(false);
    m_rest = std::min(int64_t(std::lround(before.seconds * sampleRate())), stream->length() - 1);
    view()->position = m_rest;
    if (!before.isOn)
        return;
    SetControlValue(Play, 1);
    m_playsOn = before.isSounding;
    m_tempoOfFile = before.tempo;
    m_isRunning = true;
    if (stream->follow(m_rest, isOn(Cycle)))
        m_reader->wake();
}

KxDSPDataSource* Playback::MakeViewDataSource(int kind)
{
    return LoopView::makeSource(view(), KxDSPDataSourceType(kind));
}

// ---- The real-time thread ------------------------------------------------------------------------------------------

// The last output is discarded, so there is nothing to fade out.
void Playback::Prime()
{
    cancelCountIn();  // a count-in does not advance while bypassed; a new one starts later, as Play is still on
    m_voices[Ending] = {};
    m_voices[Main].gain = 0;
}

void Playback::Process(const KxDSPProcessRecord& block)
{
    float* left = block.outputs[0];
    float* right = block.outputs[1] ? block.outputs[1] : left;
    if (!left)
        return;
    std::fill_n(left, block.frames, 0.0F);
    std::fill_n(right, block.frames, 0.0F);

    beginBlock(block);

    // Each of these may jump, and only one sound at a time can fade out: the others wait until it has.
    const auto isFading = [this] { return m_voices[Ending].stream != nullptr; };
    if (!isFading())
        followSong(block.position);
    if (!isFading())
        takeStream();
    if (!isFading())
        obeyControls();
    keepTime(block.position);
    int32_t done = 0;
    if (const auto end = isHeldUp() ? std::nullopt : countIn(block.frames)) {
        render(left, right, 0, *end);
        done = *end;
        const int32_t position = advanced(block.position, done);
        if (m_joins)
            goToBar(song(position));
        start(position);
    }
    render(left, right, done, block.frames);
    applyLevel(left, right == left ? nullptr : right, block.frames);
    showPosition();
}

void Playback::takeStream()
{
    if (!m_stream.hasNews())
        return;
    const SoundStream* before = m_stream.current();
    m_stream.takeNews();
    const SoundStream* now = m_stream.current();
    const int64_t frame = m_voices[Main].stream ? m_voices[Main].frame : m_rest;
    const bool isSameFile = before && now && before->path() == now->path();
    if (!m_voices[Main].stream)
        m_startedAt = m_rest;
    const auto scaled = [&](int64_t place) {
        return int64_t(std::lround(double(place) / before->sampleRate() * now->sampleRate()));
    };
    m_startedAt = isSameFile ? scaled(m_startedAt) : 0;
    m_followed.reset();
    m_rest = isSameFile ? placeIn(*now, scaled(frame)) : 0;
    m_startedAt = std::min(m_startedAt.load(), m_rest);
    if (!m_voices[Main].stream) {
        if (isSameFile)
            m_rest = sameMarker(*before, frame, *now).value_or(m_rest);
        m_stream.letGoOfPrevious();
        return;
    }
    endVoice();
    if (now)
        beginVoice(m_rest);
    else
        songEnded(m_now);
    if (isSameFile)
        m_voices[Main].gain = 0;  // the same sound fades out
}

void Playback::endVoice()
{
    Voice& ending = m_voices[Ending];
    ending = std::exchange(m_voices[Main], {});
    ending.stream->keepEnding(ending.frame);
}

void Playback::beginVoice(int64_t frame)
{
    SoundStream* stream = m_stream.current();
    Voice& voice = m_voices[Main];
    voice = {stream, frame, 0};
    // The file's own beginning is played as it is: it can be a drum hit, whose first milliseconds are the loudest.
    if (frame == 0 || isAlmostSilent(stream->frames(frame, Main), 0))
        voice.gain = 1;
    if (stream->follow(frame, isOn(Cycle)))
        m_reader->wake();
    ++view()->transportChanges;
}

void Playback::obeyControls()
{
    // The same press may also return to the start. That must not be heard, so the song ends before.
    if (!isOn(Play) && isPressWhole())
        stop();
    const bool plays = m_voices[Main].stream;
    if (const auto frame = wantedFrame()) {
        const int64_t before = std::exchange(m_rest, *frame);
        m_joins = follows(song(m_now));
        if (plays && m_joins) {
            waitForBar(m_now);  // plays on until then
            return;
        }
        m_firstBeat = 0;
        if (plays) {
            endVoice();
            beginVoice(*frame);
            return;
        }
        if (!m_joins && !areWholeBars(*frame - before, asLeader(song(m_now))))
            cancelCountIn();  // it leads to the former place in the bar, and begins anew
        m_reading->mayHaveChanged = true;  // a new mix can have its markers elsewhere
        m_reader->wake();
        ++view()->transportChanges;
    }
    const bool shouldPlay = isOn(Play);
    if (!isPressWhole())
        return;
    if (!plays && !m_joins && waitsForEndedSong())
        cancelCountIn();
    if (shouldPlay && !plays && !isCountingIn()) {
        if (!m_stream.current()) {
            moveControl(Play, 0);
            m_isMissed = true;
        } else {
            wantStart();
        }
    }
    m_isRunning = isOn(Play) || m_voices[Ending].stream;
}

void Playback::stop()
{
    const bool isAboutToJump = isCountingIn();
    cancelCountIn();
    if (!m_voices[Main].stream)
        return;
    if (!isAboutToJump)
        m_rest = m_voices[Main].frame;
    endVoice();
    songEnded(m_now);
    ++view()->transportChanges;
}

void Playback::wantStart()
{
    if (std::exchange(m_playsOn, false)) {
        m_joins = true;  // unless it leads
        return start(m_now);
    }
    if (KxDSPSongClock* clock = songClock()) {
        if (isOn(Sync) && clock->returnsToOutside())
            return;
        // The count-in needs the song's tempo, too, unless it waits for a clock that already plays.
        const auto before = song(m_now);
        if (movesClock(before) || (isOn(CountIn) && !before.isPlaying))
            clock->returnToTempoOfPatch();
    }
    const auto now = song(m_now);
    const auto leading = asLeader(now);
    m_firstBeat = 0;
    m_tempoOfFile = leading.tempo;
    m_joins = follows(now);
    m_joinsOutside = m_joins && now.followsOutside;
    if (m_joins)
        songClock()->leadNext(host());  // the present leader may end before the bar
    if (isOn(CountIn))
        beginCountIn(m_now, isOn(Sync) && !m_joins, beatAt(m_rest, leading));
    else if (m_joins)
        waitForBar(m_now);
    else
        start(m_now);
}

// A clock that this song does not lead does not take its beat, so the song goes back to the beginning of the bar in
// which it stands. If the clock's bar began audibly earlier, the song leaves out as much.
void Playback::goToBar(const KxDSPSongPosition& now)
{
    constexpr double almostThere = 0.02;  // in bars
    const double length = framesPerBar(now, sampleRate());
    const double known = m_rest > 0 ? double(knownBar(now)) : 0;
    const double bars = (double(m_rest) - known) / length;
    // A marker that can be a bar is one.
    const double error = now.followsOutside ? std::abs(bars) * errorOfTempo / now.tempo : 0;
    const double inBar = bars - std::floor(bars + almostThere + error);
    if (std::abs(inBar) > error)
        m_rest -= std::llround(inBar * length);
    m_rest = std::max<int64_t>(m_rest + wayToSong(0, 0, true, now), 0);
}

// Returns the frame at which the last bar began in which the song has followed another machine. Bars that are counted
// from the beginning of the file are off later on, as that machine's tempo is only measured. Returns 0 if the song was
// off its own bars, as in another tempo.
int64_t Playback::knownBar(const KxDSPSongPosition& now) const
{
    if (!now.followsOutside || !m_followed)
        return 0;
    const double length = framesPerBar(now, sampleRate());
    const double bar = double(m_followed->frame) - std::fmod(m_followed->beat / now.beatsPerBar, 1) * length;
    return std::abs(std::remainder(bar, length)) < bar * errorOfTempo / now.tempo ? std::llround(bar) : 0;
}

void Playback::start(int32_t position)
{
    if (!m_stream.current())
        return;
    KxDSPSongClock* clock = songClock();
    switchMetronome(isOn(Metronome));
    if (const auto now = song(position); clock && movesClock(now)) {
        const bool joins = follows(now);
        const bool leads = m_joins && now.isPlaying && now.leader == host();
        if (joins || leads)
            countFrom(now, m_rest);
        if (joins || (m_joins && now.isPlaying && !leads))  // another song may have begun while it waited
            clock->leadNext(host());
        else
            clock->lead(host(), position, beatAt(m_rest, asLeader(now)));
        m_lead = Lead::Wanted;
    }
    if (m_voices[Main].stream)  // a jump that has waited for the bar
        endVoice();
    m_reading->mayHaveChanged = true;
    m_startedAt = m_rest;
    m_followed.reset();
    beginVoice(m_rest);
    m_reader->wake();
}

void Playback::songEnded(int32_t position)
{
    m_lead = Lead::None;
    if (KxDSPSongClock* clock = songClock())
        clock->endLead(host(), position);
    switchMetronome(false);
}

// The click ends with the song, unless another one needs it, too.
void Playback::switchMetronome(bool isOn)
{
    KxDSPSongClock* clock = songClock();
    if (clock && std::exchange(m_needsMetronome, isOn) != isOn && clock->songNeedsMetronome(isOn))
        request(isOn ? HostRequest::MetronomeOn : HostRequest::MetronomeOff);
}

// ---- The song's time

double Playback::beatAt(int64_t frame, const KxDSPSongPosition& song) const
{
    return m_firstBeat + double(frame) / sampleRate() * song.beatsPerSecond();
}

// Without Sync, a song leaves the clock alone, unless only its own metronome needs that. Another song that leads gets
// back a clock that was stopped.
bool Playback::movesClock(const KxDSPSongPosition& song) const
{
    const bool isOnlyOne = song.leader ? song.leader == host() : !song.isPlaying;
    return isOn(Sync) || (isOn(Metronome) && isOnlyOne);
}

// Whether the beat comes from elsewhere: from an outside clock, or for a loop from a song in its tempo.
bool Playback::follows(const KxDSPSongPosition& song) const
{
    constexpr double sameTempo = 0.05;
    if (!isOn(Sync) || !song.isPlaying)
        return false;
    return song.followsOutside
        || (isOn(Cycle) && song.leader != host() && std::abs(song.tempo - m_tempoOfFile) < sameTempo);
}

// A song that waits for the bar of an outside clock does not begin without it if that is stopped meanwhile.
bool Playback::isHeldUp() const
{
    return m_joinsOutside && isCountingIn() && !m_voices[Main].stream && !song(m_now).isPlaying;
}

// Gives the file the beats that the song has now, so that the song runs on when this file leads it.
void Playback::countFrom(const KxDSPSongPosition& now, int64_t frame)
{
    m_firstBeat = 0;
    m_firstBeat = std::round(now.beats - beatAt(frame, now));
}

// What follows moves to the bars of the song when that has started or jumped, and a loop also at its end.
void Playback::followSong(int32_t position)
{
    const auto now = song(position);
    const bool cycles = isOn(Cycle);
    const Voice voice = m_voices[Main];
    const int64_t length = voice.stream ? voice.stream->length() : 0;
    if (!follows(now))
        return;
    const bool hasJumped = songHasJumped(now);
    if (isCountingIn()) {
        if (hasJumped)
            waitForBar(position);
        return;
    }
    if (!voice.stream)
        return;
    const int64_t bar = cycles ? 0 : knownBar(now);
    int64_t frame = voice.frame + wayToSong(voice.frame - bar, cycles ? length : 0, hasJumped, now);
    if (cycles)
        frame = (frame + length) % length;
    else if (frame < 0)  // the clock's bar began before the song
        frame += std::llround(framesPerBar(now, sampleRate()));
    if (frame < 0 || frame >= length)
        frame = voice.frame;
    m_followed = {frame, now.beats};
    countFrom(now, frame);
    if (frame != voice.frame) {
        endVoice();
        beginVoice(frame);
    }
}

// While the song leads, the clock's beat is that of the file, whatever has moved one of them: a jump, another tempo, or
// the user, who has stopped and started the clock.
void Playback::keepTime(int32_t position)
{
    const Voice& voice = m_voices[Main];
    KxDSPSongClock* clock = songClock();
    if (voice.stream)
        switchMetronome(isOn(Metronome));
    const auto now = song(position);
    if (!clock || !voice.stream || !movesClock(now))
        return;
    if (m_lead == Lead::None) {
        if (isOn(Metronome) && !now.isPlaying) {
            clock->lead(host(), position, beatAt(voice.frame, asLeader(now)));
            m_lead = Lead::Wanted;
        }
        return;
    }
    if (now.leader == host())
        m_lead = Lead::Has;
    else if (m_lead == Lead::Has)
        m_lead = Lead::Wanted;  // another song has taken it, but may end first
    if (m_lead != Lead::Has || !now.isPlaying)
        return;
    m_tempoOfFile = now.tempo;
    const double beat = beatAt(voice.frame, now);
    const double framesOff = (beat - now.beats) / now.beatsPerSecond() * sampleRate();
    if (std::abs(framesOff) > 0.5)
        clock->lead(host(), position, beat);
}

// A loop of whole beats lets the song's time run on; any other begins it anew.
void Playback::passSeam(int32_t position)
{
    constexpr double wholeBeats = 0.003;  // in seconds, that each repetition may be off
    auto now = song(position);
    now.tempo = m_tempoOfFile;  // another song may lead
    const double beats = beatAt(m_voices[Main].stream->length(), now);
    const double whole = std::round(beats);
    m_firstBeat = std::abs(beats - whole) < wholeBeats * now.beatsPerSecond() ? whole : 0;
    keepTime(position);
}

std::optional<int64_t> Playback::wantedFrame()
{
    const SoundStream* stream = m_stream.current();
    std::optional<int64_t> frame;
    if (const int64_t wanted = view()->wantedPosition.exchange(LoopView::kNowhere); wanted != LoopView::kNowhere)
        frame = wanted;
    for (const bool isNext : {false, true}) {
        if (takePress(isNext ? NextMarker : PreviousMarker))
            frame = markerBeside(isNext);
    }
    if (takePress(ReturnToStart))
        frame = 0;
    return stream && frame && *frame < stream->length() ? frame : std::nullopt;
}

// Skips a marker that was passed very recently; otherwise repeated jumps back would always return to it.
std::optional<int64_t> Playback::markerBeside(bool isNext) const
{
    constexpr double justPassed = 0.5;
    const SoundStream* stream = m_stream.current();
    const bool plays = m_voices[Main].stream;
    const int64_t now = plays && !isCountingIn() ? m_voices[Main].frame : m_rest;
    std::optional<int64_t> found;
    if (!stream)
        return found;
    if (!isNext)
        found = 0;
    for (const auto& marker : stream->markers()) {
        if (isNext && marker.frame > now)
            return marker.frame;
        if (!isNext && marker.frame < now - (plays ? int64_t(justPassed * sampleRate()) : 0))
            found = marker.frame;
    }
    return found;
}

void Playback::render(float* left, float* right, int32_t from, int32_t to)
{
    for (const size_t number : {Ending, Main}) {
        for (int32_t done = from; done < to && m_voices[number].stream;)
            done += renderPiece(number, left + done, right + done, to - done, advanced(m_now, done));
    }
}

// Renders frames within one block of the stream, and returns their number.
int32_t Playback::renderPiece(size_t number, float* left, float* right, int32_t frames, int32_t position)
{
    Voice& voice = m_voices[number];
    SoundStream& stream = *voice.stream;
    const auto fade = int32_t(kDeclickSeconds * sampleRate());
    const bool cycles = isOn(Cycle);
    const auto sound = stream.frames(voice.frame, int(number));
    int32_t count = std::min(sound.count, frames);

    // Checks what follows this block: before missing data, and before an end that is not silent, fades out.
    const int64_t next = voice.frame + sound.count;
    const bool isLast = next == stream.length() && !cycles;
    const bool breaksOff =
        isLast ? !isAlmostSilent(sound, sound.count - 1) : !stream.has(next == stream.length() ? 0 : next);
    float step = float(1) / float(fade);
    if (number == Ending) {
        step = -std::max(step, breaksOff ? voice.gain / float(sound.count) : 0);
    } else if (breaksOff) {
        if (sound.count > fade)
            count = std::min(count, sound.count - fade);
        else
            step = -voice.gain / float(sound.count);
    }

    mix(sound, count, voice.gain, step, left, right);
    voice.frame += count;
    if (number == Ending) {
        if (voice.gain == 0 || (voice.frame >= stream.length() && !cycles)) {
            stream.letGo(Ending);
            voice = {};
            m_stream.letGoOfPrevious();
        }
    } else if (voice.frame >= stream.length() && !cycles && !stream.isGrowing()) {
        stream.letGo(Main);
        voice = {};
        m_rest = 0;
        moveControl(Play, 0);
        m_isRunning = false;
        songEnded(advanced(position, count));
        ++view()->transportChanges;
        return frames;
    }
    if (voice.stream && voice.frame >= stream.length() && cycles) {
        voice.frame = 0;
        if (number == Main)
            passSeam(advanced(position, count));
    }
    return count;
}

void Playback::showPosition()
{
    const Voice& voice = m_voices[Main];
    if (voice.stream && voice.stream->follow(voice.frame, isOn(Cycle)))
        m_reader->wake();
    view()->position = voice.stream ? voice.frame : m_rest;
    view()->setPlaying(voice.stream);
}
