// Start and end of the engine, and its periodic work on the host thread.
#include <algorithm>

#include "frameworks/KxDSP/CDSPLibLoader.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/Playing/KxAEProfile.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "kxaudioengine/Engine/PlugIns/PlugInFactory.h"
#include "kxaudioengine/Engine/ReWire/ReWireGlue.h"
#include "kxaudioengine/Sampler/VSL.h"
#include "kxfiles/Source/XStream/XStream.h"
#include "platform/base/Settings.h"

namespace {

// Builds the engine, takes it apart and looks after it in between. Init derives the block sizes
// first, because the streams' memory and the look-ahead depend on them, then creates the streams
// and allocates the processor and the callback; if one of these fails, it calls Exit. Exit ends
// recordings and threads before it destroys plug-ins, and plug-ins before the streams they use.
// Idle is meant to be called again and again: it handles queued errors, alerts the host, runs the
// plug-ins' idle work and updates the routing.
constexpr uint32_t kMono = 1;
// One bit per slot: 3 stands for slots 0 and 1.
constexpr uint32_t kStereo = 3;

// Expects a positive step: 512 in steps of 480 gives 960, while an exact multiple stays as it is.
constexpr Long roundUp(Long value, Long step) { return (value + step - 1) / step * step; }

Long preference(ESelector selector) { return CMDConfiguration::GetIntPreference(selector, 0); }

Long processBlock()
{
    switch (preference(kPrefProcessBlock)) {
    case 1: return 1024;
    case 2: return 2048;
    case 3: return 4096;
    // Also covers a preference that is not set, which reads as 0.
    default: return 512;
    }
}

// The length of the engine's disk buffers, also used by the decoder of compressed files.
Long diskBufferLength(int factor)
{
    Long length = settings::value("SmallDiscBuffer").toBool() ? 32768 : 65536;
    // A factor outside 2 to 8 counts as 1. With 4, the usual 65536 becomes 262144.
    if (factor >= 2 && factor <= 8)
        length *= factor;
    const auto range = uint32_t(length);
    // The decoder gets the length before setSizes rounds it up to whole blocks, so memBlockLen can
    // be larger.
    XStreamSetGlobalInfo(kXStreamFeederRange, 0, nullptr, sizeof range, &range);
    return length;
}

void setSizes(EngineSizes& sizes, int fileBlockFactor, bool safetyBuffer)
{
    sizes.threadLevels = safetyBuffer ? 6 : 7;
    // Every level gets the process block first, as a multiple of the device block; the device
    // level is then overwritten, so the order matters.
    sizes.levelBlock.fill(roundUp(processBlock(), sizes.deviceBlock));
    sizes.levelBlock[kDeviceLevel] = sizes.deviceBlock;
    const Long block = sizes.levelBlock[0];
    if (safetyBuffer && sizes.deviceBlock <= 512) {
        const int factor = std::max(settings::value("MD_MulBelowIRQLevelBufferSize").toInt(1), 1);
        Long& frames = sizes.levelBlock[6];
        // With a device block of 256, a block of 1024 and a factor of 3, this starts at 768, which
        // does not divide 1024, and ends at 512. The loop stops at the device block at the latest,
        // since block is a multiple of it.
        frames = Long(std::min(int64_t(sizes.deviceBlock) * factor, int64_t(block)));
        // The length of the streams' memory must be a multiple of the block length.
        while (block % frames != 0)
            frames -= sizes.deviceBlock;
    }

    // At least three blocks, and a whole number of them: 65536 with a block of 960 becomes 66240.
    sizes.memBlockLen = std::max(roundUp(diskBufferLength(fileBlockFactor), block), 3 * block);
    // The length can only be odd if the block is odd, so one more block makes it even and keeps it
    // a multiple.
    if (sizes.memBlockLen % 2 != 0)
        sizes.memBlockLen += block;
    sizes.primingLength = roundUp(2048, sizes.deviceBlock);
    const auto first = Position(settings::value("MD_FirstPosition").toDouble(0));
    // Rounds down to a multiple of memBlockLen: 100000 becomes 66240 if that is the length.
    sizes.firstPosition = first - first % sizes.memBlockLen;

    const bool reduced = CMDConfiguration::IsFeatureEnabled(kFeatureReducedEngine);
    sizes.numTracks = reduced ? 8 : 256;
    // Negative preferences count as 0 here and below.
    sizes.numBuses = std::max(preference(kPrefNumBuses), 0);
    sizes.numAuxes = std::max(preference(kPrefNumAuxes), 0);
    sizes.numInstruments = std::max(preference(kPrefNumInstruments), 0);
    sizes.numSends = std::max(preference(kPrefNumSends), 0);
}

}  // namespace

Long MD::Init(int fileBlockFactor, bool isHost32)
{
    auto& sizes = m_parts.sizes;
    const bool safetyBuffer = m_preferences->options & 1;
    setSizes(sizes, fileBlockFactor, safetyBuffer);
    if (m_parts.deviceNumber == 1)
        gLevelCount = sizes.threadLevels;
    const Long block = sizes.levelBlock[0];
    // Look-ahead and output latency together make 8 blocks, or memBlockLen if that is less. With a
    // block of 512, a memory of 65536 and a latency of 1024, the look-ahead is 3072.
    m_parts.state.lookAhead
        = std::min(7 * block, sizes.memBlockLen - block) + block - m_parts.state.outputLatency;

    if (preference(kPrefDistributed)) {
        CMDPelionInterface::MDStartupText(kStartupNodes);
        m_parts.nodeMaster = CMDNodeInterface::CreateNodeMaster(m_parts.state.sampleRate, sizes.deviceBlock);
        CMDPelionInterface::MDStartupText(kStartupDone);
    }
    m_parts.filePlayer->open();
    Long error = createStreams();
    if (error == 0)
        error = m_processor.allocate();
    if (error == 0)
        error = m_callback.allocate();
    // Exit therefore has to cope with a half-built engine. It checks the ReWire flag, the plug-in
    // counts and the node master before it closes what belongs to them.
    if (error != 0) {
        Exit();
        return error;
    }
    SetSampleRate(CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32) ? 44100 : m_parts.state.deviceRate.get());
    m_numDSPPlugIns = initDSPLibrary(isHost32);
    InitVSL();
    m_numHostPlugIns = CMDPelionInterface::InitMDAudioUnitPlugIns();
    return 0;
}

// Creates the streams that exist as long as the engine. The process threads are started before the instruments, which
// may need them.
Long MD::createStreams()
{
    const auto& sizes = m_parts.sizes;
    const auto addAll = [this](StreamKind kind, Long count, uint32_t channels) {
        for (Long index = count - 1; index >= 0; --index) {
            if (!addStream(kind, index, channels))
                return false;
        }
        return true;
    };
    if (!addAll(kInputStream, sizes.numInputs, kMono))
        return kMemFullErr;
    if (CMDConfiguration::IsFeatureEnabled(kFeatureSurround)) {
        // Not added to m_parts.streams, so loops over the streams do not meet it, and Exit
        // releases it separately. The same goes for the hidden bus below.
        m_parts.surroundInput = std::make_shared<MDStream>(this, 0, kInputStream, false);
        m_parts.surroundInput->channelMode = m_parts.state.stereoStreams ? kModeSurround : kModeMono;
    }
    if (sizes.numOutputs < 1)
        return engineError::kNoOutputs;
    if (!addAll(kOutputStream, sizes.numOutputs, kMono))
        return kMemFullErr;
    // Without channels, addStream allocates no channel memory and does not return null, so the
    // result needs no check. This also holds for the auxes and instruments.
    addStream(kMasterStream, 0, 0);
    if (!addAll(kBusStream, sizes.numBuses, kStereo))
        return kMemFullErr;
    m_parts.hiddenBus = std::make_shared<MDStream>(this, 1000, kBusStream, false);
    addAll(kAuxStream, sizes.numAuxes, 0);

    m_threads.InitMPThreads();

    // Set before the steps that can still fail, so that Exit closes ReWire after an error too.
    m_isReWireOpen = true;
    m_parts.sizes.numReWireChannels = OpenReWire(sizes.levelBlock[0]);
    // ReWire channels are instrument streams behind the real ones: with 32 instruments and 4
    // channels they take the indexes 35 down to 32.
    for (Long index = sizes.numInstruments + sizes.numReWireChannels - 1; index >= sizes.numInstruments; --index) {
        const auto channel = addStream(kInstStream, index, kMono);
        if (!channel)
            return kMemFullErr;
        // The indexes count down, so inserting at the front leaves the channels in ascending
        // order.
        m_parts.reWireChannels.insert(m_parts.reWireChannels.begin(), channel->memory);
    }
    for (Long index = sizes.numInstruments - 1; index >= 0; --index)
        addStream(kInstStream, index, 0, true);

    for (MDStream* stream : { GetStream(kOutputStream, 0), GetStream(kOutputStream, 1), GetStream(kMasterStream, 0) }) {
        if (stream)
            MDStreamSetVolume(*stream, kUnityLevel, kUnityLevel);
    }
    return 0;
}

// Adds a stream with memory for `channels` (one bit per slot). Returns null if there is not enough memory.
std::shared_ptr<MDStream> MD::addStream(StreamKind kind, Long index, uint32_t channels, bool withEventQueues)
{
    auto stream = std::make_shared<MDStream>(this, index, kind, withEventQueues);
    if (channels) {
        stream->memory = std::make_shared<ChannelMemory>(2, m_parts.sizes.memBlockLen);
        if (!stream->memory->addChannels(channels))
            return nullptr;
    }
    // The stream is listed only once its memory is complete, so a failure leaves no trace in the
    // list.
    m_parts.streams.add(stream);
    return stream;
}

void MD::makeOutput(Long index)
{
    if (GetStream(kOutputStream, index))
        return;
    if (const auto output = addStream(kOutputStream, index, kMono))
        MDStreamSetVolume(*output, kUnityLevel, kUnityLevel);
}

Long MD::Exit()
{
    // Comes first because endRecording waits for the players and needs the streams.
    endRecordings();
    m_parts.filePlayer->close();
    m_parts.filePlayer->setTracks({});
    m_threads.ExitMPThreads();
    m_tails.stop();
    if (std::exchange(m_isReWireOpen, false))
        CloseReWire();
    m_parts.reWireChannels.clear();
    m_parts.streams.forEach([](MDStream& stream) { stream.isPlanned = false; });
    // The empty plan replaces the one that refers to the streams, before these are cleared.
    m_parts.plan.publish(std::make_unique<RoutingPlan>());

    // Plug-ins may access their streams until they are destroyed.
    std::vector<MDStream*> streams;
    // Lists the streams first, so that disposePlugs runs when the iteration is already over.
    m_parts.streams.forEach([&](MDStream& stream) { streams.push_back(&stream); });
    for (MDStream* stream : streams)
        disposePlugs(*stream);
    endDisposedPlugs();
    m_parts.streams.clear();
    m_parts.surroundInput.reset();
    m_parts.hiddenBus.reset();
    m_parts.files.clear();
    m_plugs.clear();
    m_deviceRates.clear();

    if (std::exchange(m_numDSPPlugIns, 0) != 0)
        CDSPLibLoader::UnInitPlugIns();
    if (m_numHostPlugIns != 0)
        CMDPelionInterface::ExitMDAudioUnitPlugIns();
    m_numHostPlugIns = 0;
    if (m_parts.nodeMaster)
        CMDNodeInterface::ReleaseNodeMaster(m_parts.nodeMaster);
    m_parts.nodeMaster = nullptr;
    return 0;
}

// ---- Idle ----------------------------------------------------------------------------------------------------------

Long MD::Idle()
{
    Long last = 0;
    while (const auto code = m_parts.errors.peek()) {
        // Stops when the code just reported turns up again: of A, A, B the first A is taken, and
        // the rest waits for the next call. An error that needs no report resets last, so its
        // repeats are all taken.
        if (*code == last)
            break;
        m_parts.errors.take();
        last = actOnError(*code) ? *code : 0;
    }
    if (const auto file = ReadAhead::takeProblem(); !file.empty())
        CMDPelionInterface::MDalert(kMsgFileFails, file);
    if (ReadAhead::hasFallenBehind())
        CMDPelionInterface::MDalert(kMsgDiskSlow);
    idleNodes();
    watchPreferences();

    // Plug-ins may create or destroy others meanwhile.
    for (size_t i = 0; i < m_plugs.size(); ++i) {
        // The index is checked against the current size each time and the entry is copied, since
        // references into m_plugs would not survive a change of the list.
        if (const auto plug = m_plugs[i]; plug->stream)
            plug->Idle();
    }
    CompileRouting(Compile::Now);
    m_parts.plan.collect();
    endDisposedPlugs();
    m_threads.collect();
    return last;
}

// Returns whether Idle must report the error.
bool MD::actOnError(Long code)
{
    using namespace engineError;
    switch (code) {
    case kDeviceReplaced: CMDPelionInterface::MDalert(kMsgDeviceReplaced); return false;
    case kIgnoredA:
    case kIgnoredB: return false;
    default: break;
    }

    const auto& state = m_parts.state;
    // A period lost while the transport is stopped only brings up the overload message, unless
    // late periods were counted.
    if (code == kPeriodLost && state.runState < 0 && state.lateCount == 0) {
        CMDPelionInterface::MDalmmess(kAlmOverload);
        return false;
    }
    // These tests compare ranges, so they depend on the numeric order of the codes in engineError.
    if (code >= kBlockNotReady && code <= kFilesNotReady)
        m_reopenStreams = true;
    if ((code >= kPeriodLost && code <= kFilesNotReady) || code == kNoCacheBlock) {
        Stop(0);
        // Monitoring is off while the host is told about the overload, and comes back on
        // afterwards.
        if (state.lateCount > 0 && m_inputMonitoring) {
            SetInputMonitoring(0);
            CMDPelionInterface::MDalmmess(kAlmOverload);
            SetInputMonitoring(1);
        }
    }
    return true;
}

// Reports events on remote machines to the host.
void MD::idleNodes()
{
    NodeMaster master = m_parts.nodeMaster;
    if (!master)
        return;
    if (CMDNodeInterface::GetButtonStatus(master)) {
        CMDPelionInterface::MDalmmess(kAlmNodes);
        CMDPelionInterface::UpdatePlugDelay();
    }

    // The node status is the index into this table: status 2 sends message 23 with details, while
    // status 3 sends nothing.
    struct Event {
        Long message;  // 0: none
        bool withDetails;
    };
    static constexpr std::array<Event, 16> events { { { 0, false }, { 22, false }, { 23, true }, { 0, false },
        { 24, false }, { 25, true }, { 26, true }, { 27, false }, { 28, true }, { 29, true }, { 30, false },
        { 31, true }, { 32, true }, { 0, false }, { 33, false }, { 34, false } } };
    const unsigned status = CMDNodeInterface::Idle(master);
    // Idle has already gone through the error queue at this point, so it acts on this error in its
    // next call.
    if (status == 13)
        m_parts.errors.write(engineError::kPeriodLost);
    if (status >= events.size() || events[status].message == 0)
        return;
    const auto& event = events[status];
    CMDPelionInterface::MDalert(EMsgID(event.message),
        event.withDetails ? MessageArgument(CMDNodeInterface::GetErrorDetails()) : MessageArgument());
}

void MD::watchPreferences()
{
    if (m_rampSeen != m_preferences->rampMilliseconds) {
        m_rampSeen = m_preferences->rampMilliseconds;
        // Rounds down to a multiple of 4: 10 ms at 44100 are 441 frames, which become 440. The
        // 64-bit product cannot overflow before the division.
        m_parts.state.rampLength = Long(int64_t(m_rampSeen) * m_parts.state.sampleRate / 1000) & ~3;
    }
    m_parts.state.engineFlags = m_preferences->flags | 4;

    auto& seen = m_parts.preferences;
    // Must be a copy, because seen is a reference and is overwritten next.
    const auto before = seen;
    seen.compensateAll = preference(kPrefCompensateAll);
    seen.recompile = preference(kPrefRecompile);
    bool changed = seen.compensateAll != before.compensateAll || seen.recompile != before.recompile;
    if (CMDConfiguration::IsFeatureEnabled(kFeatureLowLatencyMode)) {
        seen.lowLatency = preference(kPrefLowLatency);
        seen.lowLatencyLimit = CMDConfiguration::GetFloatPreference(kPrefLowLatencyLimit, 0);
        // A new limit counts only while low latency is on; otherwise it is stored without
        // compiling the routing again.
        changed = changed || seen.lowLatency != before.lowLatency
            || (seen.lowLatency && seen.lowLatencyLimit != before.lowLatencyLimit);
    }
    if (changed)
        CompileRouting(Compile::Later);
}
