#include "platform/jack/HardwareId.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <optional>
#include <regex>

#include "platform/jack/JackClient.h"

namespace {

namespace fs = std::filesystem;

// ALSA numbers the clients of its sound cards from 16 on, four for each card. Those of programs begin at 128.
constexpr int firstClient = 16, clientsPerCard = 4, firstProgram = 128;

std::optional<std::string> partOf(const std::string& text, const std::regex& pattern)
{
    std::smatch found;
    return std::regex_search(text, found, pattern) ? std::optional(found[1].str()) : std::nullopt;
}

std::string firstLine(const fs::path& file)
{
    std::string line;
    std::getline(std::ifstream(file), line);
    return line;
}

// The patterns are never destroyed: JACK's watcher can still use them while the program ends.
std::optional<int> alsaClient(const JackPeer& peer)
{
    static const auto& bridged = *new std::regex(R"( \[(\d{1,4})\] \((?:capture|playback))");  // a2jmidid
    static const auto& path = *new std::regex(R"(^alsa:seq:.*:client_(\d{1,4}):)");            // PipeWire
    static const auto& rawMidi =
        *new std::regex(R"(^alsa_pcm:(?:in|out)-hw-(\d{1,3})-\d+-)");  // jackd: the number of the card
    if (const auto client = partOf(peer.name, bridged))
        return std::stoi(*client);
    for (const auto& alias : peer.aliases) {
        if (const auto client = partOf(alias, path))
            return std::stoi(*client);
        if (const auto card = partOf(alias, rawMidi))
            return firstClient + std::stoi(*card) * clientsPerCard;
    }
    return std::nullopt;
}

// The sound card of PipeWire's audio ports: its number, or its name such as "USB".
std::optional<std::string> audioCard(const JackPeer& peer)
{
    static const auto& path = *new std::regex(R"(^alsa:(?:pcm|acp):([^:]+):)");
    for (const auto& alias : peer.aliases) {
        if (auto card = partOf(alias, path))
            return card;
    }
    return std::nullopt;
}

struct Card {
    std::string fallback;  // tells the card if the kernel does not describe it
    fs::path device;       // such as "/sys/devices/pci0000:00/0000:00:14.0/usb1/1-2/1-2:1.0", or empty
};

std::optional<Card> cardOf(const JackPeer& peer, const std::string& system)
{
    const fs::path cards = system + "/class/sound";
    const auto deviceOf = [](const fs::path& card) {
        std::error_code error;
        auto device = fs::canonical(card / "device", error);
        return error ? fs::path() : device;
    };
    if (const auto client = alsaClient(peer)) {
        if (*client < firstClient || *client >= firstProgram)
            return std::nullopt;
        const auto number = std::to_string((*client - firstClient) / clientsPerCard);
        return Card {"client " + std::to_string(*client), deviceOf(cards / ("card" + number))};
    }
    const auto name = audioCard(peer);
    if (!name)
        return std::nullopt;
    if (std::ranges::all_of(*name, [](char letter) { return letter >= '0' && letter <= '9'; }))
        return Card {"card " + *name, deviceOf(cards / ("card" + *name))};
    std::error_code error;
    for (const auto& card : fs::directory_iterator(cards, error)) {
        if (firstLine(card.path() / "id") == *name)
            return Card {"card " + *name, deviceOf(card.path())};
    }
    return Card {"card " + *name, {}};
}

HardwareId describe(const fs::path& device)
{
    // The numbers of USB buses can change when the computer starts.
    static const auto& usb = *new std::regex(R"(/([^/]+)/usb\d+/(?:.*/)?\d+-([\d.]+)/[^/]+$)");
    std::smatch socket;
    const auto path = device.string();
    if (!std::regex_search(path, socket, usb))
        return {{}, path.substr(path.find("/devices/") + 1)};
    return {firstLine(device.parent_path() / "serial"), "usb-" + socket[1].str() + "-" + socket[2].str()};
}

}  // namespace

bool HardwareId::isSameAs(const HardwareId& other) const
{
    if (!serialNumber.empty() && !other.serialNumber.empty())
        return serialNumber == other.serialNumber;
    return !location.empty() && location == other.location;
}

HardwareId hardwareId(const JackPeer& peer, const std::string& system)
{
    if (const auto card = cardOf(peer, system))
        return card->device.empty() ? HardwareId {{}, card->fallback} : describe(card->device);
    // Newer versions of PipeWire can name the socket in the port's name.
    static const auto& longName = *new std::regex(R"( at (usb-[\w:.-]*\w)[,-] \w+ speed)");
    return {{}, partOf(peer.name, longName).value_or("")};
}

bool isPortOfProgram(const JackPeer& peer) { return alsaClient(peer).value_or(0) >= firstProgram; }

std::string hardwareModel(const JackPeer& peer, const std::string& system)
{
    const auto card = cardOf(peer, system);
    if (!card || card->device.empty())
        return {};
    const auto maker = firstLine(card->device.parent_path() / "idVendor");
    return maker.empty() ? std::string() : maker + ":" + firstLine(card->device.parent_path() / "idProduct");
}
