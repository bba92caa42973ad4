/*
 * Turns note numbers into names such as C#3 for display, with octaves counted as the user has
 * chosen.
 */
#include "frameworks/PelionPro/ui/NoteFormatter.h"

#include <array>

#include "platform/model/UserSettings.h"

const NoteFormatter& NoteFormatter::sharedNoteFormatter()
{
    static const NoteFormatter formatter;
    return formatter;
}

QString NoteFormatter::noteName(int note)
{
    static constexpr std::array names {"C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"};
    // Note 60 is in group 60 / 12 = 5, so it becomes C4 with the setting on and C3 with it off.
    const int octave = note / 12 - (UserSettings::standard().boolForKey("MiddleC") ? 1 : 2);
    return names[static_cast<unsigned>(note) % 12] + QString::number(octave);
}

QString NoteFormatter::stringForObjectValue(const QVariant& note) const { return noteName(note.toInt()); }
