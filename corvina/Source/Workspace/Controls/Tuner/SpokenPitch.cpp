/*
 * Turns a stream of tuner readings into phrases and holds them back until the pitch has settled. A
 * reading is compared with the start of the steady stretch and with what was said last.
 */
#include "corvina/Source/Workspace/Controls/Tuner/SpokenPitch.h"

#include <QCoreApplication>
#include <QStringList>
#include <cmath>

namespace {

constexpr int callsUntilSettled = 5;
constexpr float audible = 3;  // cents
constexpr int inTune = 1;     // cents; the tuner's middle light is then fully lit

QString tr(const char* text) { return QCoreApplication::translate("SpokenPitch", text); }

bool differ(const TunerReading& one, const TunerReading& other)
{
    return one.note != other.note || one.octave != other.octave || std::abs(one.cents - other.cents) >= audible;
}

}  // namespace

QString SpokenPitch::text(const TunerReading& reading)
{
    static const char* const names[] {QT_TRANSLATE_NOOP("SpokenPitch", "C"),
        QT_TRANSLATE_NOOP("SpokenPitch", "C sharp"), QT_TRANSLATE_NOOP("SpokenPitch", "D"),
        QT_TRANSLATE_NOOP("SpokenPitch", "D sharp"), QT_TRANSLATE_NOOP("SpokenPitch", "E"),
        QT_TRANSLATE_NOOP("SpokenPitch", "F"), QT_TRANSLATE_NOOP("SpokenPitch", "F sharp"),
        QT_TRANSLATE_NOOP("SpokenPitch", "G"), QT_TRANSLATE_NOOP("SpokenPitch", "G sharp"),
        QT_TRANSLATE_NOOP("SpokenPitch", "A"), QT_TRANSLATE_NOOP("SpokenPitch", "A sharp"),
        QT_TRANSLATE_NOOP("SpokenPitch", "B")};
    if (reading.note < 1 || reading.note > int(std::size(names)))
        return tr("No Note");
    const auto note = QStringLiteral("%1 %2").arg(tr(names[reading.note - 1])).arg(reading.octave);
    // Rounded before the choice, so 1.4 cents still counts as in tune, and -12.3 becomes 12 cents
    // flat.
    const int cents = qRound(reading.cents);
    return std::abs(cents) <= inTune ? tr("%1, in tune").arg(note)
        : cents < 0                  ? tr("%1, %2 cents flat").arg(note).arg(-cents)
                                     : tr("%1, %2 cents sharp").arg(note).arg(cents);
}

QString SpokenPitch::advance(const TunerReading& reading)
{
    // Silence clears the whole state, so the same note is said again when it returns.
    if (reading.note == 0) {
        *this = {};
        return {};
    }
    // m_reading stays at the start of the stretch, so slow drift adds up: after 0 cents, 1 and 2
    // are steady, but 3 starts a new stretch.
    if (differ(reading, m_reading)) {
        m_reading = reading;
        m_numSteady = 0;
    }
    // The reading that starts a stretch counts as the first call, so the fifth can be spoken.
    // After a silence m_said has note 0, which differs from every sounding note.
    if (++m_numSteady < callsUntilSettled || !differ(reading, m_said))
        return {};
    m_said = reading;
    return text(reading);
}
