// Finds the screen controls that a message drives, including assignments to any port, any channel and whole keyboards.
// Rebuilt for each change of an assignment and immutable, so that the MIDI thread can read it.
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "corvina/Source/Mappings/WsController.h"
#include "platform/model/values/Key.h"

class WsAssignmentTable {
public:
    struct Assignment {
        WsControllerKey controller;
        Key identity;
    };

    explicit WsAssignmentTable(std::vector<Assignment> assignments) : m_assignments(std::move(assignments))
    {
        std::ranges::sort(m_assignments, {}, placeOf);
    }

    // Calls `take` with the identity of each screen control that `message` drives. Real-time safe.
    template <typename Take>
    void eachIdentityFor(const WsController& message, Take take) const
    {
        const auto key = message.key();
        eachAmong(place(key), key, take);
        if (message.type() == WsController::Note)
            eachAmong({true, 0}, key, take);
    }

private:
    // Assignments to whole keyboards come last.
    using Place = std::pair<bool, int32_t>;
    static Place place(const WsControllerKey& key) { return {key.isKeyboardRange, key.controllerID}; }
    static Place placeOf(const Assignment& assignment) { return place(assignment.controller); }

    template <typename Take>
    void eachAmong(Place where, const WsControllerKey& message, Take& take) const
    {
        for (const auto& [controller, identity] : std::ranges::equal_range(m_assignments, where, {}, placeOf)) {
            const bool isPort = controller.port == message.port || controller.port == WsMIDIPortReference::all();
            if (isPort && (controller.channelID == message.channelID || controller.channelID == 0))
                take(identity);
        }
    }

    std::vector<Assignment> m_assignments;
};
