// Playback files, recordings, and bounces.
#include <algorithm>

#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/MD.h"

namespace {

// Connects the host's file handles to the engine, which plays, records and bounces through them. A
// handle is good only while m_parts.files knows it, so calls that take one look it up there and
// report an error, null or nothing otherwise. Track recordings and bounces are both Recording
// objects: they are built from a Setup, added to takenInputs or takenOutputs, and kept in their
// stream. Both end through endRecording, which first takes them off these lists, then waits for
// the players, and only then finishes the file. OfflineBounce runs the engine period by period in
// place of the device.
constexpr Long kNotThere = kFileNotFound;
constexpr Long kMostChannels = 8;

// The addresses point into the buffers, so the buffers must outlive the result and keep their
// memory.
std::vector<float*> addressesOf(std::vector<SoundBuffer>& buffers)
{
    std::vector<float*> addresses;
    for (const auto& buffer : buffers)
        addresses.push_back(buffer.data());
    return addresses;
}

}  // namespace

// ---- Files ---------------------------------------------------------------------------------------------------------

Long MD::NumberOfFiles() { return Long(m_parts.files.all().size()); }

// Any index outside 0 to size - 1 gives null. The plain pointer does not share ownership, so it is
// good only while something else holds the file.
MDFile* MD::GetFile(short index)
{
    const auto files = m_parts.files.all();
    return index >= 0 && size_t(index) < files.size() ? files[size_t(index)].get() : nullptr;
}

Long MD::NewFile(const CFileRef& ref, MDFile** handle, const UserFileInfo* info, int withoutMarkers)
{
    *handle = nullptr;
    // The file joins the list only once it is open and has 1 to 8 channels. On an earlier return
    // *handle stays null and the list is unchanged.
    const auto file = std::make_shared<MDFile>(ref);
    if (const Long error = file->open(info, withoutMarkers != 0))
        return error;
    if (file->numChannels() < 1 || file->numChannels() > kMostChannels)
        return kParamErr;
    m_parts.files.add(file);
    *handle = file.get();
    return 0;
}

// Players and recordings that still use the file keep it alive, and close it later.
Long MD::DisposeFile(MDFile* file, short) { return m_parts.files.remove(file) ? 0 : kNotThere; }

Long MD::RefreshFileInfo(MDFile* file, const UserFileInfo* info)
{
    const auto known = m_parts.files.find(file);
    // Passes false for withoutMarkers, whatever NewFile was given when the file was first opened.
    return known ? known->open(info, false) : kNotThere;
}

const CFileRef* MD::GetFileRef(MDFile* file)
{
    const auto known = m_parts.files.find(file);
    return known ? &known->place() : nullptr;
}

Long MD::FileReadAudioData(const MDFile* file, void* buffer, int64_t position, Long count)
{
    const auto known = m_parts.files.find(file);
    return known ? known->readBytes(buffer, position, count) : kNotThere;
}

Long MD::FileLink(MDFile* file, MDFile* other)
{
    // Both handles are checked before anything changes, so a failed call keeps the old link. A
    // null other is allowed and just dissolves the link.
    if (!m_parts.files.find(file) || (other && !m_parts.files.find(other)))
        return kNotThere;
    // The link is stored at both ends. When A moves from B to C, B must forget A first, or its
    // linkedFrom would still point to A.
    if (file->linked)
        file->linked->linkedFrom = nullptr;
    file->linked = other;
    if (other)
        other->linkedFrom = file;
    return 0;
}

// Without an overview, detaches the current one, which is then complete.
Long MD::AttachOverviewHandle(MDFile* file, std::vector<char>* overview)
{
    const auto known = m_parts.files.find(file);
    if (!known)
        return kNotThere;
    known->attachOverview(overview);
    return 0;
}

std::vector<char>* MD::GetOverviewHandle(MDFile* file)
{
    const auto known = m_parts.files.find(file);
    return known ? known->overview() : nullptr;
}

CChunkData* MD::PitchChunk(MDFile* file)
{
    const auto known = m_parts.files.find(file);
    return known ? known->pitchChunk : nullptr;
}

void MD::SetPitchChunk(MDFile* file, CChunkData* chunk)
{
    if (const auto known = m_parts.files.find(file))
        known->pitchChunk = chunk;
}

Long MD::ValidDrive(short) { return 1; }

// ---- Playing -------------------------------------------------------------------------------------------------------

void MD::SetPlayFeeder(Feeder feeder) { m_parts.filePlayer->setFeeder(feeder); }

// Hands the file player a new list of tracks. Mode, arming and freeze state are copied into it, so
// a later change reaches the player only when this runs again.
void MD::updateFileTracks()
{
    std::vector<FilePlayer::Track> tracks;
    const auto add = [&](const std::shared_ptr<MDStream>& stream) {
        if (!stream->memory)
            return;
        FilePlayer::Track track {.stream = stream,
            .memory = stream->memory,
            .feederValue = stream->feederValue,
            .mode = stream->channelMode,
            .isArmed = stream->recordEnabled,
            .isFrozen = stream->freezeState != kLive,
            .elastic = stream->elastic};
        // Without stereo streams, the right channel is in the memory of the following stream. It
        // is filled in whatever the track's mode, and stays empty if there is no such stream.
        if (const MDStream* next = m_parts.streams.next(stream.get());
            next && stream->kind == kAudioStream && !m_parts.state.stereoStreams)
            track.right = next->memory;
        tracks.push_back(std::move(track));
    };
    for (const auto& stream : m_parts.streams.ofKind(kAudioStream))
        add(stream);
    for (const auto& stream : m_parts.streams.ofKind(kInstStream)) {
        if (stream->freezeState != kLive)
            add(stream);
    }
    m_parts.filePlayer->setTracks(std::move(tracks));
}

// ---- Recording -----------------------------------------------------------------------------------------------------

Long MD::FileRecordEnable(MDFile* file, int64_t)
{
    const auto known = m_parts.files.find(file);
    return known ? m_parts.errors.write(known->beginRecording()) : kNotThere;
}

Long MD::FileRecordDisable(MDFile* file)
{
    const auto known = m_parts.files.find(file);
    return known ? known->endRecording() : kNotThere;
}

// m_bounceRegions covers bounces only; for a track recording, the file's own state decides.
Long MD::FileRecordEnabled(MDFile* file)
{
    // While a disk hangs, its file does not learn that the recording has ended.
    const bool hasEnded = std::ranges::any_of(m_bounceRegions, [file](const auto& bounce) {
        const auto& [output, region] = bounce;
        return region.file == file && output->recording && output->recording->isTooSlow();
    });
    const auto known = m_parts.files.find(file);
    return known && known->isRecording() && !hasEnded;
}

// Each recording copies the feeder when it begins, so a new feeder does not affect those already
// running.
void MD::SetRecFeeder(Feeder feeder) { m_recordFeeder = feeder; }

// Starts recording the inputs of all armed tracks, for as long as the transport is running.
void MD::beginTrackRecordings()
{
    if (!m_parts.state.recordEnabled || !m_recordFeeder || m_primedState == 0)
        return;
    const auto& state = m_parts.state;
    for (const auto& track : m_parts.streams.ofKind(kAudioStream)) {
        MDStream* const input = track->input;
        // Skipping tracks that already record makes it possible to call this again: it then adds
        // only the tracks that are still missing.
        if (!track->recordEnabled || track->recording || !input || !input->memory)
            continue;
        // Decides where the right channel is, which list feeds the recording, and whether the
        // record latency counts. With m_location 10000, a total delay of 512 and a record latency
        // of 256, an input gets the offset 9744 and a bus 9488.
        const bool isBus = input->kind == kBusStream;
        const bool isStereo = track->channelMode == kModeStereo;
        // A bus has both channels in its own memory, in slots 0 and 1. An input has one, so the
        // right channel is slot 0 of the next stream; if there is none, a stereo track records a
        // single channel.
        const MDStream* next = isStereo && !isBus ? m_parts.streams.next(input) : nullptr;
        Recording::Setup setup {.channels = {{input->memory, 0}},
            .sampleRate = state.sampleRate,
            .windowLength = m_parts.sizes.memBlockLen,
            .needsTransport = true,
            .files = &m_parts.files};
        if (isStereo && isBus)
            setup.channels.push_back({input->memory, 1});
        else if (next)
            setup.channels.push_back({next->memory, 0});
        // Feeder and value are captured by copy, so the recording does not reach back into the
        // track or MD. A null region becomes nullopt.
        setup.regionAt = [feeder = m_recordFeeder, value = track->recordFeederValue](Long start, Long end) {
            const AREGION* region = feeder(start, end, value);
            return region ? std::optional(*region) : std::nullopt;
        };
        // Compensates the latency: the input was played to sound that the engine had output earlier.
        setup.offset = m_location - m_parts.plan.get().totalDelay + (isBus ? 0 : state.recordLatency.get());
        auto recording = std::make_shared<Recording>(std::move(setup));
        auto& taps = isBus ? m_parts.takenOutputs : m_parts.takenInputs;
        if (!*recording || !taps.add(recording))
            m_parts.errors.write(kMemFullErr);
        else
            track->recording = std::move(recording);
    }
}

void MD::endTrackRecordings()
{
    for (const auto& track : m_parts.streams.ofKind(kAudioStream))
        m_parts.errors.write(endRecording(track->recording));
}

// Waits until everything recorded is on disk.
Long MD::endRecording(std::shared_ptr<Recording>& recording)
{
    if (!recording)
        return 0;
    // The order matters: off the lists first, so that no new period reaches the recording, then
    // the wait for players that may be in the middle of one. Which list holds it is not known
    // here, so both are asked.
    m_parts.takenOutputs.remove(recording.get());
    m_parts.takenInputs.remove(recording.get());
    if (!m_parts.plan.waitForPlayers()) {
        // A plug-in hangs, and its thread may still access the recording later.
        m_lostRecordings.push_back(std::move(recording));
        return kFileBusy;
    }
    const Long error = recording->finish();
    // Keeps the highest peak: with 0.8 stored, a recording that peaked at 0.5 changes nothing. It
    // must be read before the reset below.
    m_bouncePeak = std::max(m_bouncePeak, recording->peak());
    recording.reset();
    return error;
}

// Covers streams of every kind, bounces included, and drops the errors. Exit calls it before it
// takes the streams apart.
void MD::endRecordings()
{
    m_parts.streams.forEach([this](MDStream& stream) { endRecording(stream.recording); });
}

// ---- Bounces -------------------------------------------------------------------------------------------------------

// A live recording that is given another region continues there without a gap.
Long MD::SetBounceRegion(short kind, short index, AREGION* region)
{
    MDStream* stream = GetStream(kind, index);
    if (!stream || kind != kOutputStream)
        return kParamErr;
    // The stored region changes only on success, so FileRecordEnabled and endBounce keep seeing
    // the one that is really being written.
    if (region && stream->recording && stream->recording->canContinue()) {
        const Long error = stream->recording->continueIn(*region);
        if (error == kNoErr)
            m_bounceRegions[stream] = *region;
        return error;
    }
    // An output holds one recording, so the old bounce ends before the new one begins. Its error
    // is returned only if no new region is given.
    const Long ended = endBounce(*stream);
    return region ? beginBounce(*stream, *region) : ended;
}

Long MD::beginBounce(MDStream& output, const AREGION& region)
{
    const auto file = m_parts.files.find(region.file);
    if (!file)
        return kParamErr;
    const bool isReduced = CMDConfiguration::IsFeatureEnabled(kFeatureReducedEngine);
    // The region is captured by value and returned for every span, where a track recording asks
    // its feeder each time.
    Recording::Setup setup {.sampleRate = m_parts.state.sampleRate,
        .regionAt = [region](Long, Long) { return region; },
        .isRunning = isReduced,
        .offset = m_location - m_parts.plan.get().totalDelay,
        .followsTail = m_watchRecordLevel,
        .files = &m_parts.files};
    for (Long channel = 0; channel < file->numChannels(); ++channel) {
        const MDStream* source = &output;
        if (file->numChannels() > 2) {
            // The channel's ID selects the surround slot, and the clamp keeps it inside the array:
            // an ID of -1 reads slot 0.
            const auto slot = size_t(std::clamp(file->info().channelIDs[channel], 0, kNumChannelSlots - 1));
            const PlannedStream* planned = m_parts.plan.get().surroundOutputs[slot];
            source = planned ? planned->stream : nullptr;
        } else if (channel == 1) {
            // The right channel comes from the linked output if there is one, otherwise from the
            // next stream.
            source = output.linked ? output.linked : m_parts.streams.next(&output);
            if (!source)  // a device with a single output
                source = &output;
        }
        // A channel without a source still gets an entry, with null memory, so that the channels
        // after it keep their place in the file.
        setup.channels.push_back({source ? source->memory : nullptr, 0});
    }
    auto recording = std::make_shared<Recording>(std::move(setup));
    if (!*recording || !m_parts.takenOutputs.add(recording))
        return kMemFullErr;
    // Recording and region are stored together, after everything that can fail. endBounce relies
    // on finding a region for an output that records.
    output.recording = std::move(recording);
    m_bounceRegions[&output] = region;
    return 0;
}

// If the file was written from its start, sets its length to what was played.
Long MD::endBounce(MDStream& output)
{
    if (!output.recording)
        return 0;
    // endRecording clears the stream's pointer, but framesWritten is needed afterwards, so this
    // holds a second reference.
    const auto recording = output.recording;
    const Long error = endRecording(output.recording);
    const auto region = m_bounceRegions.extract(&output).mapped();
    const auto file = m_parts.files.find(region.file);
    if (error == kFileBusy || !file || !CMDConfiguration::IsFeatureEnabled(kFeatureReducedEngine))
        return error;
    // With fileOffset 0 and a region of 48000 frames, a bounce stopped after 30000 sets the file's
    // end to 30000; after 48000 the file is left as it is.
    const Long written = region.fileOffset + recording->framesWritten();
    const Long cut = written == region.length ? 0 : file->SetEOF(written);
    return error ? error : cut;
}

float MD::LastBouncePeak() { return m_bouncePeak; }

void MD::EnableOfflineBounce(int on)
{
    auto& state = m_parts.state;
    // Moves the output latency into the look-ahead, so their sum stays the same: 1024 and 4096
    // become 0 and 5120. The check for a real change matters, because a second "on" would save the
    // latency 0 and lose the old value.
    if (on && !state.offlineBounce) {
        m_outputLatencyBefore = state.outputLatency;
        state.lookAhead.add(m_outputLatencyBefore);
        state.outputLatency = 0;
    } else if (!on && state.offlineBounce) {
        state.lookAhead.add(-m_outputLatencyBefore);
        state.outputLatency = m_outputLatencyBefore;
        m_inputMonitoring = 0;
    }
    state.offlineBounce = on;
    // The device's thread may still be processing a period.
    m_parts.plan.waitForPlayers();
    CompileRouting(Compile::Later);
}

// Returns 0 at the end, or the nonzero value with which progress stopped the bounce. Missing
// memory is reported before any state changes.
Long MD::OfflineBounce(BounceProgress progress, Long argument, Long end)
{
    auto& state = m_parts.state;
    const Long frames = m_parts.sizes.deviceBlock;
    const auto numOutputs = m_parts.streams.ofKind(kOutputStream).size();
    std::vector<SoundBuffer> buffers;
    for (size_t i = 0; i < numOutputs; ++i)
        buffers.emplace_back(frames);
    if (!std::ranges::all_of(buffers, [](const SoundBuffer& buffer) { return bool(buffer); }))
        return kMemFullErr;
    const auto outputs = addressesOf(buffers);

    Long step = 2048;
    // Doubles the progress step for each halving of the sample rate that still reaches the device
    // rate: 192000 against 48000 gives 8192. Without the test for a positive device rate, the loop
    // would never end at rate 0.
    for (Long rate = state.sampleRate / 2; rate >= state.deviceRate && state.deviceRate > 0; rate /= 2)
        step *= 2;
    const Long block = m_parts.sizes.levelBlock[0];
    // Rounds up to whole blocks: with a block of 960, 2048 becomes 2880.
    step = (step + block - 1) / block * block;
    constexpr Long kWholeBlocks = 32768;
    // Rounds the end up to a multiple of 32768, so 100000 becomes 131072. The sum is 64 bits wide
    // and then capped, as it could overflow near INT32_MAX.
    if (state.offlineBounce > 1)
        end = Long(std::min<int64_t>((int64_t(end) + kWholeBlocks - 1) / kWholeBlocks * kWholeBlocks, INT32_MAX));

    state.runState = 1;
    state.synchronous = 2;
    Long result = 0;
    Long time = state.outputPos;
    Long next = time;
    // Goes on past the end for as long as the driver reports a record level. The loop advances
    // time itself but only reads outputPos.
    while (state.outputPos < end || DrvGetInfo(kDrvRecordLevel)) {
        if (state.outputPos >= next) {
            result = progress ? progress(next, step, argument) : short(0);
            // Leaves the loop rather than the method, so that runState and synchronous are still
            // reset below.
            if (result != 0)
                break;
            next += step;
        }
        for (auto& buffer : buffers)
            buffer.clear();
        DriverCallback({.outputs = {outputs, frames, time}, .isOffline = true});
        // No device sets the pace here, so each period lets the recordings do their work and waits
        // for the read-ahead before the next one starts.
        m_parts.takenOutputs.forEach([](Recording& recording) { recording.work(); });
        ReadAhead::waitUntilIdle();
        time += frames;
    }
    // The closing call has a step of 0, and also comes after progress has stopped the bounce.
    if (progress)
        progress(next, 0, argument);
    state.runState = 0;
    state.synchronous = 0;
    return result;
}

// ---- Warped regions ------------------------------------------------------------------------------------------------

Long MD::RenderElasticRegionToFile(const CFileRef& ref, const AREGION* region, int index)
{
    const MDStream* track = GetStream(kAudioStream, index);
    const auto file = region ? m_parts.files.find(region->file) : nullptr;
    if (!track || !track->elastic || !file)
        return kParamErr;
    if (m_parts.state.runState >= 0)
        return kUnsupported;
    int64_t length = 0;
    // Takes the chain up to the first region of another file. The 64-bit sum lets a total such as
    // 2500000000 be refused below instead of wrapping around.
    for (const AREGION* next = region; next && next->file == region->file; next = next->next)
        length += next->length;
    if (length < 1 || length > INT32_MAX)
        return kParamErr;

    CAudioFileIO target;
    if (const Long error = target.CreateAndOpen(ref, Long(length), file->info().busFormat, file->info().bitDepth,
            m_parts.state.sampleRate, bytes::fourCC("AIFF")))
        return error;
    ElasticPlayer player(track->elastic->mode());
    player.ownMode = track->elastic->ownMode.load();
    constexpr Long kBlock = 32768;
    std::vector<float> samples(size_t(kBlock * file->numChannels()));
    Long written = 0;
    for (; region && region->file == file.get(); region = region->next) {
        // Splits a region into blocks: 70000 frames are read as 32768, 32768 and 4464. done
        // restarts with each region while written runs on, so the regions follow each other in the
        // target without gaps.
        for (Long done = 0; done < region->length;) {
            const Long frames = std::min(kBlock, region->length - done);
            Long error = player.read(*file, *region, region->fileOffset + done, frames, samples.data());
            if (error == kNoErr)
                error = target.Write(samples.data(), written, frames);
            if (error != kNoErr)
                return error;
            done += frames;
            written += frames;
        }
    }
    return target.Close();
}
