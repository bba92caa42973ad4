/*
 * Hosts one LV2 plug-in: make creates an instance, and load has lilv instantiate it, connects its
 * ports to buffers kept here and starts its worker. For a block, begin, addPosition and addMidi
 * append events to the atom inputs; run then moves the controls, calls the plug-in, delivers the
 * worker's answers, passes on the outputs and empties the inputs. Control values cross between
 * threads as atomics, and messages through two ring buffers. Saving turns URIDs into places in a
 * list of URIs, and restoring turns them back while it looks for the files that the state names.
 * An instance is given up through end, and endOthers frees it once neither run nor the worker uses
 * it.
 */
#include "frameworks/KxAudioUnitSupport/Instance.h"

#include <lv2/atom/forge.h>
#include <lv2/atom/util.h>
#include <lv2/buf-size/buf-size.h>
#include <lv2/midi/midi.h>
#include <lv2/options/options.h>
#include <lv2/parameters/parameters.h>
#include <lv2/patch/patch.h>
#include <lv2/state/state.h>
#include <lv2/time/time.h>
#include <lv2/urid/urid.h>
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <map>

#include "frameworks/KxAudioUnitSupport/AtomURIDs.h"
#include "frameworks/KxAudioUnitSupport/LilvPointers.h"
#include "frameworks/KxAudioUnitSupport/PlugInLibrary.h"
#include "frameworks/KxAudioUnitSupport/PlugInWorld.h"
#include "frameworks/KxAudioUnitSupport/UriMap.h"
#include "frameworks/KxAudioUnitSupport/Worker.h"
#include "platform/base/FileWait.h"
#include "platform/base/ForeignCode.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/Log.h"
#include "platform/base/MovedFiles.h"
#include "platform/base/Settings.h"

namespace lv2 {

namespace {

// Sizes in bytes. The buffers are vectors of uint64_t, which gives atoms the 8-byte alignment they
// need, so these sizes are divided by 8 wherever a vector is resized.
constexpr size_t kAtomSize = 1 << 15;
constexpr size_t kLargestAtomSize = 1 << 18;
constexpr size_t kRingSize = 1 << 17;
constexpr size_t kMessageSize = 1 << 16;
// Enough for the one object that addPosition forges. An instance without message rings keeps its
// scratch buffer at this size.
constexpr size_t kPositionSize = 1 << 10;
// Room in a port's buffer that is reserved for events that end notes.
constexpr size_t kRoomForNoteEnds = 512 * (sizeof(LV2_Atom_Event) + sizeof(uint64_t));

// Timeout for calls that may delay others.
constexpr std::chrono::milliseconds kShortWait(20);
constexpr std::chrono::milliseconds kLongWait(1000);

// Plug-ins may keep the pointers to these two structures for as long as they live, so they must be
// static and not belong to a call. The handle is unused because the numbers are shared by the
// whole process.
LV2_URID_Map s_map {nullptr, [](void*, const char* uri) { return uris::map(uri); }};
LV2_URID_Unmap s_unmap {nullptr, [](void*, LV2_URID number) { return uris::unmap(number); }};

// Creating this maps every URI at once. With an atom port, connect already needs it while the
// plug-in loads, so that playing only reads finished numbers.
struct Types {
    uint32_t sequence = uris::map(LV2_ATOM__Sequence);
    uint32_t midi = uris::map(LV2_MIDI__MidiEvent);
    uint32_t position = uris::map(LV2_TIME__Position);
    uint32_t bar = uris::map(LV2_TIME__bar);
    uint32_t barBeat = uris::map(LV2_TIME__barBeat);
    uint32_t beat = uris::map(LV2_TIME__beat);
    uint32_t beatsPerBar = uris::map(LV2_TIME__beatsPerBar);
    uint32_t beatUnit = uris::map(LV2_TIME__beatUnit);
    uint32_t tempo = uris::map(LV2_TIME__beatsPerMinute);
    uint32_t frame = uris::map(LV2_TIME__frame);
    uint32_t speed = uris::map(LV2_TIME__speed);
    uint32_t set = uris::map(LV2_PATCH__Set);
    uint32_t property = uris::map(LV2_PATCH__property);
    uint32_t value = uris::map(LV2_PATCH__value);
    uint32_t integer = uris::map(LV2_ATOM__Int);
    uint32_t number = uris::map(LV2_ATOM__Float);
    uint32_t path = uris::map(LV2_ATOM__Path);
};
const Types& types()
{
    static const Types instance;
    return instance;
}

LV2_Atom_Sequence* sequenceIn(std::vector<uint64_t>& bytes)
{
    return reinterpret_cast<LV2_Atom_Sequence*>(bytes.data());
}

// The forge writes straight into the vector, which must therefore neither be resized nor destroyed
// while the forge is in use. Writes beyond its end fail and return 0, as the forge knows the size.
LV2_Atom_Forge forgeFor(std::vector<uint64_t>& buffer)
{
    LV2_Atom_Forge forge;
    lv2_atom_forge_init(&forge, &s_map);
    lv2_atom_forge_set_buffer(&forge, reinterpret_cast<uint8_t*>(buffer.data()), buffer.size() * sizeof(uint64_t));
    return forge;
}

// The atom at the beginning of the buffer.
std::span<const uint8_t> atomIn(const std::vector<uint64_t>& buffer)
{
    // The span includes the header but not the padding after the body, which is the exact length
    // that isAtom demands.
    const auto* atom = reinterpret_cast<const LV2_Atom*>(buffer.data());
    return {reinterpret_cast<const uint8_t*>(atom), lv2_atom_total_size(atom)};
}

// Ports that the host drives are left out, as their values say nothing about the user's settings.
// Saving and indexOf share this test, so a stored value for such a port is treated like one for an
// unknown symbol.
bool isStored(const Port& port)
{
    return port.kind == Port::Kind::Control && port.isInput() && !port.has(Port::HostDriven);
}

}  // namespace

// The size in the header must match exactly: 20 bytes are an atom only if it says 12. Padding at
// the end makes the test fail, and so does a span that is shorter than a header.
bool isAtom(std::span<const uint8_t> bytes)
{
    uint32_t size = 0;
    if (bytes.size() < sizeof(LV2_Atom))
        return false;
    // The bytes may lie at any address, so the number is copied instead of being read through a
    // cast pointer.
    std::memcpy(&size, bytes.data(), sizeof size);
    return size == bytes.size() - sizeof(LV2_Atom);
}

// ---- Beginning and end

struct Instance::Options {
    // The option list points to these three values, and the plug-in may read them later. They live
    // in a separate allocation that stays in place as long as the instance.
    int32_t shortest = 1;
    int32_t longest = 0;
    float rate = 0;
    std::vector<LV2_Options_Option> list;
};

// Writes the default of every port, outputs included. Defaults of ports that depend on the sample
// rate are fractions of it: 0.5 becomes 24000 at 48000 Hz. The array must have an element for each
// port.
void Instance::reset(const PlugIn& about, double rate, Controls& controls)
{
    for (size_t index = 0; index < about.ports.size(); ++index) {
        const Port& port = about.ports[index];
        const float scale = port.has(Port::SampleRate) ? float(rate) : 1;
        controls[index] = port.has(Port::Enabled) ? 1
            : port.has(Port::FreeWheeling)        ? 0
                                                  : port.initial * scale;
    }
}

// Only prepares the members; nothing of the plug-in runs before load. Both references are kept, so
// the description and the controls must outlive the instance.
Instance::Instance(const PlugIn& about, Controls& controls)
    : m_about(about),
      m_controls(controls),
      m_buffers(about.ports.size()),
      m_message(kPositionSize / sizeof(uint64_t)),
      m_options(std::make_unique<Options>()),
      m_worker(std::make_unique<Worker>())
{
    forgeFor(m_message);  // maps its URIs here, not on a real-time thread
    // Finds the first atom input with the flag, or -1. One port often has several of these roles,
    // so the three indices can be equal, and its events then share one buffer.
    const auto find = [&](Port::Flag flag) {
        const auto port = std::ranges::find_if(about.ports,
            [=](const Port& port) { return port.kind == Port::Kind::Atom && port.isInput() && port.has(flag); });
        return port == about.ports.end() ? -1 : int(port - about.ports.begin());
    };
    m_midiPort = find(Port::TakesMidi);
    m_positionPort = find(Port::TakesPosition);
    m_patchPort = find(Port::TakesPatches);
    // Without a window or files there is nobody to exchange messages with. The rings then stay
    // null, which the message methods test, and the main thread's buffer stays empty, so
    // messageWith must not be called.
    if (about.hasOwnWindow || !about.files.empty()) {
        m_toPlugIn = std::make_unique<MessageRing>(kRingSize);
        m_fromPlugIn = std::make_unique<MessageRing>(kRingSize);
        m_message.resize(kMessageSize / sizeof(uint64_t));
        m_mainMessage.resize(kMessageSize / sizeof(uint64_t));
    }
}

// If loading fails, the half-made instance is destroyed here. The destructor copes with that, as
// it tests what exists.
std::unique_ptr<Instance> Instance::make(
    const PlugIn& about, double rate, int32_t longestBlock, Controls& controls)
{
    std::unique_ptr<Instance> instance(new Instance(about, controls));
    return instance->load(rate, longestBlock) ? std::move(instance) : nullptr;
}

Instance::~Instance()
{
    // The worker calls into the plug-in, so it has to be gone before the plug-in is deactivated
    // and freed.
    m_worker = nullptr;
    if (m_isActive)
        lilv_instance_deactivate(m_instance);
    if (m_instance)
        lilv_instance_free(m_instance);
}

namespace {

// An instance whose plug-in never finishes stays here forever.
std::vector<std::unique_ptr<Instance>>& endingInstances()
{
    // Allocated and never deleted, so that the end of the process does not run the destructors of
    // instances whose plug-in may still be busy.
    static auto& instances = *new std::vector<std::unique_ptr<Instance>>;
    return instances;
}

}  // namespace

// Asks the worker to end without waiting for it, then parks the instance. The list has no lock, so
// this and endOthers must be called from the same thread.
void Instance::end(std::unique_ptr<Instance> instance)
{
    instance->m_worker->end();
    endingInstances().push_back(std::move(instance));
}

// To be called repeatedly: each call frees the instances whose block and worker are finished, and
// the result is true once none is left. The test of m_isRunning comes first, so the worker is not
// asked again while a block is still being played.
bool Instance::endOthers()
{
    std::erase_if(
        endingInstances(), [](const auto& instance) { return !instance->m_isRunning && instance->m_worker->end(); });
    return endingInstances().empty();
}

namespace {

// Holds the files that lilv reads about a plug-in or preset. It would wait for a pipe for ever, and 45 seconds for a
// file that somebody else uses: then returns nullopt.
std::optional<std::vector<Descriptor>> holdDescription(LilvWorld* world, const std::string& uri)
{
    const auto more = uriNode(world, LILV_NS_RDFS "seeAlso");
    const NodesPointer files(lilv_world_find_nodes(world, uriNode(world, uri.c_str()).get(), more.get(), nullptr));
    std::vector<Descriptor> held;
    LILV_FOREACH (nodes, i, files.get()) {
        const auto* named = lilv_nodes_get(files.get(), i);
        // A reference that is not a URI gives an empty path, which does not exist and is skipped
        // like any other missing file.
        const std::filesystem::path path = lilv_node_is_uri(named) ? pathOf(named) : std::string();
        std::error_code error;
        if (!exists(path, error))
            continue;
        // One file that cannot be held makes the whole result empty, as lilv would read all of
        // them. The caller must keep the returned descriptors until lilv has done so.
        auto file = holdFile(path);
        if (!file)
            return std::nullopt;
        held.push_back(std::move(*file));
    }
    return held;
}

}  // namespace

// Returns false if the description or library cannot be had, or if the plug-in fails to
// instantiate. The instance is then useless and make drops it. On success, the ports are connected
// and the worker runs, but activate is still to be called.
bool Instance::load(double rate, int32_t longestBlock)
{
    const FileWait wait;
    m_options->longest = longestBlock;
    m_options->rate = float(rate);
    // Null for key and type gives the entry of zeros that ends the list. All values here are 4
    // bytes long, a float or an int32_t, hence the fixed size.
    const auto option = [&](const char* key, const char* type, const void* value) {
        m_options->list.push_back({LV2_OPTIONS_INSTANCE, 0, key ? uris::map(key) : 0, key ? 4U : 0,
            type ? uris::map(type) : 0, value});
    };
    option(LV2_PARAMETERS__sampleRate, LV2_ATOM__Float, &m_options->rate);
    option(LV2_BUF_SIZE__minBlockLength, LV2_ATOM__Int, &m_options->shortest);
    option(LV2_BUF_SIZE__maxBlockLength, LV2_ATOM__Int, &m_options->longest);
    // The nominal length is given as the longest one, since no other usual length is known here.
    option(LV2_BUF_SIZE__nominalBlockLength, LV2_ATOM__Int, &m_options->longest);
    option(nullptr, nullptr, nullptr);

    // This array and the list of pointers to it are only needed during instantiation. What the
    // entries point to must last longer, and is static or owned by the instance.
    LV2_Feature features[] = {
        {LV2_URID__map, &s_map},
        {LV2_URID__unmap, &s_unmap},
        {LV2_OPTIONS__options, m_options->list.data()},
        {LV2_BUF_SIZE__boundedBlockLength, nullptr},
        {LV2_WORKER__schedule, m_worker->feature()},
        {LV2_STATE__loadDefaultState, nullptr},
    };
    std::vector<const LV2_Feature*> list;
    for (const auto& feature : features)
        list.push_back(&feature);
    list.push_back(nullptr);

    auto& world = PlugInWorld::shared();
    // Held until the function returns, because plugIn belongs to the shared world, which other
    // instances open bundles in.
    const std::lock_guard lock(world.mutex);
    world.open(m_about.bundle);
    const auto description = holdDescription(world.get(), m_about.uri);
    const LilvPlugin* plugIn = description ? world.find(m_about.uri) : nullptr;
    // Buffers and controls are indexed by the ports of the known description. If the installed
    // plug-in now has another number of them, connecting would leave ports without memory or use
    // indices that do not exist.
    if (!plugIn || lilv_plugin_get_num_ports(plugIn) != m_about.ports.size())
        return false;
    // lilv loads the same library again, which has no effect.
    if (!loadPlugInLibrary(pathOf(lilv_plugin_get_library_uri(plugIn))))
        return false;
    // A widespread synthesiser crashes if memory that it does not initialise is not zero, as it mostly is in a new
    // process.
    mallopt(M_PERTURB, 0xFF);  // allocated bytes get the complement
    // The complement of 0xFF is 0, so whatever the plug-in allocates with malloc in this call is
    // zeroed. The pointer is tested as well as the result, since a plug-in can also return
    // normally and refuse.
    const bool isMade = returnsNormally([&] { m_instance = lilv_plugin_instantiate(plugIn, rate, list.data()); });
    // The setting applies to the whole process, so it is taken back at once, before the failure is
    // handled.
    mallopt(M_PERTURB, 0);
    if (!isMade || !m_instance)
        return false;
    connect(longestBlock);
    // Comes last, as the worker needs the handle of a finished plug-in. The interface is null for
    // plug-ins that schedule no work.
    m_worker->begin(m_instance->lv2_handle, static_cast<const LV2_Worker_Interface*>(extension(LV2_WORKER__interface)));
    return true;
}

// The plug-in keeps these addresses from now on. So neither m_buffers nor the vectors in it may be
// resized after this, and a longer block needs a new instance.
void Instance::connect(int32_t longestBlock)
{
    for (size_t index = 0; index < m_buffers.size(); ++index) {
        const Port& port = m_about.ports[index];
        Buffer& buffer = m_buffers[index];
        void* memory = nullptr;
        switch (port.kind) {
        case Port::Kind::Control:
            // The plug-in sees this copy and not the shared value, so that next can move it
            // gradually and no other thread changes it during a block.
            buffer.control = m_controls[index];
            memory = &buffer.control;
            break;
        case Port::Kind::Audio:
        case Port::Kind::CV:
            // Two floats fit into an element, and the extra one covers odd lengths: 513 frames
            // give 257 elements, which hold 514 floats.
            buffer.bytes.resize(size_t(longestBlock) / 2 + 1);
            memory = buffer.audio = reinterpret_cast<float*>(buffer.bytes.data());
            break;
        case Port::Kind::Atom:
            // A port that asks for 1000 bytes gets 32768, one that asks for 100000 gets just that,
            // and one that asks for 500000 is limited to 262144.
            buffer.bytes.resize(
                std::clamp<size_t>(port.minimumSize, kAtomSize, kLargestAtomSize) / sizeof(uint64_t));
            memory = buffer.bytes.data();
            break;
        // Ports of unknown kinds are connected to null, which LV2 allows for optional ports.
        case Port::Kind::Other: break;
        }
        lilv_instance_connect_port(m_instance, uint32_t(index), memory);
    }
    // Buffers that have bytes but no audio belong to atom ports. An empty sequence has size 8, the
    // size of its body's header, and add relies on finding a valid one.
    for (Buffer& buffer : m_buffers) {
        if (!buffer.audio && !buffer.bytes.empty())
            *sequenceIn(buffer.bytes) = {{sizeof(LV2_Atom_Sequence_Body), types().sequence}, {0, 0}};
    }
}

const void* Instance::extension(const char* uri) const { return lilv_instance_get_extension_data(m_instance, uri); }

// Further calls do nothing, as LV2 forbids activating twice in a row. The worker is resumed only
// after the plug-in is active.
void Instance::activate()
{
    if (std::exchange(m_isActive, true))
        return;
    lilv_instance_activate(m_instance);
    m_worker->resume();
}

// Clears what the plug-in remembers, such as sounding notes and echoes, by deactivating and
// activating it. Returns false if a block is being played or the worker does not pause within 20
// ms; nothing has changed then, and the caller can try again. A plug-in that has not run since the
// last time needs nothing.
bool Instance::restart()
{
    if (!m_hasRun)
        return true;
    const Worker::Pause pause(*m_worker, kShortWait);
    if (m_isRunning || !pause)
        return false;
    lilv_instance_deactivate(m_instance);
    lilv_instance_activate(m_instance);
    // Makes the next run count as the first, so that the controls jump to their values instead of
    // sliding from the old ones.
    m_hasRun = false;
    return true;
}

bool Instance::finishWork(std::chrono::milliseconds longest) { return m_worker->finish(longest); }

// ---- Playing

namespace {

// An event has a header of 16 bytes, and its body is padded to a multiple of 8. A MIDI message of
// 3 bytes thus takes 24, the size by which the room for note ends is counted.
constexpr size_t sizeOfEvent(size_t body) { return sizeof(LV2_Atom_Event) + lv2_atom_pad_size(uint32_t(body)); }

}  // namespace

// Free bytes after the last event. An empty sequence in 32768 bytes leaves 32752: 8 go to the
// atom's header and 8 to that of the body.
size_t Instance::roomIn(size_t port) const
{
    const auto& bytes = m_buffers[port].bytes;
    const auto* sequence = reinterpret_cast<const LV2_Atom_Sequence*>(bytes.data());
    return bytes.size() * sizeof(uint64_t) - sizeof(LV2_Atom) - lv2_atom_pad_size(sequence->atom.size);
}

// In a port that also receives notes, messages can use an eighth of the buffer. A larger message is only sent alone.
size_t Instance::roomForMessages(size_t port) const
{
    const size_t room = roomIn(port);
    if (int(port) != m_midiPort)
        return room;
    const size_t size = m_buffers[port].bytes.size() * sizeof(uint64_t);
    // With 32768 bytes, an empty port offers 32752 - 12288 = 20464 bytes to a message. Once
    // anything is in it, 28672 bytes must stay free, so that further messages only fit within the
    // first 4096.
    const bool isEmpty = room + sizeof(LV2_Atom_Sequence) == size;
    const size_t forNotes = isEmpty ? kRoomForNoteEnds : size / 8 * 7;
    return room > forNotes ? room - forNotes : 0;
}

// Appends without sorting, while LV2 wants events in the order of their frames. Callers must
// therefore add them in this order, and those of begin and addPosition, which are at frame 0,
// before later notes. If there is no room, nothing is written.
bool Instance::add(size_t port, int32_t frame, uint32_t type, std::span<const uint8_t> body)
{
    auto* sequence = sequenceIn(m_buffers[port].bytes);
    const size_t used = sizeof(LV2_Atom) + lv2_atom_pad_size(sequence->atom.size);
    const size_t size = sizeOfEvent(body.size());
    if (size > roomIn(port))
        return false;
    auto* event = reinterpret_cast<LV2_Atom_Event*>(reinterpret_cast<uint8_t*>(sequence) + used);
    event->time.frames = frame;
    event->body = {uint32_t(body.size()), type};
    std::ranges::copy(body, reinterpret_cast<uint8_t*>(event + 1));
    // The size grows by the padded length, so the next event starts at a multiple of 8. A first
    // message of 3 bytes raises it from 8 to 32.
    sequence->atom.size += uint32_t(size);
    return true;
}

// The message must not be empty. Other messages must leave the reserve untouched, so that notes
// can still be ended when the buffer is otherwise full. Without a MIDI port, the message counts as
// delivered, as trying again would be pointless.
bool Instance::addMidi(int32_t frame, std::span<const uint8_t> message, bool endsNotes)
{
    if (m_midiPort < 0)
        return true;
    const bool hasRoom = endsNotes || roomIn(size_t(m_midiPort)) >= kRoomForNoteEnds + sizeOfEvent(message.size());
    // The upper half of the status byte is the kind of message, so 0x93, a note on channel 4,
    // counts as well. The flag lets the controls jump in the next run.
    m_beginsNotes = m_beginsNotes || (message[0] & 0xF0) == 0x90;
    return hasRoom && add(size_t(m_midiPort), frame, types().midi, message);
}

void Instance::addPosition(const SongPosition& position, double rate)
{
    if (m_positionPort < 0)
        return;
    // Rounding down also works before the start: beat -1 in bars of 4 is in bar -1, at beat 3 of
    // it. Beat 9.5 is in bar 2, at 1.5.
    const double bar = std::floor(position.beats / position.beatsPerBar);
    LV2_Atom_Forge forge = forgeFor(m_message);
    LV2_Atom_Forge_Frame object;
    lv2_atom_forge_object(&forge, &object, 0, types().position);
    const auto put = [&](uint32_t key, auto write, auto value) {
        lv2_atom_forge_key(&forge, key);
        write(&forge, value);
    };
    // The tempo counts quarter notes here, while a beat is one of beatUnit. At 120 with eighths, a
    // beat takes 0.5 * 4 / 8 = 0.25 seconds, so beat 9.5 is frame 114000 at 48000 Hz.
    const double secondsPerBeat = 60 / position.tempo * 4 / position.beatUnit;
    put(types().frame, lv2_atom_forge_long, int64_t(std::llround(position.beats * secondsPerBeat * rate)));
    put(types().speed, lv2_atom_forge_float, position.isPlaying ? 1.0F : 0.0F);
    put(types().bar, lv2_atom_forge_long, int64_t(bar));
    put(types().barBeat, lv2_atom_forge_float, float(position.beats - bar * position.beatsPerBar));
    put(types().beat, lv2_atom_forge_double, position.beats);
    put(types().beatUnit, lv2_atom_forge_int, position.beatUnit);
    put(types().beatsPerBar, lv2_atom_forge_float, float(position.beatsPerBar));
    put(types().tempo, lv2_atom_forge_float, float(position.tempo));
    lv2_atom_forge_pop(&forge, &object);
    const auto atom = atomIn(m_message);
    // The forged header is cut off because add writes its own. If the port is full, the position
    // is left out for this block.
    add(size_t(m_positionPort), 0, forge.Object, atom.subspan(sizeof(LV2_Atom)));
}

// Messages that do not fit are sent in the next run.
void Instance::begin()
{
    if (!m_toPlugIn)
        return;
    uint32_t port = 0;
    const std::span room(reinterpret_cast<uint8_t*>(m_message.data()), kMessageSize);
    while (true) {
        const int64_t size = m_toPlugIn->peek(port);
        // Looks before reading, so that a message without room stays in the ring. The loop ends
        // there instead of trying the next one, which keeps the messages in order. A negative size
        // means that the ring is empty.
        if (size < 0 || sizeOfEvent(size_t(size) - sizeof(LV2_Atom)) > roomForMessages(port))
            break;
        m_toPlugIn->read(port, room);
        const auto* atom = reinterpret_cast<const LV2_Atom*>(room.data());
        // The atom is copied into the port at once, so the scratch buffer is free again for the
        // next message and for addPosition.
        add(port, 0, atom->type, room.subspan(sizeof(LV2_Atom), atom->size));
    }
}

// The value of a control for the next block. Most instruments click when one jumps while a note is held, as at a change
// of the patch. So there, the way through the whole range takes a tenth of a second. A new note gets its values at
// once, as many instruments only look at them then.
float Instance::next(size_t input, int32_t frames, bool jumps) const
{
    constexpr double seconds = 0.1;
    // Values between two settings of such a control mean something else or nothing, so these
    // change at once.
    constexpr uint32_t inSteps =
        Port::Toggled | Port::Enumeration | Port::Integer | Port::Trigger | Port::NotAutomatic | Port::HostDriven;
    const Port& port = m_about.ports[input];
    const float wanted = m_controls[input].load(std::memory_order_relaxed);
    const float last = m_buffers[input].control;
    // If either value is infinite or not a number, no way between them can be computed, and the
    // new value is taken as it is.
    if (jumps || port.flags & inSteps || !std::isfinite(wanted - last))
        return wanted;
    const double range = (double(port.maximum) - port.minimum) * (port.has(Port::SampleRate) ? m_options->rate : 1);
    // For a range of 100 and 480 frames at 48000 Hz, the step is 100 * 480 / 4800 = 10, so the
    // whole range takes ten blocks.
    const auto step = float(range * frames / (seconds * m_options->rate));
    // A range that is empty or reversed gives no positive step. Clamping would then hold the
    // control at its old value or get its bounds in the wrong order.
    return step > 0 ? std::clamp(wanted, last - step, last + step) : wanted;
}

// Plays one block, which must not be longer than the length given to load. Events have to be added
// before, as the inputs are emptied at the end. Without tells, output controls and messages of the
// plug-in are dropped.
void Instance::run(int32_t frames, bool tells)
{
    m_isRunning.store(true, std::memory_order_relaxed);
    const bool isFirst = !m_hasRun.exchange(true, std::memory_order_relaxed);
    // The exchange stands first so that it always happens. Behind one of the other conditions, it
    // could be skipped, and the flag would make the controls jump in a later block.
    const bool jumps = std::exchange(m_beginsNotes, false) || isFirst || m_midiPort < 0;
    for (size_t index = 0; index < m_buffers.size(); ++index) {
        const Port& port = m_about.ports[index];
        Buffer& buffer = m_buffers[index];
        if (port.kind == Port::Kind::Control && port.isInput())
            buffer.control = next(index, frames, jumps);
        else if (port.kind == Port::Kind::Atom && !port.isInput())
            sequenceIn(buffer.bytes)->atom = {uint32_t(buffer.bytes.size() * sizeof(uint64_t) - sizeof(LV2_Atom)), 0};
    }

    lilv_instance_run(m_instance, uint32_t(frames));
    // LV2 expects the worker's answers in the thread that runs the plug-in, and after the run.
    // They must also come before the outputs are read, as the plug-in may still write to its ports
    // here.
    m_worker->deliver();

    for (size_t index = 0; index < m_buffers.size(); ++index) {
        const Port& port = m_about.ports[index];
        const float control = m_buffers[index].control;
        if (port.kind == Port::Kind::Control && !port.isInput() && tells && std::isfinite(control))
            m_controls[index].store(control, std::memory_order_relaxed);
        else if (port.kind == Port::Kind::Atom && port.isInput())
            *sequenceIn(m_buffers[index].bytes) = {{sizeof(LV2_Atom_Sequence_Body), types().sequence}, {0, 0}};
        else if (port.kind == Port::Kind::Atom && tells && m_isHeard && m_fromPlugIn)
            keepMessages(index);
    }
    // Released last, so that a thread that sees false also sees everything that this block has
    // written.
    m_isRunning.store(false, std::memory_order_release);
}

// Messages that do not fit into the ring buffer are lost.
void Instance::keepMessages(size_t port)
{
    const auto& bytes = m_buffers[port].bytes;
    const auto* sequence = reinterpret_cast<const LV2_Atom_Sequence*>(bytes.data());
    const size_t size = bytes.size() * sizeof(uint64_t) - sizeof(LV2_Atom);
    // The plug-in has written this header, so the size is compared with the buffer before any
    // event is read.
    if (sequence->atom.type != types().sequence || sequence->atom.size > size)
        return;
    const auto* end = reinterpret_cast<const uint8_t*>(&sequence->body) + sequence->atom.size;
    LV2_ATOM_SEQUENCE_FOREACH (sequence, event) {
        const auto* atom = reinterpret_cast<const uint8_t*>(&event->body);
        // The header must lie within the sequence before its size can be read, and only then is
        // the body checked. After a bad event, the place of the next one is unknown, so the rest
        // is dropped.
        if (atom + sizeof(LV2_Atom) > end || event->body.size > size_t(end - atom) - sizeof(LV2_Atom))
            return;
        (void)m_fromPlugIn->write(uint32_t(port), {atom, lv2_atom_total_size(&event->body)});
    }
}

// ---- Messages

namespace {

// Files to which plug-ins may write though a concert names them: a dictionary for each concert's folder.
constexpr const char* kFilesToWrite = "LV2FilesToWrite";

// Without a concert folder, nothing can have been allowed, so the answer is no.
bool mayWrite(const std::string& file, const std::filesystem::path& concertFolder)
{
    return !concertFolder.empty() && !settings::value(kFilesToWrite)[concertFolder.string()][file].isNone();
}

void allowWriting(const std::string& file, const std::filesystem::path& concertFolder)
{
    if (concertFolder.empty())
        return;
    // The dictionaries are copies, so the inner one has to be put back into the outer one, and
    // that into the settings.
    auto concerts = settings::value(kFilesToWrite).dictionary();
    auto files = concerts[concertFolder.string()].dictionary();
    files[file] = true;
    concerts[concertFolder.string()] = files;
    settings::setValue(kFilesToWrite, concerts);
}

}  // namespace

// For messages that express a choice by the user. If one names a shielded file, the shield is
// removed before the message is sent, so the plug-in can write to the file from then on. If it had
// already tried to, this is also remembered for the concert's folder.
bool Instance::sendMessage(uint32_t port, std::span<const uint8_t> atom)
{
    std::erase_if(m_shieldedFiles, [&](const ShieldedFile& file) {
        // The search includes the terminating zero, so that "/a/b" is not found in "/a/bc".
        const std::span path(file.path.c_str(), file.path.size() + 1);
        const bool isChosen = !std::ranges::search(atom, path).empty();
        if (isChosen && file.shield->wasNeeded())
            allowWriting(file.path, m_concertFolder);
        return isChosen;
    });
    return send(port, atom);
}

std::vector<std::string> Instance::takeRefusedFiles()
{
    std::vector<std::string> refused;
    for (auto& file : m_shieldedFiles) {
        // The order matters: a file is marked only when its shield was needed, so each is reported
        // once, and one that is needed later is not missed.
        if (file.shield->wasNeeded() && !std::exchange(file.isReported, true))
            refused.push_back(file.path);
    }
    return refused;
}

bool Instance::send(uint32_t port, std::span<const uint8_t> atom)
{
    const bool isForPort =
        port < m_about.ports.size() && m_about.ports[port].kind == Port::Kind::Atom && m_about.ports[port].isInput();
    if (!isForPort || !m_toPlugIn || !isAtom(atom) || atom.size() > kMessageSize)
        return false;
    // This is the room that the port has when it is empty, the same as in roomForMessages. A
    // larger message would never fit, and would block all those behind it in the ring for ever.
    const size_t room = m_buffers[port].bytes.size() * sizeof(uint64_t) - sizeof(LV2_Atom_Sequence)
        - (int(port) == m_midiPort ? kRoomForNoteEnds : 0);
    return sizeOfEvent(atom.size() - sizeof(LV2_Atom)) <= room && m_toPlugIn->write(port, atom);
}

void Instance::listen(bool listens)
{
    // Old messages are removed before the flag is set, as those written afterwards are meant for
    // the new window.
    if (listens)
        takeMessages([](uint32_t, std::span<const uint8_t>) {});  // discards messages for an earlier window
    m_isHeard = listens;
}

// Returns the message that has a plug-in load a file; empty if the path is too long. Valid until the next one.
std::span<const uint8_t> Instance::messageWith(const std::string& property, const std::string& path)
{
    LV2_Atom_Forge forge = forgeFor(m_mainMessage);
    LV2_Atom_Forge_Frame object;
    lv2_atom_forge_object(&forge, &object, 0, types().set);
    lv2_atom_forge_key(&forge, types().property);
    lv2_atom_forge_urid(&forge, uris::map(property.c_str()));
    lv2_atom_forge_key(&forge, types().value);
    // Paths can exceed the buffer, and the forge then returns 0. The empty span that results is
    // refused by send, as it is too short for an atom.
    const bool fits = lv2_atom_forge_path(&forge, path.c_str(), uint32_t(path.size())) != 0;
    lv2_atom_forge_pop(&forge, &object);
    return fits ? atomIn(m_mainMessage) : std::span<const uint8_t>();
}

bool Instance::sendFile(const std::string& property, const std::string& path)
{
    // The ring must be tested before messageWith is called, since the buffer for the message only
    // exists together with it.
    return m_patchPort >= 0 && m_toPlugIn && sendMessage(uint32_t(m_patchPort), messageWith(property, path));
}

bool Instance::sendStoredFile(const std::string& property, const std::string& path)
{
    auto held = holdFile(path);
    if (!held || m_patchPort < 0 || !m_toPlugIn)
        return false;
    if (!mayWrite(path, m_concertFolder))
        m_shieldedFiles.push_back({path, std::make_unique<WriteShield>(std::move(*held))});
    // Calls send and not sendMessage, which would take the path for the user's choice and remove
    // the shield that has just been added.
    return send(uint32_t(m_patchPort), messageWith(property, path));
}

void Instance::takeMessages(const std::function<void(uint32_t port, std::span<const uint8_t> atom)>& take)
{
    if (!m_fromPlugIn)
        return;
    constexpr int most = 1000;  // limit per call, as a slow window could otherwise keep this loop running forever
    uint32_t port = 0;
    // Every message is read into the same buffer, which messageWith uses, too. The receiver has to
    // copy what it wants to keep.
    const std::span room(reinterpret_cast<uint8_t*>(m_mainMessage.data()), kMessageSize);
    for (int count = 0; !m_fromPlugIn->isEmpty() && count < most; ++count) {
        if (const auto size = m_fromPlugIn->read(port, room); size > 0)
            take(port, room.first(size_t(size)));
    }
}

// ---- Settings

int Instance::indexOf(const char* symbol) const
{
    // Only finds controls that are stored; for all other symbols the result is -1, even if a port
    // has this name.
    const auto port = std::ranges::find_if(
        m_about.ports, [=](const Port& port) { return isStored(port) && port.symbol == symbol; });
    return port == m_about.ports.end() ? -1 : int(port - m_about.ports.begin());
}

// The files to which a plug-in refers in its state. The plug-in itself only uses absolute paths.
class Instance::Paths {
public:
    // Saving starts with no files and collects them in toState. Restoring starts with the stored
    // ones, which fromState looks up, and leaves behind what was given, missing or shielded.
    Paths(std::vector<UsedFile> files, std::filesystem::path folder) : files(std::move(files)), m_folder(std::move(folder))
    {
    }

    const LV2_Feature* const* features() const { return m_list; }

    std::vector<UsedFile> files;
    std::vector<std::string> given;  // files that the plug-in was told to load
    std::vector<std::string> missing;
    std::vector<ShieldedFile> shielded;

private:
    static char* toState(void* paths, const char* path)
    {
        auto& self = *static_cast<Paths*>(paths);
        // Each absolute path is noted once, however often the plug-in maps it. The plug-in gets
        // its path back unchanged, as a copy that it frees itself.
        if (path[0] == '/' && std::ranges::find(self.files, path, &UsedFile::path) == self.files.end())
            self.files.push_back(usedFile(path, self.m_folder));
        return strdup(path);
    }
    static char* fromState(void* paths, const char* path)
    {
        if (!*path)
            return strdup("");  // the plug-in has no file
        auto& self = *static_cast<Paths*>(paths);
        const auto file = std::ranges::find(self.files, path, &UsedFile::path);
        // A file that the settings do not list is looked for by its path alone.
        const auto found = findFile(file == self.files.end() ? UsedFile {path, {}} : *file, self.m_folder);
        auto held = found ? holdFile(*found) : std::nullopt;
        if (held && hasMemoryFor(*found)) {
            // In both cases, something keeps the file held while the plug-in opens it. Without
            // permission to write, the shield takes over the descriptor and passes to the instance
            // after restoring.
            if (mayWrite(*found, self.m_folder))
                self.m_held.push_back(std::move(*held));
            else
                self.shielded.push_back({*found, std::make_unique<WriteShield>(std::move(*held))});
            // Notes the path from the state and not the one found, so that all reports use the
            // names that the settings contain.
            self.given.emplace_back(path);
            expectLoading(*found);
            return strdup(found->c_str());
        }
        self.missing.emplace_back(path);
        std::error_code error;
        // A file that the plug-in may write need not exist yet, and then it gets the path to
        // create it. One that exists but could not be held gives an empty path. The disk is asked
        // first, as exists could hang on one that does not answer.
        const bool mayCreate =
            mayWrite(path, self.m_folder) && doesDiskAnswer(path) && !std::filesystem::exists(path, error);
        return strdup(mayCreate ? path : "");
    }

    const std::filesystem::path m_folder;
    std::vector<Descriptor> m_held;  // while the plug-in loads them
    // This points to the object itself, and the lists below point to its members, so a Paths must
    // stay where it was made.
    LV2_State_Map_Path m_mapping {this, &toState, &fromState};
    LV2_State_Free_Path m_freeing {nullptr, [](void*, char* path) { std::free(path); }};
    const LV2_Feature m_features[2] = {{LV2_STATE__mapPath, &m_mapping}, {LV2_STATE__freePath, &m_freeing}};
    const LV2_Feature* const m_list[3] = {&m_features[0], &m_features[1], nullptr};
};

bool Instance::hasState() const { return extension(LV2_STATE__interface) != nullptr; }

Settings Instance::controlSettings() const
{
    Settings settings;
    settings.uri = m_about.uri;
    // Stored values without a matching control are carried along, so that loading and saving a
    // concert does not lose them.
    settings.controls = m_unknownControls;
    for (size_t index = 0; index < m_about.ports.size(); ++index) {
        if (isStored(m_about.ports[index]))
            settings.controls.emplace_back(m_about.ports[index].symbol, m_controls[index]);
    }
    return settings;
}

// Returns the controls alone if the plug-in has no state to save. If it fails while saving, the
// result holds what it had stored until then.
Settings Instance::settings(const std::filesystem::path& concertFolder) const
{
    Settings settings = controlSettings();
    const auto* interface = static_cast<const LV2_State_Interface*>(extension(LV2_STATE__interface));
    if (!interface || !interface->save)
        return settings;

    // The plug-in calls this for each property. The bytes are copied, as they need not stay valid
    // after the call.
    const auto store = [](void* to, uint32_t key, const void* value, size_t size, uint32_t type, uint32_t flags) {
        auto& settings = *static_cast<Settings*>(to);
        const char* keyUri = uris::unmap(key);
        const char* typeUri = uris::unmap(type);
        if (!keyUri || !typeUri || (!value && size > 0))
            return LV2_STATE_ERR_BAD_TYPE;
        // Only plain data can be saved.
        if (!(flags & LV2_STATE_IS_POD))
            return LV2_STATE_ERR_BAD_FLAGS;
        const auto* bytes = static_cast<const uint8_t*>(value);
        StateProperty property {keyUri, typeUri, flags, {bytes, bytes + size}};
        // URIDs are saved as places in settings.uris, counted from 1, with 0 for an unknown
        // number. If the list holds two URIs, the second is saved as 2, and a new one is appended
        // and becomes 3.
        replaceURIDs(type, property.value, NumbersAre::Ours, [&](uint32_t number) -> uint32_t {
            const char* uri = uris::unmap(number);
            if (!uri)
                return 0;
            const auto known = std::ranges::find(settings.uris, uri);
            // Computed before the URI is appended, as this may move the list and make the iterator
            // invalid.
            const auto place = uint32_t(known - settings.uris.begin()) + 1;
            if (known == settings.uris.end())
                settings.uris.emplace_back(uri);
            return place;
        });
        // If a plug-in stores a key twice, the later value replaces the earlier one, so each key
        // occurs once.
        const auto same = std::ranges::find(settings.state, property.key, &StateProperty::key);
        if (same == settings.state.end())
            settings.state.push_back(std::move(property));
        else
            *same = std::move(property);
        return LV2_STATE_SUCCESS;
    };
    Paths paths({}, concertFolder);
    // Saving is allowed during processing. On timeout, it may also overlap with the plug-in's worker.
    const Worker::Pause pause(*m_worker, kShortWait);
    if (!returnsNormally([&] { interface->save(m_instance->lv2_handle, store, &settings, 0, paths.features()); }))
        logMessage("The plug-in \"%s\" could not store all of its settings.", m_about.name.c_str());
    settings.files = std::move(paths.files);
    return settings;
}

// Pending worker responses belong to the old state, and must not arrive after the restored settings.
void Instance::takeAnswers()
{
    // Delivering is otherwise part of run, so callers first make sure that no block is being
    // played and that the worker is paused.
    if (m_isActive && hasState())
        m_worker->deliver();
}

void Instance::setControl(size_t port, float value)
{
    const Port& about = m_about.ports[port];
    const float scale = about.has(Port::SampleRate) ? m_options->rate : 1;
    // The value is already in the port's final unit, so the limits are scaled to it: a maximum of
    // 0.5 becomes 24000 at 48000 Hz. The plug-in gets the value in the next run.
    m_controls[port] = std::clamp(value, about.minimum * scale, about.maximum * scale);
}

void Instance::restoreControls(const Settings& settings)
{
    if (settings.controls.empty())
        return;  // only the state is restored
    // The stored list replaces the unknown controls as a whole. Known controls that it does not
    // name keep their current values.
    m_unknownControls.clear();
    for (const auto& control : settings.controls) {
        if (const int index = indexOf(control.first.c_str()); index >= 0)
            setControl(size_t(index), control.second);
        else
            m_unknownControls.push_back(control);
    }
}

namespace {

// The stored state of a plug-in, with the current URIDs. Only what the plug-in asks for is converted: URIDs are never
// removed, and the state of a stranger could use up all of them.
class StoredState {
public:
    // Keeps a reference, so the settings must outlive this object.
    explicit StoredState(const Settings& settings) : m_settings(settings) {}

    struct Value {
        uint32_t type = 0, flags = 0;
        size_t size = 0;
        std::vector<uint64_t> bytes;  // valid as long as the state
    };
    // Returns null if there is none, or if it is damaged.
    const Value* find(uint32_t key)
    {
        const char* uri = uris::unmap(key);
        const auto& stored = m_settings.state;
        const auto property = uri ? std::ranges::find(stored, uri, &StateProperty::key) : stored.end();
        if (property == stored.end() || isTooLongForPath(*property) || isTooLongForNumber(*property))
            return nullptr;
        // Failures are remembered as well, so each property is converted at most once. The
        // elements of a map do not move, which keeps earlier pointers valid while others are
        // added.
        const auto [known, isNew] = m_values.try_emplace(key);
        if (isNew)
            known->second = converted(*property);
        return known->second ? &*known->second : nullptr;
    }

private:
    // No file has such a path. The plug-ins of LSP copy theirs into a buffer of PATH_MAX bytes without checking, and
    // read them from texts, too. Those of others can store long texts, such as scripts.
    static bool isTooLongForPath(const StateProperty& property)
    {
        const bool isPath = property.type == LV2_ATOM__Path
            || (property.type == LV2_ATOM__String && property.key.starts_with("http://lsp-plug.in/"));
        return isPath && property.value.size() >= PATH_MAX;
    }

    // Some plug-ins copy as many bytes as there are into a variable of the type.
    static bool isTooLongForNumber(const StateProperty& property)
    {
        constexpr const char* numbers[] = {
            LV2_ATOM__Bool, LV2_ATOM__Int, LV2_ATOM__Long, LV2_ATOM__Float, LV2_ATOM__Double, LV2_ATOM__URID};
        return property.value.size() > sizeof(double) && std::ranges::find(numbers, property.type) != std::end(numbers);
    }

    std::optional<Value> converted(const StateProperty& property) const
    {
        const size_t size = property.value.size();
        Value value {uris::map(property.type.c_str()), property.flags, size, {}};
        // There is always at least one more byte than the value has, and it is zero: 7 bytes get
        // 8, and 8 get 16. So a text is terminated even if it was stored without its end, and an
        // empty value still has an address.
        value.bytes.resize(size / sizeof(uint64_t) + 1);
        auto* body = reinterpret_cast<uint8_t*>(value.bytes.data());
        std::ranges::copy(property.value, body);
        const bool isWhole = replaceURIDs(value.type, {body, size}, NumbersAre::Stored, [&](uint32_t place) {
            return place <= m_settings.uris.size() ? uris::map(m_settings.uris[place - 1].c_str()) : 0;
        });
        return isWhole ? std::optional(std::move(value)) : std::nullopt;
    }

    const Settings& m_settings;
    std::map<uint32_t, std::optional<Value>> m_values;  // by their keys
};

}  // namespace

// Returns the files that could not be loaded, which is an empty list if all went well. Without a
// value, the plug-in was busy or failed to restore its state.
std::optional<std::vector<std::string>> Instance::restore(
    const Settings& settings, const std::filesystem::path& concertFolder)
{
    const auto* interface = static_cast<const LV2_State_Interface*>(extension(LV2_STATE__interface));
    const bool hasMore = interface && interface->restore && !settings.state.empty();
    const Worker::Pause pause(*m_worker, kLongWait);
    // Only the state needs a plug-in that is at rest. Controls are atomics and can be set during a
    // block, so settings without a state are restored in any case.
    if (hasMore && (m_isRunning || !pause))
        return std::nullopt;
    restoreControls(settings);
    if (!hasMore)
        return std::vector<std::string>();
    takeAnswers();

    StoredState state(settings);
    // Null tells the plug-in that a property is absent. The pointers returned belong to state,
    // which therefore lives until the plug-in has finished.
    const auto retrieve = [](void* from, uint32_t key, size_t* size, uint32_t* type, uint32_t* flags) -> const void* {
        const auto* value = static_cast<StoredState*>(from)->find(key);
        if (!value)
            return nullptr;
        *size = value->size;
        *type = value->type;
        *flags = value->flags;
        return value->bytes.data();
    };
    Paths paths(settings.files, concertFolder);
    const FileWait wait;
    const bool isRestored =
        returnsNormally([&] { interface->restore(m_instance->lv2_handle, retrieve, &state, 0, paths.features()); });
    // Done even after a failure, as the plug-in may already have opened some of the files. The
    // shields of the previous state end here.
    m_shieldedFiles = std::move(paths.shielded);
    m_concertFolder = concertFolder;
    if (!isRestored)
        return std::nullopt;
    // If the wait was cut short, it is unknown which files the plug-in really read, so all that it
    // was given are reported.
    if (wait.wasEnded())
        std::ranges::move(paths.given, std::back_inserter(paths.missing));
    return std::move(paths.missing);
}

namespace {

// Returns a control's value from any numeric type that lilv supports.
float numberIn(const void* value, uint32_t type)
{
    // The result for any other type is NAN, which the caller skips. Large and precise numbers are
    // rounded to float.
    static const uint32_t boolean = uris::map(LV2_ATOM__Bool);
    static const uint32_t large = uris::map(LV2_ATOM__Long);
    static const uint32_t precise = uris::map(LV2_ATOM__Double);
    if (type == types().number)
        return *static_cast<const float*>(value);
    if (type == types().integer || type == boolean)
        return float(*static_cast<const int32_t*>(value));
    if (type == large)
        return float(*static_cast<const int64_t*>(value));
    return type == precise ? float(*static_cast<const double*>(value)) : NAN;
}

}  // namespace

// Returns false if the plug-in is busy, if the preset cannot be read, or if applying it fails or
// is cut short. In the last two cases, some values may have changed.
bool Instance::restorePreset(const Preset& preset)
{
    const Worker::Pause pause(*m_worker, kLongWait);
    // A plug-in without a state only gets controls, so it can go on playing meanwhile.
    if (hasState() && (m_isRunning || !pause))
        return false;
    takeAnswers();
    const FileWait wait;
    auto& world = PlugInWorld::shared();
    const std::lock_guard lock(world.mutex);
    if (!preset.bundle.empty())
        world.open(preset.bundle);
    // Stays in scope to the end, so that the files remain held while lilv reads them below.
    const auto description = holdDescription(world.get(), preset.uri);
    if (!description)
        return false;
    const auto uri = uriNode(world.get(), preset.uri.c_str());
    // Reads the files of the preset into the world; without this, the state could not be built
    // from it.
    lilv_world_load_resource(world.get(), uri.get());
    const StatePointer state(lilv_state_new_from_world(world.get(), &s_map, uri.get()));
    if (!state)
        return false;
    m_unknownControls.clear();
    // Called by lilv for each control of the preset. Unknown symbols and values that are not
    // finite are skipped, and setControl limits the others.
    const auto set = [](const char* symbol, void* instance, const void* value, uint32_t, uint32_t type) {
        auto& self = *static_cast<Instance*>(instance);
        const int index = self.indexOf(symbol);
        if (const float number = numberIn(value, type); index >= 0 && std::isfinite(number))
            self.setControl(size_t(index), number);
    };
    return returnsNormally([&] { lilv_state_restore(state.get(), m_instance, set, this, 0, nullptr); })
        && !wait.wasEnded();
}

void Instance::restoreDefaultState()
{
    // A default state is part of the plug-in's own description, so it is loaded like a preset with
    // the URI of the plug-in.
    if (m_about.hasDefaultState)
        restorePreset({m_about.uri, m_about.uri, {}, {}});
}

}  // namespace lv2
