#include <gtest/gtest.h>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Learning/ControllerValues.h"
#include "corvina/Source/Mappings/Learning/WsControllerEventManager.h"
#include "platform/midi/MidiMessage.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/Eventually.h"

namespace {

using Port = WsMIDIPortReference;

std::vector<int32_t> repeated(std::vector<int32_t> values, int times)
{
    std::vector<int32_t> all;
    for (int time = 0; time < times; ++time)
        all.insert(all.end(), values.begin(), values.end());
    return all;
}

std::vector<int32_t> ramp(int32_t from, int32_t to)
{
    std::vector<int32_t> values;
    for (int32_t value = from; value <= to; ++value)
        values.push_back(value);
    return values;
}

struct Learning : testing::Test {
    Learning() { UserSettings::standard().setValue(false, "AutoPassThrough"); }
    ~Learning() override { UserSettings::standard().remove("AutoPassThrough"); }

    // As the engine tells of it.
    void receive(uint8_t status, int first = 0, int second = 0, Port port = {Port::Hardware, 1})
    {
        NotificationCenter::defaultCenter().post(WsCorvinaEngine::MIDIActivityNotification, document.corvinaEngine(),
            MIDIActivity::of(port, eventFromMessage(status, uint8_t(first), uint8_t(second))));
    }
    void post(NotificationName<> name) { NotificationCenter::defaultCenter().post(name, &document); }

    WsDocument document;
    const std::shared_ptr<WsControllerEventManager> manager = document.controllerEventManager();
    std::vector<WsController> learned;
    const Observation observation =
        NotificationCenter::defaultCenter().addObserver(WsControllerEventManager::controllerLearnedNotification,
            manager, [this](const auto& one) { learned.push_back(one.controller); });
};

}  // namespace

TEST(ControllerValues, tellWhatKindOfControlSendsThem)
{
    const struct {
        const char* control;
        std::vector<int32_t> values;
        int32_t type;
    } cases[] = {
        {"a trigger", {127}, WsController::ButtonSingle},
        {"a trigger that is hit twice", {127, 127}, WsController::ButtonSingle},
        {"a button, pressed and released", {127, 0}, WsController::ButtonMomentary},
        {"a switch", {127, 0, 127}, WsController::ButtonAlternate},
        {"a knob, turned all the way", ramp(0, 127), WsController::Absolute},
        {"a knob, turned round and round", repeated(ramp(0, 127), 5), WsController::Absolute},
        {"a coarse knob", repeated({0, 0, 16, 16, 32, 32, 64, 64}, 2), WsController::Absolute},
        {"two's complement", repeated({1, 1, 2, 2, 3, 127, 127, 126}, 3), WsController::Relative2C},
        {"two's complement, turned fast", repeated({1, 1, 2, 2, 3, 127, 127, 64}, 3), WsController::Relative2C},
        {"signed magnitude", repeated({65, 65, 66, 67, 61, 61, 63}, 3), WsController::RelativeSM},
        {"direction and speed", repeated({1, 1, 1, 65, 65}, 3), WsController::DirectionAndSpeed},
        {"direction and two speeds", repeated({1, 1, 2, 65, 65, 66}, 3), WsController::DirectionAndSpeed},
    };
    for (const auto& [control, values, type] : cases) {
        ControllerValues seen;
        for (const int32_t value : values)
            seen.add(value);
        EXPECT_EQ(seen.controllerType(), type) << control;
        EXPECT_EQ(seen.controllerType(), type) << control << ", at a second look";
    }
}

TEST_F(Learning, findsTheTypeOfAKnobWhileItIsMoved)
{
    receive(0xB0, 20, 1);
    post(WsDocument::learnEnabledNotification);
    receive(0xF8);
    receive(0xA0, 60, 1);
    EXPECT_FALSE(document.isDirty());
    for (int value = 0; value < 20; ++value)
        receive(0xB0, 20, value);
    ASSERT_TRUE(eventually([&] { return !learned.empty(); }));
    EXPECT_EQ(learned.front(), WsController({Port::Hardware, 1}, 1, 20));
    EXPECT_EQ(learned.front().type(), WsController::Absolute);
    EXPECT_EQ(learned.front().value(), 19);
    EXPECT_FALSE(document.isDirty()) << "nobody has assigned it";
    EXPECT_TRUE(document.corvinaEngine()->learnedControllerOfController(learned.front()));

    post(WsDocument::learnDisabledNotification);
    ASSERT_TRUE(eventually([&] { return learned.size() == 20; }));
    receive(0x90, 60, 100);
    EXPECT_EQ(learned.size(), 20);
}

// What moves the knob is looked at later, when a key is down already.
TEST_F(Learning, keepsAKeyAKeyWhenAKnobWasMovedJustBefore)
{
    manager->setLearnMode(true);
    receive(0xB0, 20, 1);
    receive(0x90, 60, 100);
    receive(0xE0, 0, 64);
    EXPECT_TRUE(staysTrue([&] { return learned.size() == 2; }, std::chrono::milliseconds(400)));
    EXPECT_EQ(learned[0].type(), WsController::Note);
    EXPECT_EQ(learned[1].type(), WsController::Absolute);
}

TEST_F(Learning, keepsAKeyAKeyWhenItsPressureEndsLast)
{
    manager->setLearnMode(true);
    receive(0x90, 60, 100);
    receive(0xD0, 50);
    EXPECT_EQ(learned.back().controllerID(), WsController::ChannelPressure);
    receive(0x80, 60);
    receive(0xD0, 0);
    EXPECT_EQ(learned.back().type(), WsController::Note);
}

TEST_F(Learning, knowsSomeControlsByOneMessage)
{
    manager->setLearnMode(true);
    receive(0xFA);
    UserSettings::standard().setValue(true, "AutoPassThrough");
    receive(0xB0, 64, 127);
    receive(0xB0, 1, 3);
    ASSERT_EQ(learned.size(), 3);
    EXPECT_EQ(learned[0].type(), WsController::ButtonSingle);
    EXPECT_EQ(learned[1].type(), WsController::ButtonMomentary);
    EXPECT_EQ(learned[2].type(), WsController::Absolute);
}

TEST_F(Learning, takesAControllerThatPassesThroughForAButtonWhenItIsPressedAndLetGo)
{
    UserSettings::standard().setValue(true, "AutoPassThrough");
    manager->setLearnMode(true);
    const auto typeAfter = [&](int controller, const std::vector<int>& values) {
        for (const int value : values)
            receive(0xB0, controller, value);
        return learned.back().type();
    };
    EXPECT_EQ(typeAfter(20, {127}), WsController::Absolute);
    EXPECT_EQ(typeAfter(20, {127}), WsController::ButtonSingle);
    EXPECT_EQ(typeAfter(20, {0}), WsController::ButtonMomentary);
    EXPECT_EQ(typeAfter(20, {127, 0}), WsController::ButtonMomentary);
    EXPECT_EQ(typeAfter(21, {0, 1}), WsController::Absolute);
    EXPECT_EQ(typeAfter(21, {40, 90, 127}), WsController::Absolute);
    EXPECT_EQ(typeAfter(22, {127, 126}), WsController::Absolute);
    manager->setLearnMode(false);
    manager->setLearnMode(true);
    EXPECT_EQ(typeAfter(21, {127, 0}), WsController::ButtonMomentary) << "the hardware sends something else now";
}

TEST_F(Learning, takesAControllerThatPassesThroughForAnEncoderOnceItHasBeenTurnedBothWays)
{
    UserSettings::standard().setValue(true, "AutoPassThrough");
    manager->setLearnMode(true);
    const struct {
        int up, down;
        int32_t type;
    } encoders[] = {
        {1, 127, WsController::Relative2C},
        {65, 63, WsController::RelativeSM},
        {1, 65, WsController::DirectionAndSpeed},
    };
    for (int controller = 20; const auto& [up, down, type] : encoders) {
        for (const int value : {up, up, up, down, down})
            receive(0xB0, controller, value);
        ASSERT_EQ(learned.size(), 5);
        EXPECT_EQ(learned[2].type(), WsController::Absolute);
        EXPECT_EQ(learned.back().type(), type);
        learned.clear();
        ++controller;
    }
    for (const int value : ramp(30, 100))
        receive(0xB0, 30, value);
    EXPECT_EQ(learned.back().type(), WsController::Absolute);
}

TEST_F(Learning, takesAChosenControllerWithItsLastValue)
{
    const WsController fader({Port::Hardware, 1}, 1, 7, WsController::Absolute);
    manager->learnController(fader);
    EXPECT_TRUE(learned.empty());
    auto moved = fader;
    moved.setValue(90);
    document.corvinaEngine()->addSeenController(moved);
    manager->learnController(fader);
    ASSERT_EQ(learned.size(), 1);
    EXPECT_EQ(learned.front().value(), 90);
    manager->resetControllers();
    EXPECT_FALSE(document.corvinaEngine()->learnedControllerOfController(fader));
    ASSERT_TRUE(document.corvinaEngine()->seenControllerOfController(fader)) << "screen controls stand there";
    EXPECT_EQ(document.corvinaEngine()->seenControllerOfController(fader)->value(), 90);
}
