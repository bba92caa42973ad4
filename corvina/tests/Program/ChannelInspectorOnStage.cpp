// The inspector of channel strips in the real program: what is drawn and typed there changes what is played.
#include <regex>
#include <set>

#include "corvina/tests/Program/RunningProgram.h"
#include "platform/testing/Command.h"

namespace {

using namespace stage;

// Runs the real program and compares what the inspector is told with what is played. The graph
// tests measure the sound of a strip, while the split tests read the notes that two other JACK
// clients receive.
struct ChannelInspectorOnStage : testing::Test {
    void openFirstStrip(const char* tab)
    {
        // The point lies close to the upper edge of the strip, at 3 percent of its height.
        program.click(Control({"mixer", "Electric Piano"}).at(0.5, 0.03));
        program.click(tab);
    }

    RunningProgram program;
};

// ---- Graphs --------------------------------------------------------------------------------------------------------

struct GraphsOnStage : ChannelInspectorOnStage {
    // Plays the same note softly and loudly and allows the peaks to differ by 10 percent. Silence
    // does not pass: 0 / 0 is not a number, and comparing it gives false. Both peaks are reported
    // in either case, as some callers expect a failure.
    testing::AssertionResult soundsTheSameForAllTouches()
    {
        const double soft = program.playNote(69, 0.3, 20).peak();
        const double loud = program.playNote(69, 0.3, 120).peak();
        return (std::abs(soft / loud - 1) < 0.1 ? testing::AssertionSuccess() : testing::AssertionFailure())
            << "soft " << soft << ", loud " << loud;
    }
    // Runs Python's own reader of property lists.
    std::string python(const std::string& script) const
    {
        // Runs in the home folder, so scripts use relative paths. The script stands in single
        // quotes for the shell and must not contain one itself. Errors of Python end up in the
        // result, too.
        return outputOf("cd '" + program.home().path().string() + "' && python3 -c '" + script + "' 2>&1");
    }
    const std::string folder = "Pelion/Corvina Graphs/";
};

TEST_F(GraphsOnStage, aVelocityGraphIsHeardAndKeptAsAPreset)
{
    // Only there to create the folder, which Python's open would not do.
    program.home().write(folder + "placeholder");
    // Writes a keyed archive by hand, in which a UID is a place in $objects: 1 is the array, 2 and
    // 3 are the classes, 4 and 5 the points. Both points have y = 0.75, so the graph is flat. No
    // output means that Python had no complaint.
    EXPECT_EQ(python(R"(
import plistlib
from plistlib import UID
points = [dict(x=float(x), y=0.75, isCurve=False, cpx=0.0, cpy=0.0) for x in (0, 1)]
for point in points: point["$class"] = UID(3)
plistlib.dump({"$version": 100000, "$archiver": "NSKeyedArchiver", "$top": {"root": UID(1)}, "$objects": ["$null",
    {"$class": UID(2), "NS.objects": [UID(4), UID(5)]}, {"$classname": "NSArray", "$classes": ["NSArray", "NSObject"]},
    {"$classname": "WsGraphPoint", "$classes": ["WsGraphPoint", "NSObject"]}] + points},
    open("Pelion/Corvina Graphs/Even.corvinaGraph", "wb"), fmt=plistlib.FMT_BINARY))"),
        "");
    program.setPreferences({{"Graph Debug", true}});
    program.openConcert();
    openFirstStrip("MIDI Input");
    // Touch must matter at first, or the checks for equal loudness below would prove nothing.
    EXPECT_FALSE(soundsTheSameForAllTouches());

    program.click("Velocity Graph");
    program.click("Fixed");
    EXPECT_TRUE(soundsTheSameForAllTouches());
    // Back to a graph that follows the touch, so that the next equal peaks come from the preset
    // and not from "Fixed".
    program.click("Linear");
    EXPECT_FALSE(soundsTheSameForAllTouches());
    program.click({"Graph Presets", "Even"});
    EXPECT_TRUE(soundsTheSameForAllTouches());

    // A point in the middle, moved by its numbers.
    program.click(Control("Transform Graph").at(0.5, 0.9));
    program.doubleClick(Control("Transform Graph").at(0.5, 0.9));
    program.type("64");
    program.press("Tab");
    program.type("127");
    program.press("Return");
    program.click("Save as Preset");
    // Waits for the panel, as the name would otherwise be typed into whatever has the keyboard.
    program.find("Cancel");
    program.type("Mine");
    program.press("Return");
    ASSERT_TRUE(program.shows({"Graph Presets", "Mine"}));
    // Reads the saved preset back in steps of 0 to 127. The ends still have the 0.75 of "Even",
    // which is 95.25 and rounds to 95, and between them is the point typed as 64 and 127.
    EXPECT_EQ(python(R"(
import plistlib
archive = plistlib.load(open("Pelion/Corvina Graphs/Mine.corvinaGraph", "rb"))
objects = archive["$objects"]
for reference in objects[archive["$top"]["root"].data]["NS.objects"]:
    point = objects[reference.data]
    print(round(point["x"] * 127), round(point["y"] * 127))
)"),
        "0 95\n64 127\n127 95\n");
}

// ---- Key ranges ----------------------------------------------------------------------------------------------------

struct SplitOnStage : ChannelInspectorOnStage {
    struct Instrument {
        QString name;
        BackgroundCommand monitor;

        // The command shows the notes that arrive at its own port. With stdbuf it writes line by
        // line, as output into a pipe would otherwise be held back in blocks.
        Instrument(const JackServer& server, const char* name)
            : name(name), monitor(server.launch(std::string("stdbuf -oL jack_midi_dump ") + name))
        {
        }
        // The lowest and the highest note that came since the output had that size, as "48-59".
        std::string notesSince(size_t known) const
        {
            std::set<int> notes;
            const auto output = monitor.output().substr(known);
            // Takes note-ons of all 16 channels. One with velocity 00 is a note-off by the MIDI
            // standard and is left out.
            const std::regex noteOn(": 9[0-9a-f] ([0-9a-f]{2}) (?!00)");
            for (std::sregex_iterator note(output.begin(), output.end(), noteOn), end; note != end; ++note)
                notes.insert(std::stoi((*note)[1], nullptr, 16));
            if (notes.empty())
                return "none";
            // Without gaps the span equals the count: 48 to 59 gives 59 - 48 + 1 = 12 notes. A
            // missing note turns the "-" into "...", so the comparison with "48-59" fails.
            const bool hasGaps = *notes.rbegin() - *notes.begin() + 1 != int(notes.size());
            return std::to_string(*notes.begin()) + (hasGaps ? "..." : "-") + std::to_string(*notes.rbegin());
        }
    };

    void addStripFor(const Instrument& instrument)
    {
        program.choose({"Channel strip actions", "New External Instrument Channel Strip"});
        program.click("MIDI Out");
        program.choose({"None", instrument.name + " input"});  // the port
        program.click("MIDI Input");
        // The keyboard is chosen only where "None" is shown, as there is nothing to open under
        // that name otherwise.
        if (program.look().find("None"))
            program.choose({"None", "Keyboard 1"});
    }
    void learn(const QString& end, uint8_t note, const QString& name)
    {
        program.click("Learn " + end);
        EXPECT_TRUE(eventually([&] {  // the first key can come before the click
            program.keyboard.play({0x90, note, 100});
            program.keyboard.play({0x80, note, 0});  // ends learning
            // The end must show the name of the key. Here 60 is C3, so 59 is B2.
            const auto key = program.look().find(end);
            return key && key->value == name;
        }));
    }
    // Plays all notes from 48 to 72, each second again.
    static std::string scales()
    {
        // The numbers after the loop length come in threes: start, note and duration in frames.
        // The last note starts at 24 * 1900 = 45600 and ends at 46500, so the whole scale fits
        // into the 48000.
        std::string command = "jack_midiseq Scale 48000";
        for (int note = 48; note <= 72; ++note)
            command += ' ' + std::to_string((note - 48) * 1900) + ' ' + std::to_string(note) + " 900";
        return command;
    }
    // The notes that each of the two instruments receives.
    std::pair<std::string, std::string> heardNotes() const
    {
        program.sound.record(0.5);  // until the last change has reached the keyboard
        // Both sizes are taken before the recording, so that notes from an earlier setting are not
        // counted. Two seconds hold two rounds of the scale, enough for each note to come at least
        // once.
        const size_t knownLow = low.monitor.output().size();
        const size_t knownHigh = high.monitor.output().size();
        program.sound.record(2);
        return {low.notesSince(knownLow), high.notesSince(knownHigh)};
    }
    using Heard = std::pair<std::string, std::string>;

    // Both are launched before a test opens the concert, and their ports are then chosen by name
    // in addStripFor.
    const Instrument low {program.server, "Low"};
    const Instrument high {program.server, "High"};
};

TEST_F(SplitOnStage, twoInstrumentsChangeOverAtTheVeryKey)
{
    program.openConcert();
    addStripFor(low);
    learn("High Key", 59, "B2");
    addStripFor(high);
    learn("Low Key", 60, "C3");
    // Started only after both ends are learned, or its notes could be taken for the keys.
    const auto player = program.server.launch(scales());
    EXPECT_TRUE(eventually([&] { return program.server.areConnected("Scale:out", "Corvina:"); }));
    EXPECT_EQ(heardNotes(), Heard("48-59", "60-72"));

    program.click("Layer Editor");
    const auto editor = Control("Layer Editor").number(1);
    // Turns pixels into the fractions that at wants. A key is 12 pixels wide, so 60 * 12 + 4 lies
    // within key 60, and a drag of 5 * 12 leads to 65. The height is counted from below: 66 to the
    // first bar, two bars of 16, and 8 into the third.
    const QSizeF size = program.find(editor).frame.size();
    // The lower end of the third bar.
    program.drag(editor.at((60 * 12 + 4) / size.width(), 1 - (66 + 2 * 16 + 8) / size.height()), {5 * 12, 0});
    // Only the low end of the second strip has moved, so the notes 60 to 64 are now heard by
    // neither.
    EXPECT_EQ(heardNotes(), Heard("48-59", "65-72"));
    program.press("ctrl+z");
    EXPECT_EQ(heardNotes(), Heard("48-59", "60-72")) << "one drag is one step";
}

}  // namespace
