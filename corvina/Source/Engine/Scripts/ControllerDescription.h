// What a controller's script says about the controller; the functions of ControllerInfo.h read it. Immutable.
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
    std::optional<bool> passesThrough;  // if empty, the user's setting decides
    bool ignoresNotes = false;

    const Item* itemFor(const WsController& controller) const;
};
using ControllerDescriptions = std::vector<std::shared_ptr<const ControllerDescription>>;

// The descriptions of all connected controllers. Not real-time safe.
void setControllerDescriptions(ControllerDescriptions descriptions);
// The description of the controller at an input, or null.
std::shared_ptr<const ControllerDescription> controllerDescriptionOf(WsMIDIPortReference input);
