/*
 * Reads and sets the tempo, and turns clock ticks, song position and time of day into values,
 * positions and texts. Two beat displays exist side by side: one counts incoming MIDI clocks
 * through the mapping, the other asks the document for its position. Tempo travels as an integer
 * in `tempoUnits` and is converted only for display and when it is set. The position and text
 * functions mostly work on the value that their reading function returned.
 */
#include "corvina/Source/Mappings/Actions/TimeActions.h"

#include <QLocale>
#include <QRegularExpression>
#include <QTime>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Engine/LiveMIDI.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/midi/Midi.h"

namespace actions {

namespace {

constexpr int32_t clocksInBeat = 24;
// The clock has no time signature, so four beats are assumed.
constexpr int32_t beatsInBar = 4;

PnClockElements songPosition(const ActionScene& now)
{
    const auto project = now.configuration().pelionDocument();
    return PnSong_ClockToElements(project, PnSong_SPL(project));
}

}  // namespace

int32_t tempo(const ActionScene& now) { return WsMIDIGetTempo(now.configuration().pelionDocument()); }

QString tempoText(const ActionScene& /*now*/, int32_t tempo)
{
    // 1205000 gives "120.5".
    return QString::number(double(tempo) / tempoUnits, 'f', 1);
}

void tapOrSetTempo(WsActionParameterMapping& mapping, const std::optional<WsController>& from, int32_t value)
{
    constexpr int32_t top = CEv::fromValue7(midi::highestValue);
    constexpr int32_t bottom = top / 198;  // the value of a fader for the lowest tempo
    auto& configuration = mapping.corvinaEngine()->corvinaConfiguration();
    // With a controller, its type decides, and the comparison depends on the order of the
    // enumerators between these two. Without one, only the value is known, so the values a button
    // would send count as taps: zero, the lowest fader value and the top.
    const bool isTap = from ? from->type() >= WsController::ButtonSingle && from->type() <= WsController::Note
                            : value == 0 || value == bottom || value == top;
    if (isTap) {
        mapping.setMomentaryFeedback(true);
        return configuration.tapTempo();
    }
    const double lowest = mapping.minLongValue(), highest = mapping.maxLongValue();
    // 0 at `bottom` and 1 at `top`. A value below `bottom` gives a negative position, which the
    // clamp below turns into the lowest tempo.
    const double position = (double(value) - bottom) / (double(top) - bottom);
    const auto tempo = int32_t(std::clamp(std::lerp(lowest, highest, position), lowest, highest));
    configuration.setTempo(float(tempo) / tempoUnits);
}

// A remainder of exactly 12 still belongs to the first half, so this is 1 for 13 to 23.
int32_t isSecondHalfOfBeat(const ActionScene& now) { return now.mapping.lastValue() % clocksInBeat > clocksInBeat / 2; }

float flashOfClock(const ActionScene& now, int32_t /*value*/)
{
    // Lit for one clock in 24, the last before the next beat.
    return now.mapping.lastValue() % clocksInBeat == clocksInBeat - 1;
}

QString clockText(const ActionScene& now, int32_t /*value*/)
{
    // 130 clocks are 5 whole beats, shown as "2. 2".
    const int32_t beats = now.mapping.lastValue() / clocksInBeat;
    return QStringLiteral("%1. %2").arg(beats / beatsInBar + 1).arg(beats % beatsInBar + 1);
}

int32_t beat(const ActionScene& now) { return songPosition(now).beat; }

// Lights up on the first beat of each bar.
float flashOfBeat(const ActionScene& /*now*/, int32_t beat) { return beat == 1; }

QString beatText(const ActionScene& now, int32_t /*beat*/)
{
    const auto position = songPosition(now);
    // Before the start there is no proper bar number, so the first beat is shown.
    const bool isBeforeStart = position.bar == PnClockElements::kBarBeforeStart;
    return isBeforeStart ? QStringLiteral("1. 1") : QStringLiteral("%1. %2").arg(position.bar).arg(position.beat);
}

int32_t timeOfDay(const ActionScene& /*now*/) { return QTime::currentTime().msecsSinceStartOfDay() / 1000; }

float positionInHour(const ActionScene& /*now*/, int32_t time)
{
    constexpr int32_t secondsInHour = 3600;
    // Starts again every hour: 5400 seconds gives 0.5.
    return float(time % secondsInHour) / secondsInHour;
}

QString timeText(const ActionScene& /*now*/, int32_t seconds)
{
    const auto time = seconds == 0 ? QTime::currentTime() : QTime(0, 0).addSecs(seconds);
    // With seconds, but without the time zone, which some languages put in brackets.
    static const QRegularExpression zone(R"([\s,]*[(\[]?t+[)\]]?)");
    // Created on each call, so a change of the default locale takes effect.
    const QLocale locale;
    return locale.toString(time, locale.timeFormat(QLocale::LongFormat).remove(zone).trimmed());
}

}  // namespace actions
