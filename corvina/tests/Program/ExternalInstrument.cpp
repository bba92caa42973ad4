// A synthesiser that stands beside the computer: its patches get their notes and their programs from the concert.
#include <gtest/gtest.h>

#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

// The synthesiser is a jack_midi_dump process that prints each message it gets, and the tests
// search its text. It is launched before a concert opens, so its input is there to be chosen.
class ExternalInstrument : public testing::Test {
protected:
    void addToPatch(const QString& patch)
    {
        program.click({"Patch List", patch});
        program.choose({"Channel strip actions", "New External Instrument Channel Strip"});
        program.click("MIDI Out");
        program.choose({"None", "Synth input"});
    }

    // The message as the dump prints it, in lower-case hex on the first channel: 48 gives "c0 30".
    static std::string programChange(int number) { return "c0 " + QByteArray(1, char(number)).toHex().toStdString(); }
    // Since it was asked last.
    testing::AssertionResult hears(const std::string& message)
    {
        // Searches from `known` and then moves it just past the start of the match, so one printed
        // message cannot satisfy two calls. Whatever was printed before the match is skipped for
        // good, so messages have to be asked for in the order they are sent.
        const bool isHeard = eventually([&] {
            const auto found = synth.output().find(": " + message, known);
            if (found != std::string::npos)
                known = found + 1;
            return found != std::string::npos;
        });
        return isHeard ? testing::AssertionSuccess()
                       : testing::AssertionFailure() << message << " is not in\n"
                                                     << synth.output();
    }

    RunningProgram program;
    // Needs the server of `program`, so it has to be declared after it.
    const BackgroundCommand synth = program.server.launch("jack_midi_dump Synth");
    size_t known = 0;
};

TEST_F(ExternalInstrument, getsNotesAndTheProgramOfEachPatch)
{
    program.openConcert();
    program.press("ctrl+1");  // to the layout
    program.click("Panel Controls");
    program.dragTo({"Palette", "Round Knob"}, theStage().at(0.3, 0.3));
    program.press("ctrl+2");  // to edit
    addToPatch("Electric Piano");
    program.fillIn(Control("Program Change:").number(1), "48");  // its label has the same name
    EXPECT_TRUE(hears(programChange(48)));

    addToPatch("Warm Pad");
    program.click({"Workspace", "round knob"});
    program.mapTo({"Ext. Inst 2 (2)", "MIDI Controller", "Program Change"});
    const Control knob {"Workspace", "Program Change in Ext. Inst 2"};
    program.drag(knob, {0, -40});
    const auto path = program.saveAs("Synth.concert");
    const int turned = program.find(knob).value.toInt();  // right after the drag the stage may still show less
    // If the knob also stood at 48, the checks below could not tell the two patches apart.
    EXPECT_TRUE(turned > 0 && turned != 48) << turned;
    EXPECT_TRUE(hears(programChange(turned)));

    program.press("ctrl+3");  // to perform
    // The number from the keyboard picks a patch of the concert and is not what the synthesiser
    // gets: 0 leads to Electric Piano, which sends 48, and 1 to Warm Pad, which sends `turned`.
    program.keyboard.play({0xC0, 0});
    EXPECT_TRUE(hears(programChange(48)));
    program.keyboard.play({0x90, 60, 100});
    EXPECT_TRUE(hears("90 3c 64"));
    program.keyboard.play({0xC0, 1});
    EXPECT_TRUE(hears(programChange(turned)));
    // The key is released after the patch has changed. Its note-off still has to arrive, or the
    // note would go on sounding.
    program.keyboard.play({0x80, 60, 0});
    EXPECT_TRUE(hears("80 3c 00")) << "where the note began";

    program.press("ctrl+2");  // a performance asks before it ends
    EXPECT_EQ(program.quit(), 0);
    // Skips all that has been printed so far, so that only a message sent on opening counts. Warm
    // Pad was selected when the concert was saved, hence `turned`.
    known = synth.output().size();
    program.openConcert(path);
    EXPECT_TRUE(hears(programChange(turned))) << "of the patch that the concert opens with";
}

}  // namespace
