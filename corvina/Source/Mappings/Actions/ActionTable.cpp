/*
 * Describes the actions that a control can be mapped to, in one constant table with a row for each
 * WsAction. A row joins the action's kind and title with functions that read its present value and
 * turn it into a position, an on state and a text, and with what is to be done: a node to select,
 * a function to run or a command to perform. The small functions before the table are such
 * building blocks. They keep no state of their own, but read the scene's configuration and mapping
 * or the user settings. The table is checked while compiling and searched by action, so the order
 * of its rows does not matter for a lookup.
 */
#include "corvina/Source/Mappings/Actions/ActionTable.h"

#include <QFileInfo>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Mappings/Actions/MessageText.h"
#include "corvina/Source/Mappings/Actions/NodeActions.h"
#include "corvina/Source/Mappings/Actions/TimeActions.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "pelionpro/core/Time/PnSong.h"
#include "platform/midi/Midi.h"
#include "platform/model/application/UserSettings.h"

namespace {

using enum WsAction;
using enum ActionKind;
using namespace actions;
using Mapping = WsActionParameterMapping;
using Configuration = WsCorvinaConfiguration;
using From = std::optional<WsController>;

// The context must be the same "Actions" as in the QT_TRANSLATE_NOOP marks, or the lookup finds
// nothing and returns the English text. The marks leave plain literals in the constant table, so
// the translation has to happen here, each time a text is shown.
QString translated(const char* text) { return QCoreApplication::translate("Actions", text); }

// ---- What actions show

template <auto getter>
int32_t read(const ActionScene& now)
{
    // The getter is a template argument, so each instance is an ordinary function with the
    // signature that the table's value field takes. A bool result becomes 0 or 1.
    return (now.configuration().*getter)();
}
// The inverse of what Play/Stop shows: 1 while there is nothing to stop, so that the Stop button
// is on exactly when Play/Stop is off.
int32_t isStopped(const ActionScene& now) { return !now.configuration().canStopPlaying(); }
// The metronome's state is a user setting and not part of the concert's configuration, so the
// scene is not needed.
int32_t isMetronomeOn(const ActionScene& /*now*/) { return UserSettings::standard().boolForKey("metronomeEnabled"); }

// For values that are already 0 or 1, which become the two ends of the range.
float valueItself(const ActionScene& /*now*/, int32_t value) { return float(value); }
// Turns a percentage into a position from 0 to 1, for example 45 into 0.45.
float percentOfOne(const ActionScene& /*now*/, int32_t value) { return float(value) / 100; }
// The qualified name calls the base class's floatValue() directly, even if the mapping's own class
// overrides it. The value is ignored, as the mapping itself knows its place in the range.
float placeInRange(const ActionScene& now, int32_t /*value*/) { return now.mapping.WsParameterMapping::floatValue(); }

bool never(int32_t /*value*/) { return false; }
bool isNotZero(int32_t value) { return value != 0; }

// The texts for 0 and for all other values.
using Texts = const char* const[2];
// The index is the state, so the text for 0 has to come first.
constexpr Texts offOrOn {QT_TRANSLATE_NOOP("Actions", "Off"), QT_TRANSLATE_NOOP("Actions", "On")};
constexpr Texts muted {QT_TRANSLATE_NOOP("Actions", "---"), QT_TRANSLATE_NOOP("Actions", "Muted")};
constexpr Texts recording {QT_TRANSLATE_NOOP("Actions", "---"), QT_TRANSLATE_NOOP("Actions", "Recording")};
constexpr Texts playing {QT_TRANSLATE_NOOP("Actions", "Stopped"), QT_TRANSLATE_NOOP("Actions", "Playing")};
// The same two texts in reverse, because isStopped() is 1 while stopped: value 1 picks stopped[1],
// which is playing[0], "Stopped".
constexpr Texts stopped {playing[1], playing[0]};
template <const Texts& texts>
QString either(const ActionScene& /*now*/, int32_t value)
{
    // The comparison limits the index to 0 or 1, so a value such as 5 or -1 picks the second text
    // and cannot read past the array.
    return translated(texts[value != 0]);
}
QString number(const ActionScene& /*now*/, int32_t value) { return QString::number(value); }
QString percent(const ActionScene& now, int32_t /*value*/)
{
    // Reads the load anew instead of using the value, which the CPU Load row takes from the same
    // getter.
    return QStringLiteral("%1%").arg(now.configuration().cpuLoad());
}

// It is also the offset that keeps the control's value from being negative: the row runs from 0 to
// 2 * inTune, with this value in the middle. tuning() adds it, cents() takes it off again, and
// tune() scales to the same range, so all of them must change together.
constexpr int32_t inTune = 100;  // the value of Master Tune, in cents
// A tuning of -25 cents gives 75, and cents() shows 75 - 100 = -25 again.
int32_t tuning(const ActionScene& now) { return now.configuration().globalTuning() + inTune; }
bool isInTune(int32_t value) { return value == inTune; }
QString cents(const ActionScene& /*now*/, int32_t value) { return translated("%1 cents").arg(value - inTune); }

int32_t lastMessage(const ActionScene& now) { return now.mapping.lastValue(); }
QString messageText(const ActionScene& now, int32_t /*value*/)
{
    // The message is packed into one number, with the status in bits 16 to 23 and the two data
    // bytes below it. 0x903C64 is split into 0x90, 0x3C and 0x64. -1 means that there is no
    // message, and must be tested before unpacking, since its bytes would all read as 0xFF.
    const int32_t message = now.mapping.lastValue();
    return message == -1 ? QString() : textOfMessage(uint8_t(message >> 16), message >> 8 & 0xFF, message & 0xFF);
}

// A script mapping works in two ways. With continuous knobs it has a value, the one that
// runScript() stored last; otherwise it acts like a button and its value stays 0.
int32_t valueOfScript(const ActionScene& now) { return now.mapping.continuousKnobs() ? now.mapping.lastValue() : 0; }
QString scriptText(const ActionScene& now, int32_t value)
{
    // A button shows the script's file name without folder and last suffix, so
    // "Scripts/Big.Lead.txt" becomes "Big.Lead".
    return now.mapping.continuousKnobs() ? QString::number(value)
                                         : QFileInfo(now.mapping.reference()).completeBaseName();
}
// With continuous knobs scriptText() is taken up by the number, so the name is given here instead.
// A button has nothing to add and returns no text.
std::optional<QString> resultOfScript(const ActionScene& now)
{
    return now.mapping.continuousKnobs() ? std::optional(now.mapping.korvanScriptName()) : std::nullopt;
}

// ---- What actions do

void flash(Mapping& mapping, const From& /*from*/, int32_t /*value*/) { mapping.setMomentaryFeedback(true); }

// Does not use the value, so whatever value arrives triggers the reset.
void panic(Mapping& mapping, const From& from, int32_t /*value*/)
{
    mapping.setMomentaryFeedback(true);
    mapping.perform("resetMIDI", from);
    // The Panic row names no event, and the engine is told directly that this mapping changed,
    // after the reset was performed.
    mapping.corvinaEngine()->parameterValueDidChange(Mapping::self(&mapping));
}

void playOrStop(Mapping& mapping, const From& from, int32_t value)
{
    // The 7-bit MIDI value is in the top byte of the value. The upper half starts and the lower
    // half stops: 64 is greater than 127 / 2 = 63 and starts, 63 stops.
    mapping.perform(value >> 24 > midi::highestValue / 2 ? "actionStart" : "actionStop", from);
}

void tune(Mapping& mapping, const From& from, int32_t value)
{
    // Scales the controller's full range to 0 to 200, where 100 is in tune: the highest value
    // gives 1 * 2 * 100 = 200, half of it 100. The command thus receives the control's value, not
    // the signed number that globalTuning() returns. The division must be done in float, as whole
    // numbers would give 0 for all but the highest value.
    const float cents = float(value) / float(CEv::fromValue7(midi::highestValue)) * 2 * inTune;
    mapping.perform("setGlobalTuningMapping", from, int32_t(std::lround(cents)));
}

void runScript(Mapping& mapping, const From& from, int32_t value)
{
    // Stored before the script runs, so that valueOfScript() already gives the new value if the
    // display is read meanwhile.
    mapping.setLastValue(value);
    // Only a button flashes; with continuous knobs the value itself is the feedback.
    if (!mapping.continuousKnobs())
        mapping.setMomentaryFeedback(true);
    mapping.perform("executeKorvanScriptMapping", from, value);
}

// ---- The table

constexpr auto readOnly = ControlFlag::ReadOnly;

// Each row tells what the action is, what it shows, what it does, and what the mapping browser calls it.
constexpr ActionRow table[] {
    // Patches and sets
    {TenPatchesBack, Command, QT_TRANSLATE_NOOP("Actions", "-10 Patches"), "Icon_Patch_Minus10",
        {.max = 0, .text = nameOfPatch<tenPatchesBack>}, {.select = tenPatchesBack, .run = flash}},
    {PreviousPatch, Command, QT_TRANSLATE_NOOP("Actions", "Prev Patch"), "Icon_Patch_Previous",
        {.max = 0, .text = nameOfPatch<previousPatch>}, {.select = previousPatch, .run = flash}},
    {CurrentPatch, NodeNumber, QT_TRANSLATE_NOOP("Actions", "Current Patch"), "Icon_CurrentPatch",
        {.value = currentPatch, .text = patchName}, {.select = patchWithNumber}},
    {CurrentPatchNumber, NodeNumber, QT_TRANSLATE_NOOP("Actions", "Current Patch Number"), "Icon_CurrentPatchNumber",
        {.value = currentPatch, .text = patchNumber}, {.select = patchWithNumber}},
    {CurrentProgramNumber, Value, QT_TRANSLATE_NOOP("Actions", "Current Program Number"), "Icon_CurrentProgramNumber",
        {.max = 127,
            .value = currentProgram,
            .position = positionOfProgram,
            .text = number,
            .currentText = missingProgram},
        {.select = patchWithProgram}},
    {NextPatch, Command, QT_TRANSLATE_NOOP("Actions", "Next Patch"), "Icon_Patch_Next",
        {.max = 0, .text = nameOfPatch<nextPatch>}, {.select = nextPatch, .run = flash}},
    {TenPatchesOn, Command, QT_TRANSLATE_NOOP("Actions", "+10 Patches"), "Icon_Patch_Plus10",
        {.max = 0, .text = nameOfPatch<tenPatchesOn>}, {.select = tenPatchesOn, .run = flash}},
    {PreviousSet, Command, QT_TRANSLATE_NOOP("Actions", "Prev Set"), "Icon_Set_Previous",
        {.max = 0, .text = nameOfSet<previousSet>}, {.select = previousSet, .run = flash}},
    {CurrentSet, NodeNumber, QT_TRANSLATE_NOOP("Actions", "Current Set"), "Icon_CurrentSet",
        {.value = currentSet, .text = setName}, {.select = setWithNumber, .run = flash}},
    {NextSet, Command, QT_TRANSLATE_NOOP("Actions", "Next Set"), "Icon_Set_Next",
        {.max = 0, .text = nameOfSet<nextSet>}, {.select = nextSet, .run = flash}},
    {Concert, Command, QT_TRANSLATE_NOOP("Actions", "Concert"), "Icon_Concert",
        {.flags = readOnly, .isOn = never, .text = nameOfConcert}, {.run = flash}},

    // Sound
    {Tuner, Switch, QT_TRANSLATE_NOOP("Actions", "Tuner"), "Icon_Tuner",
        {.event = MappingEvent::displayTuner, .value = read<&Configuration::isTunerActive>, .text = either<offOrOn>},
        {.isUrgent = true, .command = "setTunerMapping"}},
    {MasterTune, Value, QT_TRANSLATE_NOOP("Actions", "Master Tune"), "Icon_MasterTuning",
        {.max = 2 * inTune,
            .flags = ControlFlag::Centred,
            .event = MappingEvent::tuning,
            .value = tuning,
            .isOn = isInTune,
            .text = cents},
        {.isUrgent = true, .run = tune},
        {.title = QT_TRANSLATE_NOOP("Actions", "Master Tuning"), .pathIcon = "Icon_Tuner"}},
    {MasterMute, Switch, QT_TRANSLATE_NOOP("Actions", "Master Mute"), "Icon_MasterMute",
        {.event = MappingEvent::masterMute,
            .value = read<&Configuration::isMasterMuted>,
            .isOn = isNotZero,
            .text = either<muted>},
        {.isUrgent = true, .command = "setMasterMuteMapping"}},

    // Tempo
    {TapTempo, Command, QT_TRANSLATE_NOOP("Actions", "Tap Tempo"), "Icon_TapTempo",
        {.min = int32_t(kPnLowestTempo) * tempoUnits,
            .max = int32_t(kPnHighestTempo) * tempoUnits,
            .event = MappingEvent::tempo,
            .value = tempo,
            .position = placeInRange,
            .ignoresController = true,
            .isOn = never,
            .text = tempoText},
        {.run = tapOrSetTempo}},
    {Metronome, Switch, QT_TRANSLATE_NOOP("Actions", "Metronome"), "Icon_Metronome",
        {.event = MappingEvent::metronome,
            .value = isMetronomeOn,
            .position = valueItself,
            .isOn = isNotZero,
            .text = either<offOrOn>},
        {.isUrgent = true, .command = "setMetronomeMapping"}},
    {MIDIBeatClock, Command, QT_TRANSLATE_NOOP("Actions", "MIDI Beat Clock"), "Icon_BeatClock",
        {.flags = readOnly,
            .event = MappingEvent::MIDIActivity,
            .value = isSecondHalfOfBeat,
            .position = flashOfClock,
            .ignoresController = true,
            .text = clockText},
        {}, {.pathTitle = QT_TRANSLATE_NOOP("Actions", "Beat Clock"), .pathIcon = "Icon_TapTempo"}},
    {BeatCount, Command, QT_TRANSLATE_NOOP("Actions", "Beat Count"), "Icon_SongClock",
        {.flags = readOnly,
            .event = MappingEvent::playStop,
            .value = beat,
            .position = flashOfBeat,
            .ignoresController = true,
            .text = beatText},
        {}, {.pathTitle = QT_TRANSLATE_NOOP("Actions", "Song Clock"), .pathIcon = "Icon_TapTempo"}},

    // MIDI and the computer
    {MIDIDisplay, Command, QT_TRANSLATE_NOOP("Actions", "MIDI Display"), "Icon_MIDI_Display",
        {.flags = readOnly, .event = MappingEvent::MIDIActivity, .value = lastMessage, .text = messageText}, {},
        {.pathIcon = "Icon_MIDI_Event"}},
    {Panic, Command, QT_TRANSLATE_NOOP("Actions", "Panic"), "Icon_Panic", {.isOn = never},
        {.isUrgent = true, .run = panic}},
    {CPULoad, Command, QT_TRANSLATE_NOOP("Actions", "CPU Load"), "Icon_CPU_Load",
        {.flags = readOnly,
            .event = MappingEvent::cpuLoad,
            .value = read<&Configuration::cpuLoad>,
            .position = percentOfOne,
            .ignoresController = true,
            .text = percent}},

    // Playing and recording
    {Record, Switch, QT_TRANSLATE_NOOP("Actions", "Record"), "Icon_Record",
        {.event = MappingEvent::record,
            .value = read<&Configuration::isRecording>,
            .position = valueItself,
            .text = either<recording>},
        {.isUrgent = true, .command = "setRecordingMapping"}},
    {PlayStop, Switch, QT_TRANSLATE_NOOP("Actions", "Play/Stop"), "Icon_PlayStop",
        {.event = MappingEvent::playStop, .value = read<&Configuration::canStopPlaying>, .text = either<playing>},
        {.isUrgent = true, .run = playOrStop}},
    {Play, RadioButton, QT_TRANSLATE_NOOP("Actions", "Play"), "Icon_Play",
        {.event = MappingEvent::playStop, .value = read<&Configuration::isPlaying>, .text = either<playing>},
        {.isUrgent = true, .command = "actionStart"}, {.pathIcon = "Icon_PlayStop"}},
    {Stop, RadioButton, QT_TRANSLATE_NOOP("Actions", "Stop"), "Icon_Stop",
        {.event = MappingEvent::playStop, .value = isStopped, .text = either<stopped>},
        {.isUrgent = true, .command = "actionStop"}, {.pathIcon = "Icon_PlayStop"}},
    {Continue, RadioButton, QT_TRANSLATE_NOOP("Actions", "Continue"), "Icon_Continue",
        {.event = MappingEvent::playStop, .value = read<&Configuration::isPlaying>, .text = either<playing>},
        {.isUrgent = true, .command = "actionContinue"}, {.pathIcon = "Icon_PlayStop"}},

    // Others
    {ResetCompare, Switch, QT_TRANSLATE_NOOP("Actions", "Reset/Compare Patch"), "Icon_ResetCompare",
        {.event = MappingEvent::resetCompare, .value = read<&Configuration::resetCompareActive>},
        {.command = "resetPatchMapping"}},
    {CurrentTime, Value, QT_TRANSLATE_NOOP("Actions", "Current Time"), "Icon_CurrentTime",
        {.max = 0,
            .flags = readOnly,
            .event = MappingEvent::timeOfDay,
            .value = timeOfDay,
            .position = positionInHour,
            .ignoresController = true,
            .isOn = never,
            .text = timeText}},
    {Script, Command, QT_TRANSLATE_NOOP("Actions", "KorvanScript"), "Icon_KorvanScript_Folder",
        {.min = 1, .value = valueOfScript, .text = scriptText, .currentText = resultOfScript}, {.run = runScript}},
};

// Counts the rows of each action while compiling. The enumeration must run from 0 without gaps up
// to NumberOfActions, which is not an action itself. A new action needs its enumerator before that
// one, and a row at any place in the table.
constexpr bool hasOneRowEach()
{
    for (int32_t action = 0; action < int32_t(NumberOfActions); ++action) {
        if (std::ranges::count(table, WsAction(action), &ActionRow::action) != 1)
            return false;
    }
    // The loop sees only actions within the range. A row for a value outside it would pass
    // unnoticed there, but makes the table longer than the number of actions.
    return std::size(table) == size_t(NumberOfActions);
}
// Stops the build if a row is missing or double. rowOf() can therefore fail only for a number that
// is not an action.
static_assert(hasOneRowEach(), "each action has one row");

}  // namespace

// The rows come in the order of the table, which lives as long as the program, so the span may be
// kept. The titles are untranslated and need the context "Actions" when shown.
std::span<const ActionRow> actionRows() { return table; }

// Searches from the start instead of using the action as an index, which allows the rows to be
// grouped by subject. The result is always a valid row: for a number outside the enumeration it is
// an empty one with the defaults of ActionRow.
const ActionRow& rowOf(WsAction action)
{
    // Static, because the function returns a reference to it.
    static constexpr ActionRow unknown;
    const auto* row = std::ranges::find(table, action, &ActionRow::action);
    return row == std::end(table) ? unknown : *row;
}

// Play/Stop is a switch, but Play, Stop and Continue are radio buttons, so the two questions are
// never both true for one action.
bool isSwitch(WsAction action) { return rowOf(action).kind == Switch; }
bool isRadioButton(WsAction action) { return rowOf(action).kind == RadioButton; }
// Independent of the kind: Master Tune is urgent though it is a Value, while Reset/Compare Patch
// is a Switch whose row does not ask for it.
bool isUrgent(WsAction action) { return rowOf(action).done.isUrgent; }
