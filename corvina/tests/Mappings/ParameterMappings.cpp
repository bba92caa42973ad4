/*
 * Checks what the mapping base class does with a value between bounds: keeping the bounds in
 * order, turning the value into a position, a light and a text, and finding the input that would
 * lead to it. The target is a small class whose value the tests set directly, so no mixer or
 * plug-in is needed. Later tests send it through archives and copies, including archives written
 * by hand with odd contents. The last one looks at the link between a mapping and its screen
 * control, whose label and colour come from the node's settings for the control's identity.
 */
#include <gtest/gtest.h>

#include "corvina/Source/Engine/WsNodeEngine.h"
#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Mappings/WsNoParameterMapping.h"
#include "corvina/Source/Mappings/WsParameterMappingLink.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"
#include "corvina/Source/registerClasses.h"
#include "platform/base/Log.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"
#include "platform/model/archives/PropertyList.h"

namespace {

// A target from 0 to 100.
class Percentage : public WsParameterMapping {
public:
    // Has to be asked for, because declaring the copy constructor below takes the implicit one
    // away.
    Percentage() = default;
    Percentage(const Percentage&) = default;

    Kind kind() const override { return Kind::PlugInParameter; }
    int32_t midiStatus() const override { return 0x50; }
    int32_t longValue() const override { return value; }
    int32_t minLongValue() const override { return 0; }
    int32_t maxLongValue() const override { return 100; }
    bool canConvertStringValue() const override { return true; }

    // Written directly by the tests. No setter runs, so nothing is told of the change.
    int32_t value = 0;
};

// A straight line to half height: an input of 1 gives 0.5, so an output of 0.25 needs an input of
// 0.5.
const TransformGraph halved {{0, 0}, {1, 0.5}};

std::shared_ptr<Percentage> archivedAndRead(const std::shared_ptr<Percentage>& mapping)
{
    // The class belongs to these tests, so it is registered here under its archive name before
    // anything is written or read.
    registerClass<Percentage, WsParameterMapping>("Percentage");
    return objectIn<Percentage>(KeyedUnarchiver::unarchivedObject(KeyedArchiver::archivedData(variantOf(mapping))));
}

}  // namespace

TEST(ParameterMappings, keepTheRangeInOrderAndInsideTheTarget)
{
    const auto mapping = make<Percentage>();
    const auto range = [&] { return std::pair(mapping->rangeLow(), mapping->rangeHigh()); };
    int changesOfHigh = 0;
    // Counts changes of the upper bound, also those caused by setting the lower one.
    const auto observation = mapping->observe("rangeHigh", [&](const auto&) { ++changesOfHigh; });

    EXPECT_EQ(range(), std::pair(0, 100));
    mapping->setRangeLow(60);
    EXPECT_EQ(changesOfHigh, 0) << "a bound that is not set stays so";
    EXPECT_FALSE(mapping->isRangeHighSet());
    // The bound set last wins: 50 is below the lower bound 60, so that one comes down to 50.
    // Setting the lower one to 70 then pushes the upper one up.
    mapping->setRangeHigh(50);
    EXPECT_EQ(range(), std::pair(50, 50));
    mapping->setRangeLow(70);
    EXPECT_EQ(range(), std::pair(70, 70));
    // One change for setting 50 and one for being pushed to 70. Setting the lower bound to 60
    // earlier caused none.
    EXPECT_EQ(changesOfHigh, 2);
    mapping->setRangeHigh(200);
    EXPECT_EQ(range(), std::pair(70, 100));
    // With -1 the bound counts as not set and reads as the target's maximum, 100.
    mapping->setRangeHigh(-1);
    EXPECT_EQ(range(), std::pair(70, 100)) << "the other bound stays";
    // Typed text is limited to the target, and a unit after the number does no harm.
    EXPECT_EQ(mapping->longValueForString("-5"), 0);
    EXPECT_EQ(mapping->longValueForString("300 %"), 100);
}

TEST(ParameterMappings, findTheirValueInTheRange)
{
    // A bound of -1 is left unset. The position is measured within the range: 30 in 20 to 60 gives
    // (30 - 20) / 40 = 0.25. The light comes on from one half upwards, and flipping reverses the
    // light but leaves the position. A range of a single point has no width to divide by: its
    // position is 0, and it is lit just when the value is that point. A value outside, 31 in 30 to
    // 30, is shown as the bound.
    const struct {
        int32_t value, low, high;
        bool isFlipped;
        float floatValue;
        bool boolValue;
        const char* text;
    } cases[] = {
        {50, -1, -1, false, 0.5F, true, "50"},
        {50, -1, -1, true, 0.5F, false, "50"},
        {30, 20, 60, false, 0.25F, false, "30"},
        {30, 20, 60, true, 0.25F, true, "30"},
        {30, 30, 30, false, 0, true, "30"},
        {31, 30, 30, false, 0, false, "30"},
    };
    for (const auto& [value, low, high, isFlipped, floatValue, boolValue, text] : cases) {
        const auto mapping = make<Percentage>();
        mapping->value = value;
        mapping->setRangeLow(low);
        mapping->setRangeHigh(high);
        mapping->setRangeIsFlipped(isFlipped);
        EXPECT_EQ(mapping->floatValue(), floatValue);
        EXPECT_EQ(mapping->boolValue(), boolValue);
        EXPECT_EQ(mapping->stringValue(), text);
    }
}

TEST(ParameterMappings, knowTheInputThatLeadsToTheirValue)
{
    const auto mapping = make<Percentage>();
    mapping->value = 25;
    // A quarter of 127 is 31.75, rounded to 32. The halving graph needs twice the input, 63.5,
    // rounded to 64. Flipped, the graph is set aside and three quarters remain: 95.25, rounded to
    // 95.
    EXPECT_EQ(mapping->generateController()->value(), 32);
    mapping->setScalingGraph(halved);
    EXPECT_EQ(mapping->generateController()->value(), 64);
    mapping->setRangeIsFlipped(true);
    EXPECT_EQ(mapping->generateController()->value(), 95);
}

TEST(ParameterMappings, surviveArchivesAndCopies)
{
    registerClasses();
    const auto mapping = make<Percentage>();
    mapping->setRangeLow(10);
    mapping->setRangeIsFlipped(true);
    mapping->setMomentaryType(true);
    mapping->setScalingGraph(halved);
    mapping->setGraphPresetPath("+Halved.graph");
    mapping->setGraphFollowsFirstTarget(true);
    mapping->setInputController(WsController(WsMIDIPortReference::all(), 2, 7, WsController::Absolute, 99));
    // A flipped range hides the graph without discarding it. The loop below flips back and finds
    // it again, both after archiving and after copying.
    EXPECT_TRUE(mapping->scalingGraph().isEmpty());

    for (const auto& other : {archivedAndRead(mapping), construct<Percentage>(*mapping)}) {
        EXPECT_EQ(other->rangeLow(), 10);
        // The upper bound was never set. It must come back as not set and not as a fixed 100.
        EXPECT_FALSE(other->isRangeHighSet());
        EXPECT_TRUE(other->rangeIsFlipped());
        EXPECT_TRUE(other->momentaryType());
        EXPECT_EQ(other->inputController()->value(), 99);
        EXPECT_TRUE(other->graphFollowsFirstTarget());
        other->setRangeIsFlipped(false);
        EXPECT_EQ(other->scalingGraph(), halved) << "the user's graph is there again";
    }
    EXPECT_EQ(archivedAndRead(mapping)->graphPresetPath(), "+Halved.graph");

    mapping->setGraphFollowsFirstTarget(false);
    // The names of the archived keys are part of the file format. The upper bound is written
    // although it is not set, while graphFollowsFirstTarget, now false, is left out.
    const auto archive = readPropertyList(KeyedArchiver::archivedData(variantOf(mapping))).toMap();
    EXPECT_EQ(archive["$objects"].toList()[1].toMap().keys().join(' '),
        "$class graphPresetPath inputControlEvent momentaryType rangeHigh rangeIsFlipped rangeLow scalingGraph "
        "wasAutoset");
}

TEST(ParameterMappings, readBoundsInTheWrongOrderAsAFlippedRange)
{
    // Encoded by hand, because the setters would put bounds of 80 and 20 in order before they
    // could be written.
    KeyedArchiver archiver;
    archiver.encodeObjectForKey(80, "rangeLow");
    archiver.encodeObjectForKey(20, "rangeHigh");
    KeyedUnarchiver unarchiver(archiver.finishEncoding());
    const auto mapping = construct<Percentage>();
    // Must be set before reading, since the position of the input is worked out from it: 35 in 20
    // to 80 is 0.25, and flipped 0.75. The tolerance leaves room for the steps of a 7-bit
    // controller, 95 / 127 being 0.748.
    mapping->value = 35;
    mapping->initWithCoder(unarchiver);
    EXPECT_EQ(mapping->rangeLow(), 20);
    EXPECT_EQ(mapping->rangeHigh(), 80);
    EXPECT_TRUE(mapping->rangeIsFlipped());
    ASSERT_EQ(mapping->inputController(), WsController()) << "an archive without one";
    EXPECT_NEAR(mapping->inputFloatValue(), 0.75, 0.01) << "it is where the value is in the flipped range";
}

TEST(ParameterMappings, areLinkedToTheScreenControlThatTheyBelongTo)
{
    const auto node = make<WsNodeEngine>();
    const Key identity = std::make_shared<WsPluginIdentity>("fader");
    // Two mappings of the same screen control, at index 0 and 1. The one at index 0 has a
    // controlling mapping, the other has a parameter mapping alone.
    const WsParameterMappingLink first(node, make<Percentage>(), identity, 3, 0), second(node, make<Percentage>(),
        identity, 3, 1);
    EXPECT_TRUE(first.controllingMapping());
    EXPECT_FALSE(second.controllingMapping());
    EXPECT_TRUE(second.parameterMapping());
    // Before anything is stored the label is null, but a colour can already be used for drawing.
    EXPECT_TRUE(second.customLabel().isNull());
    EXPECT_TRUE(second.objectColor().isValid());
    const auto settings = node->dictForIdentity(identity);
    settings->setObjectForKey(QColor(Qt::red), "objectColor");
    settings->setObjectForKey("Volume", "customLabel");
    for (const auto* key : {"objectColor", "customLabel"}) {
        // Storing a value is not all: the dictionary also has to count the key as present, and
        // this must not depend on a mapping, or the stored value might be masked.
        settings->setContainsForKey(true, key);
        settings->setContainsBasedOnExistenceOfMappingForKey(false, key);
    }
    EXPECT_EQ(first.objectColor(), QColor(Qt::red));
    EXPECT_EQ(first.customLabel(), "Volume");
}
