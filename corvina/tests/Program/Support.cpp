// What a user sends to the program's makers, by its menus.
#include <gmock/gmock.h>

#include "corvina/tests/Program/RunningProgram.h"
#include "platform/testing/Command.h"

namespace {

using testing::HasSubstr;

TEST(Support, getsWhatWasPlayedAndAProfileOfTheMachine)
{
    stage::RunningProgram program;
    program.setPreferences({{"debugMenu", true}});
    program.openConcert();
    program.playNote(61, 0.1);
    const auto save = [&](const QStringList& item, const QString& name) {
        program.choose(item);
        program.find("Cancel");
        program.press("ctrl+a");
        program.type(program.pathOf(name));
        program.press("Return");
        // The profile's tools have half a minute, and so has the one that packs what they tell.
        EXPECT_TRUE(within(3 * patience, [&] { return QFile::exists(program.pathOf(name)); })) << qPrintable(name);
    };
    save({"Debug", "Save as MIDI File..."}, "played.mid");
    EXPECT_THAT(outputOf("midicsv " + program.pathOf("played.mid").toStdString()), HasSubstr("Note_on_c, 0, 61, 100"));
    save({"Help", "Create Support Profile..."}, "profile.tgz");
    EXPECT_THAT(
        outputOf("tar -tzf " + program.pathOf("profile.tgz").toStdString()), HasSubstr("/com.korvan.corvina.plist"));

    // What was played is heard again. It is short, and may be over when the test is told that the key was pressed.
    EXPECT_TRUE(program.isSilent());
    program.choose({"Debug", "Load MIDI File..."});
    program.find("Play");
    program.type(program.pathOf("played.mid"));
    const auto start = program.sound.now();
    program.press("Return");
    EXPECT_TRUE(eventually([&] { return program.sound.since(start).peak() > 0.005; }));
    EXPECT_EQ(program.quit(), 0);
}

}  // namespace
