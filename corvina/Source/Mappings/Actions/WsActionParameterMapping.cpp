/*
 * Binds a screen control to one row of the action table, which supplies the flags, range, texts
 * and value functions; where a row has no function, the methods use a fixed result or
 * WsParameterMapping. An event that matches the row leads to updateActionValue(), which queries
 * the value, wraps it in a synthesized controller and then hands the mapping to the mapping
 * engine. A press goes the other way: executeActionFromControllerWithValue() runs the row's
 * command, its function, or both. The engine is held weakly, so methods that need it lock it first
 * and do little or nothing without it.
 */
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"

#include <QCoreApplication>
#include <algorithm>

#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Foundation/WsTypeAdditions.h"
#include "corvina/Source/Mappings/Actions/ActionTable.h"
#include "corvina/Source/Mappings/Actions/NodeActions.h"
#include "corvina/Source/Mappings/Actions/TimeActions.h"
#include "corvina/Source/Mappings/EngineOfCoder.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Models/Archives/WsUnarchiverDelegate.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "platform/base/Log.h"
#include "platform/midi/Midi.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/values/Formatter.h"

using enum WsAction;

namespace {

QString translated(const char* text) { return QCoreApplication::translate("Actions", text); }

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
    // Runs after m_document is set, because the stored form of the path depends on the folder of
    // the concert.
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
    // A script is shown under the name that it has returned last. Until there is one, the name in
    // the table is used, as for other actions.
    const auto script = action() == Script ? korvanScriptName() : QString();
    return script.isEmpty() ? translated(row().name) : script;
}

QString WsActionParameterMapping::targetName() const { return translated("Action"); }
QString WsActionParameterMapping::description() const { return "Action: " + name(); }
uint32_t WsActionParameterMapping::controlFlags() const { return row().shown.flags; }
bool WsActionParameterMapping::readOnly() const { return controlFlags() & ControlFlag::ReadOnly; }
bool WsActionParameterMapping::isNodeNumber() const { return row().kind == ActionKind::NodeNumber; }

bool WsActionParameterMapping::needsMomentaryFeedback() const
{
    // A script with a range is turned like a knob, so it is excluded here although its row is
    // neither a value nor a node number.
    const auto kind = row().kind;
    return kind != ActionKind::Value && kind != ActionKind::NodeNumber && !continuousKnobs();
}

bool WsActionParameterMapping::wantsFastUpdate() const
{
    const auto engine = corvinaEngine();
    return action() == BeatCount && engine && engine->corvinaConfiguration().isPlaying();
}

bool WsActionParameterMapping::isEqual(const Object& other) const
{
    const auto* mapping = dynamic_cast<const WsActionParameterMapping*>(&other);
    // Two mappings to Script have the same action index, so only the path tells them apart.
    return mapping && WsParameterMapping::isEqual(other) && reference() == mapping->reference();
}

size_t WsActionParameterMapping::hash() const { return WsParameterMapping::hash() + qHash(reference()); }

// ---- Range ----

void WsActionParameterMapping::setMinLongValueMaxLongValue(int32_t min, int32_t max)
{
    // Only the maximum is checked. A negative minimum is accepted.
    satisfied(max >= 0, "maxVal >= 0");
    m_minLongValue = min;
    m_maxLongValue = max;
}

int32_t WsActionParameterMapping::rangeLow() const
{
    // For node numbers, the range computed in updateActionValue() replaces a range that has been
    // set on the mapping.
    return isNodeNumber() ? minLongValue() : WsParameterMapping::rangeLow();
}

int32_t WsActionParameterMapping::rangeHigh() const
{
    return isNodeNumber() ? maxLongValue() : WsParameterMapping::rangeHigh();
}

void WsActionParameterMapping::setupObject()
{
    // A missing engine does not end the setup: the range is still taken from the table, and
    // updateActionValue() returns by itself.
    const auto engine = corvinaEngine();
    if (!engine)
        logMessage("a corvinaEngine reference is required for this action");
    // A script with continuous knobs has a range of its own, which the one in the table would
    // overwrite whenever the setup runs again.
    if (!continuousKnobs())
        setMinLongValueMaxLongValue(row().shown.min, row().shown.max);
    if (engine && action() == Script) {
        // Replaces the initial -1, which stands for no message, so that a script begins at 0.
        m_lastValue = 0;
        const auto current = engine->currentNode();
        const auto concert = engine->concertNode();
        // The set is the current node itself if that is a folder, otherwise its parent. Without a
        // current node it stays null, and nameOf() turns it into an empty name.
        const auto set = !current || dynamic_cast<const WsFolderEngine*>(current.get()) ? current : current->parent();
        const auto nameOf = [](const auto& node) { return node ? titleOf(*node) : QString(); };
        {
            // The block releases the lock before perform(), because korvanScriptArgs() takes the
            // same lock when the arguments are read for the command.
            const std::lock_guard lock(m_valueLock);
            m_korvanScriptArgs = {
                {"patchname", nameOf(current)}, {"setname", nameOf(set)}, {"concertname", nameOf(concert)}};
        }
        perform("computeKorvanScriptMinMax");
    }
    updateActionValue();
}

// ---- The value ----

const ActionRow& WsActionParameterMapping::row() const { return rowOf(action()); }

// The current node is read anew by each call, so a scene becomes stale as soon as another node is
// selected. Make one for each query and do not keep it.
std::optional<ActionScene> WsActionParameterMapping::scene() const
{
    const auto engine = corvinaEngine();
    if (!engine) {
        logMessage("corvinaEngine not set");
        return {};
    }
    return ActionScene {*this, engine, engine->currentNode()};
}

int32_t WsActionParameterMapping::queryValue() const
{
    const auto now = scene();
    // The result is 0 both without an engine and for a row that has no value function.
    return now && row().shown.value ? row().shown.value(*now) : 0;
}

float WsActionParameterMapping::floatValue() const
{
    const auto& shown = row().shown;
    // Scripts with a range, and plain values without a position function, use the position that
    // the base class computes.
    if (continuousKnobs() || (row().kind == ActionKind::Value && !shown.position))
        return WsParameterMapping::floatValue();
    const auto now = scene();
    if (!now)
        return 0;
    // A number of 0 or less gives position 0. Otherwise, the base class places the number within
    // the range of the nodes.
    if (isNodeNumber())
        return queryValue() > 0 ? WsParameterMapping::floatValue() : 0;
    // The base class is named explicitly. The override of inputFloatValue() calls floatValue() for
    // rows that ignore the controller, so a plain call could recurse without end.
    return shown.position ? shown.position(*now, queryValue()) : WsParameterMapping::inputFloatValue();
}

float WsActionParameterMapping::inputFloatValue() const
{
    return row().shown.ignoresController || isNodeNumber() ? floatValue() : WsParameterMapping::inputFloatValue();
}

bool WsActionParameterMapping::boolValue() const
{
    // Rows with `select` read as off whatever their value is, so this test comes before isOn.
    if (row().done.select)
        return false;
    return row().shown.isOn ? row().shown.isOn(queryValue()) : WsParameterMapping::boolValue();
}

QString WsActionParameterMapping::stringForLongValue(int32_t value) const
{
    // The two placeholders differ: question marks mean that there is no engine, dashes that the
    // row has no text function.
    const auto now = scene();
    if (!now)
        return QStringLiteral("???");
    return row().shown.text ? row().shown.text(*now, value) : QStringLiteral("---");
}

QString WsActionParameterMapping::stringValue() const
{
    // The text function gets 0 instead of the number, and the scene with the current node.
    if (isNodeNumber())
        return stringForLongValue(0);
    // The scene is made only for rows that have a currentText function, so that others do not log
    // a missing engine. If the function returns nothing, the text of the base class is used.
    const auto now = row().shown.currentText ? scene() : std::nullopt;
    const auto text = now ? row().shown.currentText(*now) : std::nullopt;
    return text ? *text : WsParameterMapping::stringValue();
}

std::optional<int32_t> WsActionParameterMapping::longValueForString(const QString& string) const
{
    if (action() != TapTempo || !hasLeadingNumber(string))
        return WsParameterMapping::longValueForString(string);
    // The number is scaled and clamped as a double, because converting one outside the range of
    // int32_t is undefined. A tempo that is too high becomes maxLongValue(). The fraction that
    // remains after scaling is cut off.
    return int32_t(std::clamp(leadingNumber(string) * actions::tempoUnits, 0.0, double(maxLongValue())));
}

// ---- Changes of the value ----

void WsActionParameterMapping::updateActionValue()
{
    const auto current = scene();
    if (!current)
        return;
    // The range is computed again at each update, since nodes can be added, removed or renumbered.
    // Without nodes it is 1 to 1.
    if (isNodeNumber()) {
        const auto nodes =
            action() == CurrentSet ? actions::sets(*current->engine) : actions::patches(*current->engine);
        // The first patch of the concert keeps its number while it is skipped, so the others can begin with 2.
        const int first = nodes.isEmpty() ? 1 : std::max(nodes.first()->patchNumber(), 1);
        // The larger of the last number and the count is used. With four patches of which the last
        // has the number 0, the range still ends at 4.
        const int last = nodes.isEmpty() ? 1 : std::max(nodes.last()->patchNumber(), int(nodes.size()));
        setMinLongValueMaxLongValue(first, last);
    }
    // Kept so that updateBeatClockValue() can tell whether a further clock changes what is shown.
    m_shownValue = queryValue();
    WsController controller;
    controller.setType(WsController::Synthesized);
    // Master tune uses the range set on the mapping. The other actions use their full range.
    controller.setMinValue(action() == MasterTune ? rangeLow() : minLongValue());
    // If the maximum is below the minimum, the clamp that follows uses the minimum as both bounds,
    // because std::clamp needs them in order. With 1 and 0, the value becomes 1.
    controller.setMaxValue(action() == MasterTune ? rangeHigh() : maxLongValue());
    // Messages and times are not positions of a controller.
    controller.setValue(std::clamp<int32_t>(
        m_shownValue, controller.minValue(), std::max(controller.minValue(), controller.maxValue())));
    setInputController(controller);
    // This comes last, so that the mapping engine finds the new range, shown value and input
    // controller in place.
    current->engine->mappingEngine().followAction(*this);
}

void WsActionParameterMapping::activateMappingWithInfo(const QString& event, const MappingEventInfo& info)
{
    // The event concerns this mapping itself: its value is sent on without being queried again.
    if (info.mapping.get() == this) {
        if (const auto engine = corvinaEngine())
            engine->sendValueUpdatesForMapping(self(this));
        return;
    }
    // Node numbers also follow changes of the node list, because these can change the number and
    // its range while the same node stays current.
    if (event != row().shown.event && !(isNodeNumber() && event == MappingEvent::nodesUpdate))
        return;
    // MIDI activity is the one event whose data is used. The MIDI display keeps the message, other
    // actions with this event count clocks, and an event without activity is ignored.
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
    // Packs the message into one number, with the port in the top byte. Port 1 with the bytes
    // 0x90, 0x3C and 0x40 gives 0x01903C40. Only the low eight bits of the port fit. The shifts
    // are unsigned, since the port can reach the sign bit.
    m_lastValue =
        int32_t(port << 24 | uint32_t(activity.mb0) << 16 | uint32_t(activity.mb1) << 8 | uint32_t(activity.mb2));
    updateActionValue();
}

void WsActionParameterMapping::updateBeatClockValue(uint8_t status)
{
    // Start and reset begin the count again, each clock adds one, and other messages leave both
    // the count and the display alone.
    if (status == midi::Start || status == midi::Reset)
        m_lastValue = 0;
    else if (status == midi::Clock)
        ++m_lastValue;
    else
        return;
    // MIDI sends 24 clocks for each quarter note. Those that do not change the queried value end
    // here, so the screen is not updated for each of them. Start and reset go on in any case.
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
    const auto& done = row().done;
    if (!corvinaEngine())
        return;
    // The command gets only the top byte of the value, so 0x40000000 arrives as 64, while `run`
    // gets the whole value. A row can have both, and then the command goes first.
    if (done.command)
        perform(done.command, from, value >> 24);
    if (done.run)
        done.run(*this, from, value);
}

// ---- Scripts ----

QString WsActionParameterMapping::concertPath() const { return m_document ? m_document->filePath() : QString(); }

QString WsActionParameterMapping::stringReference() const { return expandPath(reference(), concertPath()); }

void WsActionParameterMapping::setReference(const QString& path)
{
    const auto concert = concertPath();
    // The path is expanded before it is abbreviated, so that a full path and its short form are
    // stored as the same text. isEqual() and hash() compare that text.
    m_reference = abbreviatePath(expandPath(path, concert), concert);
}

QString WsActionParameterMapping::korvanScriptName() const
{
    // The name is replaced as a whole by setKorvanScriptName(), possibly on another thread, so a
    // copy is returned while the lock is held.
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
    // Has to come before setReference(), which needs the document to find the folder of the
    // concert.
    if (const auto* delegate = delegateOfCoder(coder))
        m_document = delegate->document();
    // row() is looked up by this index, so the index must be known before the range is taken from
    // the row.
    m_actionIndex = decodeLongForKey(coder, "actionIndex");
    setMinLongValueMaxLongValue(row().shown.min, row().shown.max);
    setReference(coder.decodeObjectForKey("reference").toString());
    const auto decoded = WsParameterMapping::initWithCoder(coder);
    setMomentaryFeedback(coder.decodeBoolForKey("momentaryFeedback"));
    // Called when the complete concert has been read.
    if (engine)
        engine->setupActionParameterMapping(self(this));
    return decoded;
}
