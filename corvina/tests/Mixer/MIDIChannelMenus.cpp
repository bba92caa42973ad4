/*
 * These tests check how MIDI channels are named, offered in menus and selected in a pop-up button.
 * A channel is a number that also serves as the tag of its menu item: -1 for none, 0 for 1-16
 * together, and 1 to 16 for a single one. The menus differ only in the tag they begin with.
 */
#include <gtest/gtest.h>

#include "corvina/Source/Mixer/Views/WsMIDISourceController.h"
#include "corvina/Source/UI/Menus/WsPopUpButton.h"

namespace {

const auto port = WsMIDIPortReference::all();

TEST(MIDIChannelMenus, channelsHaveNames)
{
    struct Case {
        int channel;
        QString name;
        QString abbreviated;
    };
    // Only "Channel" before two digits or the whole span is shortened: 9 keeps its full name, 10
    // does not.
    const Case cases[] = {
        { -1, "None", "None" },
        { 0, "Channel 1-16", "Chan 1-16" },
        { 9, "Channel 9", "Channel 9" },
        { 10, "Channel 10", "Chan 10" },
        { 16, "Channel 16", "Chan 16" },
    };
    for (const auto& [channel, name, abbreviated] : cases) {
        EXPECT_EQ(WsMIDISourceController::nameForMIDIChannelAbbreviatePort(channel, false, port), name);
        EXPECT_EQ(WsMIDISourceController::nameForMIDIChannelAbbreviatePort(channel, true, port), abbreviated);
    }
}

TEST(MIDIChannelMenus, eachPurposeHasItsChannels)
{
    struct Case {
        std::unique_ptr<WsRadioMenu> (*make)(WsMIDIPortReference, const MenuAction&);
        QStringList firstTitles;
        int firstTag;
    };
    const Case cases[] = {
        { WsMIDISourceController::makeMIDIOutputChannelMenuForPort, { "Channel 1", "Channel 2" }, 1 },
        { WsMIDISourceController::makeMIDIInputChannelMenuForPort, { "Channel 1-16", "Channel 1" }, 0 },
        { WsMIDISourceController::makeMIDIAssignmentChannelMenuForPort, { "Unassigned", "Channel 1-16" }, -1 },
    };
    for (const auto& [make, firstTitles, firstTag] : cases) {
        // No item has this tag, so an item that does not call the action is noticed.
        int chosen = -100;
        const auto menu = make(port, [&](QAction* item) { chosen = item->data().toInt(); });
        const auto items = menu->items();
        // The tags run from firstTag to 16, which makes 16, 17 and 18 items for 1, 0 and -1.
        EXPECT_EQ(items.size(), 17 - firstTag);
        EXPECT_EQ((QStringList { items[0]->text(), items[1]->text() }), firstTitles);
        items.first()->trigger();
        EXPECT_EQ(chosen, firstTag);
        items.last()->trigger();
        EXPECT_EQ(chosen, 16);
    }
}

TEST(MIDIChannelMenus, aChannelThatIsNotOfferedBecomesChannel1)
{
    WsPopUpButton popUp;
    // The button has no menu yet; the call just has to return.
    WsMIDISourceController::updateMIDIChannelForPopUpSelectedTag(popUp, 1);
    popUp.setMenu(WsMIDISourceController::makeMIDIOutputChannelMenuForPort(port, {}));
    // 12 comes first, so that the button has to leave another channel when 0, which the output
    // menu lacks, turns into channel 1.
    for (const auto& [tag, title] : { std::pair(12, "Channel 12"), std::pair(0, "Channel 1") }) {
        WsMIDISourceController::updateMIDIChannelForPopUpSelectedTag(popUp, tag);
        EXPECT_EQ(popUp.text(), title);
    }
}

}  // namespace
