// The inspector of the patch list in the running program: sounds are chosen in the library and heard, and a patch's
// attributes changed.
#include "corvina/Source/Patchlist/PatchFile.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "corvina/tests/Program/RunningProgram.h"
#include "corvina/tests/Workspace/Renderers/ControlStage.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/model/files/FileWrapper.h"

namespace {

using namespace stage;

// Writes a patch that plays a sine.
struct PatchAuthor : Stage, OpenConcert {
    using OpenConcert::document;

    explicit PatchAuthor(const QString& path)
    {
        // Both bases bring a document. The one that Stage holds is deleted and its pointer
        // replaced by the concert's, so that code which goes through either base works on the same
        // document.
        PnDocumentDelete(std::exchange(Stage::document, document.pelionDocument()));
        PnDocumentSetActiveDocument(document.pelionDocument());
        patch->setName("Sine");
        EXPECT_TRUE(add(WsChannelType::Instrument, patch)->setCurrentPlugInIndexForSlot(plugIn("SAM1"), 0));
        EXPECT_TRUE(QDir().mkpath(QFileInfo(path).path()));
        // The result of write() is an error, so false means that the package was written.
        EXPECT_FALSE(patchFile::packageOf({patch}, document)->write(path));
    }
    // Bases are destroyed in reverse order, OpenConcert before Stage. Without this line Stage
    // would be left with a pointer to the concert's document when its own destructor runs.
    ~PatchAuthor() { Stage::document = nullptr; }
};

TEST(Library, playsThePatchThatIsChosen)
{
    RunningProgram program;
    // The author is a temporary and gone at the end of this statement, so the patch lies on disk
    // before the concert is opened.
    PatchAuthor(program.pathOf("Pelion/Corvina Patches/Mine/Sine.patch"));
    program.openConcert();
    program.click({"Patch List", "Warm Pad"});
    controls::keep(program.pictureOf(program.title()), "library");
    program.click({"Library", "Mine"});
    program.click({"Library", "Sine"});
    ASSERT_TRUE(program.shows({"Patch List", "Sine"}));
    EXPECT_TRUE(program.showsNo({"Patch List", "Warm Pad"}));
    // Note 69 is the A of 440 Hz. levelOf() measures half a second and throws if the recording is
    // shorter.
    const auto heard = program.playNote(69, 0.5);
    EXPECT_GT(heard.levelOf(440), 0.01);
    controls::keep(program.pictureOf(program.title()), "patch of the library");

    program.press("ctrl+z");
    EXPECT_TRUE(program.shows({"Patch List", "Warm Pad"}));
}

TEST(Library, itsPatchesCanBeDraggedToTheirPlaceInThePatchList)
{
    RunningProgram program;
    PatchAuthor(program.pathOf("Pelion/Corvina Patches/Sine.patch"));
    program.openConcert();
    program.click({"Patch List", "Warm Pad"});
    // The drop is aimed low in the row of "Electric Piano", near its edge and not at its middle.
    program.dragTo({"Library", "Sine"}, Control {"Patch List", "Electric Piano"}.at(0.5, 0.9));
    EXPECT_TRUE(program.shows({"Patch List", "Sine"}));
    EXPECT_TRUE(program.find({"Patch List", "Warm Pad"}).frame.isValid()) << "it keeps its sound";
}

TEST(Library, playsTheSoundsThatComeWithTheProgramOneAfterTheOther)
{
    RunningProgram program;
    program.openConcert();
    program.click({"Patch List", "Warm Pad"});
    program.click({"Library", "Instrument Channel Strips"});
    for (const char* sound : {"Electric Piano", "Finger Bass"}) {
        program.click({"Library", sound});
        ASSERT_TRUE(program.shows({"mixer", sound}));
        // The note is struck anew in each attempt, since one struck before the samples are there
        // may stay silent. Note 45 lies two octaves below 440 Hz, at 110 Hz, and 0.6 seconds are
        // enough for the half second that levelOf() needs.
        EXPECT_TRUE(eventually([&] {  // once its samples are loaded
            program.keyboard.play({0x90, 45, 100});
            return program.sound.record(0.6).levelOf(110) > 0.001;
        })) << sound;
        EXPECT_TRUE(program.shows({"Patch Inspector", "Patch Library"})) << "the mixer has taken the keyboard";
    }
    EXPECT_TRUE(program.showsNo({"Library", "#Default External Instrument"}));
    // One undo for each of the two sounds chosen in the loop.
    program.press("ctrl+z ctrl+z");
    EXPECT_TRUE(program.shows({"Patch List", "Warm Pad"}));
    EXPECT_TRUE(program.showsTitle("Untitled Concert"));
}

TEST(Library, choosesAPatchByTheProgramChangeOfTheInspector)
{
    RunningProgram program;
    program.openConcert();
    program.click({"Patch List", "Warm Pad"});
    program.click({"Patch Inspector", "Attributes"});
    program.click(Control("Number:").number(1));
    // Selects the old number, so that what is typed replaces it.
    program.press("ctrl+a");
    program.type("77");
    program.press("Return");
    controls::keep(program.pictureOf(program.title()), "patch's attributes");
    // Another patch has to be current first, or the check after the program change would hold
    // without any change.
    program.click({"Patch List", "Electric Piano"});
    ASSERT_TRUE(program.shows({"mixer", "Electric Piano"}));
    // 0xC0 is a program change on the first MIDI channel. Its data byte is the very number that
    // was typed: 77 in the field answers to 77 on the wire, with no offset of one.
    program.keyboard.play({0xC0, 77});
    EXPECT_TRUE(program.shows({"mixer", "Warm Pad"}));
}

// The pane of the patch list takes the keyboard from the field, and has the tabs filled anew.
TEST(Library, showsTheTabThatIsChosenRightAfterAFieldWasEdited)
{
    RunningProgram program;
    program.openConcert();
    // Asks for the selected tab and for its contents in the same look at the windows, so a
    // selected tab above the contents of another one does not pass.
    const auto showsTuning = [&] {
        return program.showsThat([](const ShownControl& windows) {
            const auto tab = windows.find({"Patch Inspector", "Tuning"});
            return tab && tab->isSelected && windows.find("Tuning:");
        });
    };
    program.click({"Patch List", "Warm Pad"});
    program.click({"Patch Inspector", "Attributes"});
    program.click(Control("Number:").number(1));
    program.press("ctrl+a 5 Return");
    program.click({"Patch Inspector", "Tuning"});
    EXPECT_TRUE(showsTuning());
    program.choose({"Use Parent", "Preset"});
    EXPECT_TRUE(program.shows("Equal Temperament"));
    program.click({"Patch List", "Electric Piano"});
    EXPECT_TRUE(showsTuning()) << "the tab that was chosen for the other patch";
}

}  // namespace
