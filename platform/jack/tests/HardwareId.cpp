/*
 * Builds a small imitation of /sys with one USB sound card and checks that differently named ports
 * lead to the same device. Then it checks how two identities are compared.
 */
#include "platform/jack/HardwareId.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "platform/jack/JackClient.h"
#include "platform/testing/TemporaryFolder.h"

TEST(HardwareId, knowsADeviceByItsMidiAndAudioPortsWhateverTheirNames)
{
    const TemporaryFolder folder;
    const auto usb = folder.path() / "devices/pci0000:00/0000:00:14.0/usb1/1-4/1-4.2";
    // The ports name this card in different ways: "USB" is its id, "acp:2" and "hw-2" contain its
    // number. ALSA numbers the sequencer clients of cards from 16 on, four for each card, so [24]
    // is card 2 as well.
    const auto card = folder.path() / "class/sound/card2";
    std::filesystem::create_directories(usb / "1-4.2:1.0");
    std::filesystem::create_directories(card);
    std::filesystem::create_symlink(usb / "1-4.2:1.0", card / "device");
    std::ofstream(usb / "serial") << "Y7\n";
    std::ofstream(usb / "idVendor") << "1235\n";
    std::ofstream(usb / "idProduct") << "8210\n";
    std::ofstream(card / "id") << "USB\n";

    const JackPeer ports[] {
        {.name = "Scarf 2 Analog Stereo:playback_FL", .aliases = {"alsa:pcm:USB:front:0:playback:playback_0"}},
        {.name = "Scarf 2 Pro:capture_AUX0", .aliases = {"alsa:acp:2:1:capture:capture_0"}},
        {.name = "a2j:Scarf 2 [24] (capture): Scarf 2 MIDI 1"},
        {.name = "system:midi_capture_1", .aliases = {"alsa_pcm:in-hw-2-0-0-Scarf-2"}},
    };
    for (const auto& port : ports) {
        EXPECT_EQ(hardwareId(port, folder.path()), (HardwareId {"Y7", "usb-0000:00:14.0-4.2"})) << port.name;
        EXPECT_EQ(hardwareModel(port, folder.path()), "1235:8210") << port.name;
    }
    // Without the folder, what the port's alias says of the card is left.
    EXPECT_EQ(hardwareId(ports[0], "/nowhere").location, "card USB");
    EXPECT_TRUE(hardwareId({.name = "Player:out", .aliases = {"Player:out"}}, folder.path()).isEmpty());
}

TEST(HardwareId, comparesSerialNumbersBeforeSockets)
{
    const HardwareId device {"Y7", "usb-1"};
    EXPECT_TRUE(device.isSameAs({"Y7", "usb-2"}));
    // Two different serial numbers decide, even at the same socket. The socket counts if one
    // number is missing, as in the next line.
    EXPECT_FALSE(device.isSameAs({"Y8", "usb-1"}));
    EXPECT_TRUE(device.isSameAs({"", "usb-1"}));
    EXPECT_FALSE(HardwareId().isSameAs({}));
    EXPECT_FALSE((HardwareId {"Y7", ""}).isSameAs({})) << "a program";
}
