/*
 * Checks that an ObjectModel follows its data while views keep their selection, folding and open
 * editor. The model pulls its rows through functions such as children and isLeaf, which read the
 * test's own data. A test therefore changes that data first, then calls reload(), and only then
 * compares the rows as text or asks the view what is selected. The fixture also attaches Qt's
 * model tester, which watches the signals of each change. The last test has a model of its own,
 * whose rows never end.
 */
#include <gtest/gtest.h>

#include <QAbstractItemModelTester>
#include <QColumnView>
#include <QLineEdit>
#include <QTreeView>
#include <random>

#include "platform/model/observing/Observable.h"
#include "platform/model/values/Object.h"
#include "platform/testing/Screen.h"
#include "platform/ui/ObjectModel.h"

namespace {

// The column finds the name through the property, which can also be written, so an edit in the
// view ends up here. The children are no property; only the model's children function hands them
// out.
class Node : public Object, public Observable {
    Q_GADGET
    Q_PROPERTY(QString name MEMBER name)
public:
    explicit Node(const QString& text, QVariantList nodes = {}) : name(text), children(std::move(nodes)) {}
    const QMetaObject& keys() const override { return staticMetaObject; }
    QString name;
    QVariantList children;
};

// Copies of the returned variant share one Node, so a change made through objectIn() shows
// wherever the object is listed.
QVariant node(const QString& name, QVariantList children = {})
{
    return variantOf(std::make_shared<Node>(name, std::move(children)));
}

// The tree as text, "a(b c)", as far as its rows have been asked for.
QString textOf(const QAbstractItemModel& model, const QModelIndex& parent = {})
{
    QStringList rows;
    for (int row = 0; row < model.rowCount(parent); ++row) {
        const auto index = model.index(row, 0, parent);
        const auto inner = textOf(model, index);
        rows << index.data().toString() + (inner.isEmpty() ? "" : "(" + inner + ")");
    }
    return rows.join(" ");
}

struct Lists : testing::Test {
    Lists()
    {
        model.columns = {{"Name", "name"}};
        // An invalid parent stands for the top level. Since roots is read anew at each call, a
        // test can simply assign it and reload.
        model.children = [this](const QVariant& parent) {
            return parent.isValid() ? objectIn<Node>(parent)->children : roots;
        };
        model.isLeaf = [](const QVariant& object) { return objectIn<Node>(object)->name.startsWith("patch"); };
        model.flagsFor = [](const QVariant&, int) {
            return Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsEditable;
        };
        model.reload();
    }
    void select(const QVariant& object)
    {
        tree.selectionModel()->select(model.indexOf(object), QItemSelectionModel::Select);
    }
    QStringList selected() const
    {
        QStringList names;
        for (const auto& index : tree.selectionModel()->selectedIndexes())
            names << index.data().toString();
        // The selection model promises no order, so the names are sorted for the comparison.
        names.sort();
        return names;
    }

    QVariant a = node("patch a"), b = node("patch b"), c = node("patch c");
    QVariant set = node("set", {a, b});
    QVariantList roots {set, c};
    ObjectModel model;
    // The tester is attached before the constructor's body runs, so it sees the first reload too.
    // It and the tree come after the model, as they have to be destroyed before it.
    QAbstractItemModelTester tester {&model, QAbstractItemModelTester::FailureReportingMode::Fatal};
    QTreeView tree;
};

TEST_F(Lists, KeepSelectionAndFoldingWithTheirObjects)
{
    tree.setModel(&model);
    tree.setSelectionMode(QAbstractItemView::ExtendedSelection);
    showOnScreen(tree);
    tree.expand(model.indexOf(set));
    select(b);
    select(c);

    const auto d = node("patch d"), other = node("other set", {d});
    // One reload has to cope with moved, new and renamed objects: set goes from row 0 to row 2,
    // its children change places, and b stays selected under its new name.
    roots = {c, other, set};
    objectIn<Node>(set)->children = {b, a};
    objectIn<Node>(b)->name = "patch B";
    model.reload();
    EXPECT_EQ(textOf(model), "patch c other set(patch d) set(patch B patch a)");
    EXPECT_EQ(selected(), (QStringList {"patch B", "patch c"}));
    EXPECT_TRUE(tree.isExpanded(model.indexOf(set)));
    EXPECT_FALSE(tree.isExpanded(model.indexOf(other)));
    EXPECT_TRUE(isUpToDate(tree));

    roots = {set};
    model.reload();
    EXPECT_EQ(selected(), QStringList {"patch B"});
    EXPECT_TRUE(isUpToDate(tree));
}

TEST_F(Lists, LeaveAnOpenEditorAlone)
{
    tree.setModel(&model);
    showOnScreen(tree);
    tree.edit(model.indexOf(c));
    auto* editor = tree.findChild<QLineEdit*>();
    ASSERT_TRUE(editor);
    // The editor opens with its text selected, so the x replaces "patch c".
    QTest::keyClick(editor, 'x');
    roots = {c, set, node("patch new")};
    model.reload();
    settle();
    // The pointers are compared first, because a replaced editor would be gone and could not be
    // asked for its text.
    ASSERT_EQ(tree.findChild<QLineEdit*>(), editor);
    EXPECT_EQ(editor->text(), "x");
    // Return has to write to c, which has moved from row 1 to row 0 since the editor opened.
    QTest::keyClick(editor, Qt::Key_Return);
    settle();
    EXPECT_EQ(objectIn<Node>(c)->name, "x");
    EXPECT_EQ(textOf(model), "x set(patch a patch b) patch new");
}

TEST_F(Lists, FollowAnyChangeStepByStep)
{
    tree.setModel(&model);
    std::mt19937 random(1);
    QVariantList pool;
    for (int i = 0; i < 12; ++i)
        pool << node(QString("%1%2").arg(i % 3 ? "patch " : "set ").arg(i));
    for (int round = 0; round < 300; ++round) {
        std::shuffle(pool.begin(), pool.end(), random);
        // Roots come from the first 7 places of the pool and children from places 8 to 10, so no
        // node is its own descendant.
        roots = pool.first(random() % 8);
        if (random() % 4 == 0 && !roots.isEmpty())
            roots << roots.first();  // the same object twice
        for (const auto& root : roots)
            objectIn<Node>(root)->children = pool.sliced(8, random() % 4);
        // Inner nodes may have been roots in an earlier round. If they kept those children, a node
        // could end up below itself and expandAll() would find no end.
        for (const auto& inner : pool.sliced(8))
            objectIn<Node>(inner)->children.clear();
        model.reload();
        tree.expandAll();
        // A new model has no earlier state to carry along, so its text is what the changed model
        // has to arrive at.
        ObjectModel fresh;
        fresh.columns = model.columns;
        fresh.children = model.children;
        fresh.isLeaf = model.isLeaf;
        ASSERT_EQ(textOf(model), textOf(fresh)) << "round " << round;
    }
}

TEST_F(Lists, KnowRowsWhoseObjectsAreMadeAnewByTheirId)
{
    QStringList names {"one", "two", "three"};
    model.columns = {{}};
    // The fixture's function expects a Node, but these rows are maps. Without it, the rows have no
    // children, although the function below would return some for each parent.
    model.isLeaf = nullptr;
    model.children = [&](const QVariant&) {
        QVariantList rows;
        for (const auto& name : names)
            rows << QVariantMap {{"name", name}};
        return rows;
    };
    // Each call of children makes new maps, so only this key tells the model that "three" in row 2
    // and later in row 1 is the same row.
    model.id = [](const QVariant& row) { return Key(row.toMap()["name"].toString()); };
    model.dataFor = [](const QVariant& row, int, int role) {
        return role == Qt::DisplayRole ? row.toMap()["name"] : QVariant();
    };
    model.reload();
    tree.setModel(&model);
    select(QVariantMap {{"name", "three"}});
    names = {"zero", "three", "one"};
    model.reload();
    EXPECT_EQ(selected(), QStringList {"three"});
    EXPECT_EQ(textOf(model), "zero three one");
}

TEST(Browsers, AskForRowsOnlyWhenTheyAreNeeded)
{
    int deepest = 0;
    ObjectModel model;
    model.isLeaf = [](const QVariant&) { return false; };
    model.children = [&](const QVariant& path) {
        // The top level is asked for with an empty path, which counts 0; asking below "/b" counts
        // 1 and below "/b/a" counts 2. As no row is a leaf, a model or view that read ahead
        // without limit would never finish.
        deepest = std::max(deepest, int(path.toString().count('/')));
        return QVariantList {path.toString() + "/a", path.toString() + "/b"};
    };
    QColumnView browser;
    browser.setModel(&model);
    browser.resize(500, 200);
    showOnScreen(browser);
    browser.setCurrentIndex(model.index(1, 0));
    settle();
    EXPECT_LE(deepest, 2);
    model.reload();
    EXPECT_LE(deepest, 2);
    EXPECT_EQ(browser.currentIndex().data(), "/b");
}

}  // namespace

#include "Lists.moc"
