// What a controller's script says about it, in the form that WsMIDIScripts.h answers from. Nobody changes it once it is
// made.
#pragma once

#include <QVariantMap>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "corvina/Source/Mappings/WsController.h"
#include "platform/midi/WsMIDIPortReference.h"

struct ControllerDescription {
    struct Item {
        WsController controller;
        QString label;
        WsMIDIPortReference output = WsMIDIPortReference::none();
        int32_t steps = 128;
        int32_t minValue = 0;
        int32_t maxValue = 127;
    };

    WsMIDIPortReference input;
    QVariantMap info;  // see WsMIDIPortControllerInfo()
    std::vector<Item> items;
    std::optional<bool> passesThrough;  // else the user's setting holds
    bool ignoresNotes = false;

    const Item* itemFor(const WsController& controller) const;
};
using ControllerDescriptions = std::vector<std::shared_ptr<const ControllerDescription>>;

// Those of the controllers that are connected just now. From any thread but those that play.
void setControllerDescriptions(ControllerDescriptions descriptions);
// That of the controller at an input, or null.
std::shared_ptr<const ControllerDescription> controllerDescriptionOf(WsMIDIPortReference input);
