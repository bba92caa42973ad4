#include "pelionpro/core/PlugIns/Lv2Node.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <chrono>
#include <cmath>
#include <utility>

#include "frameworks/KxAudioUnitSupport/OwnWindow.h"
#include "frameworks/KxDSP/CHost.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Engine/MD.h"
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

std::filesystem::path Lv2Node::concertFolder;

namespace {

constexpr Long kMostChannels = 2;
// As many as find room in the plug-in's port.
constexpr size_t kMostEvents = 1024;
constexpr size_t kForNoteEnds = 512;
constexpr uint32_t kHostDriven = Port::Latency | Port::Enabled | Port::Tempo | Port::FreeWheeling;
constexpr uint64_t kRepairInterval = 1'000'000;  // microseconds

constexpr Long kMostLatency = 1 << 20;

// For what a plug-in loads beside its playing, while the user looks on.
constexpr std::chrono::milliseconds kPatience(200);

bool isControl(const Port& port) { return port.kind == Port::Kind::Control && !(port.flags & kHostDriven); }

// Copies the samples, and returns whether all are numbers.
bool copyNumbers(const float* from, float* to, Long frames)
{
    uint32_t largest = 0;
    for (Long i = 0; i < frames; ++i) {
        largest = std::max(largest, std::bit_cast<uint32_t>(from[i]) & 0x7FFFFFFF);
        to[i] = from[i];
    }
    return largest < 0x7F800000;
}

void silence(const MDPlugOutputBusList& outputs, Long done, Long frames)
{
    for (Long bus = 0; bus < outputs.numBuses; ++bus) {
        const auto& [format, channels] = outputs.buses[size_t(bus)];
        for (int side = 0; side < std::min(channelCount(format), int(kMostChannels)); ++side) {
            if (channels[side])
                std::fill_n(channels[side] + done, frames, 0.0F);
        }
    }
}

void mix(const float* left, const float* right, float* to, Long frames)
{
    for (Long i = 0; i < frames; ++i)
        to[i] = (left[i] + right[i]) / 2;
}

}  // namespace

// ---- Controls as numbers

class Lv2Node::Scale {
public:
    Scale() = default;
    Scale(const Port& port, double rate)
        : m_port(&port),
          m_minimum(port.minimum * (port.has(Port::SampleRate) ? rate : 1)),
          m_maximum(port.maximum * (port.has(Port::SampleRate) ? rate : 1))
    {
        const double range = m_maximum - m_minimum;
        constexpr double mostSteps = 1 << 20;
        if (port.flags & (Port::Toggled | Port::Trigger))
            m_limit = 1;
        else if (port.has(Port::Enumeration) && port.points.size() > 1)
            m_limit = Long(port.points.size()) - 1;
        else if (port.flags & (Port::Integer | Port::Enumeration) && range >= 1 && range <= mostSteps)
            m_limit = Long(range);
        else
            m_limit = kFine;
    }

    Long limit() const { return m_limit; }
    bool isChoice() const { return m_port->has(Port::Enumeration) && m_port->points.size() > 1; }
    bool isStepped() const { return m_limit != kFine || isChoice(); }
    bool isCentred() const { return !isStepped() && m_minimum == -m_maximum; }

    float valueAt(Long position) const
    {
        position = std::clamp(position, 0, m_limit);
        if (m_port->flags & (Port::Toggled | Port::Trigger))
            return float(position > 0 ? m_maximum : m_minimum);
        if (isChoice())
            return m_port->points[size_t(position)].value;
        if (isStepped())
            return float(m_minimum + position);
        const double share = double(position) / m_limit;
        return float(isLogarithmic() ? m_minimum * std::pow(m_maximum / m_minimum, share)
                                     : m_minimum + (m_maximum - m_minimum) * share);
    }
    Long positionOf(double value) const
    {
        if (m_port->flags & (Port::Toggled | Port::Trigger))
            return value > m_minimum;
        if (isChoice()) {
            const auto distance = [=](const Port::Point& point) { return std::abs(point.value - value); };
            return Long(std::ranges::min_element(m_port->points, {}, distance) - m_port->points.begin());
        }
        value = std::clamp(value, m_minimum, m_maximum);
        if (isStepped())
            return Long(std::lround(value - m_minimum));
        const double share = isLogarithmic() ? std::log(value / m_minimum) / std::log(m_maximum / m_minimum)
                                             : (value - m_minimum) / (m_maximum - m_minimum);
        return Long(std::lround(share * m_limit));
    }

    std::string textOf(double value) const
    {
        for (const auto& point : m_port->points) {
            if (std::abs(point.value - value) < 1e-6 * std::max(1.0, std::abs(value)))
                return point.label;
        }
        if (m_port->flags & (Port::Toggled | Port::Trigger))
            return value > m_minimum ? "On" : "Off";
        const double size = std::abs(value);
        const int decimals = isStepped() ? 0 : size < 1 ? 3 : size < 20 ? 2 : size < 1000 ? 1 : 0;
        char digits[64];
        return {digits, std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, decimals).ptr};
    }
    std::optional<Long> positionOfText(const std::string& text) const
    {
        for (Long position = 0; isStepped() && position <= std::min(m_limit, 1000); ++position) {
            if (textOf(valueAt(position)) == text)
                return position;
        }
        std::string number = text;
        std::ranges::replace(number, ',', '.');
        number.erase(0, number.find_first_not_of(" +"));
        double value = 0;
        const auto [rest, error] = std::from_chars(number.data(), number.data() + number.size(), value);
        return error == std::errc() && std::isfinite(value) ? std::optional(positionOf(value)) : std::nullopt;
    }

private:
    static constexpr Long kFine = 10'000;
    bool isLogarithmic() const { return m_port->has(Port::Logarithmic) && m_minimum > 0; }

    const Port* m_port = nullptr;
    double m_minimum = 0;
    double m_maximum = 1;
    Long m_limit = 0;
};

const Port* Lv2Node::portOf(short control) const
{
    const auto& ports = about().ports;
    const bool exists = control > 0 && size_t(control) <= ports.size() && isControl(ports[size_t(control) - 1]);
    return exists ? &ports[size_t(control) - 1] : nullptr;
}

Lv2Node::Scale Lv2Node::scaleOf(short control) const
{
    const Port* port = portOf(control);
    return port ? Scale(*port, m_rate) : Scale();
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
    const Scale scale(*port, m_rate);
    return (scale.isChoice() ? Long(kFlagStepped) : 0) | (port->has(Port::Trigger) ? Long(kFlagMomentary) : 0)
        | (scale.isCentred() ? Long(kPnParamCentred) : 0) | (port->has(Port::NotOnGUI) ? Long(kFlagHidden) : 0)
        | (port->has(Port::NotAutomatic) ? Long(kFlagNotAutomatable) : 0)
        | (port->isInput() ? 0 : Long(kPnParamReadOnly | kPnParamFastUpdate));
}

Long Lv2Node::GetControlValueLimit(short control) { return control == 0 ? 1 : scaleOf(control).limit(); }

Long Lv2Node::GetControlValueDefault(short control)
{
    const Port* port = portOf(control);
    return port ? Scale(*port, m_rate).positionOf(port->initial * (port->has(Port::SampleRate) ? m_rate : 1))
                : MDPlug::GetControlValueDefault(control);
}

Long Lv2Node::GetControlValue(short control)
{
    return portOf(control) ? scaleOf(control).positionOf(m_controls[size_t(control) - 1])
                           : MDPlug::GetControlValue(control);
}

// A value that looks the same stays exactly as it was.
Long Lv2Node::SetControlValue(short control, Long value)
{
    const Port* port = portOf(control);
    if (!port)
        return MDPlug::SetControlValue(control, value);
    if (port->isInput() && GetControlValue(control) != value)
        m_controls[size_t(control) - 1] = scaleOf(control).valueAt(value);
    return 0;
}

Long Lv2Node::GetControlValueString(short control, Long value, short size, char* text)
{
    if (!portOf(control))
        return MDPlug::GetControlValueString(control, value, size, text);
    const Scale scale = scaleOf(control);
    const float exact = m_controls[size_t(control) - 1];
    copyText(scale.textOf(scale.positionOf(exact) == value ? exact : scale.valueAt(value)), size, text);
    return 0;
}

Long Lv2Node::GetControlValueFromString(short control, const std::string& text, Long& value)
{
    const auto position = portOf(control) ? scaleOf(control).positionOfText(text) : std::nullopt;
    value = position.value_or(0);
    return position ? 0 : -1;
}

// ---- What it is

Lv2Node::Lv2Node(std::shared_ptr<const Lv2PlugIn> plugIn)
    : m_plugIn(std::move(plugIn)), m_about(*m_plugIn->about), m_controls(m_about.ports.size())
{
    typeCode = about().subtype();
    makerCode = lv2::kMaker;
    isGenerator = about().kind() == lv2::Kind::Instrument;
    controlCount = Long(about().ports.size()) + 1;
    Instance::reset(about(), m_rate, m_controls);

    for (size_t index = 0; index < about().ports.size(); ++index) {
        const Port& port = about().ports[index];
        if (port.kind == Port::Kind::Audio && !port.has(Port::SideChain))
            (port.isInput() ? m_inputs : m_outputs).push_back(index);
        if (port.has(Port::Latency) && !port.isInput())
            m_latencyPort = int(index);
    }
    if (isGenerator) {
        m_inputs.clear();
        m_forms = {{0, 2, 1}, {0, 1, 1}};
        if (m_outputs.size() > kMostChannels)
            m_forms.push_back({0, 2, Long(m_outputs.size() + 1) / 2});
        return;
    }
    m_inputs.resize(std::min<size_t>(m_inputs.size(), kMostChannels));
    m_outputs.resize(std::min<size_t>(m_outputs.size(), kMostChannels));
    m_forms = {{2, 2, 1}};
    if (m_outputs.size() == 1)
        m_forms.push_back({1, 1, 1});
    else
        m_forms.push_back({1, 2, 1});
}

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
    case kInfoLatency: return m_latency;
    case kInfoNumConfigurations: return Long(m_forms.size());
    default: return MDPlug::PlugInfo(selector);
    }
}

// In menus a maker is a category, whose parts ":" would split.
std::string Lv2Node::PlugInfoText(short selector)
{
    if (selector != kInfoCategory)
        return MDPlug::PlugInfoText(selector);
    std::string maker = about().maker.empty() ? "Other" : about().maker;
    std::ranges::replace(maker, ':', ' ');
    return maker;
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
    return size_t(2 * bus + 1) < m_outputs.size() ? kBusStereo : kBusMono;
}

Long Lv2Node::GetBusFormat(Long configuration, Long ofInput, Long bus)
{
    if (bus >= GetNumBuses(configuration, ofInput))
        return kBusUnknown;
    const Form& form = m_forms[size_t(configuration)];
    return ofInput ? form.inputs : bus > 0 ? formatOfExtraBus(bus) : form.outputs;
}

// ---- Life

Long Lv2Node::Load(Long, Long sampleRate, Long largestBlock)
{
    m_rate = sampleRate;
    m_longestBlock = std::max(largestBlock, 1);
    m_events.reserve(kMostEvents);
    Instance::reset(about(), m_rate, m_controls);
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
    // Only a run tells the latency.
    m_instances.front()->begin();
    if (!m_watch->call([this] { m_instances.front()->run(m_longestBlock); }))
        return kParamErr;
    m_instances.front()->restart();
    m_latency = reportedLatency();
    return 0;
}

Long Lv2Node::UnLoad()
{
    m_waitingSettings.reset();
    m_waitingProgram.reset();
    for (auto& instance : std::exchange(m_instances, {}))
        Instance::end(std::move(instance));
    return 0;
}

Long Lv2Node::reportedLatency() const
{
    if (m_latencyPort < 0)
        return 0;
    return Long(std::clamp(m_controls[size_t(m_latencyPort)].load(), 0.0F, float(kMostLatency)));
}

bool Lv2Node::beginAnew()
{
    const auto restart = [](const auto& instance) { return instance->restart(); };
    const bool isNew = std::ranges::count_if(m_instances, restart) == std::ssize(m_instances);
    m_mustTellPosition = true;
    m_hasOldEvents = true;
    return isNew;
}

// One that is busy rings on.
Long Lv2Node::Prime()
{
    (void)beginAnew();
    return 0;
}

Long Lv2Node::Idle()
{
    // On the stage nobody reads messages.
    if (isStuck() && !PnRuntime::shared().isLive && !std::exchange(m_hasToldStuck, true))
        showAlert("The plug-in \"%@\" does not respond. All else plays on without it.", {about().name});
    if (m_isBroken && microsecondsNow() - m_lastRepair > kRepairInterval) {
        m_lastRepair = microsecondsNow();
        workAside(*this, [this] { m_isBroken = !beginAnew(); });
    }
    if ((m_waitingSettings || m_waitingProgram) && finishWork(std::chrono::milliseconds(0)))
        takeWaiting();
    const Long latency = reportedLatency();
    if (m_latency.exchange(latency) != latency && GetMD())
        GetMD()->CompileRouting(Compile::Later);
    return 0;
}

// ---- Settings

bool Lv2Node::finishWork(std::chrono::milliseconds longest)
{
    return std::ranges::all_of(m_instances, [=](const auto& instance) { return instance->finishWork(longest); });
}

// With `overlaps` the plug-in plays on.
bool Lv2Node::restore(const std::function<bool(Instance&)>& change, bool overlaps)
{
    bool isChanged = true;
    const auto work = [&] {
        for (const auto& instance : m_instances)
            isChanged = change(*instance) && isChanged;
    };
    if (overlaps) {
        work();
        return isChanged;
    }
    return workAside(*this, work) && isChanged;
}

Long Lv2Node::GetFactorySettingName(int index, short size, char* name)
{
    const bool exists = index >= 0 && size_t(index) < m_plugIn->presets.size();
    copyText(exists ? m_plugIn->presets[size_t(index)].name : "", size, name);
    return exists ? 0 : -1;
}

Long Lv2Node::SetProgram(Long program)
{
    if (program < 0 || size_t(program) >= m_plugIn->presets.size() || m_instances.empty())
        return -1;
    m_waitingSettings.reset();
    m_waitingProgram.reset();
    m_waitingControls = {};
    if (m_instances.front()->hasState() && !finishWork(kPatience)) {
        m_waitingProgram = m_program = program;
        return 0;
    }
    const auto& preset = m_plugIn->presets[size_t(program)];
    if (!restore([&](Instance& instance) { return instance.restorePreset(preset); }, !m_instances.front()->hasState()))
        return -1;
    m_missingFiles.clear();
    m_lastSettings = {};
    if (m_instances.front()->hasState())
        m_lastSettings.setPreset(preset.uri);
    m_program = program;
    return 0;
}

lv2::Settings Lv2Node::settings() const
{
    const auto& instance = *m_instances.front();
    if (m_waitingProgram) {
        auto settings = m_waitingControls;
        settings.uri = about().uri;
        settings.setPreset(m_plugIn->presets[size_t(*m_waitingProgram)].uri);
        return settings;
    }
    if (m_waitingSettings || isStuck()) {
        const auto& known = m_waitingSettings ? *m_waitingSettings : m_lastSettings;
        auto settings = instance.controlSettings();
        settings.state = known.state;
        settings.uris = known.uris;
        settings.files = known.files;
        return settings;
    }
    auto settings = instance.settings(concertFolder);
    for (const auto& [property, file, inItsPlace] : m_missingFiles) {
        const auto now = std::ranges::find(settings.state, property.key, &lv2::StateProperty::key);
        if ((now == settings.state.end() ? std::vector<uint8_t>() : now->value) != inItsPlace)
            continue;
        if (now == settings.state.end())
            settings.state.push_back(property);
        else
            *now = property;
        settings.files.push_back(file);
    }
    return m_lastSettings = std::move(settings);
}

void Lv2Node::keepMissing(const lv2::Settings& stored, const std::vector<std::string>& files)
{
    m_missingFiles.clear();
    if (files.empty())
        return;
    const auto now = m_instances.front()->settings(concertFolder);
    for (const auto& property : stored.state) {
        const std::string path(property.value.begin(), std::ranges::find(property.value, 0));
        if (std::ranges::count(files, path) == 0)
            continue;
        const auto file = std::ranges::find(stored.files, path, &lv2::UsedFile::path);
        const auto other = std::ranges::find(now.state, property.key, &lv2::StateProperty::key);
        m_missingFiles.push_back({property, file == stored.files.end() ? lv2::UsedFile {path, {}} : *file,
            other == now.state.end() ? std::vector<uint8_t>() : other->value});
    }
}

Long Lv2Node::GetSettings(void* settings)
{
    if (m_instances.empty())
        return 0;
    if (m_waitingProgram && finishWork(std::chrono::milliseconds(0)))
        takeWaiting();
    if (!settings || m_snapshot.empty())
        m_snapshot = writeSettings(this->settings());
    const auto size = Long(m_snapshot.size());
    if (settings)
        std::ranges::copy(std::exchange(m_snapshot, {}), static_cast<uint8_t*>(settings));
    return size;
}

Long Lv2Node::SettingsCompatible(const void* settings) { return lv2::areSettingsOf(settings, about().uri); }

Long Lv2Node::SetSettings(const void* settings, Long size, Long)
{
    const auto stored = lv2::readSettings({static_cast<const uint8_t*>(settings), size_t(std::max(size, 0))});
    if (!stored || stored->uri != about().uri || m_instances.empty())
        return kParamErr;
    m_waitingSettings.reset();
    m_waitingProgram.reset();
    if (const auto preset = stored->preset()) {
        const auto known = std::ranges::find(m_plugIn->presets, *preset, &lv2::Preset::uri);
        return takePreset(Long(known - m_plugIn->presets.begin()), *stored) == 0 ? 0 : kParamErr;
    }
    if (stored->state.empty() || finishWork(kPatience))
        return take(*stored, concertFolder) ? 0 : kParamErr;
    for (const auto& instance : m_instances)
        instance->restoreControls(*stored);
    m_waitingSettings = *stored;
    m_waitingFolder = concertFolder;
    m_waitingSettings->controls.clear();  // the user may move them meanwhile
    return 0;
}

// The controls come after the preset, which has its own values for them.
Long Lv2Node::takePreset(Long program, const lv2::Settings& controls)
{
    const Long result = SetProgram(program);
    if (m_waitingProgram)
        m_waitingControls = controls;
    for (const auto& instance : m_instances)
        instance->restoreControls(controls);
    return result;
}

void Lv2Node::takeWaiting()
{
    if (const auto program = std::exchange(m_waitingProgram, std::nullopt))
        takePreset(*program, lv2::Settings(m_waitingControls));
    const auto stored = std::exchange(m_waitingSettings, std::nullopt);
    if (stored && !take(*stored, m_waitingFolder))
        showAlert("The plug-in \"%@\" could not take its settings.", {about().name});
}

bool Lv2Node::take(const lv2::Settings& stored, const std::filesystem::path& folder)
{
    std::vector<std::string> missing;
    const auto change = [&](Instance& instance) {
        auto result = instance.restore(stored, folder);
        missing = result.value_or(missing);
        return result.has_value();
    };
    if (!restore(change, stored.state.empty()))
        return false;
    m_lastSettings = stored;
    keepMissing(stored, missing);
    for (const auto& file : missing)
        showAlert("The file \"%@\" of the plug-in \"%@\" is missing.", {file, about().name});
    return true;
}

Long Lv2Node::GetUsedFiles(std::vector<CFileRef>& files)
{
    if (!m_instances.empty()) {
        for (const auto& file : settings().files)
            files.emplace_back(file.path.c_str());
    }
    return 0;
}

bool Lv2Node::playFile(size_t property, const std::string& path)
{
    bool isSent = property < about().files.size() && !m_instances.empty();
    for (const auto& instance : m_instances)
        isSent = isSent && instance->sendFile(about().files[property].uri, path);
    return isSent;
}

std::vector<std::string> Lv2Node::playedFiles() const
{
    std::vector<std::string> paths(about().files.size());
    if (paths.empty() || m_instances.empty())
        return paths;
    const auto state = settings().state;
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
    const auto moved = [this](size_t port) { m_listener.report(Long(port) + 1, AutomationHint::UserMoved); };
    return lv2::OwnWindow::open(about(), m_instances, m_controls, m_rate, parent, {std::move(resize), moved});
}

// ---- Playing

// Events can come while the main thread has the plug-in begin anew, so only the playing one touches them. Notes that
// began before do not begin again; what ends them, or moves a controller back, still counts.
void Lv2Node::forgetEvents()
{
    if (!m_hasOldEvents.exchange(false))
        return;
    std::erase_if(m_events, [](const MidiRegion& event) { return event.isNoteOn(); });
    for (MidiRegion& event : m_events)
        event.time = kAtOnce;
}

void Lv2Node::MidiEvent(const MidiRegion* event, bool)
{
    forgetEvents();
    const bool endsNote = event->isNoteOff() || event->kind() == midi::EngineCommand;
    if (m_events.size() < kMostEvents - (endsNote ? 0 : kForNoteEnds))
        m_events.push_back(*event);
}

lv2::SongPosition Lv2Node::songPosition()
{
    if (!transport)
        return {.tempo = m_tempo};
    const auto now = transport->now();
    const PnMeter meter = transport->meter;
    if (std::exchange(m_toldChange, now.change) != now.change)
        m_mustTellPosition = true;
    return {now.isPlaying, transport->tempo, now.ticks / double(ticksPerBeat(meter)), meter.numerator,
        meter.denominator};
}

// At first, and whenever it has changed in another way than by going on.
void Lv2Node::tellPosition()
{
    auto position = songPosition();
    const double beats = std::exchange(position.beats, 0);
    const bool hasChanged = std::exchange(m_toldPosition, position) != position;
    if (!m_mustTellPosition.exchange(false) && !hasChanged)
        return;
    position.beats = beats;
    for (size_t port = 0; port < m_controls.size(); ++port) {
        if (about().ports[port].has(Port::Tempo))
            m_controls[port] = float(position.tempo);
    }
    for (const auto& instance : m_instances)
        instance->addPosition(position, m_rate);
}

void Lv2Node::tellMidi(int32_t frame, const MidiRegion& event)
{
    const auto kind = event.kind();
    const bool endsNotes = event.isNoteOff() || kind == midi::EngineCommand;
    const auto tell = [&](uint8_t status, uint8_t data1, uint8_t data2) {
        const uint8_t message[] = {status, data1, data2};
        const bool isShort = kind == midi::ProgramChange || kind == midi::ChannelPressure;
        for (const auto& instance : m_instances)
            (void)instance->addMidi(frame, std::span(message).first(isShort ? 2 : 3), endsNotes);
    };
    if (kind == midi::EngineCommand) {
        for (int channel = 0; channel < midi::channelCount; ++channel) {
            tell(midi::statusOf(midi::ControlChange, channel), midi::AllSoundOff, 0);
            tell(midi::statusOf(midi::ControlChange, channel), midi::AllNotesOff, 0);
        }
    } else if (midi::isChannelStatus(event.status)) {
        tell(event.status, event.data1, midi::dataByte(event.data2));
    }
}

// Those that are due before the end of this part. The engine resets controllers at time 0, after what has come before.
void Lv2Node::tellEvents(Long begin, Long frames)
{
    forgetEvents();
    const auto frameOf = [=](const MidiRegion& event) { return int64_t(event.time) - begin; };
    const auto end = std::ranges::find_if(m_events, [=](const auto& event) { return frameOf(event) >= frames; });
    int64_t last = 0;
    for (auto event = m_events.begin(); event != end; ++event) {
        last = std::max(last, frameOf(*event));
        tellMidi(int32_t(last), *event);
    }
    m_events.erase(m_events.begin(), end);
}

void Lv2Node::hear(const MDPlugInputBusList* inputs, Long done, Long frames)
{
    if (!inputs || inputs->numBuses == 0 || !inputs->buses[0].channels)
        return;
    const auto& [format, channels] = inputs->buses[0];
    const auto channel = [&](size_t side) {
        const float* samples = channels[format == kBusMono ? 0 : side];
        return samples ? samples + done : nullptr;
    };
    if (!channel(0) || !channel(1))
        return;
    for (size_t copy = 0; copy < m_instances.size(); ++copy) {
        for (size_t input = 0; input < m_inputs.size(); ++input) {
            float* to = m_instances[copy]->audio(m_inputs[input]);
            if (m_instances.size() == 1 && m_inputs.size() == 1 && format != kBusMono)
                mix(channel(0), channel(1), to, frames);
            else
                std::copy_n(channel(copy + input), frames, to);
        }
        whisper(*m_instances[copy], frames);
    }
}

// Some reverbs cut off their tail as soon as exact silence comes in. Until it has faded they get a constant instead,
// which nobody hears. What an amplifier makes of it is as constant, and so no tail.
void Lv2Node::whisper(Instance& instance, Long frames) const
{
    constexpr float inaudible = 1e-8F;
    constexpr float faded = 1e-6F;
    const auto ringsOn = [&](size_t output) {
        const float* made = instance.audio(output);  // in the last run
        const auto [lowest, highest] = std::minmax_element(made, made + frames);
        return *highest - *lowest > faded;
    };
    std::optional<bool> doesRing;
    for (const size_t input : m_inputs) {
        float* const begin = instance.audio(input);
        float* const end = begin + frames;
        float* silence = end;
        while (silence > begin && silence[-1] == 0)
            --silence;
        if (silence == begin && !doesRing)
            doesRing = std::ranges::any_of(m_outputs, ringsOn);
        if (silence > begin || *doesRing)
            std::fill(silence, end, inaudible);
    }
}

void Lv2Node::sound(const MDPlugOutputBusList& outputs, Long done, Long frames)
{
    const auto made = [&](size_t index) {
        const bool isDoubled = m_instances.size() > 1;
        const auto& instance = m_instances[isDoubled ? std::min(index, m_instances.size() - 1) : 0];
        return instance->audio(m_outputs[isDoubled ? 0 : std::min(index, m_outputs.size() - 1)]);
    };
    bool areNumbers = true;
    const auto put = [&](float* to, const float* from) {
        if (to)
            areNumbers = copyNumbers(from, to + done, frames) && areNumbers;
    };
    const auto& main = outputs.buses[0];
    if (main.format == kBusMono && m_instances.size() == 1 && m_outputs.size() > 1) {
        mix(made(0), made(1), made(0), frames);
        put(main.channels[0], made(0));
    } else {
        for (int side = 0; side < std::min(channelCount(main.format), int(kMostChannels)); ++side)
            put(main.channels[side], made(size_t(side)));
    }
    for (Long bus = 1; bus < outputs.numBuses; ++bus) {
        for (int side = 0; side < channelCount(outputs.buses[size_t(bus)].format); ++side) {
            const size_t output = size_t(2 * bus + side);
            if (output < m_outputs.size())
                put(outputs.buses[size_t(bus)].channels[side], m_instances[0]->audio(m_outputs[output]));
        }
    }
    if (areNumbers && !m_isBroken)
        return;
    m_isBroken = true;
    silence(outputs, done, frames);
}

void Lv2Node::Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
    Long, const float*, eProcessLevel)
{
    if (!outputs || m_instances.empty())
        return;
    inPlace = 0;
    hasProcessed = 1;
    // Once more while the engine fades over to what goes past it.
    if (isStuck())
        return silence(*outputs, 0, frames);
    // Some plug-ins fail with longer blocks than they were promised.
    for (Long done = 0; done < frames;) {
        const Long part = std::min(frames - done, m_longestBlock);
        for (const auto& instance : m_instances)
            instance->begin();
        if (done == 0)
            tellPosition();
        tellEvents(position + done, part);
        hear(inputs, done, part);
        const auto run = [&] {
            for (size_t copy = 0; copy < m_instances.size(); ++copy)
                m_instances[copy]->run(part, copy == 0);
        };
        if (!m_watch->call(run)) {
            flags |= kPlugStuck;
            return silence(*outputs, done, frames - done);
        }
        sound(*outputs, done, part);
        done += part;
    }
}

}  // namespace pelion
