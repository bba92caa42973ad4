/*
 * Checks how `UndoManager` collects edits into steps and takes them back, using a tree of `Patch`
 * objects that register the inverse of their own changes. `act()` plays one user action in an
 * event loop, since the manager ends such an action when the loop gets control again. An inverse
 * is itself an ordinary edit, so running it during undo registers the step for redo. The tests
 * compare `text()`, which spells out the whole tree, and `state()`, which must be equal again when
 * undo or redo leads back to the same point.
 */
#include "platform/model/undo/UndoManager.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QEventLoop>
#include <QTimer>
#include <random>

#include "platform/model/values/Object.h"

namespace {

// Runs `work` as one user action: called by an event loop, which then gets control back.
void act(const std::function<void()>& work)
{
    QEventLoop loop;
    QTimer::singleShot(0, &loop, [&] {
        work();
        // Queued after the work, so the loop gets control once between the work and its own end.
        // Only then is the action over for the manager.
        QTimer::singleShot(0, &loop, &QEventLoop::quit);
    });
    loop.exec();
}

struct Patch : Object {
    explicit Patch(UndoManager& manager) : undo(&manager) {}

    void setName(const QString& value)
    {
        // The old name is copied before it is overwritten. The step gets its target as an argument
        // instead of capturing `this`, so the manager decides how long the patch lives.
        undo->registerUndo(self(this), [old = name](Patch& patch) { patch.setName(old); });
        undo->setActionName("Rename");
        name = value;
    }
    void insert(qsizetype index, const std::shared_ptr<Patch>& child)
    {
        undo->registerUndo(self(this), [index](Patch& patch) { patch.remove(index); });
        undo->setActionName("Insert");
        children.insert(index, child);
    }
    void remove(qsizetype index)
    {
        // The captured child stays alive while it is out of the tree. Undo thus puts the same
        // object back, and older steps that aim at it still fit.
        undo->registerUndo(
            self(this), [index, child = children[index]](Patch& patch) { patch.insert(index, child); });
        undo->setActionName("Remove");
        children.removeAt(index);
    }
    // A root named before with one child named channel gives `before(channel())`; nameless ones
    // give `(())`.
    QString text() const
    {
        QStringList parts;
        for (const auto& child : children)
            parts.append(child->text());
        return name + "(" + parts.join(",") + ")";
    }

    UndoManager* undo;
    QString name;
    QList<std::shared_ptr<Patch>> children;
};

struct Undoing : testing::Test {
    UndoManager undo;
    std::shared_ptr<Patch> root = std::make_shared<Patch>(undo);
};

TEST_F(Undoing, aLongRandomRunIsUndoneToTheStartAndRedoneToTheEnd)
{
    // The fixed seed makes each run the same. The numbers are reduced with `%` because the
    // standard distributions may differ between libraries.
    std::mt19937 random(20);
    // `count` must not be zero, as it is a divisor. Callers check for children first or add 1.
    const auto pick = [&](qsizetype count) { return qsizetype(random() % quint32(count)); };
    // Starts at the root and goes one level deeper with a chance of two in three, as long as there
    // are children.
    const auto anyPatch = [&] {
        auto patch = root;
        while (!patch->children.empty() && pick(3))
            patch = patch->children[pick(patch->children.size())];
        return patch;
    };
    const auto edit = [&] {
        const auto patch = anyPatch();
        // Of five numbers, two insert, one removes and two rename. Removing from a patch without
        // children does nothing, so an edit may leave no step. The 1 added for inserting allows
        // the place after the last child.
        switch (pick(5)) {
        case 0:
        case 1: patch->insert(pick(patch->children.size() + 1), std::make_shared<Patch>(undo)); break;
        case 2:
            if (!patch->children.empty())
                patch->remove(pick(patch->children.size()));
            break;
        default: patch->setName(QString::number(pick(1000)));
        }
    };

    struct Moment {
        QString text;
        QString name;
        qint64 state;
    };
    // What must be seen after each step; the first entry is the untouched document and is never
    // removed.
    QList<Moment> moments {{root->text(), "", undo.state()}};
    while (moments.size() < 1000) {
        if (moments.size() > 1 && pick(10) == 0) {  // undo before going on, so that redo steps are dropped
            undo.undo();
            moments.removeLast();
        }
        act([&] {
            // Counts down through 0, so an action has one to four tries. One in four is made in a
            // nested group, and half of those groups are taken back at once.
            for (auto edits = pick(4); edits >= 0; --edits) {
                if (pick(4)) {
                    edit();
                } else {
                    undo.beginUndoGrouping();
                    edit();
                    undo.endUndoGrouping();
                    if (pick(2))
                        undo.undoNestedGroup();
                }
            }
        });
        // An action whose edits were all taken back, or that did nothing, must leave the state and
        // the text as they were.
        if (undo.state() != moments.last().state)
            moments.append({root->text(), undo.undoActionName(), undo.state()});
        else
            ASSERT_EQ(root->text(), moments.last().text);
    }

    // The undo at index 0 is one more than there are steps and must do nothing. The loop below
    // likewise ends with one redo too many.
    for (auto at = moments.size() - 1; at >= 0; --at) {
        ASSERT_EQ(root->text(), moments[at].text) << "undone to " << at;
        ASSERT_EQ(undo.state(), moments[at].state);
        ASSERT_EQ(undo.undoActionName(), moments[at].name);
        ASSERT_EQ(undo.canUndo(), at > 0);
        undo.undo();
    }
    for (const auto& moment : moments) {
        ASSERT_EQ(root->text(), moment.text);
        ASSERT_EQ(undo.state(), moment.state);
        ASSERT_EQ(undo.undoActionName(), moment.name);
        undo.redo();
    }
    EXPECT_FALSE(undo.canRedo());
}

TEST_F(Undoing, anActionEndsWhenItsOwnLoopGetsControlAgain)
{
    act([&] {
        root->setName("a");
        // The inner loop ends its own action, as a dialog would, but not the outer one. All three
        // names set here are undone together, from b to the empty name.
        act([&] { root->setName("from a dialog"); });
        QCoreApplication::processEvents();
        root->setName("b");
    });
    act([&] { root->setName("c"); });
    undo.undo();
    EXPECT_EQ(root->name, "b");
    undo.undo();
    EXPECT_EQ(root->name, "");
    EXPECT_FALSE(undo.canUndo());
}

TEST_F(Undoing, aGroupStaysOpenAcrossUserActionsUntilItEnds)
{
    act([&] {
        root->setName("before");
        // Left open when this action ends, so the edit of the next action joins it.
        undo.beginUndoGrouping();
        root->insert(0, std::make_shared<Patch>(undo));
    });
    act([&] { root->children[0]->setName("channel"); });
    undo.undo();
    EXPECT_EQ(root->text(), "before(channel())") << "nothing is undone while a group is open";

    // `willUndo` comes early enough for its receiver to close the group, and the undo then goes
    // ahead. It takes back both actions as one step. The connection is cut afterwards, as there is
    // no group left to end.
    const auto connection = QObject::connect(&undo, &UndoManager::willUndo, [&] { undo.endUndoGrouping(); });
    undo.undo();
    QObject::disconnect(connection);
    EXPECT_EQ(root->text(), "()");
    undo.redo();
    EXPECT_EQ(root->text(), "before(channel())");
}

TEST_F(Undoing, aGroupThatIsTakenBackLeavesNoTrace)
{
    act([&] { root->setName("a"); });
    // Adding to the group changes the state at once. Taking the group back must restore this very
    // value, not just the text.
    const auto state = undo.state();
    act([&] { undo.beginUndoGrouping(); root->insert(0, std::make_shared<Patch>(undo)); });
    EXPECT_NE(undo.state(), state);
    act([&] {
        undo.endUndoGrouping();
        undo.undoNestedGroup();
    });
    EXPECT_EQ(root->text(), "a()");
    EXPECT_EQ(undo.state(), state);
    EXPECT_EQ(undo.undoActionName(), "Rename");
    EXPECT_FALSE(undo.canRedo());

    // A change normally drops the steps for redo. Here they are out of reach while the group is
    // open, but must return when it is taken back.
    undo.undo();
    act([&] {
        undo.beginUndoGrouping();
        root->setName("b");
        EXPECT_FALSE(undo.canRedo());
        undo.endUndoGrouping();
        undo.undoNestedGroup();
    });
    EXPECT_EQ(undo.redoActionName(), "Rename") << "what was undone before can be done again";
    undo.redo();
    EXPECT_EQ(root->text(), "a()");
}

TEST_F(Undoing, aGroupOfItsOwnIsNotPartOfTheUserAction)
{
    act([&] {
        root->setName("a");
        // With grouping by event off, the group begun next stands beside that of the action
        // instead of inside it. So a, typed and b become three steps, though the work is spread
        // over two actions.
        undo.setGroupsByEvent(false);
        undo.beginUndoGrouping();
        root->setName("typed");
    });
    act([&] {
        undo.endUndoGrouping();
        undo.setGroupsByEvent(true);
        root->setName("b");
    });
    undo.undo();
    EXPECT_EQ(root->name, "typed");
    undo.undo();
    EXPECT_EQ(root->name, "a");
}

TEST_F(Undoing, theNameSetLastHoldsAndSurvivesUndoAndRedo)
{
    act([&] {
        root->setName("a");
        // Replaces the name that `setName()` gave. Undo and redo run `setName()` again, which sets
        // Rename each time, and Paste must still hold.
        undo.setActionName("Paste");
    });
    undo.undo();
    EXPECT_EQ(undo.redoActionName(), "Paste");
    undo.redo();
    EXPECT_EQ(undo.undoActionName(), "Paste");
}

TEST_F(Undoing, nothingIsRegisteredWhileRegistrationIsOff)
{
    act([&] { root->setName("a"); });
    {
        // Two at once, to show that they nest and that registration is on again after both have
        // gone.
        const UndoRegistrationDisabled outer(&undo), inner(&undo);
        act([&] { root->insert(0, std::make_shared<Patch>(undo)); });
    }
    EXPECT_TRUE(undo.isUndoRegistrationEnabled());
    EXPECT_EQ(undo.undoActionName(), "Rename");
    // Only the name goes back to empty; the inserted child stays, as its insertion was not
    // registered.
    undo.undo();
    EXPECT_EQ(root->text(), "(())");
}

TEST_F(Undoing, aStepHoldsASharedTargetAndLeavesOutAnObjectThatHasGone)
{
    auto patch = std::make_shared<Patch>(undo);
    const std::weak_ptr<Patch> weak = patch;
    auto widget = std::make_unique<QObject>();
    act([&] {
        // A plain `QObject` is not kept alive by its step. It is destroyed before the undo, which
        // must skip this step and still restore the name of the patch.
        undo.registerUndo(widget.get(), [](QObject& object) { object.setObjectName("never"); });
        patch->setName("a");
        patch.reset();
        widget.reset();
    });
    ASSERT_FALSE(weak.expired());
    undo.undo();
    EXPECT_EQ(weak.lock()->name, "");
    // After the undo it is the step for redo that holds the patch; dropping it destroys the patch.
    undo.removeAllActions();
    EXPECT_TRUE(weak.expired());
}

TEST_F(Undoing, aStepThatFailsLeavesAChangedDocumentThatCanBeEdited)
{
    const auto saved = undo.state();
    act([&] {
        root->setName("a");
        // Registered last, so it runs first in the undo and throws before the name is restored:
        // the name stays a. It also leaves a group open, which the manager has to clear away along
        // with the remaining steps, or the edit below could not be undone by itself.
        undo.registerUndo([&] {
            undo.beginUndoGrouping();
            throw std::runtime_error("no such channel");
        });
    });
    EXPECT_THROW(undo.undo(), std::runtime_error);
    EXPECT_NE(undo.state(), saved);
    EXPECT_FALSE(undo.isUndoing() || undo.canUndo() || undo.canRedo());
    act([&] { root->setName("b"); });
    undo.undo();
    EXPECT_EQ(root->name, "a");
}

TEST_F(Undoing, aStateNeverComesBackByOtherChanges)
{
    act([&] { root->setName("saved"); });
    const auto saved = undo.state();
    undo.undo();
    // Both documents are one step away from the start, so a mere count of steps would give equal
    // states, and the other document would pass for the saved one.
    act([&] { root->setName("other"); });
    EXPECT_NE(undo.state(), saved);
}

}  // namespace
