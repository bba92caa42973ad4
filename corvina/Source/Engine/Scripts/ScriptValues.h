// What controller scripts return, checked: they are outside input.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "corvina/Source/Engine/Scripts/ControllerDescription.h"

// A port as scripts know it: see WsMIDIGetPortReference().
qlonglong scriptNumberOf(WsMIDIPortReference port);

// A list of whole MIDI messages, each a list of bytes. None, with the reason, when it is something else.
std::optional<std::vector<std::vector<uint8_t>>> messagesFromScript(const QVariant& value, QString& error);

// The description of the controller at that port. Null, with the reason, when something is wrong in it.
std::shared_ptr<const ControllerDescription> descriptionFromScript(
    const QVariant& value, WsMIDIPortReference input, QString& error);
