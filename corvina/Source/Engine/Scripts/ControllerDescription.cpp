/*
 * Holds the descriptions of the connected controllers and answers questions from them.
 * setControllerDescriptions() replaces the whole list at once, and each query fetches the list
 * once and works on what it got. Queries for a single control first find the description by its
 * input port, then the item in it.
 */
#include "corvina/Source/Engine/Scripts/ControllerDescription.h"

#include <algorithm>

#include "corvina/Source/Engine/Scripts/ControllerInfo.h"
#include "platform/model/values/Guarded.h"

namespace {

Guarded<ControllerDescriptions>& descriptions()
{
    static Guarded<ControllerDescriptions> all;
    return all;
}

}  // namespace

// Compares only number and channel, not type or port; the first match counts. The result points
// into `items`, so callers must hold the description while they use it.
const ControllerDescription::Item* ControllerDescription::itemFor(const WsController& controller) const
{
    const auto item = std::ranges::find_if(items, [&](const Item& each) {
        return each.controller.controllerID() == controller.controllerID()
            && each.controller.channelID() == controller.channelID();
    });
    return item == items.end() ? nullptr : &*item;
}

void setControllerDescriptions(ControllerDescriptions all) { descriptions() = std::move(all); }

std::shared_ptr<const ControllerDescription> controllerDescriptionOf(WsMIDIPortReference input)
{
    const auto all = descriptions().get();
    const auto found = std::ranges::find(all, input, [](const auto& each) { return each->input; });
    return found == all.end() ? nullptr : *found;
}

int32_t WsMIDIScriptedInputState() { return descriptions().get().empty() ? 0 : 1; }

std::optional<QVariantMap> WsMIDIPortControllerInfo(WsMIDIPortReference port, int32_t index)
{
    const auto all = descriptions().get();
    for (const auto& each : all) {
        // The index is counted down only at matching ports, as `&&` skips it for others. With
        // all(), index 1 passes over the first controller and returns the second.
        if ((port == WsMIDIPortReference::all() || port == each->input) && index-- == 0)
            return each->info;
    }
    return {};
}

int32_t WsMIDIFindScriptItemForController(
    const WsController& controller, int32_t* steps, int32_t* minValue, int32_t* maxValue)
{
    const auto description = controllerDescriptionOf(controller.port());
    const auto* item = description ? description->itemFor(controller) : nullptr;
    if (!item)
        return WsController::Invalid;
    *steps = item->steps;
    *minValue = item->minValue;
    *maxValue = item->maxValue;
    return item->controller.type();
}

// Searches the script of `inputPort`, whereas WsMIDIFindScriptItemForController() goes by the
// controller's own port.
WsMIDIPortReference WsMIDIScriptOutputPortForController(WsMIDIPortReference inputPort, const WsController& controller)
{
    const auto description = controllerDescriptionOf(inputPort);
    const auto* item = description ? description->itemFor(controller) : nullptr;
    return item ? item->output : WsMIDIPortReference::none();
}

bool WsMIDIPortIgnoresNotes(WsMIDIPortReference port)
{
    const auto description = controllerDescriptionOf(port);
    return description && description->ignoresNotes;
}
