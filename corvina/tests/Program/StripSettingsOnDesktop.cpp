// Sounds of strips in the real program: as settings that travel from concert to concert, compared with what was saved,
// and copied with a patch and its screen controls.
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/tests/Program/RunningProgram.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "pelionpro/core/tests/Stage.h"

namespace {

using namespace stage;

constexpr uint8_t faderController = 20, compareController = 21;

// Adds a fader for the strip's volume and a button for Reset/Compare to a concert.
struct ControlsAuthor : Stage, ConcertWithLayout {
    using OpenConcert::document;

    // Leaves a finished file behind, like a concert that somebody has saved: one patch, Piano,
    // whose strip has a fader, and a compare button that belongs to the concert.
    explicit ControlsAuthor(const QString& path)
    {
        // The Stage base comes with a document of its own. It is deleted and replaced by the
        // concert's, so that both bases work on the same one.
        PnDocumentDelete(std::exchange(Stage::document, document.pelionDocument()));
        PnDocumentSetActiveDocument(document.pelionDocument());
        stage().stopDrawing();
        const auto fader = addMixerControl(stage(), "Vertical Fader", {10, 30, 10, 56});
        const auto compare = addMixerControl(stage(), "Button", {30, 30, 30, 16});
        const auto piano = add(WsChannelType::Instrument, patch);
        EXPECT_TRUE(piano->setCurrentPlugInIndexForSlot(plugIn("SAM1"), 0));
        patch->setName("Piano");
        // Ties a hardware controller to a screen control. What the control then does is said by
        // the mappings below, so both are needed before a message changes anything.
        const auto drive = [&](uint8_t controller, WsController::Type type, const auto& control) {
            manager.hardwareSetup()->setPluginIdentityForController(
                control->identity(), WsController(Port::all(), 0, controller, type));
        };
        drive(faderController, WsController::Absolute, fader);
        drive(compareController, WsController::ButtonMomentary, compare);
        // This mapping is the patch's and not the concert's, so that it is copied along with the
        // patch and its strip.
        patch->setMappingAtIndexForPluginIdentity(
            WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano, BaseplateParameter::Volume), 0,
            fader->identity());
        document.concert()->setMappingAtIndexForPluginIdentity(
            WsActionParameterMapping::actionMappingWithIndexReferenceDocument(
                int32_t(WsAction::ResetCompare), {}, &document),
            0, compare->identity());
        document.concert()->resetCurrentPatchNumbers();
        DocumentError error;
        EXPECT_TRUE(document.saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveTo, &error));
    }
    // The document belongs to the other base, which is destroyed before Stage. Without this, Stage
    // would be left with a pointer to a document that is gone.
    ~ControlsAuthor() { Stage::document = nullptr; }
};

struct StripSettingsOnDesktop : testing::Test {
    static Control part(const char* name) { return {"mixer", name}; }
    void chooseSetting(const QString& item)
    {
        program.rightClick(part("Channel Strip Setting"));
        program.click(item);
    }
    void saveSetting(const QString& name)
    {
        chooseSetting("Save Channel Strip Setting as...");
        // Waits for the dialog, as keys that are typed earlier would go to the window behind it.
        program.find("Cancel");
        program.press("ctrl+a");
        program.type(name);
        program.press("Return");
        EXPECT_TRUE(showsSetting(name));
    }
    // The two texts differ because the field formats what is typed: "-10" is shown as "-10.0".
    void setVolume(const QString& dB, const QString& shown)
    {
        EXPECT_TRUE(eventually([&] {  // on a machine that is short of time, keys can come before the field is there
            program.doubleClick(part("Volume"));
            program.press("ctrl+a");
            program.type(dB);
            program.press("Return");
            return program.find(part("Volume")).value == shown;
        }));
    }
    testing::AssertionResult showsSetting(const QString& title)
    {
        return program.showsValue(part("Channel Strip Setting"), title);
    }
    testing::AssertionResult showsVolume(const QString& dB) { return program.showsValue(part("Volume"), dB); }

    RunningProgram program;
};

TEST_F(StripSettingsOnDesktop, travelToOtherConcerts)
{
    program.openConcert();
    setVolume("-10", "-10.0");
    saveSetting("Pad 2.5");
    const auto saved = program.playNote(69, 1);
    setVolume("-20", "-20.0");
    // A changed volume no longer matches the saved setting, so its name gives way to Manual.
    EXPECT_TRUE(showsSetting("Manual"));
    saveSetting("Soft");
    program.press("ctrl+s");
    program.find("Cancel");
    program.type(program.pathOf("First"));
    program.press("Return");
    // The dialog has to be gone before quitting, or the program could be asked to quit while it is
    // still saving.
    EXPECT_TRUE(program.showsNo("Cancel"));
    EXPECT_EQ(program.quit(), 0);

    // The same home folder but a new concert, so the setting can only come from what the first run
    // has stored there.
    program.openConcert();
    chooseSetting("Pad 2.5");
    EXPECT_TRUE(showsSetting("Pad 2.5"));
    EXPECT_TRUE(showsVolume("-10.0"));
    const auto loaded = program.playNote(69, 1);
    // The volume shown could be right and the sound wrong, so the same note is compared with the
    // first recording, to one percent.
    EXPECT_NEAR(loaded.peak() / saved.peak(), 1, 0.01);
    EXPECT_NEAR(loaded.levelOf(440) / saved.levelOf(440), 1, 0.01);

    chooseSetting("Next Channel Strip Setting");
    EXPECT_TRUE(showsSetting("Soft"));
    EXPECT_TRUE(showsVolume("-20.0"));
    chooseSetting("Previous Channel Strip Setting");
    EXPECT_TRUE(showsSetting("Pad 2.5"));
    chooseSetting("Reset Channel Strip");
    EXPECT_TRUE(showsVolume("0.0"));
    // Each undo takes back one step: the reset gives Pad 2.5, the step to the previous setting
    // gives Soft, and the step to the next one gives Pad 2.5 again. The fourth undo, below, takes
    // back the first choice and leaves the new concert's 0.0.
    for (const char* title : {"Pad 2.5", "Soft", "Pad 2.5"}) {
        program.press("ctrl+z");
        EXPECT_TRUE(showsSetting(title));
    }
    program.press("ctrl+z");
    EXPECT_TRUE(showsVolume("0.0"));
}

TEST_F(StripSettingsOnDesktop, areComparedFromAButtonAndCopiedWithTheirControls)
{
    const auto path = program.pathOf("Controls.concert");
    ControlsAuthor {path};
    program.openConcert(path);
    const auto pressCompare = [&] {
        program.keyboard.play({0xB0, compareController, 127});
        program.keyboard.play({0xB0, compareController, 0});
    };
    setVolume("-20", "-20.0");
    // The first press goes back to the level in the file, 0.0, and the second one returns to the
    // edited -20.
    pressCompare();
    EXPECT_TRUE(showsVolume("0.0"));
    pressCompare();
    EXPECT_TRUE(showsVolume("-20.0"));

    program.click({"Patch List", "Piano"});
    program.press("ctrl+c ctrl+v");
    EXPECT_TRUE(program.showsThat([](const ShownControl& windows) {
        return windows.findAll({"Patch List", "Piano"}).size() == 2;
    }));
    // Counted from zero, so this is the second Piano, the copy. Moving the fader while it is
    // selected must reach its own strip.
    program.click(Control({"Patch List", "Piano"}).number(1));
    program.keyboard.play({0xB0, faderController, 45});
    EXPECT_TRUE(showsVolume("-12.0"));
    program.click({"Patch List", "Piano"});
    EXPECT_TRUE(showsVolume("-20.0")) << "the copy has a strip of its own, and the level that was set stays";
}

}  // namespace
