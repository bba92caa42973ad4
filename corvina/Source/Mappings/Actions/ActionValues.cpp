// Reads the current values of action mappings, and converts them to text.
#include <QCoreApplication>
#include <QFileInfo>
#include <QLocale>
#include <QRegularExpression>
#include <QTime>
#include <algorithm>

#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Engine/WsMIDILayer.h"
#include "corvina/Source/Mappings/Actions/Scene.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "pelionpro/ui/NoteFormatter.h"
#include "platform/base/Log.h"
#include "platform/midi/Midi.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/values/Formatter.h"

using enum WsAction;

namespace {

// Shown where an action has no text to give. A missing engine shows as question marks instead, so
// the two states stay distinguishable.
const QString nothing = QStringLiteral("---");

// MIDI clock sends 24 ticks for a quarter note, which counts as one beat here.
constexpr int32_t clocksInBeat = 24;
// MIDI clock carries no time signature, so its bars are counted as four beats each.
constexpr int32_t beatsInBar = 4;

// The lookup uses a fixed context, so translations have to be filed under that name. A text
// without a translation comes back unchanged.
QString tr(const char* text) { return QCoreApplication::translate("WsActionParameterMapping", text); }

// A null node gives `without`, which is an empty string unless the caller passes something else.
QString nameOf(const std::shared_ptr<WsNodeEngine>& node, const QString& without = {})
{
    return node ? titleOf(*node) : without;
}

// The concert is a folder too, so this is false for it as well as for null.
bool isPatch(const std::shared_ptr<WsNodeEngine>& node)
{
    return node && !dynamic_cast<const WsFolderEngine*>(node.get());
}

// Each call reads the position afresh. Take bar and beat from one result, or they may belong to
// different moments.
PnClockElements songPosition(PNDOCUMENT project) { return PnSong_ClockToElements(project, PnSong_SPL(project)); }

// These have no channel. Each has the name that MIDI gives it.
QString textOfSystemMessage(uint8_t status)
{
    switch (status) {
    case midi::SysEx: return QStringLiteral("SysEx");
    case midi::QuarterFrame: return QStringLiteral("Time Code");
    case midi::SongPosition: return QStringLiteral("Song Position");
    case midi::SongSelect: return QStringLiteral("Song Select");
    case midi::TuneRequest: return QStringLiteral("Tune Request");
    case midi::Start: return QStringLiteral("Start");
    case midi::Continue: return QStringLiteral("Continue");
    case midi::Stop: return QStringLiteral("Stop");
    case midi::Reset: return QStringLiteral("Reset");
    // Any other status gives an empty string, not the dashes.
    default: return {};
    }
}

// With seconds, but without the time zone, which some languages put in brackets.
QString textOfTime(const QTime& time)
{
    // Also takes the blanks or commas before the zone, so "HH:mm:ss (tttt)" becomes "HH:mm:ss". It
    // is static so that the pattern is compiled just once.
    static const QRegularExpression zone(R"([\s,]*[(\[]?t+[)\]]?)");
    const QLocale locale;
    return locale.toString(time, locale.timeFormat(QLocale::LongFormat).remove(zone).trimmed());
}

}  // namespace

// Takes the engine and its nodes once per query, and the shared pointers keep them alive while the
// caller works with them. Only a missing engine gives nullopt; the current node and the concert
// may still be null inside a scene.
std::optional<WsActionParameterMapping::Scene> WsActionParameterMapping::scene() const
{
    const auto engine = corvinaEngine();
    if (!engine) {
        logMessage("corvinaEngine not set");
        return {};
    }
    return Scene {engine, engine->currentNode(), engine->concertNode()};
}

// ---- Numbers ----

int32_t WsActionParameterMapping::queryValue() const
{
    const auto now = scene();
    if (!now)
        return 0;
    const auto& configuration = now->configuration();
    const auto& current = now->current;
    // On and off become the two ends of the range. The texts below take 0 for off, so they rely on
    // a range that starts at 0.
    const auto stateOf = [this](bool isOn) { return isOn ? maxLongValue() : minLongValue(); };
    switch (action()) {
    case CurrentPatch:
    case CurrentPatchNumber: return current ? current->patchNumber() : 0;
    case CurrentSet: return now->numberOfCurrentSet();
    case CurrentProgramNumber: return current ? current->programChangeNumber() : 0;
    case Tuner: return stateOf(configuration.isTunerActive());
    case MasterMute: return stateOf(configuration.isMasterMuted());
    case PlayStop:
    case Play:
    case Continue: return stateOf(configuration.isPlaying());
    // Reversed, because this action is on while nothing plays. Its text is reversed in the same
    // way.
    case Stop: return stateOf(!configuration.isPlaying());
    case ResetCompare: return stateOf(configuration.resetCompareActive());
    case Record: return stateOf(configuration.isRecording());
    case Metronome: return UserSettings::standard().boolForKey("metronomeEnabled");
    case TapTempo: return WsMIDIGetTempo(configuration.pelionDocument());
    // Shifted by 100 to keep negative tunings in a range from 0: a tuning of -20 becomes 80, and
    // 100 means no change.
    case MasterTune: return configuration.globalTuning() + 100;
    case CPULoad: return configuration.cpuLoad() * maxLongValue();
    case MIDIDisplay: return m_lastValue;
    // 1 for remainders 13 to 23 and 0 for 0 to 12. A count of 40 leaves 16, which gives 1.
    case MIDIBeatClock: return m_lastValue % clocksInBeat > clocksInBeat / 2;
    case Script: return continuousKnobs() ? m_lastValue.load() : 0;
    case CurrentTime: return QTime::currentTime().msecsSinceStartOfDay() / 1000;
    default: return 0;
    }
}

// Differs from queryValue() for one action: the beat is read from the document here, while
// queryValue() gives 0 for it. Code that needs the beat has to call this method.
int32_t WsActionParameterMapping::longValue() const
{
    if (action() != BeatCount)
        return queryValue();
    const auto now = scene();
    return now ? songPosition(now->configuration().pelionDocument()).beat : 0;
}

// Maps the range to 0 to 1: in a range from 1 to 5, 3 gives 0.5. Values outside the range are not
// clamped. A range of a single value gives 0, which avoids a division by zero.
float WsActionParameterMapping::positionInRange(int32_t value) const
{
    const auto low = float(rangeLow()), high = float(rangeHigh());
    return high == low ? 0 : (float(value) - low) / (high - low);
}

// Continuous knobs keep the position of the base class. Otherwise the position follows the state
// of the program for the actions listed, and the controller for the rest.
float WsActionParameterMapping::floatValue() const
{
    if (continuousKnobs())
        return WsParameterMapping::floatValue();
    const auto now = scene();
    if (!now)
        return 0;
    constexpr int32_t secondsInHour = 3600;
    switch (action()) {
    // Outside the sets the number is 0, which can lie below the range, so the position is set to 0
    // directly.
    case CurrentSet: return now->numberOfCurrentSet() > 0 ? positionInRange(queryValue()) : 0;
    case CurrentPatch:
    case CurrentPatchNumber:
    case TapTempo:
    case MasterTune: return positionInRange(queryValue());
    case CPULoad: return float(now->configuration().cpuLoad()) / 100;
    case CurrentProgramNumber:
        // A node without a program number gets the same position as program 0. stringValue() tells
        // them apart by showing dashes.
        return now->current && now->current->hasProgramChangeNumber() ? float(queryValue()) / midi::highestValue : 0;
    // 1 on the last tick of each beat only, such as 23 or 47, so this is a much shorter pulse than
    // the one in queryValue().
    case MIDIBeatClock: return m_lastValue % clocksInBeat == clocksInBeat - 1;
    case BeatCount: return longValue() == 1;
    case Metronome: return float(queryValue());
    case Record: return now->configuration().isRecording();
    // Runs through the range once an hour: 5400 seconds, or half past one, leaves 1800 and gives
    // 0.5.
    case CurrentTime: return float(queryValue() % secondsInHour) / secondsInHour;
    default: return inputFloatValue();
    }
}

// The actions listed here have no separate controller position and report the state instead. Each
// of them needs its own case in floatValue(), whose default calls this method; without one, the
// two would call each other endlessly.
float WsActionParameterMapping::inputFloatValue() const
{
    switch (action()) {
    case CurrentPatch:
    case TapTempo:
    case CPULoad:
    case CurrentPatchNumber:
    case MIDIBeatClock:
    case BeatCount:
    case CurrentTime: return floatValue();
    default: return WsParameterMapping::inputFloatValue();
    }
}

// The first group has no on or off state, so it stays false wherever its position lies.
bool WsActionParameterMapping::boolValue() const
{
    switch (action()) {
    case PreviousPatch:
    case CurrentPatch:
    case NextPatch:
    case PreviousSet:
    case CurrentSet:
    case NextSet:
    case Concert:
    case TapTempo:
    case Panic:
    case TenPatchesOn:
    case TenPatchesBack:
    case CurrentPatchNumber:
    case CurrentProgramNumber:
    case CurrentTime: return false;
    case MasterMute:
    case Metronome: return queryValue() != 0;
    // On only when the tuning is exactly neutral, as 100 stands for 0 cents.
    case MasterTune: return queryValue() == 100;
    default: return WsParameterMapping::boolValue();
    }
}

// ---- Texts ----

QString WsActionParameterMapping::nameOfNeighbour(const Scene& scene) const
{
    const auto& engine = *scene.engine;
    // Each step starts from the node that the step before has found, and a null node is passed on
    // as it is.
    const auto stepTen = [&](auto neighbour) {
        auto node = scene.current;
        for (int step = 0; step < 10; ++step)
            node = (engine.*neighbour)(node);
        return nameOf(node);
    };
    switch (action()) {
    case PreviousPatch: return nameOf(engine.previousPatchAfterNode(scene.current));
    case NextPatch: return nameOf(engine.nextPatchAfterNode(scene.current));
    // A missing set shows dashes, whereas a missing patch leaves the text empty.
    case PreviousSet: return nameOf(engine.previousSetAfterNode(scene.current), nothing);
    case NextSet: return nameOf(engine.nextSetAfterNode(scene.current), nothing);
    case TenPatchesOn: return stepTen(&WsCorvinaEngine::nextPatchAfterNode);
    case TenPatchesBack: return stepTen(&WsCorvinaEngine::previousPatchAfterNode);
    default: return nothing;
    }
}

// The name of the patch or set with that number; without a number, that of the current one.
QString WsActionParameterMapping::nameOfNumber(const Scene& scene, int32_t number) const
{
    // Sets go by their place among the enabled ones, so number 2 is at index 1. Below 1 the name
    // of the concert is shown, and past the last set dashes.
    if (action() == CurrentSet)
        return number < 1 ? nameOf(scene.concert) : nameOf(scene.sets().value(number - 1), nothing);
    auto patch = scene.current;
    // Patches go by their own number, not by their place. The first match wins, and a number that
    // no enabled patch has leads to dashes.
    if (number > 0) {
        const auto patches = scene.patches();
        const auto found = std::ranges::find(patches, number, &WsNodeEngine::patchNumber);
        patch = found == patches.end() ? nullptr : *found;
    }
    // The current node may also be a set, the concert or null, none of which has a patch name to
    // show.
    if (!isPatch(patch))
        return nothing;
    if (action() == CurrentPatch)
        return titleOf(*patch);
    // A patch number of 0 counts as having no number.
    return patch->patchNumber() == 0 ? nothing : QString::number(patch->patchNumber());
}

// Unpacks three bytes from one integer: the status above bit 16, then the first and the second
// data byte. 0xB00764 has status 0xB0, first 7 and second 100, which gives "1 CC 7 100".
QString WsActionParameterMapping::textOfLastMessage() const
{
    const auto message = uint32_t(m_lastValue.load());
    // -1 stands for no message yet. Unpacked, it would have status 0xFF and show up as a Reset.
    if (m_lastValue == -1)
        return {};
    const auto status = uint8_t(message >> 16);
    const int channel = midi::channelIndexOf(status) + 1, first = message >> 8 & 0xFF, second = message & 0xFF;
    const auto text = [&](const char* prefix, const QString& data) {
        return QStringLiteral("%1 %2%3 %4").arg(channel).arg(prefix, data).arg(second);
    };
    switch (midi::kindOf(status)) {
    case midi::NoteOff: return QStringLiteral("%1 %2 OFF").arg(channel).arg(NoteFormatter::noteName(first));
    case midi::NoteOn: return text("", NoteFormatter::noteName(first));
    case midi::KeyPressure: return text("PT ", QString::number(first));
    case midi::ControlChange: return text("CC ", QString::number(first));
    // Program changes and channel pressure carry one data byte, so the second is left out.
    case midi::ProgramChange: return QStringLiteral("%1 PC %2").arg(channel).arg(first);
    case midi::ChannelPressure: return QStringLiteral("%1 AT %2").arg(channel).arg(first);
    // Shows the two data bytes one after the other, without joining them into a single bend value.
    case midi::PitchBend: return text("PB ", QString::number(first));
    // System messages have no channel, and the low half of their status tells them apart, so the
    // whole status is passed on.
    default: return textOfSystemMessage(status);
    }
}

// Not every text depends on `value`: those of neighbours, the concert, the last message, the load
// and the beats are read from the present state.
QString WsActionParameterMapping::stringForLongValue(int32_t value) const
{
    const auto now = scene();
    if (!now)
        return QStringLiteral("???");
    switch (action()) {
    case PreviousPatch:
    case NextPatch:
    case PreviousSet:
    case NextSet:
    case TenPatchesOn:
    case TenPatchesBack: return nameOfNeighbour(*now);
    case CurrentPatch:
    case CurrentSet:
    case CurrentPatchNumber: return nameOfNumber(*now, value);
    case Concert: return nameOf(now->concert);
    case Tuner:
    case Metronome: return value == 0 ? tr("Off") : tr("On");
    case MasterMute: return value == 0 ? tr("---") : tr("Muted");
    // The tempo is kept in ten-thousandths of a beat per minute: 1205000 shows as "120.5".
    case TapTempo: return QString::number(value / 10000.0, 'f', 1);
    case MIDIDisplay: return textOfLastMessage();
    case CPULoad: return QStringLiteral("%1%").arg(now->configuration().cpuLoad());
    case PlayStop:
    case Play:
    case Continue: return value == 0 ? tr("Stopped") : tr("Playing");
    case Stop: return value == 0 ? tr("Playing") : tr("Stopped");
    case CurrentProgramNumber: return QString::number(value);
    case MIDIBeatClock: {
        // Whole beats since the count began. 130 clocks are 5 beats, which is bar 2, beat 2.
        const int32_t beats = m_lastValue / clocksInBeat;
        return QStringLiteral("%1. %2").arg(beats / beatsInBar + 1).arg(beats % beatsInBar + 1);
    }
    // A script without continuous knobs shows its file name without folder and last suffix.
    case Script: return continuousKnobs() ? QString::number(value) : QFileInfo(reference()).completeBaseName();
    case MasterTune: return tr("%1 cents").arg(value - 100);
    case BeatCount: {
        const auto position = songPosition(now->configuration().pelionDocument());
        const bool isBeforeStart = position.bar == PnClockElements::kBarBeforeStart;
        return isBeforeStart ? QStringLiteral("1. 1") : QStringLiteral("%1. %2").arg(position.bar).arg(position.beat);
    }
    case Record: return value == 0 ? tr("---") : tr("Recording");
    // 0 stands for now, so midnight itself cannot be shown by its value. 3661 gives one hour, one
    // minute and one second.
    case CurrentTime: return textOfTime(value == 0 ? QTime::currentTime() : QTime(0, 0).addSecs(value));
    default: return nothing;
    }
}

QString WsActionParameterMapping::stringValue() const
{
    // Without this check, a node that has no program number would show a number as if it had one.
    if (action() == CurrentProgramNumber) {
        const auto engine = corvinaEngine();
        const auto current = engine ? engine->currentNode() : nullptr;
        if (!current || !current->hasProgramChangeNumber())
            return nothing;
    }
    if (action() == Script && continuousKnobs())
        return korvanScriptName();
    // Shows the name of the current node, regardless of its number.
    if (action() == CurrentPatch || action() == CurrentPatchNumber)
        return stringForLongValue(0);
    // The number of the current set is passed on; outside the sets it is 0, which shows the
    // concert.
    return action() == CurrentSet ? stringForLongValue(queryValue()) : WsParameterMapping::stringValue();
}

// The reverse of the tempo text: "120.5" gives 1205000. The product is clamped while it is still a
// double, because a huge number would not fit into the integer. Text without a leading number goes
// to the base class, like that of all other actions.
std::optional<int32_t> WsActionParameterMapping::longValueForString(const QString& string) const
{
    if (action() != TapTempo || !hasLeadingNumber(string))
        return WsParameterMapping::longValueForString(string);
    return int32_t(std::clamp(leadingNumber(string) * 10000, 0.0, double(maxLongValue())));
}
