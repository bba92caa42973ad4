#include "frameworks/KxDSP/Loops/Loopback.h"

#include <algorithm>
#include <cmath>

#include "frameworks/KxDSP/Loops/Press.h"
#include "platform/base/SpareMemory.h"
#include "platform/base/WrappedPosition.h"

namespace {

constexpr double kLowestTempo = 40;
constexpr double kHighestTempo = 240;
constexpr double kUsualTempo = 105;
constexpr double kSecondsAhead = 4;
constexpr double kMostQuarters = Tape::kMostSeconds * kHighestTempo / 60;
constexpr double kLatestPress = 0.15;  // in seconds; Record is still meant for the bar that has just begun
constexpr double kShortestLoop = 0.25;  // in seconds; a shorter first take is a switch that was pressed twice

int64_t wrapped(int64_t frame, int64_t length) { return (frame % length + length) % length; }

std::span<const KxDSPControl> controls()
{
    static const auto& instance = *new std::vector([] {
        using Scale = KxDSPControl::Scale;
        auto controls = LoopPlugIn::sharedControls(Loopback::Begin + 1);
        controls[Loopback::Record] = {"Record", "", "", Scale::Switch, 1, 0, 1, 0, 0, false};
        controls[Loopback::Clear] = LoopPlugIn::button("Clear");
        controls[LoopPlugIn::Tempo] = {
            "Tempo", "", "BPM", Scale::Linear, 2'000'000, kLowestTempo, kHighestTempo, 120, ControlFlag::ReadOnly};
        controls[Loopback::Begin] = {"Begin", "", "Beats", Scale::Linear, 240'000'000, 0, kMostQuarters, 0,
            ControlFlag::Hidden | ControlFlag::ReadOnly};
        return controls;
    }());
    return instance;
}

}  // namespace

Loopback::Loopback() : LoopPlugIn(kPlugInID, controls()) { makeRoomForLatest(); }

Loopback::~Loopback()
{
    m_ends = true;
    m_needsRoom.post();
    if (m_grower.joinable())
        m_grower.join();
}

TAudioBusFormat Loopback::GetInputBusFormat(int32_t configuration, int32_t bus) const
{
    return GetOutputBusFormat(configuration, bus);
}

TAudioBusFormat Loopback::GetOutputBusFormat(int32_t configuration, int32_t) const
{
    return configuration == 0 ? kBusMono : kBusStereo;
}

void Loopback::SetControlValue(int32_t control, int32_t value)
{
    if (control == Record || control == Play)
        m_frameOfPress = FrameOfValues::current();
    LoopPlugIn::SetControlValue(control, value);
}

// ---- The main thread -----------------------------------------------------------------------------------------------

void Loopback::SetSampleRate(float rate)
{
    const bool isOther = rate != float(sampleRate());
    if (isOther)
        Stop();
    const auto files = isOther ? filesToStore() : std::vector<std::string>();
    LoopPlugIn::SetSampleRate(rate);
    if (isOther)
        makeRoomForLatest();
    const auto before = m_tape.newest();
    if (!isOther || (files.empty() && !before))
        return;
    const bool isStored = !files.empty() && m_storedTakes == m_takes;
    auto tape = isStored ? read(files.front()) : nullptr;
    // If the file cannot be read, or was never written because the disk was full, convert the tape in memory.
    if (!tape && before && before->length > 0)
        tape = before->atRate(sampleRate());
    use(std::move(tape));
}

void Loopback::makeRoomForLatest()
{
    m_numLatest = 0;
    for (auto& side : m_latest)
        side.assign(size_t(std::ceil(kLatestPress * sampleRate())), 0);
}

int32_t Loopback::Start()
{
    if (!m_tape.newest())
        use(std::make_shared<Tape>(sampleRate()));
    if (!m_grower.joinable())
        m_grower = std::thread([this] { growTape(); });
    return 0;
}

// If the first take is still being recorded, it becomes the loop with its current length.
void Loopback::Stop()
{
    const Head& head = m_heads[Main];
    const bool isFirst = m_take == Take::First && head.frame > 0;
    if (isFirst) {
        const int64_t fade = std::min(int64_t(kDeclickSeconds * sampleRate()), head.frame);
        for (int64_t i = 1; i <= fade; ++i) {
            const auto end = tape()->at(head.frame - i);
            const float gain = float(i) / float(fade);
            Tape::write(*end.left, *end.left * gain);
            Tape::write(*end.right, *end.right * gain);
        }
        tape()->length = head.frame;
    }
    if (isFirst || head.hasRecorded || m_heads[Ending].hasRecorded)
        tapeChanged();
    forgetTake();
    m_heads = {};
    m_rest.reset();
    m_tape.letGoOfPrevious();
}

void Loopback::use(std::shared_ptr<Tape> tape)
{
    if (!tape)
        tape = std::make_shared<Tape>(sampleRate());
    tape->growTo(int64_t(kSecondsAhead * sampleRate()));
    view()->length = tape->length.load();
    view()->setSound({tape->overview(), {}});
    {
        const std::lock_guard lock(m_mutex);
        m_tapeToGrow = tape;
    }
    m_wantedRoom = 0;
    m_tape.replace(std::move(tape));
}

bool Loopback::isReadAhead() const
{
    const auto tape = m_tape.newest();
    return !tape || tape->room() >= std::min(m_wantedRoom.load(), tape->capacity());
}

void Loopback::growTape()
{
    while (!m_ends) {
        m_needsRoom.wait();
        std::shared_ptr<Tape> tape;
        {
            const std::lock_guard lock(m_mutex);
            tape = m_tapeToGrow;
        }
        if (!tape)
            continue;
        if (hasSpareMemory((m_wantedRoom - tape->room()) * int64_t(2 * sizeof(float))))
            tape->growTo(m_wantedRoom);
        else
            m_wantedRoom = tape->room();  // the take ends there
    }
}

void Loopback::Idle()
{
    LoopPlugIn::Idle();
    m_tape.collect();
    // Neither a loop that was cleared nor one that is being recorded gives way.
    const bool isMissed = m_isMissed.exchange(false) && !m_path.empty();
    const auto isWanted = [&] { return m_tape.newest()->length == 0 && m_takes == m_storedTakes && !isOn(Record); };
    if (!isMissed || !isWanted())
        return;
    if (auto tape = read(m_path); tape && isWanted()) {
        use(std::move(tape));
        moveControl(Play, 1);
    }
}

std::vector<std::string> Loopback::filesToStore() const
{
    const auto tape = m_tape.newest();
    const int64_t length = tape ? tape->length.load() : 0;
    const uint32_t takes = m_takes;
    if (length > 0 && takes != m_storedTakes && host()) {
        const auto path = host()->WriteSoundFile(tape->sampleRate, m_channels, length,
            [&](int64_t start, std::span<float> samples) { tape->copy(start, m_channels, samples); });
        if (!path.empty()) {
            m_path = path;
            m_storedTakes = takes;
        } else {
            host()->SoundFileFails("");
        }
    }
    // If the file could not be read, keep its path for the next attempt.
    const bool isCleared = length == 0 && takes != m_storedTakes;
    if (m_path.empty() || isCleared)
        return {};
    if (host())
        host()->SoundFileIsStored(m_path);
    return {m_path};
}

std::shared_ptr<Tape> Loopback::read(const std::string& path) const
{
    auto file = host() ? host()->OpenSoundFile(path, sampleRate()) : nullptr;
    if (!file)
        return nullptr;
    auto tape = std::make_shared<Tape>(sampleRate());
    constexpr int64_t framesAtOnce = 16384;
    std::vector<float> left(framesAtOnce);
    std::vector<float> right(framesAtOnce);
    const int64_t length = std::min(file->numFrames, tape->capacity());
    for (int64_t start = 0; start < length; start += framesAtOnce) {
        const auto count = size_t(std::min(framesAtOnce, length - start));
        if (!file->read(start, std::span(left).first(count), std::span(right).first(count)))
            return nullptr;
        tape->fill(start, std::span(left).first(count), std::span(right).first(count));
    }
    tape->length = length;
    m_file = std::move(file);
    return tape;
}

int32_t Loopback::SetUsedFiles(const std::vector<std::string>& paths)
{
    const std::string path = paths.empty() ? "" : paths.front();
    auto tape = path.empty() ? nullptr : read(path);
    if (!path.empty() && !tape)
        return -1;
    m_path = path;
    m_storedTakes = m_takes;
    use(std::move(tape));
    return 0;
}

void Loopback::takeStoredFiles(const std::vector<std::string>& paths)
{
    const std::string path = paths.empty() ? "" : paths.front();
    if (path == m_path && m_storedTakes == m_takes)
        return;
    if (SetUsedFiles(paths) == 0)
        return;
    m_path = path;
    m_storedTakes = m_takes;
    use(nullptr);
    if (host())
        host()->SoundFileFails(path);
}

LoopPlugIn::Playing Loopback::playing() const
{
    // One that goes on in the place of another may not have played a block yet.
    const Head& head = m_heads[Main];
    const bool plays = head.tape ? m_take != Take::First : isOn(Play) && !isEmpty();
    const bool isMoving = head.tape && plays;
    return {plays, plays, double(isMoving ? placeInTape() : m_rest.value_or(0)) / sampleRate(), false, m_toldClock,
        isMoving ? m_endOfBlock : m_positionOfRest};
}

void Loopback::playOn(const Playing& before)
{
    if (songClock())
        songClock()->endLead(host(), {});  // a count-in does not go on
    m_toldClock = before.loop;
    if (m_tape.hasNews())
        m_tape.takeNews();
    m_tape.letGoOfPrevious();
    if (isEmpty())
        return;
    if (before.isOn || before.seconds > 0)
        m_rest = std::llround(before.seconds * sampleRate()) % tape()->length;
    view()->position = m_rest.value_or(0);
    m_isRunning = before.isOn;
    if (!before.isOn)
        return;
    SetControlValue(Play, 1);
    m_positionOfRest = before.position;
}

KxDSPDataSource* Loopback::MakeViewDataSource(int kind)
{
    const auto type = KxDSPDataSourceType(kind);
    return type == KxDSPDataSourceType::Waveform ? LoopView::makeSource(view(), type) : nullptr;
}

// ---- The real-time thread: what the user wants ---------------------------------------------------------------------

void Loopback::Prime()
{
    if (m_heads[Main].hasRecorded || m_heads[Ending].hasRecorded)
        tapeChanged();
    // A bypassed plug-in does not advance. As Record is still on, the wait starts again.
    if (m_take == Take::Waiting) {
        forgetTake();
        m_recordWasOn = false;
    }
    // As Play is still on, the loop comes back where it would be by then.
    if (m_take != Take::First && m_heads[Main].tape) {
        m_rest = placeInTape();
        m_positionOfRest = m_endOfBlock;
        m_heads[Main] = {};
    }
    m_heads[Ending] = {};
    m_heads[Main].playing = 0;
    m_heads[Main].recording = 0;
    m_tape.letGoOfPrevious();
}

void Loopback::obeyControls(int32_t position)
{
    if (m_tape.hasNews()) {
        const bool plays = m_heads[Main].tape;
        stop();
        m_tape.takeNews();
        if (!plays)
            m_tape.letGoOfPrevious();
        forgetTake();
        m_rest.reset();
        if (std::exchange(m_recordWasOn, false) && isOn(Record))
            moveControl(Record, 0);
        if (plays && isEmpty())
            moveControl(Play, 0);
    }
    if (takePress(Clear))
        return clear();
    // The same press may also return to the start. That must not be heard, so the loop ends before.
    if (m_take != Take::First && m_heads[Main].tape && !isOn(Play) && isPressWhole())
        endLoop();
    if (takePress(ReturnToStart) && m_take != Take::First) {
        m_rest = 0;
        if (m_heads[Main].tape)
            return playFrom(restInSong(position));
    }
    const bool records = isOn(Record);
    const bool shouldPlay = isOn(Play);
    if (!isPressWhole())
        return;
    if (std::exchange(m_recordWasOn, records) != records) {
        const uint32_t frame = m_frameOfPress.exchange(0);
        return records ? wantTake(position, frame) : wantEndOfTake(position, frame);
    }

    const bool isPlaying = m_heads[Main].tape;
    if (m_take == Take::First) {
        if (!shouldPlay) {
            beginWithSong(position);
        } else if (std::exchange(m_recordWasOn, false)) {  // the user wants to hear the loop
            moveControl(Record, 0);
            wantEndOfTake(position, m_frameOfPress.exchange(0));
        }
    } else if (shouldPlay && !isPlaying) {
        if (isEmpty()) {
            moveControl(Play, 0);
            m_isMissed = true;
        } else if (findRest(position)) {
            playFrom(restInSong(position));
        }
    } else if (shouldPlay) {
        followSong(position);
    }
}

void Loopback::endLoop()
{
    m_rest = placeInTape();
    if (isOn(Record))
        moveControl(Record, 0);
    m_recordWasOn = false;
    m_take = Take::None;
    m_wait.reset();
    stop();
}

void Loopback::stop()
{
    if (m_heads[Main].tape)
        m_heads[Ending] = std::exchange(m_heads[Main], {});
    ++view()->transportChanges;
}

void Loopback::playFrom(int64_t frame)
{
    stop();
    m_heads[Main] = {tape(), frame};
}

// After the concert was opened, a loop joins the others as it was recorded, or begins at its start if none is heard.
// Returns false in the block in which others may still be started with it.
bool Loopback::findRest(int32_t position)
{
    if (m_rest || !isOn(Sync) || !songClock())
        return true;
    auto time = timeOfLoops(position);
    if (!time)
        time = songClock()->timeToBegin(m_now, m_endOfBlock, quantity(Begin));
    if (time)
        m_rest = restAt(*time);
    return time.has_value();
}

int64_t Loopback::restAt(double timeOfLoops) const
{
    return std::llround((timeOfLoops - quantity(Begin)) * 60 / quantity(Tempo) * sampleRate());
}

// Where a loop at rest goes on: at the place closest to m_rest that is aligned to the song's bars.
int64_t Loopback::restInSong(int32_t position) const
{
    const int64_t rest = m_rest.value_or(0);
    const auto now = songSinceBegin(position);
    return wrapped(isInTimeWith(now) ? placeInSong(rest, now) : rest, tape()->length);
}

// Without this loop, unless it plays already.
std::optional<double> Loopback::timeOfLoops(int32_t position) const
{
    const auto time = isOn(Sync) && songClock() ? songClock()->timeOfLoops(m_now) : std::nullopt;
    return time ? std::optional(*time + quartersOf(framesBetween(m_now, position))) : std::nullopt;
}

// The song with its beats counted such that the loop has begun on a bar.
KxDSPSongPosition Loopback::songSinceBegin(int32_t position) const
{
    auto now = song(position);
    now.beats -= quantity(Begin) * now.beatUnit / 4;
    return now;
}

// In a patch with another tempo, loops only keep time with each other.
bool Loopback::isInTimeWith(const KxDSPSongPosition& song) const
{
    constexpr double sameTempo = 0.005;
    return isOn(Sync) && song.isPlaying && std::abs(quantity(Tempo) / song.tempo - 1) < sameTempo;
}

// The loop moves to the bars of the song: when that has started or jumped, and at the loop's end.
void Loopback::followSong(int32_t position)
{
    const auto now = songSinceBegin(position);
    const bool hasJumped = songHasJumped(now);
    const bool isTake = m_take == Take::Later;  // which is not torn apart
    Head& head = m_heads[Main];
    if (isInTimeWith(now))
        head.wayAfterTake += wayToSong(placeInTape(), isTake ? 0 : tape()->length.load(), hasJumped, now);
    if (head.wayAfterTake != 0 && !isTake)
        playFrom(placeInTape());
}

// Where the loop that plays is, or will be when the take ends that keeps it from following the song.
int64_t Loopback::placeInTape() const
{
    const Head& head = m_heads[Main];
    return head.wayAfterTake == 0 ? head.frame : wrapped(head.frame + head.wayAfterTake, head.tape->length);
}

// A loop counts for the clock from its first sound on until it is cleared.
void Loopback::tellClock()
{
    using Loop = KxDSPSongClock::Loop;
    const bool isWanted = isOn(Sync) && (!isEmpty() || m_take != Take::None);
    const bool sounds = m_heads[Main].tape || m_take != Take::None;
    const Loop now = !isWanted ? Loop::Gone : sounds ? Loop::Sounding : std::min(m_toldClock, Loop::Silent);
    if (const Loop before = std::exchange(m_toldClock, now); before != now && songClock())
        songClock()->changeLoop(before, now);
    const Head& head = m_heads[Main];
    if (isWanted && head.tape && !isEmpty() && songClock() && host()->isHeard())
        songClock()->loopWasHeard(
            m_endOfBlock, quartersOf(placeInTape()) + quantity(Begin), quartersOf(tape()->length), quantity(Tempo));
}

void Loopback::forgetTake()
{
    cancelCountIn();
    m_take = Take::None;
    m_wait.reset();
    m_lateness = 0;
    m_endOfFirst.reset();
}

void Loopback::clear()
{
    stop();
    forgetTake();
    m_rest.reset();
    if (tape() && tape()->length.exchange(0) > 0)
        tapeChanged();
    m_recordWasOn = false;
    for (const int32_t control : {int32_t(Play), int32_t(Record)}) {
        if (isOn(control))
            moveControl(control, 0);
    }
    ++view()->bufferChanges;
}

// ---- Takes

void Loopback::wantTake(int32_t position, uint32_t frame)
{
    if (!tape())
        return;
    if (m_take != Take::None) {  // the take was about to end, and continues
        m_endOfFirst.reset();
        m_wait.reset();
        return;
    }
    const auto now = song(position);
    if (KxDSPSongClock* clock = songClock(); clock && isEmpty() && isOn(Sync)) {
        const bool isOfLoops = !now.isPlaying && clock->timeOfLoops(position);
        if (isOfLoops)
            clock->startForLoops();
        if (isOfLoops || clock->returnsToOutside()) {
            m_recordWasOn = false;  // the press counts as soon as the clock plays
            return;
        }
    }
    m_take = Take::Waiting;
    if (isEmpty())
        songHasJumped(now);  // only later starts count for a first take
    m_lateness = 0;
    if (isEmpty() && isOn(CountIn))
        return beginCountIn(position, false, 0);
    if (!isOn(Sync) || !now.isPlaying) {
        m_wait = frame;
        return;
    }
    waitForNearBar(now);
}

// The take starts or ends on the next bar, or on the one that has just begun.
void Loopback::waitForNearBar(const KxDSPSongPosition& now)
{
    m_wait = framesToBar(now, sampleRate());
    const int64_t sinceBar = std::llround(framesPerBar(now, sampleRate())) - *m_wait;
    if (*m_wait > 0 && !now.isCountIn && sinceBar <= std::min(m_numLatest, int64_t(m_latest[0].size()))) {
        m_wait = 0;
        m_lateness = sinceBar;
    }
}

// Record was pressed just before the song has started, as when another loop's first take ends: this one begins anew.
void Loopback::beginWithSong(int32_t position)
{
    const auto now = song(position);
    const auto frame = double(m_heads[Main].frame);
    const bool hasStarted =
        songHasJumped(now) && now.isPlaying && now.beats / now.beatsPerSecond() * sampleRate() < frame;
    if (hasStarted && isOn(Sync) && !isOn(CountIn) && frame < framesPerBar(now, sampleRate()) / 2) {
        m_take = Take::None;
        m_heads[Main] = {};
        wantTake(position, 0);
    }
}

// Another song, or another tempo, can move the bar for which a take waits.
void Loopback::waitForMovedBar(int32_t position)
{
    const auto now = song(position);
    if (!m_wait || m_lateness > 0 || !isOn(Sync) || !now.isPlaying)
        return;
    if (!areWholeBars(framesToBar(now, sampleRate()) - *m_wait, now))
        waitForNearBar(now);
}

void Loopback::remember(const Sound& input, int32_t frames)
{
    if (!isOn(Sync)) {  // takes start at once
        m_numLatest = 0;
        return;
    }
    const size_t place = size_t(m_numLatest) % m_latest[0].size();
    const size_t beforeEnd = std::min(size_t(frames), m_latest[0].size() - place);
    for (size_t side = 0; side < 2; ++side) {
        const float* sound = input[side].data();
        std::copy_n(sound, beforeEnd, &m_latest[side][place]);
        std::copy_n(sound + beforeEnd, size_t(frames) - beforeEnd, m_latest[side].data());
    }
    m_numLatest += frames;
}

// Records what was heard in the last `frames` before this position.
void Loopback::recordLatest(int64_t frames)
{
    Head& head = m_heads[Main];
    const int64_t length = m_take == Take::First ? tape()->room() : tape()->length.load();
    const int64_t start = wrapped(head.frame - frames, length);
    for (int64_t i = 0; i < frames; ++i) {
        const int64_t frame = (start + i) % length;
        const auto to = tape()->at(frame);
        const auto from = size_t(m_numLatest - frames + i) % m_latest[0].size();
        head.recording = std::min(head.recording + float(1 / (kDeclickSeconds * sampleRate())), 1.0F);
        Tape::write(*to.left, (m_take == Take::First ? 0 : *to.left) + m_latest[0][from] * head.recording);
        Tape::write(*to.right, (m_take == Take::First ? 0 : *to.right) + m_latest[1][from] * head.recording);
    }
    tape()->updateOverview(start, std::min(start + frames, length));
    if (start + frames > length)
        tape()->updateOverview(0, start + frames - length);
    head.hasRecorded = true;
}

// The song that was started for the count-in goes on, whatever becomes of this plug-in.
void Loopback::keepSongPlaying(int32_t position)
{
    KxDSPSongClock* clock = songClock();
    if (!clock)
        return;
    if (clock->songPosition(position).leader == host())
        clock->lead(nullptr, position, 0);
    clock->endLead(host(), position);
}

void Loopback::beginTake(int32_t position)
{
    m_wait.reset();
    int64_t late = std::exchange(m_lateness, 0);
    if (isEmpty()) {
        m_take = Take::First;
        m_heads[Main] = {tape(), late};
        m_isBeforeSong = !song(position).isPlaying;
        ControlledPlugIn::SetControlValue(Begin, 0);
    } else {
        m_take = Take::Later;
        late = std::min(late, tape()->length.load());
        if (!m_heads[Main].tape) {
            findRest(position);
            m_heads[Main] = {tape(), restInSong(position)};
        }
        if (!isOn(Play))
            moveControl(Play, 1);
    }
    if (late > 0)
        recordLatest(late);
    ++view()->transportChanges;
    ++view()->bufferChanges;
}

// Quantises the end of a take to the nearest bar, which may already have passed.
void Loopback::wantEndOfTake(int32_t position, uint32_t frame)
{
    const auto now = song(position);
    const bool followsSong = isOn(Sync) && now.isPlaying;
    const double bar = framesPerBar(now, sampleRate());
    switch (m_take) {
    case Take::None: break;
    case Take::Waiting:
        cancelCountIn();
        m_wait.reset();
        m_take = Take::None;
        break;
    case Take::Later: {
        const int64_t toBar = followsSong ? framesToBar(now, sampleRate()) : 0;
        if (double(toBar) < bar / 2 && toBar > 0)
            m_wait = toBar;
        else
            endLaterTake();
        break;
    }
    case Take::First:
        const int64_t length = m_heads[Main].frame + frame;
        if (!followsSong && double(length) < kShortestLoop * sampleRate())
            return clear();
        storeTempo(now.tempo);
        m_endOfFirst = length;
        if (followsSong) {
            const int64_t bars = std::llround(std::max(std::round(double(length) / bar), 1.0) * bar);
            if (bars <= tape()->capacity())
                m_endOfFirst = bars;
        } else if (isOn(Sync)) {
            takeTempo(advanced(position, int32_t(frame)), length);
        }
    }
}

// The loop keeps its place among the others, also if it was begun before the first one had ended and started the song.
void Loopback::storeBegin(int32_t position, int64_t length)
{
    const auto now = song(position);
    if (!isOn(Sync) || !now.isPlaying)
        return;
    const double sinceBegin = quartersOf(m_heads[Main].frame);
    const double quartersPerBeat = 4.0 / now.beatUnit;
    const auto time = timeOfLoops(position);
    const double sinceBar = m_isBeforeSong && time ? now.beats * quartersPerBeat - sinceBegin : 0;
    const double begin = time.value_or(sinceBegin) - sinceBegin;
    const double onBar = begin + std::remainder(sinceBar - begin, now.beatsPerBar * quartersPerBeat);
    const double quarters = quartersOf(length);
    ControlledPlugIn::SetControlValue(
        Begin, controls()[Begin].valueOf(onBar - std::floor(onBar / quarters) * quarters));
}

// Crossfades the sound that was recorded past the end into the beginning.
void Loopback::endFirstTake(int32_t position, int64_t length)
{
    m_endOfFirst.reset();
    Head& head = m_heads[Main];
    length = std::max<int64_t>(length, 1);
    storeBegin(position, length);
    const int64_t past = head.frame - length;
    const auto fade = int64_t(kDeclickSeconds * sampleRate());
    for (int64_t i = 0; i < std::min({past, fade, length}); ++i) {
        const auto from = tape()->at(length + i);
        const auto to = tape()->at(i);
        const float gain = 1 - float(i) / float(fade);
        Tape::write(*to.left, *to.left + gain * *from.left);
        Tape::write(*to.right, *to.right + gain * *from.right);
    }
    head.recording = std::min(head.recording, std::max(1 - float(past) / float(fade), 0.0F));
    head.playing = past == 0 ? 1 : 0;
    head.frame = past % length;
    tape()->length = length;
    m_take = Take::None;
    tapeChanged();
    if (isOn(Record)) {
        m_recordWasOn = false;
        moveControl(Record, 0);
    }
    if (!isOn(Play))
        moveControl(Play, 1);
    ++view()->bufferChanges;
}

void Loopback::endLaterTake()
{
    m_wait.reset();
    m_take = Take::None;
    ++view()->bufferChanges;
}

void Loopback::tapeChanged()
{
    ++m_takes;
    ++view()->bufferChanges;
    request(HostRequest::KeepSettings);
}

void Loopback::storeTempo(double tempo)
{
    const auto value = ConvertToValue(Tempo, float(tempo));
    if (value && *value != GetControlValue(Tempo))
        moveControl(Tempo, *value);
}

// Sets the tempo so that the loop has 1, 2, 4, 8 or more bars, as nearly all loops have: the one nearest to the present
// tempo, or to a usual one if the present tempo is far off, as after another song. A loop of less than a second has half
// a bar or a beat. Then the song starts where the take has ended.
void Loopback::takeTempo(int32_t position, int64_t length)
{
    const auto now = song(position);
    const double bars = double(length) / framesPerBar(now, sampleRate());
    const double most = std::floor(std::log2(kHighestTempo / now.tempo * bars));
    const double fewest = std::max(std::ceil(std::log2(kLowestTempo / now.tempo * bars)), std::min(most, 0.0));
    if (!(fewest <= most))
        return;
    constexpr double far = 0.3;  // in octaves
    const double nearest = std::round(std::log2(bars));
    const double usual = std::round(std::log2(bars * kUsualTempo / now.tempo));
    const bool isFar = std::abs(nearest - std::log2(bars)) > far;
    const double number = std::exp2(std::clamp(isFar ? usual : nearest, fewest, most));
    moveControl(Tempo, controls()[Tempo].valueOf(now.tempo * number / bars));
    if (KxDSPSongClock* clock = songClock())
        clock->startWithLoop(position, quantity(Tempo));
    request(HostRequest::TakeTempo);
}

// ---- The real-time thread: sound -----------------------------------------------------------------------------------

int32_t Loopback::framesToNextEvent(int32_t frames) const
{
    int64_t next = frames;
    if (m_wait)
        next = std::min(next, *m_wait);
    if (m_take == Take::First) {
        const int64_t end = std::min(m_endOfFirst.value_or(tape()->room()), tape()->room());
        next = std::min(next, end - m_heads[Main].frame);
    }
    return int32_t(std::max<int64_t>(next, 0));
}

// Performs all actions that are due at this position.
void Loopback::act(int32_t position)
{
    if (m_wait == 0)
        m_take == Take::Waiting ? beginTake(position) : endLaterTake();
    if (m_take != Take::First)
        return;
    const int64_t frame = m_heads[Main].frame;
    if (m_endOfFirst && frame >= *m_endOfFirst)
        endFirstTake(position, *m_endOfFirst);
    else if (frame >= tape()->room())
        endFullTape(position);
}

void Loopback::endFullTape(int32_t position)
{
    const auto now = song(position);
    const int64_t length = m_heads[Main].frame;
    const double bar = framesPerBar(now, sampleRate());
    const bool followsSong = isOn(Sync) && now.isPlaying && double(length) >= bar;
    storeTempo(now.tempo);
    endFirstTake(position, followsSong ? std::llround(std::floor(double(length) / bar) * bar) : length);
}

void Loopback::Process(const KxDSPProcessRecord& block)
{
    if (!block.inputs[0] || !block.outputs[0])
        return;
    if (block.position != m_endOfBlock)  // it was bypassed or asleep
        m_numLatest = 0;
    // A loop that is off stays with the others, so that the same bars meet again later.
    const bool othersPlay = isOn(Sync) && songClock() && songClock()->othersPlay(m_toldClock);
    const bool othersBegin = !std::exchange(m_othersPlayed, othersPlay) && othersPlay;
    const bool followsOthers = othersPlay && !m_heads[Main].tape && !m_positionOfRest;
    if (followsOthers)
        m_positionOfRest = m_now;
    beginBlock(block);
    if (const auto before = std::exchange(m_positionOfRest, {}); before && m_rest && !isEmpty()) {
        const auto time = followsOthers && othersBegin ? timeOfLoops(block.position) : std::nullopt;
        m_rest = time ? restAt(*time) : *m_rest + framesBetween(*before, block.position);
        m_rest = restInSong(block.position);  // the others have moved to its bars
    }
    if (!m_heads[Ending].tape)
        obeyControls(block.position);
    if (hasLostCountIn()) {  // as Record is still on, it begins anew
        forgetTake();
        m_recordWasOn = false;
    }
    if (const auto end = countIn(block.frames)) {
        m_wait = *end;
        keepSongPlaying(advanced(block.position, *end));
    }
    waitForMovedBar(block.position);
    for (int32_t done = 0; done < block.frames;) {
        act(advanced(block.position, done));
        const int32_t count = std::min(framesToNextEvent(block.frames - done), kFramesAtOnce);
        render(block, done, count);
        if (m_wait)
            *m_wait -= count;
        done += count;
    }
    tellClock();
    show();
}

void Loopback::render(const KxDSPProcessRecord& block, int32_t start, int32_t frames)
{
    const bool isStereo = m_channels > 1 && block.inputs[1] && block.outputs[1];
    Sound input;
    Sound output {};
    for (size_t side = 0; side < 2; ++side)
        std::copy_n(block.inputs[isStereo ? side : 0] + start, frames, input[side].data());
    remember(input, frames);
    for (const size_t number : {Ending, Main}) {
        if (m_heads[number].tape)
            run(number, input, output, frames);
    }
    applyLevel(output[0].data(), output[1].data(), frames);
    for (size_t side = 0; side < (isStereo ? 2U : 1U); ++side) {
        for (int32_t i = 0; i < frames; ++i)
            block.outputs[side][start + i] = input[side][size_t(i)] + output[side][size_t(i)];
    }
}

void Loopback::run(size_t number, const Sound& input, Sound& output, int32_t frames)
{
    Head& head = m_heads[number];
    const float step = float(1 / (kDeclickSeconds * sampleRate()));
    const bool isFirst = m_take == Take::First && number == Main;
    const float playing = number == Main && !isFirst ? 1 : 0;
    const float recording = number == Main && (isFirst || m_take == Take::Later) ? 1 : 0;
    for (int32_t done = 0; done < frames;) {
        const int64_t length = head.tape->length;
        if (!isFirst && length == 0 && number == Main)
            break;
        const auto piece = head.tape->at(head.frame);
        const int64_t end = isFirst || length == 0 ? head.tape->room() : length;
        const auto count = int32_t(std::min<int64_t>({piece.count, end - head.frame, frames - done}));
        if (count <= 0)
            break;
        const bool writes = head.recording > 0 || recording > 0;
        for (int32_t i = 0; i < count; ++i) {
            const auto at = size_t(done + i);
            const float left = piece.left[i];
            const float right = piece.right[i];
            head.playing += std::clamp(playing - head.playing, -step, step);
            head.recording += std::clamp(recording - head.recording, -step, step);
            if (!isFirst) {
                output[0][at] += left * head.playing;
                output[1][at] += right * head.playing;
            }
            if (writes) {
                Tape::write(piece.left[i], (isFirst ? 0 : left) + input[0][at] * head.recording);
                Tape::write(piece.right[i], (isFirst ? 0 : right) + input[1][at] * head.recording);
            }
        }
        if (writes)
            head.tape->updateOverview(head.frame, head.frame + count);
        head.hasRecorded |= writes;
        head.frame += count;
        if (!isFirst && head.frame >= end)
            head.frame = 0;
        done += count;
    }
    if (head.hasRecorded && head.recording == 0) {
        head.hasRecorded = false;
        tapeChanged();
    }
    if (number == Ending && head.playing == 0 && head.recording == 0) {
        head = {};
        m_tape.letGoOfPrevious();
    }
}

void Loopback::show()
{
    const Head& head = m_heads[Main];
    const bool isFirst = m_take == Take::First;
    const Tape* current = tape();
    LoopView& shown = *view();
    shown.isFirstTake = isFirst;
    shown.isRecording = isFirst || m_take == Take::Later;
    if (current)
        shown.length = isFirst ? head.frame : current->length.load();
    shown.position = head.tape ? head.frame : m_rest.value_or(0);
    shown.setPlaying(head.tape);
    const auto now = song(0);
    shown.beatsPerBar = now.beatsPerBar;
    shown.beatsPerFrame = isOn(Sync) ? quantity(Tempo) * now.beatUnit / 240 / sampleRate() : 0;
    m_isRunning = head.tape || m_heads[Ending].tape || m_take == Take::Waiting;

    const int64_t ahead = head.frame + int64_t(kSecondsAhead * sampleRate());
    if (isFirst && current && current->room() < std::min(ahead, current->capacity())) {
        m_wantedRoom = ahead + int64_t(kSecondsAhead * sampleRate());
        m_needsRoom.post();
    }
}
