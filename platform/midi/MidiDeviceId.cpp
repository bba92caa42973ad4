#include "platform/midi/MidiDeviceId.h"

#include <filesystem>
#include <fstream>
#include <optional>
#include <regex>

#include "platform/jack/JackClient.h"

namespace {

// ALSA numbers the clients of its sound cards from 16 on, four for each card. Those of programs begin at 128.
constexpr int firstClient = 16, clientsPerCard = 4, firstProgram = 128;

std::optional<int> numberIn(const std::string& text, const std::regex& pattern)
{
    std::smatch found;
    return std::regex_search(text, found, pattern) ? std::optional(std::stoi(found[1])) : std::nullopt;
}

std::optional<int> alsaClient(const JackPeer& peer)
{
    static const std::regex bridged(R"( \[(\d{1,4})\] \((?:capture|playback))");   // a2jmidid
    static const std::regex path(R"(^alsa:seq:.*:client_(\d{1,4}):)");             // PipeWire
    static const std::regex rawMidi(R"(^alsa_pcm:(?:in|out)-hw-(\d{1,3})-\d+-)");  // jackd: the number of the card
    if (const auto client = numberIn(peer.name, bridged))
        return client;
    for (const auto& alias : peer.aliases) {
        if (const auto client = numberIn(alias, path))
            return client;
        if (const auto card = numberIn(alias, rawMidi))
            return firstClient + *card * clientsPerCard;
    }
    return std::nullopt;
}

std::string firstLine(const std::filesystem::path& file)
{
    std::string line;
    std::getline(std::ifstream(file), line);
    return line;
}

// `device` is a path such as "/sys/devices/pci0000:00/0000:00:14.0/usb1/1-2/1-2:1.0".
MidiDeviceId describe(const std::filesystem::path& device)
{
    // The numbers of USB buses can change when the computer starts.
    static const std::regex usb(R"(/([^/]+)/usb\d+/(?:.*/)?\d+-([\d.]+)/[^/]+$)");
    std::smatch socket;
    const auto path = device.string();
    if (!std::regex_search(path, socket, usb))
        return {{}, path.substr(path.find("/devices/") + 1)};
    return {firstLine(device.parent_path() / "serial"), "usb-" + socket[1].str() + "-" + socket[2].str()};
}

}  // namespace

MidiDeviceId midiDeviceId(const JackPeer& peer, const std::string& system)
{
    if (const auto client = alsaClient(peer); client && *client >= firstClient && *client < firstProgram) {
        const auto card = "card" + std::to_string((*client - firstClient) / clientsPerCard);
        std::error_code error;
        const auto device = std::filesystem::canonical(system + "/class/sound/" + card + "/device", error);
        return error ? MidiDeviceId {{}, "client " + std::to_string(*client)} : describe(device);
    }
    // Newer versions of PipeWire can name the socket in the port's name.
    static const std::regex longName(R"( at (usb-[\w:.-]*\w)[,-] \w+ speed)");
    std::smatch socket;
    return std::regex_search(peer.name, socket, longName) ? MidiDeviceId {{}, socket[1]} : MidiDeviceId();
}
