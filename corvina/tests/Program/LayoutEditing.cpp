// The layout of the running program, edited with the real pointer and read from the saved concert by another tool.
#include <QRegularExpression>

#include "corvina/Source/Workspace/Controls/Decoration/WsPImagePlugin.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"
#include "corvina/tests/Program/FileManager.h"
#include "corvina/tests/Program/RunningProgram.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "platform/base/Folders.h"
#include "platform/testing/Command.h"

namespace {

// A keyboard at (18, 1) on a shelf at row 14.
std::string layoutWithKeyboard()
{
    ConcertWithLayout concert;
    auto& stage = concert.stage();
    // The row is the shelf's far edge. The keyboard's own y counts from there towards the player,
    // so 1 means just in front of it.
    stage.addViewItems({WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPKBPlugin>(
        {18, 1, 86, 18}, stage.shelfManager()->createShelfAtRowWithRotation(14, 0.6F), stage)});
    return concert.manager.saveData().toStdString();
}

std::string layoutWithKnobs()
{
    ConcertWithLayout concert;
    // The knobs have uneven gaps, 20 and 40 blocks, and different heights, so that aligning and
    // distributing both have something to change.
    for (const auto& place : {QPointF(10, 50), {30, 56}, {70, 44}})
        addMixerControl(concert.stage(), "Round Knob", {place, QSizeF(12, 20)});
    return concert.manager.saveData().toStdString();
}

std::string layoutWithPictureAndText()
{
    ConcertWithLayout concert;
    auto& stage = concert.stage();
    // The picture covers 10 to 40 across and 40 to 70 up, the text 60 to 110 and 40 to 70. Their
    // middles, (25, 55) and (85, 55), are where the tests click.
    const auto panel = stage.shelfManager()->backingShelf();
    stage.addViewItems(
        {WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPImagePlugin>({10, 40, 30, 30}, panel, stage),
            WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPTextPlugin>({60, 40, 50, 30}, panel, stage)});
    return concert.manager.saveData().toStdString();
}

// Edits a given layout in the running program and checks it in two ways: by the undo step the menu
// offers and by the text of a saved copy. Places are given in blocks, the layout's own unit,
// counted from the lower left corner of a stage of 140 by 87.5. They become pixels through the
// size that measureStage last read, so a change of mode makes them wrong until it is called again.
class LayoutEditing : public testing::Test {
protected:
    explicit LayoutEditing(std::string layout = layoutWithKeyboard(), const QString& scale = "1")
        : m_layout(std::move(layout))
    {
        program.setEnvironment("QT_SCALE_FACTOR", scale);
        // Uncompressed, the saved concert is a folder from which savedLayout can read the layout
        // directly.
        program.setPreferences({{"compressConcert", false}});
        const auto concert = program.pathOf("Edited.concert");
        const auto original = resourceFolder() / "Corvina Concerts/Starting Points/Keyboard.concert";
        std::filesystem::copy(original, concert.toStdString(), std::filesystem::copy_options::recursive);
        // Comes after the copy, whose own layout it replaces, and before the concert is opened.
        program.home().write("Edited.concert/workspace.layout/setup.layout", m_layout);
        program.openConcert(concert);
        program.press("ctrl+1");
        measureStage();
    }

    // After each change of mode.
    void measureStage()
    {
        m_view = program.find(stage::theStage()).frame.size();
        // The smaller quotient makes the whole stage fit. A view of 1400 by 1000 pixels gives 10
        // and about 11.4, so a block has 10 pixels and strips of 62.5 pixels stay free above and
        // below.
        m_pixelsPerBlock = std::min(m_view.width() / 140, m_view.height() / 87.5);
    }

    // The stage lies in the middle of its view.
    Control block(double x, double y) const
    {
        // Blocks count upwards and pixels downwards, hence the minus. In a view of 1400 by 1000,
        // the upper left corner (0, 87.5) becomes 0 across and 0.0625 down.
        return stage::theStage().at(
            0.5 + (x - 70) * m_pixelsPerBlock / m_view.width(), 0.5 - (y - 43.75) * m_pixelsPerBlock / m_view.height());
    }
    QPoint pixelOf(double x, double y) const
    {
        const auto point = block(x, y).point;
        return QPointF(point.x() * m_view.width(), point.y() * m_view.height()).toPoint();
    }
    // A distance and not a place, so the middle of the stage does not enter: with 10 pixels to a
    // block, 4 blocks up are 40 pixels up.
    QPoint blocks(double x, double y) const { return (QPointF(x, -y) * m_pixelsPerBlock).toPoint(); }
    QString savedLayout()
    {
        // The count gives each copy a name of its own, so that no save meets the file of an
        // earlier one.
        const auto concert = program.saveAs(QString("Layout %1.concert").arg(++m_saves));
        const auto archive = concert.toStdString() + "/workspace.layout/setup.layout";
        // The archive is turned into XML, in which the tests search for places such as "{18, 1}".
        // The quotes are needed for the spaces in the file's name.
        return QString::fromStdString(outputOf("plistutil -f xml -i '" + archive + "'"));
    }
    static QList<double> shelfRowsIn(const QString& layout)
    {
        QList<double> rows;
        for (const auto& match : QRegularExpression(R"(rowFloat</key>\s*<real>([^<]+))").globalMatch(layout))
            rows.append(match.captured(1).toDouble());
        // Sorted, so that the backing at row 0 comes first and the keyboard's shelf second,
        // whatever their order in the file.
        std::ranges::sort(rows);
        return rows;
    }
    bool canUndo(const QString& action)
    {
        // Commands take effect some time after their keys, so the menu is opened again until it
        // names the step. This makes canUndo the way to wait for an edit before the next one.
        return eventually([&] {
            program.press("alt+e");
            program.find("Select All");
            const bool isOffered = program.look().find("Undo " + action).has_value();
            // The menu is closed in each attempt, or it would catch the keys that follow.
            program.press("Escape Escape");
            return isOffered;
        });
    }

    const std::string m_layout;
    stage::RunningProgram program;

private:
    QSizeF m_view;
    double m_pixelsPerBlock = 0;
    int m_saves = 0;
};

struct KnobArranging : LayoutEditing {
    KnobArranging() : LayoutEditing(layoutWithKnobs()) {}

    testing::AssertionResult savedLayoutHas(const QStringList& places)
    {
        const auto layout = savedLayout();
        if (std::ranges::all_of(places, [&](const QString& place) { return layout.contains(place); }))
            return testing::AssertionSuccess();
        // On failure all texts in braces are listed, so that the places that were really saved can
        // be read from the message.
        auto failure = testing::AssertionFailure() << "it has";
        for (const auto& match : QRegularExpression(R"(>(\{[^<]+))").globalMatch(layout))
            failure << ' ' << match.captured(1).toStdString();
        return failure;
    }
};

// The scale has to be in the environment when the program starts, so it goes through the
// constructor and cannot be changed within a test.
struct AtTwiceTheScale : LayoutEditing {
    AtTwiceTheScale() : LayoutEditing(layoutWithKnobs(), "2") {}
};

// In edit mode.
struct PictureAndText : LayoutEditing {
    PictureAndText() : LayoutEditing(layoutWithPictureAndText())
    {
        program.press("ctrl+2");
        // The base has measured the view in layout mode; edit mode gives it another size.
        measureStage();
        program.click({"Patch List", "Electric Piano"});
    }

    // The picture taken is that of the whole stage; the place in blocks is then turned into the
    // pixel to read from it.
    QColor middleOfPicture() { return program.pictureOf(block(25, 55)).pixelColor(pixelOf(25, 55)); }
    Control inspector(const QString& field) const { return {"Screen Control Inspector", field}; }
};

}  // namespace

TEST_F(LayoutEditing, aKeyboardAndItsShelfAreMovedAndPutBack)
{
    const auto before = savedLayout();
    ASSERT_EQ(shelfRowsIn(before), (QList<double> {0, 14}));
    ASSERT_TRUE(before.contains("{18, 1}"));

    program.click(block(60, 6));
    program.drag(block(130, 2.05), blocks(0, 4));  // the nearer edge tilts it
    ASSERT_TRUE(canUndo("Rotate Shelf"));
    EXPECT_FALSE(savedLayout() == before);
    // The tilt is undone so that the later undo steps lead back to the first layout exactly.
    program.press("ctrl+z");

    program.mouseDown(block(60, 6));
    program.moveMouseBy(blocks(-10, 0));
    // Together the moves go 40 blocks left and 10 up, past the shelf's edges: 18 - 40 and 1 - 10
    // are both held at 0, which gives "{0, 0}".
    program.moveMouseBy(blocks(-30, 10));
    program.mouseUp();
    ASSERT_TRUE(canUndo("Move Screen Controls"));
    // Taken at its far edge in row 14 and moved by 41, the shelf comes to row 55. Whole pixels
    // make this inexact, hence the tolerance of half a block.
    program.drag(block(130, 14), blocks(0, 41));
    ASSERT_TRUE(canUndo("Move Shelf"));
    const auto moved = savedLayout();
    EXPECT_TRUE(moved.contains("{0, 0}"));
    EXPECT_FALSE(moved.contains("{18, 1}"));
    EXPECT_NEAR(shelfRowsIn(moved).value(1), 55, 0.5);

    // A click on the empty stage drops the selection, so it must be Tab that selects what Delete
    // removes.
    program.click(block(120, 80));
    program.press("Tab Delete");
    ASSERT_TRUE(canUndo("Remove Screen Control"));
    program.press("ctrl+z");
    EXPECT_TRUE(savedLayout() == moved);
    // One undo for the shelf and one for the keyboard. The texts are compared whole, so nothing
    // else may have changed either.
    program.press("ctrl+z ctrl+z");
    EXPECT_TRUE(savedLayout() == before);
}

TEST_F(LayoutEditing, aKeyboardIsSelectedNudgedAndResized)
{
    // The band reaches from (135, 40) to (95, 8) and so only touches the keyboard, which ends at
    // 104. That is enough to select it.
    program.drag(block(135, 40), blocks(-40, -32));  // a rubber band
    program.press("Left Left Up");
    ASSERT_TRUE(canUndo("Nudge Object"));
    // Two steps left take 18 to 16, and one step up takes 1 to 0.
    EXPECT_TRUE(savedLayout().contains("{16, 0}"));

    program.drag(block(16, 14), blocks(30, 0));  // a corner's handle
    ASSERT_TRUE(canUndo("Resize Screen Controls"));
    EXPECT_FALSE(savedLayout().contains("{16, 0}"));

    program.click(block(80, 8), "shift");  // deselects it
    program.press("Left");
    // If the keyboard were still selected, the key would have moved it and the menu would offer
    // the nudge instead.
    EXPECT_TRUE(canUndo("Resize Screen Controls"));
}

TEST_F(KnobArranging, controlsComeFromThePaletteAndFromTheClipboard)
{
    const auto countIn = [](const QString& layout) { return layout.count("<key>mixerItem</key>"); };
    const auto before = countIn(savedLayout());
    program.dragTo({"Palette", "Round Knob"}, block(100, 60));
    ASSERT_TRUE(canUndo("Add Screen Control"));
    EXPECT_EQ(countIn(savedLayout()), before + 1);
    program.press("ctrl+x");
    // The cut must be done before the pastes, which need what it put on the clipboard.
    ASSERT_TRUE(canUndo("Remove Screen Control"));
    program.press("ctrl+v ctrl+v");
    program.doubleClick({"Palette", "Round Knob"});
    ASSERT_TRUE(canUndo("Add Screen Control"));
    // The cut takes away the knob that was dragged in; two pastes and the double click add three.
    EXPECT_EQ(countIn(savedLayout()), before + 3);
    // Five steps: the drag, the cut, two pastes and the double click.
    program.press("ctrl+z ctrl+z ctrl+z ctrl+z ctrl+z");
    EXPECT_EQ(countIn(savedLayout()), before);

    const auto spot = [&] {
        return program.pictureOf(stage::theStage()).copy(QRect(pixelOf(100, 60), QSize(20, 20)));
    };
    const auto empty = spot();
    const auto item = program.find({"Palette", "Round Knob"}).frame.center();
    program.mouseDown({"Palette", "Round Knob"});
    // The way from the palette's entry to the place on the stage, both in the same coordinates,
    // since the frame's corner is added to the pixel within the stage.
    program.moveMouseBy(program.find(stage::theStage()).frame.topLeft() + pixelOf(100, 60) - item);
    EXPECT_TRUE(eventually([&] { return spot() != empty; }));
    // Escape comes while the button is still down, so the release that follows must not drop a
    // knob.
    program.press("Escape");
    program.mouseUp();
    EXPECT_TRUE(eventually([&] { return spot() == empty; })) << "the picture under the pointer goes, too";
}

TEST_F(AtTwiceTheScale, theCloseBoxOfFullScreenHasTwiceThePixels)
{
    program.press("ctrl+4");
    constexpr QPoint cross(44, 44);
    EXPECT_TRUE(eventually([&] { return program.pictureOf(stage::theStage()).pixelColor(cross).value() > 120; }));
    // Measured after the switch, because the click is given as a fraction of the view that now
    // fills the screen.
    const QSizeF screen = program.find(stage::theStage()).frame.size();
    program.click(stage::theStage().at(cross.x() / screen.width(), cross.y() / screen.height()));
    EXPECT_TRUE(program.shows("Layout Toolbar"));
}

TEST_F(KnobArranging, aCommandInTheMidstOfADragIsAStepAfterIt)
{
    for (const auto* keys : {"Delete", "ctrl+x", "ctrl+d"}) {
        program.mouseDown(block(16, 60));
        program.moveMouseBy(blocks(3, 4));
        program.moveMouseBy(blocks(6, 8));
        program.press(keys);
        // The pointer moves on after the command, and this must not become another step.
        program.moveMouseBy(blocks(3, 4));
        program.mouseUp();
        // The first undo takes back the command alone, which leaves the move on top. The second
        // returns the knob to where it was before the drag.
        program.press("ctrl+z");
        ASSERT_TRUE(canUndo("Move Screen Controls")) << keys;
        program.press("ctrl+z");
        ASSERT_TRUE(savedLayoutHas({"{10, 50}"})) << keys;
    }
}

TEST_F(KnobArranging, aKnobIsRemovedFromItsMenuWhenThatIsOpenedAgain)
{
    const auto numKnobs = [&] { return program.find(stage::theStage()).findAll("round knob").size(); };
    ASSERT_EQ(numKnobs(), 3);
    program.rightClick(block(16, 60));
    program.find("Remove Object");
    program.press("Escape");
    // The second menu must act on the knob under the pointer just as the first would have, though
    // that was closed without a choice.
    program.rightClick(block(16, 60));
    program.click("Remove Object");
    ASSERT_TRUE(canUndo("Remove Screen Control"));
    EXPECT_EQ(numKnobs(), 2);
}

TEST_F(KnobArranging, knobsAreAlignedDistributedAndGroupedAndMoveWithTheirPlate)
{
    EXPECT_TRUE(savedLayoutHas({"{10, 50}", "{30, 56}"}));
    // The band from (100, 82) to (5, 37) encloses all three knobs.
    program.drag(block(100, 82), blocks(-95, -45));
    program.click({"Layout Toolbar", "Align Bottom"});
    program.click({"Layout Toolbar", "Distribute Horizontally"});
    program.click({"Layout Toolbar", "Group"});
    ASSERT_TRUE(canUndo("Group"));
    // Aligned, all stand at 44, and the middle one goes halfway between 10 and 70, to 40. The
    // plate is one block larger on each side: from (9, 43), with 72 + 2 by 20 + 2 blocks.
    EXPECT_TRUE(savedLayoutHas({"{10, 44}", "{40, 44}", "{70, 44}", "{9, 43}", "{74, 22}"}));

    // The plate stops at the corner after 9 blocks left and 43 down, and the knobs keep their
    // distance of one block from its edge.
    program.drag(block(46, 56), blocks(-20, -50));  // a knob takes its group into the corner
    ASSERT_TRUE(canUndo("Move Screen Controls"));
    EXPECT_TRUE(savedLayoutHas({"{1, 1}", "{31, 1}", "{61, 1}"}));
    // The plate grows from 74 by 22 to half as much again, and the knobs' size of 12 by 20 must
    // change with it.
    program.drag(block(74, 22), blocks(37, 11));  // the plate's corner
    ASSERT_TRUE(canUndo("Resize Screen Controls"));
    EXPECT_FALSE(savedLayout().contains("{12, 20}"));

    program.press("ctrl+z ctrl+z ctrl+z ctrl+z ctrl+z");
    EXPECT_TRUE(savedLayoutHas({"{10, 50}", "{30, 56}", "{70, 44}", "{12, 20}"}));
}

TEST_F(KnobArranging, aKnobLearnsWhatMovesItAndWhatItMoves)
{
    const auto showsText = [this](const std::string& text) {
        return program.showsThat(
            [&](const ShownControl& windows) { return windows.outline().find(text) != std::string::npos; });
    };
    program.click(block(16, 60));
    ASSERT_TRUE(showsText("Unassigned"));
    program.click("Learn the hardware control");
    for (int turn = 0; turn < 3; ++turn) {
        // A turn sends 32 values from 0 to 124 for controller 74. 0xB3 is a control change in the
        // fourth channel, which the inspector shows as Channel 4.
        for (uint8_t value = 0; value < 128; value += 4) {
            program.keyboard.play({0xB3, 74, value});
            QTest::qWait(5);
        }
    }
    ASSERT_TRUE(showsText("74"));
    EXPECT_TRUE(showsText("Channel 4"));
    // Escape takes back what was learnt and does not keep it, here and for the parameter below.
    program.press("Escape");
    EXPECT_TRUE(showsText("Unassigned"));

    program.press("ctrl+2");
    measureStage();
    program.click(block(16, 60));
    program.click("Learn the parameter");
    program.drag({"mixer", "Volume"}, {0, 20});
    EXPECT_TRUE(program.shows({"Screen Control Inspector", "Volume"}));
    program.press("Escape");
    EXPECT_TRUE(program.shows({"Screen Control Inspector", "Unmapped"}));
}

TEST_F(PictureAndText, aPictureFromTheFileManagerShowsInItsPatchOnly)
{
    const TemporaryFolder home;
    std::filesystem::create_directory(home.path() / "Pictures");
    QImage picture(64, 64, QImage::Format_RGB32);
    picture.fill(Qt::red);
    ASSERT_TRUE(picture.save(QString::fromStdString(home.path() / "Pictures/red.png")));
    // Red must be high and green low at once: white or light grey has enough red but fails on its
    // green.
    const auto showsRed = [&] { return middleOfPicture().red() > 150 && middleOfPicture().green() < 80; };
    program.click(block(25, 55));
    const auto well = program.find(inspector("Image")).frame.center();

    {
        // The window is placed relative to the image field, so that the icon and the field can
        // both be reached in one drag.
        FileManager manager(home, "Pictures", well + QPoint(200, -300));
        EXPECT_TRUE(eventually([&] {  // until the file manager shows it
            manager.drag(manager.firstIcon(), well);
            // Each drag gets three seconds to show its result before the next attempt.
            return within(std::chrono::seconds(3), showsRed);
        }));
    }
    // The picture was dropped while Electric Piano was selected, so it must vanish here and return
    // with that patch.
    program.click({"Patch List", "Warm Pad"});
    EXPECT_TRUE(eventually([&] { return !showsRed(); }));
    program.click({"Patch List", "Electric Piano"});
    EXPECT_TRUE(eventually(showsRed));
}

TEST_F(PictureAndText, aBurstOfTypingIsOneStepOfUndo)
{
    program.click(block(85, 55));
    program.click(inspector("Text"));
    program.type("Verse one");
    // All nine characters must have arrived before the undo, or it would take back only part of
    // them.
    EXPECT_TRUE(program.showsValue(inspector("Text"), "Verse one"));
    program.press("ctrl+z");
    EXPECT_TRUE(program.showsValue(inspector("Text"), ""));
    program.press("ctrl+shift+z");
    EXPECT_TRUE(program.showsValue(inspector("Text"), "Verse one"));
}
