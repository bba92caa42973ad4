/*
 * Checks the controller objects that stand for one source of MIDI: how they are made from events,
 * byte lists and archives, which range and resting value they take, and how they turn back into
 * messages. Port, channel and number say which source is meant, and the type and number decide the
 * range that a value is kept in. The fixture registers the classes and the default settings before
 * a test makes its first controller, because the resting values depend on them. Just the archive
 * test needs real port objects, which it installs globally and takes away again.
 */
#include <gtest/gtest.h>

#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsController.h"
#include "corvina/Source/registerClasses.h"
#include "platform/base/Folders.h"
#include "platform/jack/JackClient.h"
#include "platform/midi/MidiMessage.h"
#include "platform/midi/MidiPorts.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"
#include "platform/model/files/PropertyListFile.h"

namespace {

using Port = WsMIDIPortReference;

class Controllers : public testing::Test {
protected:
    // With the settings that the program begins with.
    Controllers()
    {
        registerClasses();
        const auto defaults = readPropertyListFile(resourceFolder() / "BasePreferences.plist").toMap();
        // Without this check a missing file would go unnoticed here and show up later as wrong
        // resting values. It is an EXPECT because a constructor can't contain googletest's ASSERT
        // macros.
        EXPECT_FALSE(defaults.isEmpty());
        UserSettings::standard().registerDefaults(defaults);
    }
};

const Port port {Port::Hardware, 3};

}  // namespace

TEST_F(Controllers, areFoundInMessages)
{
    // The events point to these arrays, so the arrays have to live as long as the table. Both have
    // the six bytes that the lambda below gives as the length.
    const uint8_t stop[] {0xF0, 0x7F, 0x7F, 6, 2, 0xF7}, unknown[] {0xF0, 0x7F, 0x7F, 6, 16, 0xF7};
    const auto exclusive = [](const auto& bytes) { return CEv {.status = 0xF0, .sysExLength = 6, .sysEx = bytes}; };
    const struct {
        CEv event;
        int32_t channelID, controllerID, type, value, maxValue;
        const char* name;
    } cases[] = {
        {eventFromMessage(0x92, 60, 100), 3, 60 - 256, 4, 100, 127, "C3"},
        {eventFromMessage(0x92, 60, 0), 3, 60 - 256, 4, 0, 127, "C3"},
        {eventFromMessage(0x82, 60, 100), 3, 60 - 256, 4, 0, 127, "C3"},
        {eventFromMessage(0x99, 38, 1), 10, 38 - 256, 4, 1, 127, "Snare 1"},
        {eventFromMessage(0xB0, 7, 64), 1, 7, 6, 64, 127, "7 (Volume)"},
        {eventFromMessage(0xC2, 5), 3, -2, 5, 5, 127, "Program Change"},
        {eventFromMessage(0xD0, 6), 1, -3, 5, 6, 127, "Channel Pressure"},
        {eventFromMessage(0xE0, 0, 64), 1, -1, 5, 8192, 16383, "Pitch Bend"},
        {eventFromMessage(0xFB), 0, 129, 1, 127, 127, "Continue"},
        {exclusive(stop), 0, 146, 1, 127, 127, "MMC Play"},
        {{.status = 0x51, .data1 = 1 << 20, .value = 0x7F000000}, 2, 1 << 20, -1, 0x7F000000, 0x7F000000, "Controller"},
    };
    // The same type is requested for each message, yet the expected types differ, so the message
    // can overrule the request. A note has its key minus 256 as its number and is found even at
    // velocity 0 or as a note-off, then with the value 0. A bend's two data bytes form 14 bits: 0
    // + 64 * 128 = 8192. The system messages have channel 0.
    for (const auto& [event, channelID, controllerID, type, value, maxValue, name] : cases) {
        const auto found = WsController::controllerWithPortMidiEvent(Port::all(), event, WsController::Relative2C);
        ASSERT_TRUE(found) << name;
        EXPECT_EQ(found->channelID(), channelID) << name;
        EXPECT_EQ(found->controllerID(), controllerID) << name;
        EXPECT_EQ(found->type(), type) << name;
        EXPECT_EQ(found->value(), value) << name;
        EXPECT_EQ(found->maxValue(), maxValue) << name;
        EXPECT_EQ(found->controllerName(), name);
        EXPECT_TRUE(found->isValid());
    }
    for (const auto& event : {eventFromMessage(0xA0, 1, 2), eventFromMessage(0xF8), exclusive(unknown)})
        EXPECT_FALSE(WsController::controllerWithPortMidiEvent(port, event));
}

TEST_F(Controllers, areReadFromListsOfBytes)
{
    const auto read = [](const QVariantList& bytes) { return WsController::controllerFromMIDI(bytes, port, 3); };
    EXPECT_EQ(read({0xB2, 20, 5}), WsController(port, 3, 20));
    EXPECT_EQ(read({0xB2, 20, 5})->type(), WsController::ButtonMomentary);
    EXPECT_EQ(read({0xE0, 0, 0})->value(), 8192) << "a wheel rests at its centre";
    EXPECT_EQ(read({0xF0, 0x7F, 0x7F, 6, 1, 0xF7})->controllerID(), 145);
    // An empty list and no list at all are different: the first gives an internal controller,
    // while the bare braces in the next line give none.
    EXPECT_EQ(read({})->type(), WsController::Internal);
    EXPECT_FALSE(WsController::controllerFromMIDI({}, port, 3));
    EXPECT_FALSE(WsController::controllerFromMIDI(QVariantList {0xB2, 20}, Port::none(), 3));
}

TEST_F(Controllers, keepTheirRange)
{
    WsController encoder(port, 1, 20, WsController::Relative2C, 100);
    // The range of this type is fixed, so the lower limit stays 0, while the synthesized
    // controller below accepts a new maximum and then gives 5 / 10 = 0.5. Values beyond the range
    // are cut off. 0.5 * 127 = 63.5 is rounded to 64, and a NaN leaves the value as it was.
    encoder.setMinValue(-64);
    EXPECT_EQ(encoder.minValue(), 0);
    encoder.setValue(500);
    EXPECT_EQ(encoder.value(), 127);
    encoder.setObjectValue(0.5);
    EXPECT_EQ(encoder.value(), 64);
    encoder.setObjectValue(std::nan(""));
    EXPECT_EQ(encoder.value(), 64);
    encoder.setControllerID(WsController::PitchBend);
    // A value of -1 asks for the resting value, which is the middle for a wheel.
    encoder.setValue(-1);
    EXPECT_EQ(encoder.value(), 8192);
    encoder.setType(WsController::Invalid);
    EXPECT_EQ(encoder.objectValue(), 0) << "an empty range";
    EXPECT_FALSE(encoder.isValid());

    WsController wide(port, 1, 20, WsController::Synthesized, 5);
    wide.setMaxValue(10);
    EXPECT_EQ(wide.objectValue(), 0.5F);
    EXPECT_EQ(WsController().value(), -1);
}

TEST_F(Controllers, haveTheRangeOfTheirMessage)
{
    auto controller = WsController(port, 1, WsController::PitchBend, WsController::Absolute);
    EXPECT_EQ(controller.maxValue(), 16383);
    // The range must follow the number even though the type stays the same: 14 bits for the wheel,
    // 7 for an ordinary controller.
    controller.setControllerID(58);
    EXPECT_EQ(controller.maxValue(), 127);
}

// The value -1 lets each controller choose where it rests. Pan and balance are in the list of
// centered controllers and get 64. Volume gets 90, or 0x5A, which is the top byte of a new strip's
// volume.
TEST_F(Controllers, restWhereNewStripsHaveTheirValues)
{
    constexpr int32_t balance = 8;
    const std::pair<int32_t, int32_t> cases[] {
        {midi::Pan, 64}, {balance, 64}, {midi::Volume, 90}, {midi::Expression, 127}, {midi::Modulation, 0}};
    for (const auto& [controllerID, value] : cases)
        EXPECT_EQ(WsController(port, 1, controllerID, WsController::Absolute, -1).value(), value)
            << "controller " << controllerID;
}

TEST_F(Controllers, equalEachOtherByPortChannelAndMessage)
{
    const auto keys = WsController::controllerWithNote(port, 2, 60, 0, WsController::KeyboardRange);
    const auto otherKeys = WsController::controllerWithNote(port, 2, 0, 0, WsController::KeyboardRange);
    const auto note = WsController::controllerWithNote(port, 2, 60, 9);
    // A range of keys ignores its note number, so it equals each of the other two, although these
    // differ from each other. Equality can't be passed on from one pair to the next here, and
    // equal controllers can have different keys. Type and value don't count.
    EXPECT_EQ(keys, otherKeys);
    EXPECT_EQ(keys.key(), otherKeys.key());
    EXPECT_EQ(keys, note);
    EXPECT_NE(keys.key(), note.key());
    EXPECT_NE(otherKeys, note);
    EXPECT_EQ(WsController(port, 2, 7, 1, 5), WsController(port, 2, 7, 5, 99));

    const auto all = WsController(Port::all(), 0, 7), second = WsController(port, 2, 7);
    // Matching looks at port and channel but not at the number, as 7 against 9 shows. Channel 0
    // fits any channel on either side. Port::all() does so only on the side that is asked, hence
    // the last line is false.
    EXPECT_TRUE(all.matchesController(second));
    EXPECT_TRUE(second.matchesController(WsController(port, 0, 9)));
    EXPECT_FALSE(second.matchesController(WsController(port, 3, 7)));
    EXPECT_FALSE(second.matchesController(WsController(Port::all(), 2, 7)));
}

TEST_F(Controllers, sendTheMessageThatTheyComeFrom)
{
    for (const uint8_t status : {0x92, 0xB2, 0xC2, 0xD2, 0xE2, 0xFA, 0xFB, 0xFC, 0xFF}) {
        const auto event = eventFromMessage(status, 7, 7);
        const auto controller = *WsController::controllerWithPortMidiEvent(port, event);
        EXPECT_EQ(controller.midiByte0(), status);
        // The second byte is filled in just for notes and controllers, where it names the key or
        // the number. For the others the 7 of the event is a value or has no meaning, and the byte
        // is 0.
        EXPECT_EQ(controller.midiByte1(), status == 0x92 || status == 0xB2 ? 7 : 0);
    }
}

TEST_F(Controllers, surviveArchives)
{
    JackClient jack("Corvina", "no server");
    MidiPorts ports(jack);
    WsMIDISetPorts(&ports);
    const auto keyboard = WsMIDIFindOrCreatePort(Port::Hardware, true, 0, "Keyboard");
    WsController wheel(keyboard, 2, WsController::PitchBend, WsController::Absolute, 99, 14);
    wheel.setIsBaseplate(true);
    const auto read = KeyedUnarchiver::unarchivedObject(KeyedArchiver::archivedData(QVariant::fromValue(wheel)));
    const auto again = read.value<WsController>();
    EXPECT_EQ(again.port(), keyboard);
    EXPECT_EQ(again.description(), wheel.description());
    EXPECT_EQ(again.description(),
        "[Port CoreMIDI:1 (Keyboard)] Channel 2:Pitch Bend Absolute (Pitch Bend) 0..16383/16384 = 99");
    EXPECT_TRUE(again.isBaseplate());

    // As the program's first version wrote them.
    const auto readOlder = [](const QVariant& portId, int controllerID) {
        KeyedArchiver archiver;
        archiver.encodeObjectForKey(portId, "portUUID");
        archiver.encodeObjectForKey("Keyboard", "portName");
        archiver.encodeIntForKey(controllerID, "controllerID");
        archiver.encodeIntForKey(5, "type");
        archiver.encodeIntForKey(64, "value");
        KeyedUnarchiver unarchiver(archiver.finishEncoding());
        WsController controller;
        controller.initWithCoder(unarchiver);
        return controller;
    };
    EXPECT_EQ(readOlder(12345, -1).port(), keyboard);
    EXPECT_EQ(readOlder(12345, -1).value(), 8192);
    EXPECT_EQ(readOlder(-1, 7).port(), Port::none());
    EXPECT_EQ(readOlder(0, 7).value(), 64);
    // The port objects are local, so the global pointer has to be cleared before they are
    // destroyed. An ASSERT that left the test early would skip this line.
    WsMIDISetPorts(nullptr);
}
