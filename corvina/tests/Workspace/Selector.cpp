// The patch selector on the stage.
#include <gmock/gmock.h>

#include "corvina/Source/Mappings/Lists/WsListMapping.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSController.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSModel.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/tests/Workspace/ConcertWithLayout.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/testing/Eventually.h"
#include "platform/ui/Form.h"

namespace {

using testing::ElementsAre;

// A glide to 8 takes 0.125 seconds here. After a quarter of it the value is below 2, where an even
// pace would be, and at half time it is 4. A new target during the movement is taken at once, so
// the next advance() has nothing to move and returns false. From rest, an interval longer than the
// glide lands exactly on the target.
TEST(Glides, areSlowAtBothEndsAndJumpWhenTheyAreHurried)
{
    Glide glide;
    glide.glideTo(8);
    EXPECT_EQ(glide.value(), 0);
    EXPECT_TRUE(glide.advance(0.125F / 4));
    EXPECT_LT(glide.value(), 2);
    EXPECT_TRUE(glide.advance(0.125F / 4));
    EXPECT_FLOAT_EQ(glide.value(), 4);
    glide.glideTo(2);
    EXPECT_EQ(glide.value(), 2);
    EXPECT_FALSE(glide.advance(1));
    glide.glideTo(3);
    EXPECT_TRUE(glide.advance(1));
    EXPECT_EQ(glide.value(), 3);
}

// A concert with the patches Piano and Organ, and a set with Solo and Pad.
class Selector : public testing::Test, protected ConcertWithLayout {
protected:
    Selector()
    {
        set->setName("Ballads");
        document.concert()->addSet(set);
        for (const char* name : {"Solo", "Pad"})
            set->addPatch(WsPatch::patchWithNameAndDocument(name, &document));
        stage().reshapeWithSize({1280, 800});
        stage().viewState()->setWindowMode(WsWindowMode::Perform);
        select(patch);
        tick();
    }

    // The configuration has to be brought up to date first, as the stage calculates from what it
    // finds there.
    void tick()
    {
        document.corvinaEngine()->corvinaConfiguration().update(WsCorvinaConfiguration::PatchChange);
        stage().calculate();
    }
    // Scrolling follows real time, so calculating repeatedly without a pause would not finish it.
    // Eight pauses give it at least 160 milliseconds.
    void settle()
    {
        tick();
        for (int count = 0; count < 8; ++count) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            stage().calculate();
        }
    }
    // Rows count from the top while y grows upwards. With 5 rows, row 0 has its middle at 0.1 from
    // the top, which is 0.9 of the height. The column is a fraction of the width: 0.75 lies in the
    // patch list and 0.25 in the list of sets, when both are shown.
    QPointF pixelOfRow(int row, float column) const
    {
        const auto size = selector->size();
        const double fromTop = (row + 0.5) / selector->itemsToDisplay();
        return selector->projectPointToForeground({size.width() * column, size.height() * (1 - fromTop)});
    }
    // Press and release land on the same pixel, and the tick lets the stage take up the new patch
    // before a test looks at it.
    void click(const QPointF& pixel, int clickCount = 1)
    {
        for (const auto type : {WsEventType::LeftMouseDown, WsEventType::LeftMouseUp})
            stage().mouseEvent(
                WsMouseEvent::mouseEventWithEventAtLocation({.type = type, .clickCount = clickCount}, pixel));
        tick();
    }
    // What is played after a click on each row; null where nothing has happened.
    QStringList playedByRows(float column)
    {
        QStringList names;
        for (int row = 0; row < selector->itemsToDisplay(); ++row) {
            // Starting from the concert each time makes a click without effect visible: the
            // concert is then still the current node.
            select(document.concert());
            tick();
            click(pixelOfRow(row, column));
            const auto node = document.currentNode();
            names.append(node == document.concert() ? "-" : node->name());
        }
        return names;
    }
    QPointF pixelOf(const WsPSColumnItem& highlight) const
    {
        return stage().projectPointToWindowWithMatrix({}, highlight.mainMatrix);
    }

    // These members are initialised in this order before the constructor's body runs. Organ thus
    // enters the concert ahead of the set, which the body adds, and the rows tested below depend
    // on that.
    const std::shared_ptr<WsPatch> organ = addPatch("Organ");
    const std::shared_ptr<WsSet> set = make<WsSet>(&document);
    const std::shared_ptr<WsPSSPlugin> selector = addControl<WsPSSPlugin>({20, 40, 48, 24});
};

}  // namespace

// "14H" and "14J Duet" differ at the third letter. The two equal names can't be told apart, so
// they need all 8 letters. "Warm Pad 2" goes on with a space, which would show no difference, so
// it counts up to the digit: 10.
TEST(SelectorColumn, knowsHowManyLettersTellANameFromTheOthers)
{
    WsPSColumn::Entries entries;
    for (const char* name : {"14H", "14J Duet", "Warm Pad", "Warm Pad", "Warm Pad 2", "Solo", ""})
        entries.push_back({.name = name});
    WsPSColumn::findDistinctLetters(entries);
    std::vector<int> letters;
    for (const auto& entry : entries)
        letters.push_back(entry.distinctLetters);
    EXPECT_THAT(letters, ElementsAre(3, 3, 8, 8, 10, 1, 0));
}

TEST_F(Selector, playsWhatIsClicked)
{
    // Row 2 is the heading of the set, where a click in this column plays nothing.
    EXPECT_THAT(playedByRows(0.75F), ElementsAre("Piano", "Organ", "-", "Solo", "Pad"));
    EXPECT_THAT(playedByRows(0.25F), ElementsAre("Solo", "-", "-", "-", "-")) << "a set begins with its first patch";
    // In this mode the patch list also answers on the left side, and the row of the set now plays
    // the set's first patch.
    selector->setSongDisplayMode(0);
    EXPECT_THAT(playedByRows(0.25F), ElementsAre("Piano", "Organ", "Solo", "Solo", "Pad"));
    // The heading goes away, so Solo and Pad move up a row and the fifth row is empty.
    selector->setDisplayPatchesAndSets(1);
    EXPECT_THAT(playedByRows(0.75F), ElementsAre("Piano", "Organ", "Solo", "Pad", "-"));
}

TEST_F(Selector, marksWhatIsPlayedHoweverItWasChosen)
{
    const auto pad = set->childAtIndex(1);
    // Compares positions in pixels of the window. The tolerance allows for the highlight not being
    // centred on the clicked spot, but is meant to tell neighbouring rows apart.
    const auto isMarkedAt = [&](const WsPSColumnItem& highlight, int row, float column) {
        const auto distance = pixelOf(highlight) - pixelOfRow(row, column);
        return highlight.isSelected && std::abs(distance.x()) < 20 && std::abs(distance.y()) < 10;
    };
    const auto& item = selector->selectorItem();
    EXPECT_TRUE(isMarkedAt(item.firstColumn, 0, 0.75F));
    EXPECT_FALSE(item.secondColumn.isSelected) << "it is in no set";
    document.setCurrentNode(pad);
    settle();
    EXPECT_TRUE(isMarkedAt(item.firstColumn, 4, 0.75F));
    EXPECT_TRUE(isMarkedAt(item.secondColumn, 0, 0.25F));

    // Further down than there are rows, the list scrolls.
    for (const char* name : {"Choir", "Bells"})
        set->addPatch(WsPatch::patchWithNameAndDocument(name, &document));
    settle();
    // The list has seven rows now and shows five. Pad is the fifth, so scrolling by two puts it in
    // the middle at row 2, and Bells, the seventh, at row 4.
    EXPECT_TRUE(isMarkedAt(item.firstColumn, 2, 0.75F));
    click(pixelOfRow(4, 0.75F));
    EXPECT_EQ(document.currentNode()->name(), "Bells");
}

TEST_F(Selector, playsWhatIsDoubleClickedAlsoIfTheListScrollsMeanwhile)
{
    for (const char* name : {"Choir", "Bells"})
        set->addPatch(WsPatch::patchWithNameAndDocument(name, &document));
    // So quickly that the list has hardly moved yet. On a busy machine this can take several attempts.
    EXPECT_TRUE(eventually([&] {
        select(patch);
        settle();
        const auto start = std::chrono::steady_clock::now();
        stage().calculate();
        click(pixelOfRow(4, 0.75F));
        EXPECT_EQ(document.currentNode()->name(), "Pad");
        tick();  // the list begins to move
        click(pixelOfRow(4, 0.75F));
        return std::chrono::steady_clock::now() - start < std::chrono::milliseconds(30);
    }));
    EXPECT_EQ(document.currentNode()->name(), "Pad");
    settle();
    // Bells lies under the pointer now, but the second click of a double click must not choose
    // again.
    click(pixelOfRow(4, 0.75F), 2);
    EXPECT_EQ(document.currentNode()->name(), "Pad");
}

TEST_F(Selector, followsNamesAndWhatIsDisabledWhileAPatchIsPlayed)
{
    // Reads the list from the selector's mapping without selecting the patch again, so a new label
    // shows that the list follows changes by itself.
    const auto labels = [&] {
        settle();
        const auto mappings = manager.effectiveParameterMappingsForPluginIdentity(selector->identity());
        QStringList found;
        for (const auto& entry : objectIn<WsListMapping>(mappings.value(0))->allNodes())
            found.append(entry.label);
        return found;
    };
    EXPECT_THAT(labels(), ElementsAre("Piano", "Organ", "Ballads"));
    patch->setName("Grand\n");  // as it is pasted from a list
    set->setName("Slow");
    EXPECT_THAT(labels(), ElementsAre("Grand", "Organ", "Slow"));
    organ->setDisabled(true);
    EXPECT_THAT(labels(), ElementsAre("Grand", "Slow"));
    patch->setName("");
    EXPECT_THAT(labels(), ElementsAre("Untitled Patch", "Slow"));
    // Once the patch has a channel strip, the strip's name takes the place of the placeholder
    // expected above.
    const auto strip = add(WsChannelType::Instrument, patch);
    EXPECT_THAT(labels(), ElementsAre(strip->name(), "Slow"));
}

TEST_F(Selector, showsPlaceholdersWhileTheLayoutIsEdited)
{
    stage().viewState()->setWindowMode(WsWindowMode::Layout);
    document.switchToLayoutProxyNode();
    tick();
    EXPECT_TRUE(selector->selectorItem().firstColumn.isSelected);
    EXPECT_TRUE(selector->selectorItem().secondColumn.isSelected);
    // Placeholders stand for no node, so a click on them has nothing to play.
    EXPECT_EQ(selector->display()->nodeAtPoint({0.1, 0.01}), WsListValue());

    stage().viewState()->setWindowMode(WsWindowMode::Perform);
    // Without its mapping the selector has no list in which to look up the set. The patch being
    // played must be marked all the same.
    document.layoutProxyNode()->removeAllParameterMappingsForPluginIdentity(selector->identity());
    select(patch);
    tick();
    EXPECT_TRUE(selector->selectorItem().firstColumn.isSelected);
    EXPECT_FALSE(selector->selectorItem().secondColumn.isSelected) << "it is not known to be in a set";
}

TEST_F(Selector, keepsItsSettingsWithTheLayoutAndTakesThemBack)
{
    select(patch);
    const auto inspector = std::static_pointer_cast<WsPSSController>(selector->controller());
    const auto pane = inspector->layoutInspectorView();
    EXPECT_EQ(static_cast<Form*>(pane.get())->keysThatNoObjectHad(), QStringList());
    endAction();
    inspector->setItemsToDisplay(8);
    inspector->setTextAlignmentPatch(int(TextAlignment::Right));
    EXPECT_TRUE(manager.loadData(manager.saveData()));
    // Loading builds the controls anew, so the one to check is taken from the stage. The fixture's
    // selector still points to the old object, which would pass even if nothing had been saved.
    const auto read = std::dynamic_pointer_cast<WsPSSPlugin>(stage().selectableViewItems().front());
    ASSERT_TRUE(read);
    EXPECT_EQ(read->itemsToDisplay(), 8);
    EXPECT_EQ(read->patchJustification(), TextAlignment::Right);
    inspector->destroyViews();
}
