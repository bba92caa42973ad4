// A device that a script describes is given to the controls of a layout that asks for it.
#include <gmock/gmock.h>

#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/Scripts/ControllerDescription.h"
#include "corvina/Source/Mappings/WsPassThroughParameterMapping.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Workspace/Standard/Layout/DeviceAssignment.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "platform/testing/AlertAnswer.h"

namespace {

using testing::ElementsAre;

QVariantMap item(const QString& objectType, const QVariantList& midi, Port port, const QString& label = {})
{
    // Packs the port into one number, its type in the upper 32 bits and its index in the lower.
    // The cast to quint32 keeps a negative index from spilling into the type.
    const auto reference = qlonglong(port.type) << 32 | quint32(port.index);
    // Compares the whole status byte, so just 0x90 becomes a note; the keyboard with 0x92 in the
    // first test is passed as "Absolute".
    const bool isNote = midi.value(0).toInt() == 0x90;
    return {{"midiType", isNote ? "Note" : "Absolute"}, {"midi", midi}, {"inport", reference},
        {"outport", qlonglong(quint32(-1))}, {"objectType", objectType}, {"label", label}};
}

// Sets up a layout with a keyboard that asks for a device. Tests add controls with add(), describe
// a device at the lower port with plugIn(), and then start the assignment themselves.
class AutoAssignments : public WithTwoPorts, protected ConcertWithLayout {
protected:
    AutoAssignments()
    {
        select(patch);
        // This name is the request: once a device has given the keyboard another name, the next
        // assignment changes nothing.
        keyboard->setName("ASSIGN");
        assign(*keyboard, Port::all(), 0);
        manager.hardwareSetup()->setPluginIdentityForController(keyboard->identity(), rangeOf(Port::all(), 0));
        UserSettings::standard().setValue(false, "AutoPassThrough");
    }
    ~AutoAssignments() override
    {
        // The descriptions and the setting are shared by the whole program, so they are cleared
        // for the next test.
        setControllerDescriptions({});
        UserSettings::standard().remove("AutoPassThrough");
    }

    // Channels count from one, so a device sending 0x92 has its range on channel 3; the layout
    // itself begins with 0.
    static WsController rangeOf(Port port, int channel) { return {port, channel, 0, WsController::KeyboardRange}; }
    MixerControl add(const QString& type, double x, double y, int controller)
    {
        // Each control starts with a controller on all ports. That makes it visible later whether
        // the assignment replaced it, left it or took it away.
        const auto control = addMixerControl(stage(), type, {x, y, 12, 12});
        manager.hardwareSetup()->setPluginIdentityForController(
            control->identity(), WsController(Port::all(), 0, controller, WsController::Absolute));
        return control;
    }
    void plugIn(const QVariantList& items, const QVariantMap& more = {})
    {
        auto description = std::make_shared<ControllerDescription>();
        description->input = lower;
        description->info = more;
        // Written after the other properties are copied, so these items win over any in there.
        description->info["items"] = items;
        // Replaces the whole list, so a device from an earlier call is gone.
        setControllerDescriptions({description});
    }
    // The number of its controller on the device; none for one of another port.
    std::optional<int> controllerOf(const WsPluginFactory& control) const
    {
        const auto assigned = manager.hardwareSetup()->uncheckedControllerForPluginIdentity(control.identity());
        return assigned && assigned->port() == lower ? std::optional(assigned->controllerID()) : std::nullopt;
    }

    const std::shared_ptr<WsPKBPlugin> keyboard = addKeyboard({20, 60, 86, 20});
};

}  // namespace

// The knobs are made in reverse, so the order of their making can't give the right result. Heights
// grow upwards: the one at 10 is in the row below and comes last, though it is furthest to the
// right.
TEST_F(AutoAssignments, giveTheFirstControlsInReadingOrderToADevice)
{
    // The second one is a little higher than the first, but in the same row.
    const auto last = add("Round Knob", 60, 10, 23), second = add("Round Knob", 40, 30, 22),
               first = add("Round Knob", 20, 28, 21);
    endAction();
    // The two items with controller 99 have an unknown type or none. They must use up no knob, so
    // the second knob gets 71.
    plugIn({item("Keyboard", {0x92, 0, 0}, lower, "Travel Keys"), item("Knob", {0xB2, 70, 0}, lower),
        item("Unknown", {0xB2, 99, 0}, lower), item({}, {0xB2, 99, 0}, lower), item("Knob", {0xB2, 71, 0}, lower)});
    // Cleared here so that isDirty() below speaks of the assignment alone and not of the controls
    // added before.
    document.updateChangeCount(Document::ChangeKind::Cleared);
    document.autoDeviceAssignment();
    EXPECT_EQ(controllerOf(*first), 70);
    EXPECT_EQ(controllerOf(*second), 71);
    // Two knobs on the device serve the first two; the third loses the controller 23 it had.
    EXPECT_FALSE(manager.hardwareSetup()->uncheckedControllerForPluginIdentity(last->identity()));
    EXPECT_EQ(keyboard->name(), "Travel Keys");
    EXPECT_EQ(manager.hardwareSetup()->uncheckedControllerForPluginIdentity(keyboard->identity()), rangeOf(lower, 3));
    EXPECT_FALSE(document.isDirty()) << "there is nothing to take back or to save";

    plugIn({item("Knob", {0xB2, 75, 0}, lower)});
    document.autoDeviceAssignment();
    EXPECT_EQ(controllerOf(*first), 70) << "no keyboard asks any more";
}

TEST_F(AutoAssignments, letFurtherPadsFollowThoseOfTheDevice)
{
    // Pads keep their note less 256 as the controller number, so note 36 is 36 - 256 = -220.
    const auto first = add("Drum Pad", 20, 20, -256), second = add("Drum Pad", 40, 20, -255);
    plugIn({item("Drumpad", {0x90, 36, 0}, lower), item("Volume", {0xB0, 7, 0}, lower)});
    // The volume item goes to the fader that already has the volume controller, though the other
    // comes first in reading order. That one finds no match and loses its controller.
    const auto fader = add("Vertical Fader", 60, 20, 20), volume = add("Vertical Fader", 80, 20, midi::Volume);
    document.autoDeviceAssignment();
    EXPECT_EQ(controllerOf(*first), 36 - 256);
    const auto follower = manager.hardwareSetup()->uncheckedControllerForPluginIdentity(second->identity());
    // The device has one pad, on note 36. The second pad gets the next note instead of being left
    // without one.
    EXPECT_EQ(follower->noteNumber(), 37);
    EXPECT_EQ(controllerOf(*volume), midi::Volume);
    EXPECT_FALSE(manager.hardwareSetup()->uncheckedControllerForPluginIdentity(fader->identity()));
}

TEST_F(AutoAssignments, askForADeviceUntilOneComes)
{
    const auto knob = add("Round Knob", 20, 20, 21);
    {
        const AlertAnswer answer("OK");
        // The second call stays silent, so the list holds the message once.
        document.autoDeviceAssignment();
        document.autoDeviceAssignment();
        EXPECT_EQ(answer.messages(), QStringList("No MIDI device connected"));
    }

    // The alert goes by itself when a device is plugged in.
    WsDocument other;
    // The first document has already asked and would show no alert again. Another one with the
    // same layout asks anew.
    ASSERT_TRUE(other.workspaceManager()->loadData(manager.saveData()));
    const auto shown = [] { return QApplication::activeModalWidget() != nullptr; };
    // Must be set up before the call below, which does not return while the alert is open. The
    // timer fires inside the alert's own event loop and plugs the device in from there.
    QTimer::singleShot(0, [&] {
        EXPECT_TRUE(eventually(shown));
        plugIn({item("Knob", {0xB0, 70, 0}, lower)});
        document.autoDeviceAssignment();
    });
    other.autoDeviceAssignment();
    EXPECT_FALSE(shown());
    // This knob belongs to the first document, so it was assigned by the call inside the timer.
    EXPECT_EQ(controllerOf(*knob), 70);
}

TEST_F(AutoAssignments, tellWhichPresetTheDeviceNeeds)
{
    add("Round Knob", 20, 20, 21);
    // The items could be assigned as before; it is the name of the preset that brings up the
    // message.
    plugIn(
        {item("Knob", {0xB0, 70, 0}, lower)}, {{"preset_name", "Stage"}, {"manufacturer", "Wren"}, {"model", "K49"}});
    const AlertAnswer answer("OK");
    document.autoDeviceAssignment();
    EXPECT_EQ(answer.messages(), QStringList("Creating MIDI keyboard assignments"));
}

TEST_F(AutoAssignments, doNotInterruptAPerformance)
{
    WsDocumentController documents;
    document.showWindows();
    documents.setCurrentDocument(&document);
    auto& window = *document.mainWindowController();
    // Collects the messages that are visible and not modal, as a modal one would hold up the
    // performer.
    const auto messages = [&] {
        QStringList shown;
        for (const auto* message : window.window()->findChildren<QMessageBox*>())
            if (message->isVisible() && !message->isModal())
                shown.append(message->text());
        return shown;
    };
    add("Round Knob", 20, 20, 21);
    // Full screen is where a performance is assumed, so the call below must neither wait for an
    // answer nor leave the window in a mode for editing.
    window.setWindowMode(WsWindowMode::FullScreen);
    document.autoDeviceAssignment();  // returns at once
    EXPECT_EQ(window.windowMode(), WsWindowMode::Perform);
    EXPECT_EQ(messages(), QStringList("No MIDI device connected"));
    plugIn({item("Knob", {0xB0, 70, 0}, lower)}, {{"preset_name", "Stage"}});
    document.autoDeviceAssignment();
    // The list has one entry, so the message about the missing device has gone when the new one
    // appears.
    EXPECT_EQ(messages(), QStringList("Creating MIDI keyboard assignments"));
}
