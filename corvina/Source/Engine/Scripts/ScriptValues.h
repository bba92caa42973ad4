// Checks and converts what controller scripts return, which is untrusted input.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "corvina/Source/Engine/Scripts/ControllerDescription.h"

// A port as scripts know it: see WsMIDIGetPortReference().
qlonglong scriptNumberOf(WsMIDIPortReference port);

// Reads a list of MIDI messages, each a list of bytes. Returns nullopt and sets `error` if it is anything else.
std::optional<std::vector<std::vector<uint8_t>>> messagesFromScript(const QVariant& value, QString& error);

// Reads the description of the controller at that port. Returns null and sets `error` if it is invalid.
std::shared_ptr<const ControllerDescription> descriptionFromScript(
    const QVariant& value, WsMIDIPortReference input, QString& error);
