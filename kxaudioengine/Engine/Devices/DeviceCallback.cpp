/*
 * Moves sound between the device's periods and the block memory of the streams. A period first
 * stores its input at engine positions, then the output side runs the scheduler, which processes
 * levels through the callbacks given to it, and finally the finished blocks are copied or
 * resampled into the device's channels. Two time lines run side by side: outputPos and inputPos
 * count engine frames, outputTime counts device frames, and unequal rates or a jump in the
 * device's time make the two differ. allocate() and then reset() must come before the first
 * DriverCallback().
 */
#include "kxaudioengine/Engine/Devices/DeviceCallback.h"

#include <algorithm>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Playing/KxAEProfile.h"
#include "kxaudioengine/Engine/Playing/ProcessThreads.h"
#include "kxaudioengine/Engine/Playing/SampleLoops.h"
#include "kxaudioengine/Engine/Playing/StreamProcessor.h"
#include "platform/base/RealTimeThread.h"

namespace {

// Hardware stops at full scale, but JACK does not. Other clients may be louder, such as Corvina itself when its output
// is connected to its input: that would get louder without end. And no damaged sound may leave at +60 dB.
constexpr float kLoudest = 4;  // +12 dB; what is softer passes unchanged

}  // namespace

// The lambdas keep references, so processor and threads must outlive this object. m_outputReader
// is declared after m_scheduler and is thus constructed later: the scheduler must not call process
// or skip from its constructor.
DeviceCallback::DeviceCallback(EngineParts& parts, StreamProcessor& processor, ProcessThreads& threads)
    : m_parts(parts),
      m_scheduler(parts,
          {.process = [this, &processor](eProcessLevel level) { processor.Process(level, m_outputReader); },
              .wake = [&threads](eProcessLevel level) { return threads.TriggerProcessThread(level); },
              .skip = [this, &processor](eProcessLevel level) { processor.skip(level, m_outputReader); }}),
      m_inputReader(parts.plan),
      m_outputReader(parts.plan)
{
}

Long DeviceCallback::allocate()
{
    const auto& sizes = m_parts.sizes;
    // One converter per stream index, as a converter carries state from one period to the next and
    // cannot be shared between channels.
    m_inputConverters.resize(size_t(sizes.numInputs));
    m_outputConverters.resize(size_t(sizes.numOutputs));
    m_scratch = SoundBuffer(sizes.deviceBlock);
    m_silence = SoundBuffer(sizes.deviceBlock);
    return m_scratch && m_silence ? 0 : kMemFullErr;
}

void DeviceCallback::reset(Position start)
{
    // Input and output restart at the same position. If it is 0 or less, the first period of each
    // side adopts the device's sample time instead. m_inputRate survives, so a rate measured
    // earlier stays in use until a new measurement refines it.
    auto& state = m_parts.state;
    m_inputPos = state.inputPos = start;
    state.outputPos = state.outputTime = start;
    state.lateCount = 0;
    m_lostEnd = 0;
    m_measureStartIn = 0;
    prepareFilters(state.currentRate, state.deviceRate);
    // In device frames: at 48000, measuring begins no earlier than 96000 frames after the start.
    m_nextMeasure = start + 2 * state.deviceRate;
    std::fill(m_inputConverters.begin(), m_inputConverters.end(), SRConvert());
    std::fill(m_outputConverters.begin(), m_outputConverters.end(), SRConvert());
    m_outputPace = {};
}

void DeviceCallback::prepareFilters(Long engineRate, Long deviceRate)
{
    // Both directions are needed: output goes from engine to device rate, input the other way. For
    // 44100 and 48000 the ratios are 0.91875 and about 1.088.
    const double ratio = double(engineRate) / std::max(deviceRate, 1);
    (void)ResamplingFilter::forRatio(ratio);
    (void)ResamplingFilter::forRatio(1 / ratio);
}

Long DeviceCallback::DriverCallback(const IODriverAudioPB& period)
{
    const DenormalsOff denormalsOff;
    // The device's own period returns without touching its outputs, which arrive cleared, and
    // moves no position that the bounce is using.
    if (m_parts.state.offlineBounce && !period.isOffline)
        return 0;
    // m_scratch and m_silence hold deviceBlock frames, so a longer period would run past their
    // ends.
    if (std::max(period.inputs.frames, period.outputs.frames) > m_parts.sizes.deviceBlock)
        return kParamErr;
    // Input goes first, so that the levels run for the output of the same period find it in
    // memory. Each side has its own plan reader because the two may run on different threads.
    if (period.inputs.frames > 0) {
        const PlanPass pass(m_inputReader);
        takeInput(pass.plan(), period.inputs, period.outputs.frames == 0);
    }
    if (period.outputs.frames > 0) {
        const PlanPass pass(m_outputReader);
        return giveOutput(pass.plan(), period.outputs);
    }
    return 0;
}

// ---- Input ---------------------------------------------------------------------------------------------------------

void DeviceCallback::takeInput(const RoutingPlan& plan, const DeviceBuffers<const float>& inputs, bool isAlone)
{
    auto& state = m_parts.state;
    if (m_inputPos <= 0)
        m_inputPos = inputs.sampleTime;
    // Input that arrives together with output shares its clock, so the nominal rate is right.
    // Input that comes alone may drift and gets the measured rate.
    const Long rate = isAlone ? inputRate(inputs.sampleTime) : state.currentRate.get();
    // Equal rates are not enough: if the device's time has jumped away from m_inputPos, the
    // samples go through the converters.
    const bool isDirect = (rate == state.deviceRate && inputs.sampleTime == m_inputPos) || plan.timeStretchBus;

    // All inputs, including silent ones, advance to the same position.
    Position end = m_inputPos + inputs.frames;
    for (const PlannedStream* stream : plan.ofKind[kInputStream]) {
        const auto index = size_t(stream->index);
        if (index >= m_inputConverters.size() || !stream->memory)
            continue;
        const float* samples = index < inputs.channels.size() ? inputs.channels[index] : nullptr;
        end = capture(*stream->memory, samples ? samples : m_silence.data(), inputs.frames,
            isDirect ? nullptr : &m_inputConverters[index], rate);
    }
    // Must run before m_inputPos moves on, as the recordings take the range from the old position
    // to the new one.
    m_parts.takenInputs.forEach([&](Recording& recording) {
        if (state.runState > 0 || !recording.needsTransport())
            recording.take(m_inputPos, Long(end - m_inputPos), false, state.synchronous != 0);
    });
    m_inputPos = end;
    state.inputPos = end;
}

// Writes one channel's period into a stream's memory, resampled if necessary. Returns the position after it.
Position DeviceCallback::capture(
    ChannelMemory& memory, const float* samples, Long frames, SRConvert* converter, Long rate)
{
    Position position = m_inputPos;
    for (Long done = 0; done < frames;) {
        MDMem& block = memory.blockAt(position);
        const Long offset = memory.offsetOf(position);
        float* to = block.channel(0) + offset;
        // Stops at the end of the memory block. With blocks of 1024 frames and an offset of 1000,
        // 64 frames are stored as 24 and then 40.
        Long made = std::min(frames - done, block.frames - offset);
        Long taken = made;
        if (converter) {
            made = converter->ProcessBest(to, block.frames - offset, rate, samples + done, frames - done,
                m_parts.state.deviceRate, position);
            taken = converter->consumed;
            // Without progress on either side the loop would never end. Taking nothing while still
            // making frames is fine and continues.
            if (taken == 0 && made == 0)
                break;
        } else {
            std::copy_n(samples + done, made, to);
        }
        saturate(to, made, kLoudest);
        block.position = position - offset;
        block.format = kBusMono;
        block.markWritten(kDeviceLevel);
        position += made;
        done += taken;
    }
    return position;
}

// Engine frames per second of a separate input device's clock. Measured against the output device over half a minute,
// to avoid jumps.
Long DeviceCallback::inputRate(Position inputTime)
{
    const auto& state = m_parts.state;
    if (state.currentRate != state.sampleRate || state.sameDevice)
        return state.currentRate;
    // The host thread just sets the flag; the measurement itself is cleared here, so that its
    // fields stay with the device's thread.
    if (m_hasOtherInput.exchange(false))
        m_inputRate = m_measureStartIn = 0;
    Long rate = m_inputRate > 0 ? m_inputRate : state.currentRate.get();
    if (inputTime < m_nextMeasure)
        return rate;

    const Long second = state.deviceRate;
    // The first due period notes both clocks. Together with the second added below, the next
    // measurement follows after 3 seconds, or after 11 if a rate is already known.
    if (m_measureStartIn <= 0) {
        m_measureStartIn = inputTime;
        m_measureStartOut = state.outputTime;
        m_nextMeasure += (m_inputRate > 0 ? 10 : 2) * second;
    } else {
        const auto frames = double(inputTime - m_measureStartIn);
        // Example at 48000: 480000 input frames while the output advanced by 480048 give 48004.8.
        // After these 10 seconds the share is 1/3, so a previous rate of 48000 becomes 48001. From
        // 30 seconds on, the measured average counts alone.
        const double measured = double(state.outputTime - m_measureStartOut) * state.currentRate / frames;
        const double share = std::min(frames / (30.0 * second), 1.0);
        rate = m_inputRate = Long(share * measured + (1 - share) * rate);
    }
    m_nextMeasure += second;
    return rate;
}

// ---- Output --------------------------------------------------------------------------------------------------------

Long DeviceCallback::giveOutput(const RoutingPlan& plan, const DeviceBuffers<float>& outputs)
{
    auto& state = m_parts.state;
    state.outputTime = outputs.sampleTime;
    if (state.outputPos <= 0)
        state.outputPos = outputs.sampleTime;
    const bool isDirect = state.currentRate == state.deviceRate && state.outputPos == outputs.sampleTime;
    // Leaves before load.open(), which would otherwise lack its close().
    if (outputs.sampleTime < 0)
        return engineError::kBadDeviceTime;

    auto& load = gProcessLoad[kDeviceLevel];
    load.open(kDeviceLevel);
    CMDPelionInterface::LowLevelMovieSync(wrapped(state.outputPos), state.currentRate);
    // The chunks lie in m_chunks and stay valid until the next playAhead().
    const Chunks chunks = playAhead(plan, outputs.frames, isDirect);
    if (plan.timeStretchBus)
        m_scheduler.runLiveLevel();
    for (const PlannedStream* output : plan.ofKind[kOutputStream]) {
        const auto index = size_t(output->index);
        if (index >= std::min(m_outputConverters.size(), outputs.channels.size()) || !outputs.channels[index])
            continue;
        const bool isMuted = state.isMutedByLoss() || (output->mirror && !plan.deliversMirrors);
        write(*output, isMuted, outputs.channels[index], outputs.frames, chunks, isDirect);
        // Has to follow write(), which overwrites the channel, while this adds to it.
        if (plan.timeStretchBus && index < 2 && !isMuted)
            addLive(plan, output->index, outputs.channels[index], outputs.frames);
    }

    m_parts.takenOutputs.forEach([&](Recording& recording) {
        if (state.runState <= 0 && recording.needsTransport())
            return;
        for (const Chunk& chunk : chunks)
            recording.take(chunk.position, chunk.taken, chunk.isLost || state.isMutedByLoss(), state.synchronous != 0);
    });
    if (!chunks.empty())
        state.outputPos = chunks.back().position + chunks.back().taken;
    if (state.runState > 0 && state.scrubEnabled)
        m_parts.filePlayer->scrubbedTo(state.scrubPos);
    else if (state.runState > 0)
        m_parts.filePlayer->playedTo(state.outputPos);
    // Not earlier: the converters use outputTime as the start of this period.
    state.outputTime.add(outputs.frames);
    KxAEProfile::sSamplePos = state.outputPos;
    load.close(kDeviceLevel);
    return 0;
}

// Processes the levels as far as this period needs.
DeviceCallback::Chunks DeviceCallback::playAhead(const RoutingPlan& plan, Long frames, bool isDirect)
{
    const auto& state = m_parts.state;
    const Long blockLength = m_parts.sizes.memBlockLen;
    Position position = state.outputPos;
    Long done = 0;
    size_t count = 0;
    // position advances in engine frames, done in device frames. At 44100 to 48000, a period of
    // 512 device frames consumes about 470 engine frames. The array's size also bounds the loop
    // when chunks yield no frames.
    while (done < frames && count < m_chunks.size()) {
        if (!m_scheduler.run(plan, position))
            m_lostEnd = plan.timeStretchBus ? 0 : state.levelPos[kDeviceLevel].load();
        const Position ready = state.levelPos[size_t(lastLevel(plan))] - position;
        // A chunk never crosses a memory block: with blocks of 1024 frames, position 1000 leaves
        // 24.
        const Position room = blockLength - position % blockLength;
        Chunk chunk {.position = position, .available = Long(std::clamp<Position>(ready, 0, room)), .start = done};
        chunk.isLost = position < m_lostEnd;
        if (isDirect) {
            chunk.frames = chunk.taken = std::min(frames - done, chunk.available);
        } else {
            chunk.frames = m_outputPace.ProcessRef(
                frames - done, state.deviceRate, chunk.available, state.currentRate, state.outputTime + done);
            chunk.taken = m_outputPace.consumed;
        }
        position += chunk.taken;
        done += chunk.frames;
        m_chunks[count++] = chunk;
    }
    return { m_chunks.data(), count };
}

// Adds live streams that bypass the time-stretching plug-in. They are already in device time.
void DeviceCallback::addLive(const RoutingPlan& plan, Long side, float* samples, Long frames)
{
    ChannelMemory* memory = plan.timeStretchBus->memory;
    const Long block = m_parts.sizes.levelBlock[kDeviceLevel];
    // levelPos is the end of the block processed last, so its start lies one block earlier: 4096
    // with blocks of 256 gives 3840.
    const Position position = m_parts.state.levelPos[kDeviceLevel] - block;
    const float* live = memory && position >= 0 ? memory->blockAt(position).channel(int(side)) : nullptr;
    if (live)
        add(samples, live + memory->offsetOf(position), std::min(frames, block));
}

void DeviceCallback::write(const PlannedStream& output, bool isMuted, float* samples, Long frames, Chunks chunks,
                           bool isDirect)
{
    auto& playing = output.stream->playing;
    // Null stands for silence: a lost chunk, a stream without memory, or a block that nothing was
    // written to.
    const auto soundOf = [&](const Chunk& chunk) -> const float* {
        if (chunk.isLost || !output.memory)
            return nullptr;
        const MDMem& block = output.memory->blockAt(chunk.position);
        return block.isWritten() ? block.channel(0) + output.memory->offsetOf(chunk.position) : nullptr;
    };
    const bool isSilent = isMuted || std::none_of(chunks.begin(), chunks.end(), soundOf);

    // Also converts silence, to keep all converters in sync.
    float* to = isSilent ? m_scratch.data() : samples;
    for (const Chunk& chunk : chunks) {
        const float* from = soundOf(chunk);
        if (!isDirect) {
            // Gets the same frame counts, rates and times as m_outputPace did in playAhead(), so
            // it consumes and makes what the chunk says. Changing the arguments in one place
            // requires the same change in the other.
            m_outputConverters[size_t(output.index)].ProcessBest(to + chunk.start, frames - chunk.start,
                m_parts.state.deviceRate, from ? from : m_silence.data(), chunk.available, m_parts.state.currentRate,
                m_parts.state.outputTime + chunk.start);
        } else if (from && !isSilent) {
            // A silent chunk between audible ones is not copied; its part of the output stays
            // cleared.
            std::copy_n(from, chunk.frames, to + chunk.start);
        }
    }
    if (!isSilent) {
        saturate(samples, frames, kLoudest);
        playing.silenceCountdown = m_parts.sizes.silenceBlocks;
        return;
    }
    // The next sound starts at its volume, without a ramp.
    output.stream->mainOutput().volume.startAnew();
    // Zeros are written for silenceBlocks periods after the last sound; after that, the device's
    // buffer is left as it came.
    if (playing.silenceCountdown > 0) {
        --playing.silenceCountdown;
        std::fill_n(samples, frames, 0.0F);
    }
}
