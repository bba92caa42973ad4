// Creates plug-ins, and inserts them into streams.
#include <algorithm>
#include <new>
#include <system_error>
#include <utility>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/PlugIns/MDMultiMonoPlug.h"
#include "kxaudioengine/Engine/PlugIns/PlugInFactory.h"
#include "kxaudioengine/Engine/Routing/PlanChange.h"
#include "platform/base/Bytes.h"

namespace {

using Chain = std::vector<std::shared_ptr<MDPlug>>;

// Not a position but a marker: it selects the stream's panChain instead of its ordinary chain.
constexpr short kPanSlot = 12345;

// Returns the first configuration with these channel counts, or -1.
Long findConfiguration(MDPlug& plug, Long inputs, Long outputs)
{
    // Only bus 0 is compared, on the input side for 1 and on the output side for 0. Side chains
    // and extra outputs don't influence the choice.
    const auto channels = [&](Long configuration, Long ofInput) {
        return channelCount(TAudioBusFormat(plug.GetBusFormat(configuration, ofInput, 0)));
    };
    const Long count = plug.PlugInfo(kInfoNumConfigurations);
    for (Long configuration = 0; configuration < count; ++configuration) {
        if (channels(configuration, 1) == inputs && channels(configuration, 0) == outputs)
            return configuration;
    }
    return -1;
}

// Allocates memory for an instrument's extra outputs, which can feed other streams.
bool makeExtraOutputs(MDPlug& plug, Long frames)
{
    if (!plug.isGenerator || plug.numOutputBuses < 2)
        return true;
    // The first bus is left out because only the channels behind it need memory of their own. With
    // a stereo first bus and 8 output channels, channels 2 to 7 get one ChannelMemory each.
    const int end = std::min(plug.outputChannels, kMaxOutputChannels);
    for (int channel = channelCount(plug.outputBusFormat[0]); channel < end; ++channel) {
        auto memory = std::make_shared<ChannelMemory>(1, frames);
        if (!memory->addChannels(1))
            return false;
        plug.extraOutputs.push_back(std::move(memory));
    }
    return true;
}

uint32_t channelsOf(const MDPlug& plug)
{
    return GetChannelIDBitMask(plug.inputBusFormat[0]) | GetChannelIDBitMask(plug.outputBusFormat[0]);
}

Chain::iterator placeOf(Chain& chain, const MDPlug* plug)
{
    return std::find_if(chain.begin(), chain.end(), [=](const auto& other) { return other.get() == plug; });
}

}  // namespace

// ---- Making and ending ---------------------------------------------------------------------------------------------

std::shared_ptr<MDPlug> MD::makePlug(short id)
{
    // Such an id is an ordinary id plus kFirstMultiMonoPlugIn. The wrapper gets a function that
    // makes the plug-in with the ordinary id.
    if (id >= kFirstMultiMonoPlugIn)
        return MDMultiMonoPlug::make([this, id] { return makePlug(short(id - kFirstMultiMonoPlugIn)); });
    MDPlug* plug = nullptr;
    // Ids are numbered in sequence: own plug-ins, DSP plug-ins, then host plug-ins. With 20 own
    // and 5 DSP plug-ins, id 27 is host plug-in 2. Ids outside the host range go to makePlugIn.
    const Long firstHostPlugIn = kNumOwnPlugIns + m_numDSPPlugIns;
    if (id >= firstHostPlugIn && id < firstHostPlugIn + m_numHostPlugIns)
        plug = CMDPelionInterface::NewAudioUnitPlugIn(id - firstHostPlugIn);
    else
        plug = makePlugIn(id, m_numDSPPlugIns);
    return std::shared_ptr<MDPlug>(plug);
}

// Makes a plug-in without SetIO or Load. m_plugs owns it, so the returned pointer stays valid
// until ReleaseProtoPlug. The result is null if no plug-in could be made.
CPlugIn* MD::GetProtoPlug(short id)
{
    const auto plug = makePlug(id);
    if (plug)
        m_plugs.push_back(plug);
    return plug.get();
}

Long MD::ReleaseProtoPlug(CPlugIn* plugIn)
{
    std::erase_if(m_plugs, [=](const auto& plug) { return plug.get() == plugIn; });
    return 0;
}

// Turns the host's plain pointer into a shared owner. Only addresses are compared, so `plugIn` is
// not dereferenced, and an unknown pointer gives null.
std::shared_ptr<MDPlug> MD::findPlug(const CPlugIn* plugIn) const
{
    const auto place = std::find_if(m_plugs.begin(), m_plugs.end(), [=](const auto& p) { return p.get() == plugIn; });
    return place == m_plugs.end() ? nullptr : *place;
}

Long MD::NewPlug(CPlugIn** plugIn, short id, Long inputs, Long outputs, Long configuration)
try {
    *plugIn = nullptr;
    const auto plug = makePlug(id);
    if (!plug)
        return -1;
    // A negative configuration asks for a search by channel counts. If nothing matches, -1 is
    // passed on to SetIO.
    if (configuration < 0)
        configuration = findConfiguration(*plug, inputs, outputs);
    NodeMaster master = m_parts.nodeMaster;
    if (master) {
        plug->nodeTwin = CMDNodeInterface::CreatePlugin(master, plug.get(), nullptr, nullptr);
        if (plug->nodeTwin) {
            plug->nodeTwin->SetIO(inputs, outputs, configuration);
            plug->SetNodeDataSource(1, plug->nodeTwin->GetNodeDataSource());
        }
    }

    const auto& sizes = m_parts.sizes;
    plug->SetIO(inputs, outputs, configuration);
    Long result = plug->Load(sizes.levelBlock[0], m_parts.state.sampleRate, sizes.deviceBlock);
    // Extra outputs are made only after a successful Load. If their memory runs out, the error
    // takes the same path as a failed Load and becomes kPlugInOutOfMemory, while other errors are
    // returned unchanged.
    if (result == 0 && !makeExtraOutputs(*plug, sizes.levelBlock[0]))
        result = kMemFullErr;
    if (result != 0)
        return result == kMemFullErr ? engineError::kPlugInOutOfMemory : result;

    // The plug-in is registered only when everything has succeeded. Before that the local pointer
    // is the owner here, and the host's pointer is still null.
    m_plugs.push_back(plug);
    *plugIn = plug.get();
    return 0;
} catch (const std::bad_alloc&) {
    return engineError::kPlugInOutOfMemory;
} catch (const std::system_error&) {  // there are too many threads
    return engineError::kPlugInOutOfMemory;
}

Long MD::DisposePlug(CPlugIn* plugIn)
{
    const auto plug = findPlug(plugIn);
    if (!plug)
        return -1;
    if (plug->stream)
        removePlug(*plug, *plug->stream);
    // Other streams may take their signal from this plug-in's extra outputs. Both the source and
    // the memory pointer are cleared, so that they don't refer to a plug-in that is about to go.
    m_parts.streams.forEach([&](MDStream& stream) {
        if (stream.sourcePlug.lock() == plug) {
            stream.sourcePlug.reset();
            stream.memory = nullptr;
            CompileRouting(Compile::Later);
        }
    });
    if (m_parts.nodeMaster && plug->nodeTwin)
        CMDNodeInterface::DeletePlugin(m_parts.nodeMaster, plug.get());
    plug->nodeTwin = nullptr;
    std::erase(m_plugs, plug);
    // Ownership moves to the waiting list, because a hanging real-time thread may still be using
    // the plug-in.
    m_disposedPlugs.push_back(plug);
    return endDisposedPlugs();
}

// Destroys plug-ins that are no longer processed. They are kept while a real-time thread hangs.
Long MD::endDisposedPlugs()
{
    // The list stays as it is, and the next DisposePlug or PrepareForStart tries again.
    if (m_parts.plan.isHanging())
        return 0;
    Long result = 0;
    // The member list is emptied first, and the plug-ins live until the loop ends. If several are
    // unloaded, the result of the last one is returned.
    for (const auto& plug : std::exchange(m_disposedPlugs, {})) {
        plug->controlChanges.clear(m_parts.cells);
        result = plug->UnLoad();
    }
    return result;
}

// ---- Places --------------------------------------------------------------------------------------------------------

Long MD::InsertPlug(CPlugIn* plugIn, short kind, short index, short slot)
{
    const auto plug = findPlug(plugIn);
    MDStream* stream = GetStream(kind, index);
    if (!plug || !stream)
        return kParamErr;
    // Input and output streams have a fixed channel count, so a plug-in in their ordinary chain
    // must have as many outputs as inputs. The pan slot is exempt.
    const bool isDeviceStream = kind == kInputStream || kind == kOutputStream;
    if (isDeviceStream && plug->inputChannels != plug->outputChannels && slot != kPanSlot)
        return -1;
    return insertPlug(plug, *stream, slot);
}

Long MD::insertPlug(const std::shared_ptr<MDPlug>& plug, MDStream& stream, short slot)
{
    // A plug-in is in one stream at most, so it leaves its old place first. If the memory check
    // below then fails, it is in no stream.
    if (plug->stream)
        removePlug(*plug, *plug->stream);
    if (const Long error = CheckForChannelMemory(stream, channelsOf(*plug)))
        return error;

    auto& chain = slot == kPanSlot ? stream.panChain : stream.chain;
    // Slots beyond the end append and negative ones go to the front: in a chain of 3, slot 255
    // becomes 3 and slot -1 becomes 0.
    const Long place = slot == kPanSlot ? 0 : std::clamp<Long>(slot, 0, Long(chain.size()));
    if (slot != kPanSlot)
        settlePlug(*plug, stream, slot);
    plug->setStream(&stream);
    plug->SetTempo(m_tempo);  // later tempo changes are only sent to plug-ins in streams
    plug->reset();
    // The plug-in starts fully dry. The counterpart is removePlug, which waits until this value is
    // back at 0.
    plug->wet.startAt(0);
    chain.insert(chain.begin() + place, plug);
    CompileRouting(Compile::Later);
    if (slot != kPanSlot) {
        CMDNodeInterface::AddPluginToStream(m_parts.nodeMaster, plug.get(), &stream, slot);
        primeInstrumentAndTwin(stream);
    }
    return 0;
}

// Adapts a plug-in to the stream and slot in which it will run.
void MD::settlePlug(MDPlug& plug, MDStream& stream, short slot)
{
    if (plug.typeCode == bytes::fourCC("tmpt") && plug.makerCode == bytes::fourCC("korv") && slot > 31)
        plug.engineMark = 1;
    // An aux that is fed by a bus counts as a bus here.
    plug.onBus = stream.kind == kBusStream
        || (stream.kind == kAuxStream && stream.input && stream.input->kind == kBusStream);
    if (plug.onBus)
        plug.BusPlacementChanged();
    // Two seconds in frames, for example 96000 at 48000 Hz. A value already set is kept.
    // removePlug sets it to 0 when the chain becomes empty, so the next plug-in sets it anew.
    if (stream.holdTime < 1)
        stream.holdTime = 2 * GetSampleRate();
    // In a frozen stream each inserted plug-in is bypassed, but if only the instrument is frozen,
    // just the generator is, and effects go on running.
    if (stream.freezeState == kFrozen || (stream.freezeState == kFrozenInstrument && plug.isGenerator))
        plug.SetFreezeBypass();
}

Long MD::RemovePlug(CPlugIn* plugIn, short kind, short index)
{
    const auto plug = findPlug(plugIn);
    MDStream* stream = GetStream(kind, index);
    return plug && stream ? removePlug(*plug, *stream) : -1;
}

Long MD::removePlug(MDPlug& plug, MDStream& stream)
{
    const bool pans = placeOf(stream.panChain, &plug) != stream.panChain.end();
    auto& chain = pans ? stream.panChain : stream.chain;
    const auto place = placeOf(chain, &plug);
    if (place == chain.end())
        return -1;

    // The caller's reference may depend on the pointer in the chain. This copy keeps the plug-in
    // alive after the erase.
    const auto keep = *place;
    // The flag must be set before the wait, which ends when the plug-in has faded to dry or the
    // stream is not heard. Pan plug-ins and streams outside the plan leave without a fade.
    plug.isLeaving = true;
    if (!pans && stream.isPlanned)
        waitForFade(m_parts, [&] { return plug.wet.now() <= 0 || !stream.isHeard(); });
    chain.erase(place);
    CompileRouting(Compile::Later);
    // Unlike insertion, removal compiles at once: the new plan must exist before the plug-in loses
    // its stream and its bypass delay.
    CompileRouting(Compile::Now);
    plug.isLeaving = false;
    plug.onBus = 0;
    plug.setStream(nullptr);
    plug.bypassDelay.reset();
    if (!pans) {
        CMDNodeInterface::RemovePluginFromStream(m_parts.nodeMaster, &plug, &stream);
        primeInstrumentAndTwin(stream);
        if (stream.chain.empty())
            stream.holdTime = 0;
    }
    return 0;
}

void MD::disposePlugs(MDStream& stream)
{
    for (auto* chain : { &stream.chain, &stream.panChain }) {
        // removePlug takes the front plug-in out of the chain, so the loop ends. The local copy
        // keeps it alive until DisposePlug has found it in m_plugs.
        while (!chain->empty()) {
            const auto plug = chain->front();
            removePlug(*plug, stream);
            DisposePlug(plug.get());
        }
    }
    stream.bouncePlug.reset();
}

// After each change of the chain, resets an instrument and its counterpart on another machine.
void MD::primeInstrumentAndTwin(MDStream& stream)
{
    if (!m_parts.nodeMaster || stream.nodeStreamNumber == 0 || stream.chain.empty())
        return;
    MDPlug& first = *stream.chain.front();
    if (!first.isGenerator || !first.nodeTwin)
        return;
    // Both sides are primed only after the players are done with the plan, so that an instrument
    // isn't reset in the middle of a block.
    m_parts.plan.waitForPlayers();
    first.Prime();
    first.nodeTwin->Prime();
}

// ---- Freezing ------------------------------------------------------------------------------------------------------

Long MD::SetFreezeRegion(short kind, short index, AREGION* region, bool bypassed, bool shifted)
{
    MDStream* stream = GetStream(kind, index);
    if (!stream)
        return 0;
    // The old bounce plug-in goes first in any case, so a null region simply ends the freeze.
    removeBouncePlug(*stream);
    if (!region)
        return 0;

    // This changes the caller's region. A file offset of 1000 with a time offset of 200 becomes
    // 800.
    if (shifted)
        region->fileOffset -= stream->timeOffset;
    const std::shared_ptr<MDPlug> plug(CMDPelionInterface::NewBouncePlugIn(region));
    const auto& sizes = m_parts.sizes;
    if (!plug || plug->Load(sizes.levelBlock[0], GetSampleRate(), sizes.deviceBlock) != 0)
        return kMemFullErr;
    m_plugs.push_back(plug);
    insertPlug(plug, *stream, 255);
    // Inserting into a frozen stream sets the freeze bypass, but this plug-in plays the frozen
    // signal and must run.
    plug->DelFreezeBypass();
    stream->bouncePlug = plug;
    stream->bounceShifted = shifted;
    if (bypassed && kind != kBusStream) {
        plug->SetControlValue(0, 1);
        // The right gain follows the linked stream while the bounce plug-in is there, and
        // removeBouncePlug sets it back to 0.
        if (stream->linked)
            stream->mainOutput().volume.gainRight = stream->linked->mainOutput().volume.gainRight.get();
    }
    return 0;
}

void MD::removeBouncePlug(MDStream& stream)
{
    stream.bounceShifted = false;
    // The stream gives up its pointer before the removal, and the local copy keeps the plug-in
    // alive until it is disposed of. Without a bounce plug-in the gain below stays untouched.
    const auto plug = std::exchange(stream.bouncePlug, nullptr);
    if (!plug)
        return;
    removePlug(*plug, stream);
    DisposePlug(plug.get());
    if (stream.linked)
        stream.mainOutput().volume.gainRight = 0.0F;
}
