/*
 * Converts between MIDI note numbers and names. Both directions take their octave from
 * lowestOctave(), which reads the user's setting on each call, so a name is parsed as it would be
 * shown.
 */
#include "platform/model/values/NoteFormatter.h"

#include <QRegularExpression>

#include "platform/midi/Midi.h"
#include "platform/midi/NoteNames.h"
#include "platform/model/application/UserSettings.h"

const NoteFormatter& NoteFormatter::sharedNoteFormatter()
{
    static const NoteFormatter formatter;
    return formatter;
}

// Note 60 is five octaves above note 0: C4 with the setting on (5 - 1), C3 with it off (5 - 2).
int NoteFormatter::lowestOctave() { return UserSettings::standard().boolForKey("MiddleC") ? -1 : -2; }

QString NoteFormatter::noteName(int note)
{
    const int octave = note / 12 + lowestOctave();
    return midi::noteNames[static_cast<unsigned>(note) % midi::noteNames.size()] + QString::number(octave);
}

QString NoteFormatter::stringForObjectValue(const QVariant& note) const { return noteName(note.toInt()); }

const SegmentedNoteFormatter& SegmentedNoteFormatter::sharedSegmentedNoteFormatter()
{
    static const SegmentedNoteFormatter formatter;
    return formatter;
}

QVariant SegmentedNoteFormatter::getObjectValueForString(const QString& string) const
{
    static const QRegularExpression name(R"(^([A-G])([#♯b♭]?)(-?\d)$)", QRegularExpression::CaseInsensitiveOption);
    // With Japanese input, the letters are wide, too.
    const auto typed = withPlainDigits(string.normalized(QString::NormalizationForm_KC)).trimmed();
    bool isNote = false;
    // A plain number is taken as the note itself; the pattern needs a letter first, so both cannot
    // apply.
    int note = typed.toInt(&isNote);
    if (const auto parts = name.match(typed); parts.hasMatch()) {
        constexpr int semitones[] {9, 11, 0, 2, 4, 5, 7};  // from A
        const auto accidental = parts.captured(2);
        // With -2 as the lowest octave, "C3" gives 12 * (3 + 2) + 0 = 60.
        note = 12 * (parts.captured(3).toInt() - lowestOctave())
            + semitones[parts.captured(1).toUpper()[0].unicode() - 'A'];
        note += accidental.isEmpty() ? 0 : accidental == "#" || accidental == "♯" ? 1 : -1;
        isNote = true;
    }
    // The range is checked after the accidental, which can leave it: "Cb-2" would be -1.
    return isNote && note >= 0 && note <= midi::highestValue ? note : QVariant();
}
