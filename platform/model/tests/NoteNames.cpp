/*
 * Turns note numbers into names and typed names back into numbers. The octave numbers depend on
 * "MiddleC" in the shared user settings, so both tests set it before they compare names.
 */
#include <gtest/gtest.h>

#include "platform/model/application/UserSettings.h"
#include "platform/model/values/NoteFormatter.h"

TEST(NoteNames, followTheUsersMiddleC)
{
    const struct {
        int note;
        const char* name;
        const char* nameOneHigher;
    } cases[] = {{0, "C-2", "C-1"}, {60, "C3", "C4"}, {61, "C#3", "C#4"}, {127, "G8", "G9"}};
    for (const auto& [note, name, nameOneHigher] : cases) {
        // With 0 note 60 is C3, with 1 it is C4. The setting changes between the two lookups, so a
        // name kept from the first would fail the second.
        UserSettings::standard().setValue(0, "MiddleC");
        EXPECT_EQ(NoteFormatter::noteName(note), name);
        UserSettings::standard().setValue(1, "MiddleC");
        EXPECT_EQ(NoteFormatter::sharedNoteFormatter().stringForObjectValue(note), nameOneHigher);
    }
}

TEST(NoteNames, canBeTyped)
{
    UserSettings::standard().setValue(0, "MiddleC");
    const auto& formatter = SegmentedNoteFormatter::sharedSegmentedNoteFormatter();
    for (int note = 0; note < 128; ++note)
        EXPECT_EQ(formatter.getObjectValueForString(formatter.stringForObjectValue(note)), note);
    // Accidentals may cross a letter or an octave: E#3 is 64 + 1 = 65, and Cb3 is 60 - 1 = 59, the
    // same as b2. Spaces around the name, lower case and full-width characters are accepted too.
    for (const auto& [typed, note] : {std::pair {" c#3 ", 61}, {"61", 61}, {"Db3", 61}, {"D♭3", 61}, {"bb2", 58},
             {"b2", 59}, {"Cb3", 59}, {"E#3", 65}, {"a-1", 21}, {"Ｃ＃３", 61}, {"Ａー１", 21}})
        EXPECT_EQ(formatter.getObjectValueForString(typed), note) << typed;
    // Some of these are well-formed but leave the range 0 to 127: G8 is 127, so Ab8 would be 128,
    // and Cb-2 would be -1.
    for (const char* nothing : {"", "H3", "C9", "Ab8", "Cb-2", "C", "C10", "C##3", "128", "-1"})
        EXPECT_FALSE(formatter.getObjectValueForString(nothing).isValid()) << nothing;
}
