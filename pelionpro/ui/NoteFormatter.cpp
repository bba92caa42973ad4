/*
 * Turns MIDI note numbers into names with an octave, and typed numbers or names back into notes.
 */
#include "pelionpro/ui/NoteFormatter.h"

#include "platform/midi/NoteNames.h"
#include "platform/model/application/UserSettings.h"

const NoteFormatter& NoteFormatter::sharedNoteFormatter()
{
    static const NoteFormatter formatter;
    return formatter;
}

QString NoteFormatter::noteName(int note)
{
    // Note 60 gives 60 / 12 - 1 = 4 if "MiddleC" is set, otherwise 3.
    const int octave = note / 12 - (UserSettings::standard().boolForKey("MiddleC") ? 1 : 2);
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
    const QString typed = string.trimmed();
    // Comparing with noteName() keeps the input in step with the octave setting. Text without a
    // match gives an invalid QVariant.
    for (int note = 0; note < 128; ++note) {
        if (typed == QString::number(note) || typed.compare(noteName(note), Qt::CaseInsensitive) == 0)
            return note;
    }
    return {};
}
