// Names MIDI channels, and makes menus for choosing one. A channel is a number from 1 to 16, 0 for all, or -1 for none;
// menus use it as the item's tag. Main thread only.
//
//     popUp->setMenu(WsMIDISourceController::makeMIDIInputChannelMenuForPort(port, setChannel));
//     WsMIDISourceController::updateMIDIChannelForPopUpSelectedTag(*popUp, channel);
#pragma once

#include <QCoreApplication>
#include <memory>

#include "corvina/Source/UI/Menus/MenuItems.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "platform/midi/WsMIDIPortReference.h"

class WsPopUpButton;

class WsMIDISourceController {
    Q_DECLARE_TR_FUNCTIONS(WsMIDISourceController)

public:
    // The port's own name for the channel if it has one, else "Channel 7" or, abbreviated, "Chan 12".
    static QString nameForMIDIChannelAbbreviatePort(int channel, bool abbreviated, WsMIDIPortReference port);

    // Channels 1 to 16.
    static std::unique_ptr<WsRadioMenu> makeMIDIOutputChannelMenuForPort(
        WsMIDIPortReference port, const MenuAction& action)
    {
        return menuFromChannel(1, port, action);
    }
    // All channels, then 1 to 16.
    static std::unique_ptr<WsRadioMenu> makeMIDIInputChannelMenuForPort(
        WsMIDIPortReference port, const MenuAction& action)
    {
        return menuFromChannel(0, port, action);
    }

    // Selects the channel in a button with one of these menus; channel 1 if the menu does not contain it.
    static void updateMIDIChannelForPopUpSelectedTag(WsPopUpButton& popUp, int tag);

    // ---- Offered: Corvina does not call these ----

    // Unassigned, all channels, then 1 to 16.
    static std::unique_ptr<WsRadioMenu> makeMIDIAssignmentChannelMenuForPort(
        WsMIDIPortReference port, const MenuAction& action)
    {
        return menuFromChannel(-1, port, action);
    }

private:
    static std::unique_ptr<WsRadioMenu> menuFromChannel(
        int first, WsMIDIPortReference port, const MenuAction& action);
};
