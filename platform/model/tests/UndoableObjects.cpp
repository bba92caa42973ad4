/*
 * Checks how `change()` of `UndoableObject` turns a plain setter into an announced step that can
 * be undone, and when it marks the document instead. `Channel` is the edited object; `Context`
 * supplies its undo manager and remembers the mark. A step calls the setter again with the former
 * value, so undo and redo take the same path as the first edit. The last test stands apart and
 * covers `Guarded` being updated by two threads.
 */
#include <gtest/gtest.h>

#include <thread>

#include "platform/model/undo/AllOrNothing.h"
#include "platform/model/undo/UndoManager.h"
#include "platform/model/undo/UndoableObject.h"
#include "platform/model/values/Guarded.h"

namespace {

struct Context final : UndoContext {
    // No event loop runs in these tests, so nothing would end a group that was opened per event.
    // `userAction()` opens and closes groups itself.
    Context() { undo.setGroupsByEvent(false); }
    UndoManager* undoManager() override { return &undo; }
    void markAsChanged() override { isMarked = true; }

    UndoManager undo;
    bool isMarked = false;
};

// Holds a value for the channel and knows nothing of undo, so restoring it has to go through its
// setter.
struct Twin {
    int gain() const { return value; }
    void setGain(int gain) { value = gain; }
    int value = 0;
};

struct Channel : UndoableObject {
    UndoScope undoScope() const override { return scope; }
    // The result of `change()` is 1 for a real change and 0 for an equal value, so `changes`
    // counts how often the name really changed, by undo and redo too.
    void setName(const QString& value) { changes += change("name", name, value, &Channel::setName, "Rename"); }
    void setGain(int value)
    {
        // `unobserved` stands where a key would, so nothing is announced. `storedIn` reads and
        // writes the twin, and `IfEqual::Change` makes a step even of an equal value.
        change(unobserved, storedIn(twin, &Twin::gain, &Twin::setGain), value, &Channel::setGain, "Gain", IfEqual::Change);
    }
    // Reads the name at the moment of the call, so the text shows whether the announcement came
    // before or after the new value was stored.
    void announceWillChange(const char* key) override { told += QString("%1 was %2; ").arg(key, name.get()); }
    void announceDidChange(const char* key) override { told += QString("%1 is %2; ").arg(key, name.get()); }

    UndoScope scope;
    Guarded<QString> name { "Piano" };
    Twin twin;
    QString told;
    int changes = 0;
};

class UndoableObjects : public testing::Test {
protected:
    UndoableObjects() { channel->scope.context = &context; }
    template <typename Edit>
    void userAction(Edit edit)
    {
        context.undo.beginUndoGrouping();
        edit();
        context.undo.endUndoGrouping();
    }

    Context context;
    std::shared_ptr<Channel> channel = make<Channel>();
};

}  // namespace

TEST_F(UndoableObjects, aChangeIsAnnouncedNamedUndoneAndRedone)
{
    userAction([&] { channel->setName("Organ"); });
    EXPECT_EQ(channel->told, "name was Piano; name is Organ; ");
    EXPECT_EQ(context.undo.undoActionName(), "Rename");

    // Gives up the reference of the test. From here on the undo steps alone keep the channel
    // alive; if they held it weakly, `lock()` would return null.
    const std::weak_ptr heldByTheStep = std::exchange(channel, nullptr);
    context.undo.undo();
    EXPECT_EQ(heldByTheStep.lock()->name.get(), "Piano");
    context.undo.redo();
    EXPECT_EQ(heldByTheStep.lock()->name.get(), "Organ");
    // One for the edit, one for the undo and one for the redo.
    EXPECT_EQ(heldByTheStep.lock()->changes, 3);
}

TEST_F(UndoableObjects, anEqualValueIsNoChangeUnlessTheSetterSaysSo)
{
    // The name is Piano from the start and the gain 0, so both calls set an equal value; just the
    // gain becomes a step.
    userAction([&] { channel->setName("Piano"); });
    EXPECT_FALSE(context.undo.canUndo());
    EXPECT_EQ(channel->changes, 0);
    userAction([&] { channel->setGain(0); });
    EXPECT_TRUE(context.undo.canUndo());
    EXPECT_EQ(channel->told, "");
}

TEST_F(UndoableObjects, aValueStoredInAnotherObjectIsRestoredThere)
{
    userAction([&] { channel->setGain(5); });
    EXPECT_EQ(channel->twin.value, 5);
    context.undo.undo();
    EXPECT_EQ(channel->twin.value, 0);
}

TEST_F(UndoableObjects, aCancelledActionLeavesNoMark)
{
    channel->scope.rule = UndoRule::RegisterOrMark;
    userAction([&] {
        // Returning false takes the edit back. Under this rule a change that cannot be registered
        // marks the document, and taking back must not count as one.
        allOrNothing(context.undo, [&] {
            channel->setName("Organ");
            return false;
        });
    });
    EXPECT_EQ(channel->name.get(), "Piano");
    EXPECT_FALSE(context.isMarked);
}

TEST_F(UndoableObjects, theRuleDecidesBetweenAStepAndAMark)
{
    // With registration off, `Register` gives neither step nor mark, while `RegisterOrMark` falls
    // back to the mark. `MarkOnly` marks even with registration on.
    const struct {
        UndoRule rule;
        bool isDisabled, hasStep, isMarked;
    } cases[] = {
        { UndoRule::Register, false, true, false },
        { UndoRule::Register, true, false, false },
        { UndoRule::RegisterOrMark, false, true, false },
        { UndoRule::RegisterOrMark, true, false, true },
        { UndoRule::MarkOnly, false, false, true },
    };
    for (const auto& [rule, isDisabled, hasStep, isMarked] : cases) {
        Context fresh;
        channel = make<Channel>();
        channel->scope = { &fresh, rule };
        {
            // A null manager disables nothing. The block ends the pause before the checks.
            const UndoRegistrationDisabled disabled(isDisabled ? &fresh.undo : nullptr);
            channel->setName("Organ");
        }
        EXPECT_EQ(channel->name.get(), "Organ");
        EXPECT_EQ(fresh.undo.canUndo(), hasStep) << int(rule) << isDisabled;
        EXPECT_EQ(fresh.isMarked, isMarked) << int(rule) << isDisabled;
    }
}

TEST(GuardedValues, noUpdateOfAnotherThreadIsLost)
{
    Guarded<std::vector<int>> numbers;
    // If `update()` read, changed and stored the list in separate steps, one thread could
    // overwrite what the other had just added, and fewer than 40,000 numbers would remain.
    const auto append = [&] {
        for (int number = 0; number < 20'000; ++number)
            numbers.update([=](auto& list) { list.push_back(number); });
    };
    std::thread other(append);
    append();
    other.join();
    EXPECT_EQ(numbers.get().size(), 40'000u);
}
