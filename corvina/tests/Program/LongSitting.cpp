// What a musician changes in a long sitting, with all that the window offers for it: taken back to the very start, and
// done again to the end.
#include <QDirIterator>
#include <QFile>
#include <map>

#include "corvina/tests/Program/RunningProgram.h"

namespace {

using namespace stage;

Control row(const QString& name) { return {"Patch List", name}; }
// A field and its label have the same name.
Control field(const char* name) { return Control(name).number(1); }

// Appends one line for each named control, parents before children. A checked, disabled control
// "Mute" of value 1 gives "Mute = 1 (checked) (disabled)". Controls without a name get no line,
// but their children are still visited. Two states of the window are compared as such texts, so
// the order of controls counts, while their positions on the screen do not.
void describe(const ShownControl& control, std::string& text)
{
    if (!control.name.isEmpty())
        text += (control.name + " = " + control.value).toStdString() + (control.isChecked ? " (checked)" : "")
            + (control.isEnabled ? "\n" : " (disabled)\n");
    for (const auto& child : control.children)
        describe(child, text);
}

// Whatever the program must be able to undo goes through edit(), directly or by one of the helpers
// below. Selecting rows, switching tabs and opening windows call the program itself and are not
// counted. A new step has to be put on the right side of this line, because the test undoes
// exactly as many steps as were counted.
struct LongSitting : testing::Test {
    LongSitting()
    {
        // Uncompressed, the concert is a folder, whose files saved() can read one by one.
        program.setPreferences({{"compressConcert", false}, {"dontWarnAgain_renumberProgramChanges", true}});
        program.openConcert();
        program.saveAs("Sitting.concert");
    }

    // ---- Each of these is one step of undo -------------------------------------------------------------------------

    void edit(const std::function<void()>& work)
    {
        // However many clicks and keys the work takes, it counts once. If it made two steps of
        // undo, the test would stop one step short of the first state.
        work();
        ++numEdits;
    }
    void press(const char* keys)
    {
        edit([&] { program.press(keys); });
    }
    void click(const Control& control)
    {
        edit([&] { program.click(control); });
    }
    void drag(const Control& control, QPoint distance)
    {
        edit([&] { program.drag(control, distance); });
    }
    void choose(const Control& menu, const QStringList& items)
    {
        // Opening the menu changes nothing, so it belongs to the same edit as the choice.
        edit([&] {
            program.click(menu);
            program.choose(items);
        });
    }
    void fillIn(const char* name, const char* text)
    {
        edit([&] { program.fillIn(field(name), text); });
    }
    void paint(const char* color)
    {
        // The whole trip through the color dialog is one edit. The field is selected before
        // typing, so the new color replaces the old one.
        edit([&] {
            program.click(field("Color:"));
            program.click("Customize...");
            program.doubleClick(field("HTML:"));
            program.press("ctrl+a");
            program.type(color);
            program.press("Return Escape");
        });
    }
    // The library loads what is selected there a moment later.
    void load(const char* sound)
    {
        // Waits within the edit until the strip bears the sound's name, so that the next step does
        // not overtake the loading.
        edit([&] {
            program.click({"Library", sound});
            EXPECT_TRUE(program.shows({"mixer", sound}));
        });
    }

    // ---- The sitting -----------------------------------------------------------------------------------------------

    void mix(const char* patch, const char* firstBus, const char* secondBus)
    {
        // Makes eight edits: two drags, two clicks, two plug-ins and two buses.
        program.click(row(patch));
        drag({"mixer", "Volume"}, {0, 30});
        drag({"mixer", "Pan"}, {0, -20});
        click({"mixer", "Mute"});
        click({"mixer", "Solo"});
        // Each path leads through the menu of the slot: the equaliser is a single item, the Gainer
        // lies in a submenu.
        for (const auto& [slot, path, plugIn] :
            {std::tuple("Insert 1", QStringList("Equaliser: Channel EQ"), "Channel EQ"),
                {"Insert 2", {"Utility", "Gainer"}, "Gainer"}}) {
            choose(slot, path);
            // Its window must not come between the mouse and what is clicked next.
            EXPECT_TRUE(program.shows(QString("Software Instrument [%1]: %2").arg(patch, plugIn)));
        }
        useBuses(firstBus, secondBus);
    }
    void useBuses(const char* first, const char* second)
    {
        // Two edits, which is why the test presses undo twice after each call of its own.
        choose("Send 1", {"Bus", first});
        choose({"mixer", "Output"}, {"Bus", second});
    }
    void addStrips()
    {
        program.click(row("Electric Piano"));
        for (const char* setting : {"Next Channel Strip Setting", "Reset Channel Strip"})
            edit([&] {
                program.rightClick({"mixer", "Channel Strip Setting"});
                program.click(setting);
            });
        for (const char* command : {"New Software Instrument Channel Strip", "New Aux Channel Strip",
                 "New External Instrument Channel Strip", "Duplicate", "Delete"})
            choose("Channel strip actions", {command});
    }
    void changeStrip(const char* patch)
    {
        const char* inspector = "Software Instrument Channel Strip Inspector";
        program.click(row(patch));
        program.click({"mixer", patch, patch});
        program.click({inspector, "Attributes"});
        paint("#f00");
        program.click({inspector, "MIDI Input"});
        fillIn("Transpose:", "12");
        for (const char* filter : {"Pitch Bend", "Sustain", "Modulation", "Expression", "Aftertouch"})
            click(filter);
        // Learning takes a click and a played note but is one edit. Note 60 is shown as C3.
        // Waiting for that value makes sure that the note has been learned before anything else is
        // clicked.
        edit([&] {
            program.click("Learn Low Key");
            program.keyboard.play({0x90, 60, 100});
            program.keyboard.play({0x80, 60, 0});
            EXPECT_TRUE(program.showsValue("Low Key", "C3"));
        });
        // Only the choice in the graph is an edit; opening and closing it are not.
        program.click("Velocity Graph");
        click("Fixed");
        program.press("Escape");
        program.click({"mixer", "Channel Strip Setting"});  // the library showed the last plug-in
        program.click({inspector, "Channel Strip Library"});
        load("Drum Kit");
    }
    void changePatch(const char* patch, const char* number)
    {
        program.click(row(patch));
        program.click({"Patch Inspector", "Attributes"});
        fillIn("Number:", number);
        click("Program Change Number");
        click("Tempo");
        fillIn("Tempo:", "140");
        click("Time Signature");
        fillIn("Beats:", "3");
        click("Deferred Patch Change");
        click("Instantly Silence Previous Patch");
        program.click({"Patch Inspector", "Tuning"});
        choose("Use Parent", {"Preset"});
        choose("C", {"D"});
    }
    void changeConcert()
    {
        program.click(row("Sitting"));
        program.click({"Concert Inspector", "Attributes"});
        fillIn("Tempo:", "90");
        click("Time Signature");
        choose("Channel 1-16", {"Channel 2"});
        choose("Balance", {"Constant Power, 0 dB"});
    }
    void changeTree()
    {
        program.click(row("Electric Piano"));
        // Writes a file and leaves the concert as it is, so it is not counted. The import that
        // follows reads the same file and is.
        program.exportAs("Save as Patch...", "Encore.patch");
        edit([&] {
            program.importPatches("Encore.patch");
            EXPECT_TRUE(program.shows(row("Encore")));
        });
        press("ctrl+n");
        press("ctrl+alt+n");
        program.click(row("Warm Pad"));
        press("ctrl+d");
        press("Delete");
        edit([&] { program.dragTo(row("Warm Pad"), row("Untitled Set")); });
        for (const char* command : {"Skip", "Reset Program Change Numbers"})
            choose("Patch list actions", {command});
        program.click({"Patch Inspector", "Patch Library"});
        program.click({"Library", "Instrument Channel Strips"});
        load("Finger Bass");
    }
    void changeLayout()
    {
        program.press("ctrl+1");
        for (const char* tab : {"Panel Controls", "Shelf Controls"}) {
            program.click(tab);
            // The edits made here depend on what the palette offers, which is one reason why they
            // are counted as they happen instead of being written down as a number.
            for (const auto& item : program.find("Palette").children)
                edit([&] { program.doubleClick({"Palette", item.name}); });
        }
        program.click({"Workspace", "round knob"});
        paint("#0f0");
        // The color was typed in another window, so the knob is clicked again before it gets keys.
        program.click({"Workspace", "round knob"});
        press("Left");
        // Copying leaves the concert unchanged and is no edit; pasting is one.
        program.press("ctrl+c");
        press("ctrl+v");
        press("Delete");
        // Selecting everything and deleting it is a single step, and one undo has to bring all of
        // it back.
        press("ctrl+a Delete");
    }
    void map()
    {
        program.press("ctrl+1");
        program.click("Panel Controls");
        edit([&] { program.dragTo({"Palette", "Round Knob"}, theStage().at(0.2, 0.3)); });
        edit([&] { program.dragTo({"Palette", "Text"}, theStage().at(0.5, 0.3)); });
        program.press("ctrl+2");
        program.click(row("Electric Piano"));
        program.click({"Workspace", "round knob"});
        // The parameter is learned by moving it: the drag of the pan that follows is the one edit
        // of this pair.
        program.click("Learn the parameter");
        edit([&] { program.drag({"mixer", "Pan"}, {0, 20}); });
        program.press("ctrl+l");
        fillIn("Range Min:", "-10");
        click("Add a new mapping");
        program.click({"Screen Control Inspector", "Attributes"});
        click("Custom Label");
        fillIn("Label:", "Left and right");
        click("Custom Text Color");
        program.click({"Workspace", "text"});
        // Clicking into the text and typing the word count as one edit.
        edit([&] {
            program.click({"Screen Control Inspector", "Text"});
            program.type("Verse");
        });
        click("Right Align Text");
    }

    // ---- What there is then ----------------------------------------------------------------------------------------

    std::string shown()
    {
        // Walks through the layout and then through each row of the patch list. It is called
        // between undoing and redoing, so it must do no more than select and look: a change made
        // here would cost the steps that are still to be redone. It leaves the last row selected.
        std::string text;
        program.press("ctrl+1");
        describe(program.find(theStage()), text);
        program.press("ctrl+2");
        const auto list = program.find(Control("Patch List").number(-1));
        describe(list, text);
        for (const auto& node : list.children) {
            program.click(row(node.name));
            // The kind is told by the name alone: "Untitled Set" opens the Set Inspector, "Encore"
            // the Patch Inspector. A patch of this test must therefore not have "Set" in its name.
            const QString kind = node.name == "Sitting" ? "Concert" : node.name.contains("Set") ? "Set" : "Patch";
            // Chooses the tab explicitly, as the sitting leaves others open and the descriptions
            // would then differ by the tab alone.
            program.click({kind + " Inspector", "Attributes"});
            for (const auto& part : {Control(kind + " Inspector").number(-1), theStage(), Control("mixer")})
                describe(program.find(part), text);
        }
        return text;
    }
    // But for a picture, and for the list of strips, whose order means nothing.
    using Files = std::map<QString, QByteArray>;
    Files saved()
    {
        program.press("ctrl+s");
        EXPECT_TRUE(program.showsTitle("Sitting.concert"));
        // Keyed by the path within the concert, so the names do not depend on where the test's
        // folder lies.
        Files files;
        for (QDirIterator member(path, QDir::Files, QDirIterator::Subdirectories); member.hasNext();) {
            QFile file(member.next());
            EXPECT_TRUE(file.open(QFile::ReadOnly));
            if (!file.fileName().endsWith("layoutPreview.jp2") && !file.fileName().endsWith("mixer.plist"))
                files[file.fileName().mid(path.size())] = file.readAll();
        }
        return files;
    }
    // Looks both ways, so that a file which only one side has is found too. Such a file is named
    // once, one whose contents differ twice. An empty result means that both are equal.
    static std::string differences(const Files& some, const Files& others)
    {
        QStringList names;
        for (const auto& [one, other] : {std::pair(&some, &others), std::pair(&others, &some)})
            for (const auto& [name, contents] : *one)
                if (const auto found = other->find(name); found == other->end() || found->second != contents)
                    names.append(name);
        return names.join(' ').toStdString();
    }

    RunningProgram program;
    // Initialized from the program, which therefore has to be declared before it.
    const QString path = program.pathOf("Sitting.concert");
    int numEdits = 0;
};

TEST_F(LongSitting, isUndoneToTheFirstStateAndRedoneToTheLast)
{
    // A bus that was used once stays in the concert.
    program.click(row("Electric Piano"));
    // Uses all four buses of the sitting and undoes that, so that they are there in the first
    // state as well as in the last. Otherwise the state after undoing would have buses that the
    // first one lacked.
    for (const auto& [first, second] : {std::pair("Bus 1", "Bus 2"), {"Bus 3", "Bus 4"}}) {
        useBuses(first, second);
        program.press("ctrl+z ctrl+z");
    }
    // The four edits above are undone already and must not be undone again.
    numEdits = 0;

    const auto shownBefore = shown();
    const auto savedBefore = saved();
    // The order matters: changeLayout() comes last because it deletes the controls of the stage,
    // with those that map() has put there and mapped.
    map();
    mix("Electric Piano", "Bus 1", "Bus 2");
    mix("Warm Pad", "Bus 3", "Bus 4");
    program.choose({"View", "Hide Plug-ins"});
    changePatch("Electric Piano", "77");
    changePatch("Warm Pad", "78");
    changeConcert();
    changeStrip("Warm Pad");
    addStrips();
    changeTree();
    changeLayout();
    const auto shownAfter = shown();
    const auto savedAfter = saved();
    // The steps written out above make 81 edits, and the palette adds one for each of its items,
    // so it takes at least 20 items to pass. This guards against a sitting that has quietly become
    // short.
    EXPECT_GT(numEdits, 100);

    const auto repeat = [&](const char* keys) {
        for (int edit = 0; edit < numEdits; ++edit)
            program.press(keys);
    };
    repeat("ctrl+z");
    EXPECT_EQ(shown(), shownBefore);
    repeat("ctrl+shift+z");
    EXPECT_EQ(shown(), shownAfter);
    EXPECT_EQ(differences(saved(), savedAfter), "");

    // What is kept of controls for redo goes when the concert is opened again.
    repeat("ctrl+z");
    // Called for what it does to the window, not for its text: the concert is saved with the same
    // row selected as at the first saving.
    shown();
    saved();
    EXPECT_EQ(program.quit(), 0);
    program.openConcert(path);
    EXPECT_EQ(shown(), shownBefore);
    // The title of an unchanged concert does not tell when it has been saved.
    std::string different;
    // Saves and compares again until nothing differs. The last differences are kept outside the
    // lambda for the message.
    EXPECT_TRUE(eventually([&] { return (different = differences(saved(), savedBefore)).empty(); })) << different;
}

}  // namespace
