#include "platform/midi/MidiPortName.h"

#include <algorithm>
#include <array>
#include <regex>
#include <string_view>

#include "platform/jack/JackClient.h"

namespace {

// Clients that stand for the hardware. The names of their ports begin with that of the device.
constexpr std::array<std::string_view, 5> bridges {"system", "alsa_pcm", "alsa_midi", "a2j", "Midi-Bridge"};

// Takes out what bridges add: the direction, and numbers that change when a device is plugged in again.
std::string withoutAdditions(std::string text)
{
    static const std::regex sequencerClient(R"( \[\d+\])");
    static const std::regex direction(R"( ?\((capture|playback)(_\d+)?\))");
    static const std::regex hardwareAddress(R"(^(in|out)-hw-\d+-\d+-\d+-)");
    static const std::regex firstPort(R"(/midi_(capture|playback)_1$)");
    static const std::regex furtherPort(R"(/midi_(capture|playback)_(\d+)$)");
    text = std::regex_replace(text, sequencerClient, "");
    text = std::regex_replace(text, direction, "");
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

}  // namespace

MidiPortName midiPortName(const JackPeer& peer)
{
    const bool isNumbered = peer.name.starts_with("system:") && !peer.aliases.empty();
    auto [owner, port] = splitAtColon(isNumbered ? peer.aliases.front() : peer.name);
    if (std::find(bridges.begin(), bridges.end(), owner) != bridges.end())
        std::tie(owner, port) = splitAtColon(withoutAdditions(port));
    if (port.empty() || port.starts_with(owner))
        return {port.empty() ? owner : port, owner};
    return {owner + " " + port, owner};
}
