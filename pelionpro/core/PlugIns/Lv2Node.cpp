/*
 * Plays an LV2 plug-in as a node of the engine: its ports become numbered controls, and its audio
 * ports become buses. Load makes the instances, and the later methods reach the plug-in through
 * m_instances and m_controls, which holds one number per port for both the engine and the plug-in.
 * MidiEvent queues events until Process, which cuts a block into parts and for each part sends
 * events, fills inputs, runs the copies and copies their outputs. A run that hangs sets
 * kPlugStuck, and samples that are not finite set m_isBroken, which Idle tries to clear by a
 * restart. The main thread leaves flags such as m_hasOldEvents for playing to act on, instead of
 * touching the queue.
 */
#include "pelionpro/core/PlugIns/Lv2Node.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "frameworks/KxAudioUnitSupport/OwnWindow.h"
#include "frameworks/KxDSP/CHost.h"
#include "kxaudioengine/Engine/Handoff/Claim.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/Playing/SampleLoops.h"
#include "kxaudioengine/Engine/PlugIns/WorkAside.h"
#include "kxfiles/Source/CFileRef.h"
#include "pelionpro/core/PlugIns/Lv2PlugIns.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Time/Transport.h"
#include "platform/base/Clock.h"

using lv2::Instance;
using lv2::Port;

namespace pelion {

namespace {

// Effects are cut down to this many inputs and outputs. Instruments keep their further outputs,
// which go to extra buses or are folded into the main one.
constexpr Long kMaxChannels = 2;
// The number of events that fit into the plug-in's port.
constexpr size_t kMaxEvents = 1024;
// Once 512 events are queued, the other half of the 1024 places takes just note-offs and panics,
// so a flood of controllers cannot leave notes hanging.
constexpr size_t kReservedForNoteEnds = 512;
// A plug-in that breaks again right after a restart is thus not restarted at every Idle.
constexpr uint64_t kRepairInterval = 1'000'000;  // in microseconds

// In samples: 1048576, about 22 seconds at 48 kHz.
constexpr Long kMaxLatency = 1 << 20;

// Ports that the host drives get no control, though they still take up a number.
bool isControl(const Port& port) { return port.kind == Port::Kind::Control && !port.has(Port::HostDriven); }

// Returns whether all samples are finite.
bool copyNumbers(const float* from, float* to, Long frames)
{
    // Without the sign bit, the bits of floats are ordered as their magnitudes are: infinity is
    // 0x7F800000, and every NaN lies above it. The largest integer therefore tells whether one
    // sample was not finite, without a branch in the loop.
    uint32_t largest = 0;
    for (Long i = 0; i < frames; ++i) {
        largest = std::max(largest, std::bit_cast<uint32_t>(from[i]) & 0x7FFFFFFF);
        to[i] = from[i];
    }
    return largest < 0x7F800000;
}

// Passes on the pointers already moved by `done` frames. Channels that are null are skipped.
template <typename Use>
void forEachOutput(const MDPlugOutputBusList& outputs, Long done, const Use& use)
{
    for (Long bus = 0; bus < outputs.numBuses; ++bus) {
        const auto& [format, channels] = outputs.buses[size_t(bus)];
        for (int side = 0; side < std::min(channelCount(format), int(kMaxChannels)); ++side) {
            if (channels[side])
                use(channels[side] + done);
        }
    }
}

void silence(const MDPlugOutputBusList& outputs, Long done, Long frames)
{
    forEachOutput(outputs, done, [=](float* samples) { std::fill_n(samples, frames, 0.0F); });
}

// `to` may be the same buffer as `left` or `right`, since both samples are read before one is
// written; copyOutputs relies on this. Halving keeps two full-scale channels at full scale.
void mix(const float* left, const float* right, float* to, Long frames)
{
    for (Long i = 0; i < frames; ++i)
        to[i] = (left[i] + right[i]) / 2;
}

}  // namespace

// ---- Controls as numbers

const Port* Lv2Node::portOf(short control) const
{
    // Control 0 belongs to the base class, so control 3 is ports[2]. The range is tested first, as
    // the index would otherwise wrap around for 0. Numbers of audio ports are within the range but
    // yield null.
    const auto& ports = about().ports;
    const bool exists = control > 0 && size_t(control) <= ports.size() && isControl(ports[size_t(control) - 1]);
    return exists ? &ports[size_t(control) - 1] : nullptr;
}

// The scale is built anew for each call because it depends on m_rate, which Load changes.
std::optional<PortScale> Lv2Node::scaleOf(short control) const
{
    const Port* port = portOf(control);
    return port ? std::optional<PortScale>(std::in_place, *port, m_rate) : std::nullopt;
}

Long Lv2Node::GetControlName(short control, short size, char* name)
{
    const Port* port = portOf(control);
    copyText(port ? port->name : "", size, name);
    return 0;
}

Long Lv2Node::GetControlPath(short control, short size, char* path)
{
    const Port* port = portOf(control);
    std::string group = port ? port->group : "";
    // A group "Amp:Tone" gives "Amp Tone", so a group's own name brings no colon into the path.
    std::ranges::replace(group, ':', ' ');
    copyText(group, size, path);
    return 0;
}

Long Lv2Node::GetControlUnit(short control, short size, char* unit)
{
    const Port* port = portOf(control);
    copyText(port ? port->unit : "", size, unit);
    return 0;
}

Long Lv2Node::GetControlFlags(short control)
{
    const Port* port = portOf(control);
    if (!port)
        return 0;
    const PortScale scale(*port, m_rate);
    return (scale.isChoice() ? Long(ControlFlag::Stepped) : 0) | (port->has(Port::Trigger) ? Long(ControlFlag::Momentary) : 0)
        | (scale.isCentred() ? Long(ControlFlag::Centred) : 0) | (port->has(Port::NotOnGUI) ? Long(ControlFlag::Hidden) : 0)
        | (port->has(Port::NotAutomatic) ? Long(ControlFlag::NotAutomatable) : 0)
        | (port->isInput() ? 0 : Long(ControlFlag::ReadOnly | ControlFlag::FastUpdate));
}

Long Lv2Node::GetControlValueLimit(short control)
{
    const auto scale = scaleOf(control);
    // Control 0 has the limit 1. Numbers without a control port have 0.
    return scale ? scale->limit() : control == 0;
}

Long Lv2Node::GetControlValueDefault(short control)
{
    const Port* port = portOf(control);
    // The initial value of a port with SampleRate is a multiple of the rate: 0.5 means 24000 at 48
    // kHz. It has to be scaled before it is turned into a position.
    return port ? PortScale(*port, m_rate).positionOf(port->initial * (port->has(Port::SampleRate) ? m_rate : 1))
                : MDPlug::GetControlValueDefault(control);
}

Long Lv2Node::GetControlValue(short control)
{
    const auto scale = scaleOf(control);
    return scale ? scale->positionOf(m_controls[size_t(control) - 1]) : MDPlug::GetControlValue(control);
}

// The port can have a finer resolution than the control, so its value is kept unless the control changes.
Long Lv2Node::SetControlValue(short control, Long value)
{
    const Port* port = portOf(control);
    if (!port)
        return MDPlug::SetControlValue(control, value);
    // If a port's 0.503 reads as position 50, setting 50 again leaves 0.503. Values for output
    // ports are dropped without an error.
    if (port->isInput() && GetControlValue(control) != value)
        m_controls[size_t(control) - 1] = PortScale(*port, m_rate).valueAt(value);
    return 0;
}

Long Lv2Node::GetControlValueString(short control, Long value, short size, char* text)
{
    const auto scale = scaleOf(control);
    if (!scale)
        return MDPlug::GetControlValueString(control, value, size, text);
    // For the current position the text shows the port's exact value, and for other positions the
    // value that setting them would give.
    const float exact = m_controls[size_t(control) - 1];
    copyText(scale->textOf(scale->positionOf(exact) == value ? exact : scale->valueAt(value)), size, text);
    return 0;
}

Long Lv2Node::GetControlValueFromString(short control, const std::string& text, Long& value)
{
    const auto scale = scaleOf(control);
    const auto position = scale ? scale->positionOfText(text) : std::nullopt;
    // Text that cannot be read gives 0 here, so callers have to check the result to tell it from a
    // real 0.
    value = position.value_or(0);
    return position ? 0 : -1;
}

// ---- Description

Lv2Node::Lv2Node(std::shared_ptr<const Lv2PlugIn> plugIn, const std::filesystem::path& concertFolder)
    : m_plugIn(std::move(plugIn)),
      m_about(*m_plugIn->about),
      m_concertFolder(concertFolder),
      m_controls(m_about.ports.size()),
      m_settings(*m_plugIn, m_instances, [this](const auto& work) { return workAside(*this, work); })
{
    typeCode = about().subtype();
    makerCode = lv2::kMaker;
    isGenerator = about().kind() == lv2::Kind::Instrument;
    // One more than there are ports, since control 0 comes before them.
    controlCount = Long(about().ports.size()) + 1;
    // Load does this again with the real sample rate, on which the values of some ports depend.
    Instance::reset(about(), m_rate, m_controls);

    // Side-chain ports enter neither list, so fillInputs does not feed them. The lists hold port
    // indices, not positions among the audio ports.
    for (size_t index = 0; index < about().ports.size(); ++index) {
        const Port& port = about().ports[index];
        if (port.kind == Port::Kind::Audio && !port.has(Port::SideChain))
            (port.isInput() ? m_inputs : m_outputs).push_back(index);
        if (port.has(Port::Latency) && !port.isInput())
            m_latencyPort = int(index);
    }
    if (isGenerator) {
        // A form holds the input channels, the channels of the main output and the number of
        // output buses. An instrument with 5 outputs also gets a form with (5 + 1) / 2 = 3 buses,
        // the last of which is mono.
        m_inputs.clear();
        m_forms = {{0, 2, 1}, {0, 1, 1}};
        if (m_outputs.size() > kMaxChannels)
            m_forms.push_back({0, 2, Long(m_outputs.size() + 1) / 2});
        return;
    }
    m_inputs.resize(std::min<size_t>(m_inputs.size(), kMaxChannels));
    m_outputs.resize(std::min<size_t>(m_outputs.size(), kMaxChannels));
    m_forms = {{2, 2, 1}};
    // An effect with one output can run mono to mono. Others turn a mono input into stereo.
    if (m_outputs.size() == 1)
        m_forms.push_back({1, 1, 1});
    else
        m_forms.push_back({1, 2, 1});
}

// Instances have to go through Instance::end, which dropping the vector would not do. After an
// earlier UnLoad there are none left to end.
Lv2Node::~Lv2Node() { UnLoad(); }

Long Lv2Node::PlugName(short size, char* name)
{
    copyText(about().name, size, name);
    return 0;
}

Long Lv2Node::PlugInfo(short selector)
{
    switch (selector) {
    case kInfoIsInstrument: return isGenerator;
    case kInfoHasEditor: return 1;
    // This is what Load or Idle read last, not the port's present value, so the latency does not
    // change in between.
    case kInfoLatency: return m_latency;
    case kInfoNumConfigurations: return Long(m_forms.size());
    default: return MDPlug::PlugInfo(selector);
    }
}

std::string Lv2Node::PlugInfoText(short selector)
{
    return selector == kInfoCategory ? about().category() : MDPlug::PlugInfoText(selector);
}

Long Lv2Node::GetNumBuses(Long configuration, Long ofInput)
{
    if (configuration < 0 || size_t(configuration) >= m_forms.size())
        return 0;
    const Form& form = m_forms[size_t(configuration)];
    return ofInput ? form.inputs > 0 : form.outputBuses;
}

Long Lv2Node::formatOfExtraBus(Long bus) const
{
    // Bus n takes the outputs 2n and 2n + 1. With 5 outputs, bus 1 has 2 and 3 and is stereo,
    // while bus 2 has just output 4 and is mono.
    return size_t(2 * bus + 1) < m_outputs.size() ? kBusStereo : kBusMono;
}

Long Lv2Node::GetBusFormat(Long configuration, Long ofInput, Long bus)
{
    // This also catches an unknown configuration, which has 0 buses, before it is used as an
    // index.
    if (bus >= GetNumBuses(configuration, ofInput))
        return kBusUnknown;
    const Form& form = m_forms[size_t(configuration)];
    return ofInput ? form.inputs : bus > 0 ? formatOfExtraBus(bus) : form.outputs;
}

// ---- Loading and restarting

Long Lv2Node::Load(Long, Long sampleRate, Long largestBlock)
{
    m_rate = sampleRate;
    // At least 1, because the loops in Process, playSilence and warmUp advance by this length and
    // would not end with 0.
    m_longestBlock = std::max(largestBlock, 1);
    // MidiEvent keeps within this size, so queueing an event does not allocate memory.
    m_events.reserve(kMaxEvents);
    Instance::reset(about(), m_rate, m_controls);
    // An effect with one input and one output gets a second copy for stereo: the first plays the
    // left side, the second the right.
    const bool isDoubled = !isGenerator && m_inputs.size() == 1 && m_outputs.size() == 1 && inputChannels > 1;
    for (int copy = 0; copy <= int(isDoubled); ++copy) {
        auto instance = Instance::make(about(), m_rate, m_longestBlock, m_controls);
        if (!instance)
            return kParamErr;
        instance->restoreDefaultState();
        instance->activate();
        m_instances.push_back(std::move(instance));
    }
    m_watch = std::make_unique<HangWatch>();
    // The plug-in only reports its latency after processing.
    m_instances.front()->begin();
    // One copy is enough to ask, since both are the same plug-in. If it already hangs here,
    // loading fails.
    if (!m_watch->call([this] { m_instances.front()->run(m_longestBlock); }))
        return kParamErr;
    // Clears what the trial run has left in the plug-in before anything is heard.
    m_instances.front()->restart();
    m_latency = reportedLatency();
    return 0;
}

Long Lv2Node::UnLoad()
{
    m_settings.dropWaiting();
    // The list is empty before the first instance is ended, so methods that look at m_instances no
    // longer find it.
    for (auto& instance : std::exchange(m_instances, {}))
        Instance::end(std::move(instance));
    return 0;
}

Long Lv2Node::reportedLatency() const
{
    if (m_latencyPort < 0)
        return 0;
    // The limits also keep a wild value within what Long can hold: -5 gives 0, and 2000000 gives
    // 1048576.
    return Long(std::clamp(m_controls[size_t(m_latencyPort)].load(), 0.0F, float(kMaxLatency)));
}

bool Lv2Node::restart()
{
    const auto restart = [](const auto& instance) { return instance->restart(); };
    // Counting asks every copy to restart, whereas all_of would stop at the first that refuses and
    // leave the second as it was.
    const bool isNew = std::ranges::count_if(m_instances, restart) == std::ssize(m_instances);
    m_mustSendPosition = true;
    m_hasOldEvents = true;
    return isNew;
}

// A plug-in whose worker is busy is not restarted, and others keep their sound: see playSilence().
Long Lv2Node::Prime()
{
    (void)restart();
    // An instrument that could not be restarted may still hold notes, so the next playSilence
    // begins with a panic.
    m_mustEndNotes = isGenerator;
    return 0;
}

Long Lv2Node::Idle()
{
    // In live mode no alerts are shown.
    if (isStuck() && !PnRuntime::shared().isLive && !std::exchange(m_hasReportedStuck, true))
        showAlert(
            "The plug-in \"%@\" does not respond. All else plays on without it. To load it anew, choose it again.",
            {about().name});
    // copyOutputs keeps the node silent while m_isBroken is set. If one copy refuses to restart,
    // it stays set and the next try comes a second later.
    if (m_isBroken && microsecondsNow() - m_lastRepair > kRepairInterval) {
        m_lastRepair = microsecondsNow();
        workAside(*this, [this] { m_isBroken = !restart(); });
    }
    if (!isStuck()) {
        m_settings.loadWaiting(m_concertFolder);
        m_settings.loadFilesThatAreBack(m_concertFolder);
    }
    const Long latency = reportedLatency();
    // The port is read at each Idle because plug-ins can change their latency while they play. The
    // routing is compiled anew only when the number differs.
    if (m_latency.exchange(latency) != latency && GetMD())
        GetMD()->CompileRouting(Compile::Later);
    return 0;
}

// ---- Settings

Long Lv2Node::GetFactorySettingName(int index, short size, char* name)
{
    const bool exists = index >= 0 && size_t(index) < m_plugIn->presets.size();
    copyText(exists ? m_plugIn->presets[size_t(index)].name : "", size, name);
    return exists ? 0 : -1;
}

Long Lv2Node::SetProgram(Long program) { return m_settings.loadPreset(program) ? 0 : -1; }

Long Lv2Node::GetSettings(void* settings)
{
    if (m_instances.empty())
        return 0;
    // A preset that still waits has to be loaded first, or the settings from before it would be
    // saved.
    if (!isStuck())
        m_settings.loadWaitingPreset();
    // Callers ask for the size with null and then call again with a buffer of that size. The
    // snapshot is kept between the two calls, so what is copied fits even if the plug-in's state
    // has changed meanwhile.
    if (!settings || m_snapshot.empty())
        m_snapshot = writeSettings(currentSettings());
    const auto size = Long(m_snapshot.size());
    // Handing the snapshot over empties it, so the next request describes the state at that time.
    if (settings)
        std::ranges::copy(std::exchange(m_snapshot, {}), static_cast<uint8_t*>(settings));
    return size;
}

Long Lv2Node::SettingsCompatible(const void* settings) { return lv2::areSettingsOf(settings, about().uri); }

Long Lv2Node::SetSettings(const void* settings, Long size, Long)
{
    const auto stored = lv2::readSettings({static_cast<const uint8_t*>(settings), size_t(std::max(size, 0))});
    // Settings of another plug-in are refused, as are any that come before Load.
    const bool isOwn = stored && stored->uri == about().uri && !m_instances.empty();
    if (!isOwn || !m_settings.load(*stored, m_concertFolder))
        return kParamErr;
    if (!isGenerator)
        warmUp();
    return 0;
}

// The tubes of an amplifier need a fifth of a second until they sound as they should, during which the guitar almost
// vanishes. The settings choose the tubes. This takes a few milliseconds; effects that are heavier than any amplifier
// must not hold up the opening of a concert.
void Lv2Node::warmUp()
{
    constexpr uint64_t longest = 20'000'000;
    // Skipped if the node is in use or has already processed audio, since silence would then run
    // through what is being heard.
    const Claim use(inUse);
    if (!use || hasProcessed || isForgetting())
        return;
    (void)playSilence(m_longestBlock);  // the plug-in may now have its worker apply the settings
    bool isReady = m_settings.finishWork(std::chrono::milliseconds(20));
    const uint64_t start = threadNanoseconds();
    // A quarter of a second, in whole blocks: at 48 kHz with blocks of 512 these are 24 runs for
    // 12000 frames. It ends early after 20 ms of work or when playSilence gives up.
    for (Long left = m_rate / 4; isReady && left > 0; left -= m_longestBlock) {
        (void)playSilence(m_longestBlock);
        isReady = threadNanoseconds() - start < longest;
    }
    isPrimed = 1;  // a restart would undo some of it
}

lv2::Settings Lv2Node::currentSettings() const { return m_settings.current(m_concertFolder, isStuck()); }

std::vector<uint8_t> Lv2Node::ownState() const
{
    if (m_instances.empty())
        return {};
    auto settings = currentSettings();
    // Moving a control alone thus does not change the result, unless the plug-in keeps it in its
    // own state.
    settings.controls.clear();
    settings.files.clear();  // the state has their paths; these also change when the concert is saved elsewhere
    return writeSettings(settings);
}

Long Lv2Node::GetUsedFiles(std::vector<CFileRef>& files)
{
    if (!m_instances.empty()) {
        for (const auto& file : currentSettings().files)
            files.emplace_back(file.path.c_str());
    }
    return 0;
}

bool Lv2Node::playFile(size_t property, const std::string& path)
{
    // Without instances the loop below would not run and the file would count as sent, hence the
    // test. After one copy has refused the file, the next is not asked, and the file is not
    // expected.
    bool isSent = property < about().files.size() && !m_instances.empty();
    for (const auto& instance : m_instances)
        isSent = isSent && instance->sendFile(about().files[property].uri, path);
    if (isSent)
        m_settings.expectFile(about().files[property].uri, path);
    return isSent;
}

std::vector<std::string> Lv2Node::playedFiles() const
{
    std::vector<std::string> paths(about().files.size());
    if (paths.empty() || m_instances.empty())
        return paths;
    const auto state = currentSettings().state;
    // The paths keep the order of about().files, with an empty one for a file that the state
    // lacks. A stored path ends at its first zero byte, if it has one.
    std::ranges::transform(about().files, paths.begin(), [&](const auto& file) {
        const auto found = std::ranges::find(state, file.uri, &lv2::StateProperty::key);
        return found == state.end() ? std::string()
                                    : std::string(found->value.begin(), std::ranges::find(found->value, 0));
    });
    return paths;
}

std::unique_ptr<lv2::OwnWindow> Lv2Node::openWindow(uintptr_t parent, std::function<void(int width, int height)> resize)
{
    if (m_instances.empty() || isStuck() || !about().hasOwnWindow)
        return nullptr;
    // The window counts ports from 0, controls count from 1.
    const auto moved = [this](size_t port) { m_listener.report(Long(port) + 1, AutomationHint::UserMoved); };
    return lv2::OwnWindow::open(about(), m_instances, m_controls, m_rate, parent, {std::move(resize), moved});
}

// ---- Playing

// Call before each use of m_events. After a restart it drops their notes, but keeps note-offs and controllers. The main
// thread, which restarts, must not touch them itself.
void Lv2Node::dropOldEvents()
{
    if (!m_hasOldEvents.exchange(false))
        return;
    // Old note-ons would start notes that belong to the time before the restart. What remains is
    // due at once, because its times may not fit the new position.
    std::erase_if(m_events, [](const MidiRegion& event) { return event.isNoteOn(); });
    for (MidiRegion& event : m_events)
        event.time = kAtOnce;
}

void Lv2Node::MidiEvent(const MidiRegion* event, bool)
{
    // This has to come before the new event is queued, or a note-on played after the restart would
    // be dropped with the old ones.
    dropOldEvents();
    const bool endsNote = event->isNoteOff() || event->kind() == midi::EngineCommand;
    if (m_events.size() < kMaxEvents - (endsNote ? 0 : kReservedForNoteEnds))
        m_events.push_back(*event);
}

lv2::SongPosition Lv2Node::songPosition(Long position)
{
    if (!transport)
        return {.tempo = m_tempo};
    const auto now = transport->songPosition(position);
    // The transport counts its jumps, so one is noticed even if the position looks plausible.
    if (std::exchange(m_sentJumps, now.jumps) != now.jumps)
        m_mustSendPosition = true;
    return {now.isPlaying, now.tempo, now.beats, now.beatsPerBar, now.beatUnit};
}

// Sends the song position at the start, after each discontinuity, and when the plug-in, which counts on in the tempo,
// is noticeably off the beat of an outside clock.
void Lv2Node::sendPosition(Long begin, Long frames)
{
    constexpr double noticeable = 0.002;  // in seconds
    auto position = songPosition(begin);
    // An effect that keeps its tempo gets no position with another one. Returning before the flags
    // are cleared leaves a pending jump to be sent later.
    if (keepsTempo && !isGenerator && position.tempo != m_sentPosition.tempo)
        return;
    // The beats are taken out for the comparison below, as they differ in each block while the
    // song plays. They are put back before sending.
    const double beats = std::exchange(position.beats, 0);
    // The tempo counts quarter notes per minute: 120 gives 2 beats per second with a beat unit of
    // 4, and 4 with a unit of 8.
    const double beatsPerSecond = position.tempo * position.beatUnit / 240;
    const bool isOff = position.isPlaying && std::abs(beats - m_countedBeats) > noticeable * beatsPerSecond;
    // This and the next line are statements of their own because both must store their new value;
    // inside one condition, the second could be skipped.
    const bool hasChanged = std::exchange(m_sentPosition, position) != position;
    const bool hasJumped = m_mustSendPosition.exchange(false);
    const bool mustSend = isOff || hasChanged || hasJumped;
    // Foresees the beat at which the next block begins: 512 frames at 48 kHz and 2 beats per
    // second add about 0.021.
    m_countedBeats = (mustSend ? beats : m_countedBeats) + double(frames) / m_rate * beatsPerSecond;
    if (!mustSend)
        return;
    position.beats = beats;
    // A song that starts or jumps lets an instrument sound again after a panic.
    if (hasJumped && position.isPlaying)
        m_keylessSound.startSong();
    for (size_t port = 0; port < m_controls.size(); ++port) {
        if (about().ports[port].has(Port::Tempo))
            m_controls[port] = float(position.tempo);
    }
    for (const auto& instance : m_instances)
        instance->addPosition(position, m_rate);
}

void Lv2Node::sendMidi(int32_t frame, const MidiRegion& event)
{
    const auto kind = event.kind();
    const bool endsNotes = event.isNoteOff() || kind == midi::EngineCommand;
    const auto tell = [&](uint8_t status, uint8_t data1, uint8_t data2) {
        const uint8_t message[] = {status, data1, data2};
        // Program changes and channel pressure have one data byte, the other channel messages two.
        const bool isShort = kind == midi::ProgramChange || kind == midi::ChannelPressure;
        for (const auto& instance : m_instances)
            (void)instance->addMidi(frame, std::span(message).first(isShort ? 2 : 3), endsNotes);
    };
    // A panic goes to every channel, as notes may be held on several. All Sound Off also cuts the
    // release, which All Notes Off lets ring.
    if (kind == midi::EngineCommand) {
        for (int channel = 0; channel < midi::channelCount; ++channel) {
            tell(midi::statusOf(midi::ControlChange, channel), midi::AllSoundOff, 0);
            tell(midi::statusOf(midi::ControlChange, channel), midi::AllNotesOff, 0);
        }
    } else if (midi::isChannelStatus(event.status)) {
        tell(event.status, event.data1, midi::dataByte(event.data2));
    }
}

// Sends the events that are due within the next `frames`, in the order in which they were queued.
void Lv2Node::sendEvents(Long begin, Long frames)
{
    dropOldEvents();
    const auto frameOf = [=](const MidiRegion& event) { return framesUntil(event.time, begin); };
    // The search stops at the first event that is not yet due, even if a later one in the queue
    // is, so a note-off cannot overtake its note-on.
    const auto end = std::ranges::find_if(m_events, [=](const auto& event) { return frameOf(event) >= frames; });
    Long last = 0;
    for (auto event = m_events.begin(); event != end; ++event) {
        // Frames must not go backwards: events for frames 10 and 4, queued in this order, are both
        // sent at 10.
        last = std::max(last, frameOf(*event));
        sendMidi(last, *event);
        m_keylessSound.play(*event);
    }
    m_events.erase(m_events.begin(), end);
}

void Lv2Node::fillInputs(const MDPlugInputBusList* inputs, Long done, Long frames)
{
    if (!inputs || inputs->numBuses == 0 || !inputs->buses[0].channels)
        return;
    const auto& [format, channels] = inputs->buses[0];
    // With a mono bus both sides read its one channel.
    const auto channel = [&](size_t side) {
        const float* samples = channels[format == kBusMono ? 0 : side];
        return samples ? samples + done : nullptr;
    };
    if (!channel(0) || !channel(1))
        return;
    for (size_t copy = 0; copy < m_instances.size(); ++copy) {
        for (size_t input = 0; input < m_inputs.size(); ++input) {
            float* to = m_instances[copy]->audio(m_inputs[input]);
            // A single mono copy hears both sides mixed. Otherwise copy + input picks the side:
            // two mono copies take one each, and a stereo plug-in's two inputs take left and
            // right.
            if (m_instances.size() == 1 && m_inputs.size() == 1 && format != kBusMono)
                mix(channel(0), channel(1), to, frames);
            else
                std::copy_n(channel(copy + input), frames, to);
        }
        feedDcUntilSilent(*m_instances[copy], frames);
    }
}

// Measures the distance from the first sample rather than from zero, so a constant output counts
// as silent. A single frame gives 0.
float Lv2Node::peak(Instance& instance, Long frames) const
{
    float largest = 0;
    for (const size_t output : m_outputs) {
        const float* made = instance.audio(output);
        for (Long frame = 1; frame < frames; ++frame)
            largest = std::max(largest, std::abs(made[frame] - made[0]));
    }
    return largest;
}

// Some reverbs cut off their tail at digital silence, so a tiny DC offset is fed until the tail has decayed. The output
// of an amplifier is then constant as well, which does not count as a tail.
void Lv2Node::feedDcUntilSilent(Instance& instance, Long frames) const
{
    constexpr float inaudible = 1e-8F;
    constexpr float faded = 1e-6F;
    std::optional<bool> doesRing;
    for (const size_t input : m_inputs) {
        float* const begin = instance.audio(input);
        float* const end = begin + frames;
        // Walks back over the zeros at the end of the block. If just the end is silent, it gets
        // the offset at once, as the tail is about to begin.
        float* silence = end;
        while (silence > begin && silence[-1] == 0)
            --silence;
        // The copy has not run yet, so its outputs tell of the block before. They are measured
        // once at most, and just when a whole input is silent.
        if (silence == begin && !doesRing)
            doesRing = peak(instance, frames) > faded;
        if (silence > begin || *doesRing)
            std::fill(silence, end, inaudible);
    }
}

// Returns the peak of what was played, 0 if there is nothing to run or it hangs, and nothing if
// the worker is not done in time.
std::optional<float> Lv2Node::playSilence(Long frames)
{
    if (m_instances.empty() || isStuck())
        return 0.0F;
    if (std::exchange(m_mustEndNotes, false))
        sendMidi(0, {.status = midi::EngineCommand});
    float largest = 0;
    // Some amplifiers crash if they run while their worker sets up a convolver. That is likely here, as one block
    // follows the other at once. Whole blocks only: for another length, they set it up anew.
    const Long part = m_longestBlock;
    // Rounds up to whole blocks: 1000 frames with blocks of 512 make two runs.
    for (; frames > 0; frames -= part) {
        if (!m_settings.finishWork(std::chrono::milliseconds(2)))
            return {};
        for (const auto& instance : m_instances) {
            for (const size_t input : m_inputs)
                std::fill_n(instance->audio(input), part, 0.0F);
            feedDcUntilSilent(*instance, part);
        }
        const auto run = [&] {
            for (size_t copy = 0; copy < m_instances.size(); ++copy)
                m_instances[copy]->run(part, copy == 0);
        };
        if (!m_watch->call(run)) {
            flags |= kPlugStuck;
            return 0.0F;
        }
        for (const auto& instance : m_instances)
            largest = std::max(largest, peak(*instance, part));
    }
    return largest;
}

void Lv2Node::copyOutputs(const MDPlugOutputBusList& outputs, Long done, Long frames)
{
    // With two copies the index chooses the copy, with one it chooses the output. The limits make
    // a mono plug-in give the same signal for both sides.
    const auto made = [&](size_t index) {
        const bool isDoubled = m_instances.size() > 1;
        const auto& instance = m_instances[isDoubled ? std::min(index, m_instances.size() - 1) : 0];
        return instance->audio(m_outputs[isDoubled ? 0 : std::min(index, m_outputs.size() - 1)]);
    };
    // Outputs without a bus of their own are heard in the main one, as with an instrument of several buses.
    for (size_t output = kMaxChannels; outputs.numBuses == 1 && output < m_outputs.size(); ++output) {
        // With 5 outputs, 2 goes to the left and 3 to the right. Output 4 has no partner and goes
        // to both sides, 3 dB softer.
        const bool isMono = formatOfExtraBus(Long(output / 2)) == kBusMono;
        for (size_t side = 0; side < kMaxChannels; ++side) {
            if (isMono || side == output % 2)
                add(made(side), made(output), frames, {isMono ? kMinus3dB : 1, 0});
        }
    }
    bool areNumbers = true;
    // The copying comes first in the condition, so a bad channel does not keep the later ones from
    // being copied.
    const auto put = [&](float* to, const float* from) {
        if (to)
            areNumbers = copyNumbers(from, to + done, frames) && areNumbers;
    };
    const auto& main = outputs.buses[0];
    if (main.format == kBusMono && m_instances.size() == 1 && m_outputs.size() > 1) {
        // This overwrites the left output in the plug-in's own buffer with the mix.
        mix(made(0), made(1), made(0), frames);
        put(main.channels[0], made(0));
    } else {
        for (int side = 0; side < std::min(channelCount(main.format), int(kMaxChannels)); ++side)
            put(main.channels[side], made(size_t(side)));
    }
    for (Long bus = 1; bus < outputs.numBuses; ++bus) {
        for (int side = 0; side < channelCount(outputs.buses[size_t(bus)].format); ++side) {
            const size_t output = size_t(2 * bus + side);
            if (output < m_outputs.size())
                put(outputs.buses[size_t(bus)].channels[side], m_instances[0]->audio(m_outputs[output]));
        }
    }
    // One bad sample silences this part on all buses, and the silence lasts until a restart from
    // Idle has succeeded.
    if (areNumbers && !m_isBroken)
        return;
    m_isBroken = true;
    silence(outputs, done, frames);
}

void Lv2Node::endKeylessSound(const MDPlugOutputBusList& outputs, Long done, Long frames)
{
    // Measured in the plug-in's buffers, which the gain below does not touch. Otherwise a sound
    // that was faded out would look as if it had ended by itself.
    float largest = 0;
    for (const auto& instance : m_instances)
        largest = std::max(largest, peak(*instance, frames));
    const float before = m_keylessSound.gain();
    const float after = m_keylessSound.update(largest, frames, m_rate);
    // The level moves evenly across the part: from 1 to 0.5 in 500 frames is -0.001 per frame.
    const GainRamp gain {before, (after - before) / float(frames)};
    if (!gain.isUnity())
        forEachOutput(outputs, done, [=](float* samples) { scale(samples, frames, gain); });
}

void Lv2Node::Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
    Long, const float*, eProcessLevel)
{
    if (!outputs || m_instances.empty())
        return;
    inPlace = 0;
    hasProcessed = 1;
    if (std::exchange(m_playedTo, advanced(position, frames)) != position)
        m_mustSendPosition = true;  // the song has advanced while the plug-in was not processed
    // Called a few more times while the engine crossfades to the bypassed signal.
    if (isStuck())
        return silence(*outputs, 0, frames);
    // Some plug-ins fail with blocks longer than the nominal length.
    for (Long done = 0; done < frames;) {
        // 1200 frames with a longest block of 512 are played as 512, 512 and 176.
        const Long part = std::min(frames - done, m_longestBlock);
        for (const auto& instance : m_instances)
            instance->begin();
        // Sent once with the length of the whole block, since the beats are counted on from block
        // to block and not from part to part.
        if (done == 0)
            sendPosition(position, frames);
        sendEvents(advanced(position, done), part);
        fillInputs(inputs, done, part);
        const auto run = [&] {
            for (size_t copy = 0; copy < m_instances.size(); ++copy)
                m_instances[copy]->run(part, copy == 0);
        };
        if (!m_watch->call(run)) {
            flags |= kPlugStuck;
            // Parts that were played before the hang stay in the output.
            return silence(*outputs, done, frames - done);
        }
        copyOutputs(*outputs, done, part);
        // Comes after copyOutputs, because it scales the samples that were written there.
        if (isGenerator)
            endKeylessSound(*outputs, done, part);
        done += part;
    }
}

}  // namespace pelion
