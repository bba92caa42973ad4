/*
 * Drives a row of four tiles, a to d, with simulated mouse events and checks selection, deletion
 * and dragging. Tile n covers 40 pixels from x = 40 * n, which click() and drag() use to aim at
 * its middle. The Tiles subclass pins the last tile and records finished moves, so that a test can
 * compare both the order and the reports.
 */
#include <gtest/gtest.h>

#include <QEventLoop>
#include <QPointer>
#include <QTimer>

#include "frameworks/Tessel/TileView.h"
#include "platform/testing/Screen.h"

namespace {

class Tile : public QWidget {
public:
    using QWidget::QWidget;
    QSize sizeHint() const override { return {40, 60}; }
};

// All but the last tile can be moved, and nothing comes behind that.
class Tiles : public TileView {
public:
    QString order() const
    {
        QString order;
        for (const auto* tile : tiles())
            order += tile->objectName();
        return order;
    }
    QStringList moves;

protected:
    bool canReorderTile(QWidget* tile) const override { return tile != tiles().last(); }
    bool canMoveTileToIndex(QWidget*, int index) const override { return index < tiles().size() - 1; }
    void didMoveTileFromIndexToIndex(QWidget* tile, int from, int to) override
    {
        moves << QString("%1 %2>%3").arg(tile->objectName()).arg(from).arg(to);
    }
};

class TileViews : public testing::Test {
protected:
    void SetUp() override
    {
        view.setTiles({newTile("a"), newTile("b"), newTile("c"), newTile("d")});
        // The tiles take 160 of the 300 pixels; the rest is for clicks beside them, such as
        // click(6) at x = 260.
        view.resize(300, 80);
        showOnScreen(view);
        // Connected after the tiles are set, so that the count starts with the tests' own changes.
        QObject::connect(&view, &TileView::selectionDidChange, [this] { ++changes; });
    }
    static QWidget* newTile(const QString& name)
    {
        auto* tile = new Tile;
        tile->setObjectName(name);
        return tile;
    }
    QList<int> click(int tile, Qt::KeyboardModifiers modifiers = {})
    {
        Mouse {view}.click({tile * 40 + 20, 30}, modifiers);
        return view.selectionIndexes();
    }

    Tiles view;
    int changes = 0;
};

TEST_F(TileViews, areSelectedByClickAndKey)
{
    EXPECT_EQ(click(1), QList<int>({1}));
    EXPECT_EQ(click(3, Qt::ShiftModifier), QList<int>({1, 2, 3}));
    EXPECT_EQ(click(2, Qt::ControlModifier), QList<int>({1, 3}));
    EXPECT_EQ(click(0), QList<int>({0}));
    EXPECT_FALSE(view.canMoveSelection(-1));
    view.moveSelection(-1, false);
    view.moveSelection(1, true);
    EXPECT_EQ(view.selectionIndexes(), QList<int>({0, 1}));
    view.selectAll();
    view.moveSelection(1, true);
    EXPECT_EQ(view.selectionIndexes(), QList<int>({0, 1, 2, 3}));
    EXPECT_TRUE(view.canMoveSelection(1));
    view.moveSelection(1, false);
    EXPECT_EQ(view.selectionIndexes(), QList<int>({3})) << "the last alone, as there is none beyond it";
    EXPECT_EQ(click(6), QList<int>()) << "beside them";
    view.moveSelection(-1, false);
    EXPECT_EQ(view.selectionIndexes(), QList<int>({3}));
    view.setTiles({});
    for (const int direction : {-1, 1}) {
        EXPECT_FALSE(view.canMoveSelection(direction));
        view.moveSelection(direction, false);
    }
}

TEST_F(TileViews, keepTheirSelectionWhenOthersComeAndGo)
{
    click(1);
    changes = 0;
    const auto tiles = view.tiles();
    // Only c goes, which is not selected, and b moves from index 1 to 2: no change of the
    // selection.
    view.setTiles({newTile("x"), tiles[0], tiles[1], tiles[3]});
    EXPECT_EQ(view.selectionIndexes(), QList<int>({2}));
    EXPECT_EQ(changes, 0);
    view.setTiles({tiles[0]});
    EXPECT_EQ(changes, 1);
    EXPECT_TRUE(view.selectionIndexes().isEmpty());
}

TEST_F(TileViews, stayUntilTheDialogThatTheirMenuHasOpenedReturns)
{
    const QPointer<QWidget> tile = view.tiles().first();
    // Two nested loops make the levels that deleteAtRest() distinguishes: 1 in program, 2 in
    // dialog. The tile is removed at level 2 and must outlive that loop.
    QEventLoop program;
    QTimer::singleShot(0, [&] {
        QEventLoop dialog;
        QTimer::singleShot(0, &dialog, [&] { view.setTiles({}); });
        QTimer::singleShot(50, &dialog, &QEventLoop::quit);
        dialog.exec();
        EXPECT_TRUE(tile);
        program.quit();
    });
    program.exec();
    EXPECT_TRUE(eventually([&] { return !tile; }));
}

TEST_F(TileViews, moveWithTheMouseWhereTheyMay)
{
    const auto drag = [&](int from, int to, bool isDropped = true) {
        Mouse mouse {view};
        mouse.press({from * 40 + 20, 30});
        // Steps of 10 pixels let the tile pass the places on its way, including the last one
        // allowed.
        for (int x = from * 40 + 20; x != to * 40 + 20; x += to > from ? 10 : -10)
            mouse.move({x, 30});
        mouse.move({to * 40 + 20, 30});
        // Hiding the view ends the drag, so the release that follows finds nothing held.
        if (!isDropped)
            view.hide();
        mouse.release({to * 40 + 20, 30});
        view.show();
        settle();
        return view.order();
    };
    EXPECT_EQ(drag(0, 2), "bcad");
    EXPECT_EQ(drag(2, 1), "bacd");
    // In the end the tile is held at x = 120, which asks for index 3; that is refused, and it
    // keeps the index 2 that it got on the way.
    EXPECT_EQ(drag(0, 3), "acbd") << "as far as it may";
    EXPECT_EQ(drag(3, 0), "acbd");
    EXPECT_EQ(drag(0, 1, false), "acbd") << "what is not dropped goes back";
    EXPECT_EQ(view.moves, QStringList({"a 0>2", "a 2>1", "b 0>2"}));
    EXPECT_EQ(view.tiles().first()->x(), 0);
    Mouse mouse {view};
    mouse.press({20, 30});
    // This drag starts and raises a, but reaches no new index, as 0 + 40 / 2 < 20 is false. The
    // order of the children must be restored all the same.
    mouse.move({40, 30});
    mouse.release({40, 30});
    EXPECT_EQ(view.findChildren<QWidget*>(Qt::FindDirectChildrenOnly), view.tiles()) << "as screen readers read them";
}

}  // namespace
