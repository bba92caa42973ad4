/*
 * Turns channel numbers into texts and menus. The menu makers in the header differ just in the
 * first number they hand to the shared loop, which names an item for the port and tags it with its
 * channel. The pop-up update later finds the item by that tag.
 */
#include "corvina/Source/Mixer/Views/WsMIDISourceController.h"

#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/UI/Menus/WsPopUpButton.h"

QString WsMIDISourceController::nameForMIDIChannelAbbreviatePort(
    int channel, bool abbreviated, WsMIDIPortReference port)
{
    if (const auto own = WsMIDIChannelNameForPort(port, channel); !own.isNull())
        return own;
    if (channel == -1)
        return tr("None");
    if (channel == 0)
        return abbreviated ? tr("Chan 1-16") : tr("Channel 1-16");
    // Names with a single digit are short enough.
    return (abbreviated && channel > 9 ? tr("Chan %1") : tr("Channel %1")).arg(channel);
}

std::unique_ptr<WsRadioMenu> WsMIDISourceController::menuFromChannel(
    int first, WsMIDIPortReference port, const MenuAction& action)
{
    auto menu = std::make_unique<WsRadioMenu>(tr("MIDI Channel"));
    for (int channel = first; channel <= 16; ++channel) {
        // The naming method would call -1 "None", or whatever the port calls it, so a menu that
        // starts at -1 names this item itself.
        const auto name = channel < 0 ? tr("Unassigned") : nameForMIDIChannelAbbreviatePort(channel, false, port);
        addMenuItem(*menu, name, channel, action);
    }
    return menu;
}

void WsMIDISourceController::updateMIDIChannelForPopUpSelectedTag(WsPopUpButton& popUp, int tag)
{
    if (!popUp.menu())
        return;
    auto* item = menuItemWithTag(*popUp.menu(), tag);
    // For example, tag 0 in a menu that starts at 1 selects channel 1.
    popUp.selectItem(item ? item : menuItemWithTag(*popUp.menu(), 1));
}
