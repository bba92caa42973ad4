#include "platform/midi/MidiPortName.h"

#include <algorithm>
#include <array>
#include <optional>
#include <regex>
#include <string_view>
#include <tuple>
#include <utility>

#include "platform/jack/JackClient.h"

namespace {

// Clients that stand for the hardware. The names of their ports begin with that of the device.
constexpr std::array<std::string_view, 5> bridges {"system", "alsa_pcm", "alsa_midi", "a2j", "Midi-Bridge"};

// The patterns are never destroyed: JACK's watcher can still use them while the program ends.

// What the JACK server's own bridge adds to the name of a device.
std::string withoutAdditions(std::string text)
{
    static const auto& hardwareAddress = *new std::regex(R"(^(in|out)-hw-\d+-\d+-\d+-)");
    static const auto& firstPort = *new std::regex(R"(/midi_(capture|playback)_1$)");
    static const auto& furtherPort = *new std::regex(R"(/midi_(capture|playback)_(\d+)$)");
    text = std::regex_replace(text, hardwareAddress, "");
    text = std::regex_replace(text, firstPort, "");
    return std::regex_replace(text, furtherPort, " $2");
}

// Splits "before: after".
std::pair<std::string, std::string> splitAtColon(const std::string& text)
{
    const auto colon = text.find(':');
    if (colon == std::string::npos)
        return {text, {}};
    const auto after = text.find_first_not_of(' ', colon + 1);
    return {text.substr(0, colon), after == std::string::npos ? std::string() : text.substr(after)};
}

// PipeWire adds a new number to each second client or port of one name, as in "Twin-102:out". The alias has none.
std::string withoutNumber(const JackPeer& peer)
{
    static const auto& ofClient = *new std::regex(R"(^([^:]*)-\d+:)");
    static const auto& ofPort = *new std::regex(R"(-\d+$)");
    for (const auto& name : {std::regex_replace(peer.name, ofClient, "$1:"), std::regex_replace(peer.name, ofPort, "")})
        if (std::ranges::find(peer.aliases, name) != peer.aliases.end())
            return name;
    return peer.name;
}

// Bridges put the direction between the device and its port: "Keys [20] (capture): Keys MIDI 1" (a2jmidid) and
// "Keys:(capture_0) Keys MIDI 1" (PipeWire), where both names can have colons.
std::optional<std::pair<std::string, std::string>> splitAtDirection(const std::string& text)
{
    static const auto& direction =
        *new std::regex(R"(^(.*?)(?: \[\d+\])?[: ]\((?:capture|playback)(?:_\d+)?\):? ?(.*)$)");
    std::smatch parts;
    if (!std::regex_match(text, parts, direction))
        return std::nullopt;
    return std::pair(parts[1].str(), parts[2].str());
}

// Newer versions of PipeWire can use the long name of the sound card, with its maker and USB socket:
// "Maker Keys 49 at usb-0000:00:14.0-2- full speed" for "Keys 49".
std::string shortDevice(const std::string& device, const std::string& port)
{
    static const auto& socket = *new std::regex(R"( at usb-.*$)");
    const auto name = std::regex_replace(device, socket, "");
    if (name == device)
        return device;
    for (size_t word = 0; word != std::string::npos; word = name.find(' ', word + 1)) {
        const auto end = name.substr(word == 0 ? 0 : word + 1);
        if (port.starts_with(end))
            return end;
    }
    return name;
}

// PipeWire's alias for a port of the hardware is "device:port", without a number. Its name has the port after the
// direction, or in newer versions both before it, as in "Keys MIDI 1 (capture)".
std::optional<std::pair<std::string, std::string>> deviceInAlias(
    const JackPeer& peer, const std::string& beforeDirection, const std::string& afterDirection)
{
    for (const auto& alias : peer.aliases) {
        for (auto colon = alias.find(':'); colon != std::string::npos; colon = alias.find(':', colon + 1)) {
            const auto device = alias.substr(0, colon), port = alias.substr(colon + 1);
            const auto rest = afterDirection.starts_with(port) ? afterDirection.substr(port.size()) : "?";
            static const auto& number = *new std::regex(R"((-\d+)?)");
            if (!port.empty()
                && (std::regex_match(rest, number)
                    || beforeDirection == (port.starts_with(device) ? port : device + port)))
                return std::pair(device, port);
        }
    }
    return std::nullopt;
}

}  // namespace

MidiPortName midiPortName(const JackPeer& peer)
{
    const bool isNumbered = peer.name.starts_with("system:") && !peer.aliases.empty();
    auto [owner, port] = splitAtColon(isNumbered ? peer.aliases.front() : withoutNumber(peer));
    if (std::ranges::find(bridges, owner) != bridges.end()) {
        if (const auto parts = splitAtDirection(port)) {
            std::tie(owner, port) = deviceInAlias(peer, parts->first, parts->second).value_or(*parts);
            owner = shortDevice(owner, port);
        } else {
            std::tie(owner, port) = splitAtColon(withoutAdditions(port));
        }
    }
    if (port.empty() || port.starts_with(owner))
        return {port.empty() ? owner : port, owner};
    return {owner + " " + port, owner};
}
