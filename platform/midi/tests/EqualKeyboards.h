// A test with several keyboards of one model on a JACK server. Only their USB sockets and serial numbers tell them
// apart.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <string>

#include "platform/jack/JackClient.h"
#include "platform/midi/MidiPorts.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/TemporaryFolder.h"

inline namespace platform_tests {

// What the kernel tells of sound cards, and the ports that a bridge makes of them.
class EqualKeyboards : public testing::Test {
protected:
    EqualKeyboards() { std::filesystem::create_directories(sys / "class/sound"); }

    // Card 1 is client 20, card 2 is client 24, and so on.
    void plug(int card, const std::string& socket, const std::string& serialNumber = {})
    {
        const auto device = sys / "devices/pci0000:00/0000:00:14.0/usb1" / ("1-" + socket);
        std::filesystem::create_directories(device / ("1-" + socket + ":1.0"));
        if (!serialNumber.empty())
            std::ofstream(device / "serial") << serialNumber << "\n";
        const auto place = sys / "class/sound" / ("card" + std::to_string(card));
        std::filesystem::create_directories(place);
        std::filesystem::create_symlink(device / ("1-" + socket + ":1.0"), place / "device");
        const auto name = "Keys [" + std::to_string(16 + 4 * card) + "] (capture): Keys MIDI 1";
        m_plugged[card] = m_bridge.addPort(name, JackPortKind::MidiOutput);
    }
    void unplug(int card)
    {
        m_plugged.erase(card);
        std::filesystem::remove_all(sys / "class/sound" / ("card" + std::to_string(card)));
    }

    // The sockets of the ports that are online, by the names of the ports.
    static std::map<std::string, std::string> places(const MidiPorts& midi)
    {
        std::map<std::string, std::string> found;
        for (const auto& port : midi.ports())
            if (port.isOnline && port.device == "Keys MIDI 1")
                found[port.name] = port.location.substr(port.location.rfind('-') + 1);
        return found;
    }

    const TemporaryFolder folder;
    const std::filesystem::path sys = folder.path();
    JackServer server;

private:
    JackClient m_bridge {"a2j", server.name()};
    std::map<int, std::shared_ptr<JackPort>> m_plugged;
};

}  // namespace platform_tests
