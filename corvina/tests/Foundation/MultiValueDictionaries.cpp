/*
 * Exercises dictionaries that keep several objects under each key, as a set or as an ordered list.
 * Both keep a running total, which has to agree with the sum over the keys after any mix of
 * changes. Refused calls change nothing and leave a line in the log, which the tests take and
 * compare; taking it also clears it for the next check.
 */
#include <gtest/gtest.h>

#include <random>

#include "corvina/Offered/UI/WsMutableSetDictionary.h"
#include "corvina/Source/Foundation/WsMutableArrayDictionary.h"
#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "platform/testing/ExpectedRefusal.h"

namespace {

using Identity = std::shared_ptr<WsIdentity>;

Identity identity(const char* text) { return std::make_shared<WsIdentity>(text); }

TEST(MultiValueDictionaries, aSetHoldsAnObjectOnceAndGoesWithItsLastOne)
{
    const ExpectedRefusal member("containsObject"), kind("isKindOfClass");
    LogCapture log;
    WsMutableSetDictionary<ObjectRef> sets;
    const Key key(identity("key")), other("other");
    // Each call of identity() makes a new object, so the second "a" is refused a place because it
    // is equal, not because it is the same pointer.
    sets.addObjectForKey(identity("a"), key);
    sets.addObjectForKey(identity("a"), key);
    sets.addObjectForKey(identity("b"), key);
    EXPECT_EQ(sets.count(), 2);
    EXPECT_TRUE(sets.containsObjectForKey(identity("a"), identity("key")));
    EXPECT_FALSE(sets.memberForKey(identity("c"), key));
    EXPECT_EQ(log.take(), "");

    sets.removeObjectForKey(identity("c"), key);
    EXPECT_EQ(log.take(), "Invalid parameter not satisfying: [set containsObject:object]\n");
    sets.setValueForKey("a text", key);
    EXPECT_EQ(log.take(), "Invalid parameter not satisfying: [value isKindOfClass:[NSSet class]]\n");
    EXPECT_EQ(sets.count(), 2);

    sets.removeObjectForKey(identity("a"), key);
    sets.removeObjectForKey(identity("b"), key);
    // Removing the last object one by one drops the key too, in contrast to setting an empty set
    // below.
    EXPECT_EQ(sets.objectsForKey(key), nullptr);
    sets.removeObjectsForKey(key);
    sets.setValueForKey(QVariant::fromValue(QSet<ObjectRef> {identity("a"), identity("b")}), other);
    EXPECT_EQ(sets.count(), 2);
    sets.setObjectsForKey({}, other);
    EXPECT_EQ(sets.count(), 0);
    EXPECT_EQ(sets.allKeys(), QList<Key> {other}) << "an empty set keeps its key";
}

template <typename Dictionary>
qsizetype sum(const Dictionary& dictionary)
{
    qsizetype all = 0;
    for (const auto& key : dictionary.allKeys())
        all += dictionary.countForKey(key);
    return all;
}

TEST(MultiValueDictionaries, theTotalIsAlwaysTheSumOverAllKeys)
{
    const ExpectedRefusal index("count"), member("object");
    LogCapture log;  // some of the calls are refused
    // The fixed seed gives the same sequence of calls in each run, so a failure can be repeated.
    // Five keys and six objects make the calls meet often.
    std::mt19937 random(7);
    WsMutableArrayDictionary<int> lists, other;
    WsMutableSetDictionary<int> sets;
    for (int i = 0; i < 5000; ++i) {
        const Key key(QString::number(random() % 5));
        const int object = int(random() % 6);
        switch (random() % 9) {
        case 0:
            lists.removeObjectForKey(object, key);
            sets.removeObjectForKey(object, key);
            break;
        // The object serves as the index here and in the next case. It runs from 0 to 5 and is
        // often past the end, which brings in the refused calls.
        case 1: lists.removeObjectAtIndexForKey(object, key); break;
        case 2: lists.insertObjectAtIndexForKey(object, object, key); break;
        case 3:
            lists.setObjectsForKey({1, object, 1}, key);
            sets.setObjectsForKey({1, object}, key);
            break;
        case 4:
            // A whole key is emptied only one time in four, so that the lists have a chance to
            // grow.
            if (random() % 4 == 0) {
                lists.removeObjectsForKey(key);
                sets.removeObjectsForKey(key);
            }
            break;
        case 5:
            other.addObjectForKey(object, key);
            // Adding the lists to themselves doubles them, and without this limit they would grow
            // exponentially. It also has the dictionary read itself while it is being changed.
            if (lists.count() < 200)
                lists.addObjectsFromArrayDictionary(random() % 2 ? other : lists);
            break;
        default: lists.addObjectForKey(object, key); sets.addObjectForKey(object, key);
        }
        ASSERT_EQ(lists.count(), sum(lists));
        ASSERT_EQ(lists.count(), lists.allValues().size());
        ASSERT_EQ(sets.count(), sum(sets));
    }
    EXPECT_GT(lists.count(), 0);
}

TEST(MultiValueDictionaries, listsCompareAndFindTheirObjectsByEquality)
{
    const ExpectedRefusal refusal("objects");
    LogCapture log;
    WsMutableArrayDictionary<Identity> lists;
    const auto compare = [](const Identity& a, const Identity& b) { return a->compare(*b); };
    for (const auto* text : {"c", "a", "d", "b"})
        lists.insertObjectSortedUsingSelectorForKey(identity(text), compare, "key");
    EXPECT_EQ(lists.description(), "key: Identity: a, Identity: b, Identity: c, Identity: d");

    auto copy = lists;
    copy.removeObjectForKey(identity("b"), "key");
    EXPECT_EQ(lists.countForKey("key"), 4) << "a copy is independent";
    // Without "b" the copy holds a, c, d, so its index 1 is the "c" that stands at 2 in the
    // original. The pointers are compared.
    EXPECT_EQ(copy.objectAtIndexForKey(1, "key"), lists.objectAtIndexForKey(2, "key")) << "but shares its objects";
    EXPECT_FALSE(lists.isEqualToArrayDictionary(copy));
    // Puts in a new "b", not the old object, so the dictionaries are equal by value only.
    copy.insertObjectAtIndexForKey(identity("b"), 1, "key");
    EXPECT_TRUE(lists.isEqualToArrayDictionary(copy));

    EXPECT_EQ(log.take(), "");
    // An object not in the list and a key without a list are refused with different messages.
    copy.removeObjectForKey(identity("e"), "key");
    copy.removeObjectAtIndexForKey(0, "missing");
    EXPECT_EQ(log.take(),
        "Invalid parameter not satisfying: objects && index != NSNotFound\n"
        "Invalid parameter not satisfying: objects\n");
    EXPECT_EQ(copy.objectAtIndexForKey(0, "missing"), nullptr);
}

}  // namespace
