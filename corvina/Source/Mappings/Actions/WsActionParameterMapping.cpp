#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"

#include <QCoreApplication>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Foundation/WsTypeAdditions.h"
#include "corvina/Source/Mappings/Actions/Scene.h"
#include "corvina/Source/Mappings/EngineOfCoder.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsUnarchiverDelegate.h"
#include "pelionpro/core/Time/PnSong.h"
#include "platform/base/Log.h"
#include "platform/midi/Midi.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/values/Formatter.h"

using enum WsAction;

namespace {

constexpr int32_t topOfEvent = CEv::fromValue7(midi::highestValue);
constexpr int32_t tempoUnits = 10000;  // of a beat per minute

struct Traits {
    const char* name = "???";
    int32_t min = 0;
    int32_t max = 0;
    bool needsMomentaryFeedback = false;
    QLatin1StringView event {};  // the event after which it shows its new value
    uint32_t controlFlags = 0;
};

// Indexed by action number. The highest number of a patch or set depends on the concert.
constexpr Traits allTraits[] = {
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Prev Patch"), 0, 0, true},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Current Patch"), 1, 1, false, MappingEvent::nodeChanged},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Next Patch"), 0, 0, true},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Prev Set"), 0, 0, true},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Current Set"), 1, 1, false, MappingEvent::nodeChanged},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Next Set"), 0, 0, true},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Concert"), 0, 1, true, {}, ControlFlag::ReadOnly},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Tuner"), 0, 1, true, MappingEvent::displayTuner},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Master Mute"), 0, 1, true, MappingEvent::masterMute},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Tap Tempo"), int32_t(kPnLowestTempo) * tempoUnits,
        int32_t(kPnHighestTempo) * tempoUnits, true, MappingEvent::tempo},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "MIDI Display"), 0, 1, true, MappingEvent::MIDIActivity,
        ControlFlag::ReadOnly},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Panic"), 0, 1, true},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "+10 Patches"), 0, 0, true},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "-10 Patches"), 0, 0, true},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "CPU Load"), 0, 1, true, MappingEvent::cpuLoad,
        ControlFlag::ReadOnly},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Current Patch Number"), 1, 1, false, MappingEvent::nodeChanged},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Play/Stop"), 0, 1, true, MappingEvent::playStop},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Reset/Compare Patch"), 0, 1, true, MappingEvent::resetCompare},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Current Program Number"), 0, 127},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "MIDI Beat Clock"), 0, 1, true, MappingEvent::MIDIActivity,
        ControlFlag::ReadOnly},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "KorvanScript"), 1, 1, true},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Master Tune"), 0, 200, false, MappingEvent::tuning,
        ControlFlag::Centred},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Play"), 0, 1, true, MappingEvent::playStop},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Stop"), 0, 1, true, MappingEvent::playStop},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Continue"), 0, 1, true, MappingEvent::playStop},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Beat Count"), 0, 1, true, MappingEvent::playStop,
        ControlFlag::ReadOnly},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Metronome"), 0, 1, true, MappingEvent::metronome},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Record"), 0, 1, true, MappingEvent::record},
    {QT_TRANSLATE_NOOP("WsActionParameterMapping", "Current Time"), 0, 0, false, MappingEvent::timeOfDay,
        ControlFlag::ReadOnly},
};

const Traits& traitsOf(WsAction action)
{
    static constexpr Traits unknown;
    const auto index = size_t(action);
    return index < std::size(allTraits) ? allTraits[index] : unknown;
}

QString translated(const char* text) { return QCoreApplication::translate("WsActionParameterMapping", text); }

}  // namespace

std::shared_ptr<WsActionParameterMapping> WsActionParameterMapping::actionMappingWithIndexReferenceDocument(
    int32_t actionIndex, const QString& reference, const ConcertDocument* document)
{
    return make<WsActionParameterMapping>(actionIndex, reference, document);
}

WsActionParameterMapping::WsActionParameterMapping(
    int32_t actionIndex, const QString& reference, const ConcertDocument* document)
    : m_actionIndex(actionIndex), m_document(document)
{
    if (document)
        m_corvinaEngine = document->corvinaEngine();
    setReference(reference);
}

void WsActionParameterMapping::init()
{
    WsParameterMapping::init();
    setupObject();
}

// ---- Properties ----

QString WsActionParameterMapping::name() const
{
    const auto script = action() == Script ? korvanScriptName() : QString();
    return script.isEmpty() ? translated(traitsOf(action()).name) : script;
}

QString WsActionParameterMapping::targetName() const { return translated("Action"); }
QString WsActionParameterMapping::description() const { return "Action: " + name(); }
uint32_t WsActionParameterMapping::controlFlags() const { return traitsOf(action()).controlFlags; }
bool WsActionParameterMapping::readOnly() const { return controlFlags() & ControlFlag::ReadOnly; }
bool WsActionParameterMapping::isNodeNumber() const
{
    return action() == CurrentPatch || action() == CurrentSet || action() == CurrentPatchNumber;
}

bool WsActionParameterMapping::needsMomentaryFeedback() const
{
    return traitsOf(action()).needsMomentaryFeedback && !continuousKnobs();
}

bool WsActionParameterMapping::wantsFastUpdate() const
{
    const auto engine = corvinaEngine();
    return action() == BeatCount && engine && engine->corvinaConfiguration().isPlaying();
}

bool WsActionParameterMapping::isEqual(const Object& other) const
{
    const auto* mapping = dynamic_cast<const WsActionParameterMapping*>(&other);
    return mapping && WsParameterMapping::isEqual(other) && reference() == mapping->reference();
}

size_t WsActionParameterMapping::hash() const { return WsParameterMapping::hash() + qHash(reference()); }

// ---- Range ----

void WsActionParameterMapping::setMinLongValueMaxLongValue(int32_t min, int32_t max)
{
    satisfied(max >= 0, "maxVal >= 0");
    m_minLongValue = min;
    m_maxLongValue = max;
}

int32_t WsActionParameterMapping::rangeLow() const
{
    return isNodeNumber() ? minLongValue() : WsParameterMapping::rangeLow();
}

int32_t WsActionParameterMapping::rangeHigh() const
{
    return isNodeNumber() ? maxLongValue() : WsParameterMapping::rangeHigh();
}

void WsActionParameterMapping::setupObject()
{
    const auto& traits = traitsOf(action());
    const auto engine = corvinaEngine();
    if (!engine)
        logMessage("a corvinaEngine reference is required for this action");
    if (!continuousKnobs())
        setMinLongValueMaxLongValue(traits.min, traits.max);
    if (engine && action() == Script) {
        m_lastValue = 0;
        const auto current = engine->currentNode();
        const auto concert = engine->concertNode();
        const auto set = !current || dynamic_cast<const WsFolderEngine*>(current.get()) ? current : current->parent();
        const auto nameOf = [](const auto& node) { return node ? titleOf(*node) : QString(); };
        {
            const std::lock_guard lock(m_valueLock);
            m_korvanScriptArgs = {
                {"patchname", nameOf(current)}, {"setname", nameOf(set)}, {"concertname", nameOf(concert)}};
        }
        perform("computeKorvanScriptMinMax");
    }
    updateActionValue();
}

// ---- Changes of the value ----

void WsActionParameterMapping::updateActionValue()
{
    const auto current = scene();
    if (!current)
        return;
    if (isNodeNumber()) {
        const auto nodes = action() == CurrentSet ? current->sets() : current->patches();
        // The first patch of the concert keeps its number while it is skipped, so the others can begin with 2.
        const int first = nodes.isEmpty() ? 1 : std::max(nodes.first()->patchNumber(), 1);
        const int last = nodes.isEmpty() ? 1 : std::max(nodes.last()->patchNumber(), int(nodes.size()));
        setMinLongValueMaxLongValue(first, last);
    }
    m_shownValue = queryValue();
    WsController controller;
    controller.setType(WsController::Synthesized);
    controller.setMinValue(action() == MasterTune ? rangeLow() : minLongValue());
    controller.setMaxValue(action() == MasterTune ? rangeHigh() : maxLongValue());
    // Messages and times are not positions of a controller.
    controller.setValue(std::clamp<int32_t>(
        m_shownValue, controller.minValue(), std::max(controller.minValue(), controller.maxValue())));
    setInputController(controller);
    current->engine->sendValueUpdatesForMapping(self(this));
}

void WsActionParameterMapping::activateMappingWithInfo(const QString& event, const MappingEventInfo& info)
{
    if (info.mapping.get() == this) {
        if (const auto engine = corvinaEngine())
            engine->sendValueUpdatesForMapping(self(this));
        return;
    }
    const auto awaited = traitsOf(action()).event;
    if (event != awaited && !(isNodeNumber() && event == MappingEvent::nodesUpdate))
        return;
    if (event != MappingEvent::MIDIActivity)
        updateActionValue();
    else if (info.activity && action() == MIDIDisplay)
        updateMIDIValue(*info.activity);
    else if (info.activity)
        updateBeatClockValue(info.activity->mb0);
}

void WsActionParameterMapping::updateMIDIValue(const MIDIActivity& activity)
{
    // Sent continuously: these would hide all other messages.
    if (activity.mb0 == midi::Clock || activity.mb0 == midi::ActiveSensing)
        return;
    const auto port = uint32_t(WsMIDIPortUniqueID(activity.port));
    m_lastValue =
        int32_t(port << 24 | uint32_t(activity.mb0) << 16 | uint32_t(activity.mb1) << 8 | uint32_t(activity.mb2));
    updateActionValue();
}

void WsActionParameterMapping::updateBeatClockValue(uint8_t status)
{
    if (status == midi::Start || status == midi::Reset)
        m_lastValue = 0;
    else if (status == midi::Clock)
        ++m_lastValue;
    else
        return;
    const int32_t value = queryValue();
    if (status == midi::Clock && m_shownValue == value)
        return;
    setMomentaryFeedback(value == 0);  // a light flashes at the beat
    updateActionValue();
}

// ---- Running the action ----

void WsActionParameterMapping::perform(const char* command, const std::optional<WsController>& from, int32_t value)
{
    if (const auto engine = corvinaEngine())
        engine->performMWCActionWithSelectorControllerAndMapping(command, from, self(this), value);
}

void WsActionParameterMapping::executeActionFromControllerWithValue(
    const std::optional<WsController>& from, int32_t value)
{
    const auto engine = corvinaEngine();
    if (!engine)
        return;
    const int32_t value7 = value >> 24;
    switch (action()) {
    case PreviousPatch:
    case NextPatch:
    case PreviousSet:
    case CurrentSet:
    case NextSet:
    case Concert:
    case TenPatchesOn:
    case TenPatchesBack: return setMomentaryFeedback(true);
    case Tuner: return perform("setTunerMapping", from, value7);
    case MasterMute: return perform("setMasterMuteMapping", from, value7);
    case TapTempo: return tapOrSetTempo(from, value);
    case Panic:
        setMomentaryFeedback(true);
        perform("resetMIDI", from);
        return engine->parameterValueDidChange(self(this));
    case PlayStop: return perform(value7 > midi::highestValue / 2 ? "actionStart" : "actionStop", from);
    case ResetCompare: return perform("resetPatchMapping", from, value7);
    case Script:
        m_lastValue = value;
        if (!continuousKnobs())
            setMomentaryFeedback(true);
        return perform("executeKorvanScriptMapping", from, value);
    case MasterTune: {
        const float cents = float(value) / float(topOfEvent) * 200;
        return perform("setGlobalTuningMapping", from, int32_t(std::lround(cents)));
    }
    case Play: return perform("actionStart", from);
    case Stop: return perform("actionStop", from);
    case Continue: return perform("actionContinue", from);
    case Metronome: return perform("setMetronomeMapping", from, value7);
    case Record: return perform("setRecordingMapping", from, value7);
    default: return;
    }
}

void WsActionParameterMapping::tapOrSetTempo(const std::optional<WsController>& from, int32_t value)
{
    // The value of a fader for the lowest tempo.
    constexpr int32_t bottom = topOfEvent / 198;
    auto& configuration = corvinaEngine()->corvinaConfiguration();
    const bool isTap = from ? from->type() >= WsController::ButtonSingle && from->type() <= WsController::Note
                            : value == 0 || value == bottom || value == topOfEvent;
    if (isTap) {
        setMomentaryFeedback(true);
        return configuration.tapTempo();
    }
    const double lowest = minLongValue(), highest = maxLongValue();
    const double position = (double(value) - bottom) / (double(topOfEvent) - bottom);
    const auto tempo = int32_t(std::clamp(std::lerp(lowest, highest, position), lowest, highest));
    configuration.setTempo(float(tempo) / tempoUnits);
}

// ---- Scripts ----

QString WsActionParameterMapping::concertPath() const { return m_document ? m_document->filePath() : QString(); }

QString WsActionParameterMapping::stringReference() const { return expandPath(reference(), concertPath()); }

void WsActionParameterMapping::setReference(const QString& path)
{
    const auto concert = concertPath();
    m_reference = abbreviatePath(expandPath(path, concert), concert);
}

QString WsActionParameterMapping::korvanScriptName() const
{
    const std::lock_guard lock(m_valueLock);
    return m_korvanScriptName;
}

void WsActionParameterMapping::setKorvanScriptName(const QString& name)
{
    const std::lock_guard lock(m_valueLock);
    m_korvanScriptName = name;
}

QVariantMap WsActionParameterMapping::korvanScriptArgs() const
{
    const std::lock_guard lock(m_valueLock);
    return m_korvanScriptArgs;
}

// ---- Archives ----

void WsActionParameterMapping::encodeWithCoder(Coder& coder) const
{
    WsParameterMapping::encodeWithCoder(coder);
    coder.encodeBoolForKey(momentaryFeedback(), "momentaryFeedback");
    encodeLongForKey(coder, m_actionIndex, "actionIndex");
    if (!reference().isEmpty())
        coder.encodeObjectForKey(reference(), "reference");
}

std::shared_ptr<Object> WsActionParameterMapping::initWithCoder(Coder& coder)
{
    const auto engine = engineOfCoder(coder);
    m_corvinaEngine = engine;
    if (const auto* delegate = delegateOfCoder(coder))
        m_document = delegate->document();
    m_actionIndex = decodeLongForKey(coder, "actionIndex");
    setMinLongValueMaxLongValue(traitsOf(action()).min, traitsOf(action()).max);
    setReference(coder.decodeObjectForKey("reference").toString());
    const auto decoded = WsParameterMapping::initWithCoder(coder);
    setMomentaryFeedback(coder.decodeBoolForKey("momentaryFeedback"));
    // Called when the complete concert has been read.
    if (engine)
        engine->setupActionParameterMapping(self(this));
    return decoded;
}
