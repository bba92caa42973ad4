/*
 * Checks how a JACK peer's name and aliases become a readable port name and a shorter model name.
 * One test compares a table of peers, as different bridges present them, with the expected
 * results; the other calls the same function from an exit handler in a child process.
 */
#include "platform/midi/MidiPortName.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/jack/JackClient.h"

TEST(MidiPortName, namesTheDeviceWhateverBridgeBroughtIt)
{
    // In each row the expected port name comes before the expected model. The device is put in
    // front only where the port's own part does not begin with it: "Launchkey" and "LKMK3 In" give
    // "Launchkey LKMK3 In", but "Keystation 49 MIDI 1" stays as it is.
    const struct {
        JackPeer peer;
        MidiPortName name;
    } cases[] = {
        {{.name = "a2j:Keystation 49 [20] (capture): Keystation 49 MIDI 1"}, {"Keystation 49 MIDI 1", "Keystation 49"}},
        {{.name = "a2j:Launchkey [28] (playback): LKMK3 In"}, {"Launchkey LKMK3 In", "Launchkey"}},
        {{.name = "Midi-Bridge:Keystation 49:(capture_0) Keystation 49 MIDI 1"},
            {"Keystation 49 MIDI 1", "Keystation 49"}},
        {{.name = "system:midi_capture_3", .aliases = {"alsa_pcm:Keystation-49/midi_capture_1"}},
            {"Keystation-49", "Keystation-49"}},
        {{.name = "system:midi_playback_4", .aliases = {"alsa_pcm:MIDISPORT/midi_playback_2"}},
            {"MIDISPORT 2", "MIDISPORT 2"}},
        {{.name = "system:midi_capture_1", .aliases = {"alsa_pcm:in-hw-1-0-0-USB-Keyboard"}},
            {"USB-Keyboard", "USB-Keyboard"}},
        {{.name = "system:midi_capture_1"}, {"midi_capture_1", "midi_capture_1"}},
        {{.name = "arpeggiator:out"}, {"arpeggiator out", "arpeggiator"}},
        // PipeWire's numbers, and its longer names
        {{.name = "Twin-102:out", .aliases = {"Twin:out"}}, {"Twin out", "Twin"}},
        {{.name = "MX-49:out", .aliases = {"MX-49:out"}}, {"MX-49 out", "MX-49"}},
        {{.name = "Midi-Bridge:Keys 49:(capture_0) Keys 49 MIDI 1-87",
             .aliases = {"alsa:seq:default:client_24:capture_0", "Keys 49:Keys 49 MIDI 1"}},
            {"Keys 49 MIDI 1", "Keys 49"}},
        {{.name = "Midi-Bridge:Maker Keys 49 at usb-0000:00:14.0-2- full speed:(capture_0) Keys 49 MIDI 1"},
            {"Keys 49 MIDI 1", "Keys 49"}},
        {{.name = "Midi-Bridge:Maker Pads at usb-0000:00:14.0-2- full speed:(playback_1) PD Out",
             .aliases = {"Pads:PD Out"}},
            {"Pads PD Out", "Pads"}},
        {{.name = "Midi-Bridge:Keys 49 MIDI 1 (capture)-87",
             .aliases = {"alsa:seq:default:client_24:capture_0", "Keys 49:Keys 49 MIDI 1"}},
            {"Keys 49 MIDI 1", "Keys 49"}},
        {{.name = "Midi-Bridge:PadsPD Out (playback)", .aliases = {"Pads:PD Out"}}, {"Pads PD Out", "Pads"}},
    };
    for (const auto& [peer, name] : cases) {
        EXPECT_EQ(midiPortName(peer).name, name.name) << peer.name;
        EXPECT_EQ(midiPortName(peer).model, name.model) << peer.name;
    }
}

// JACK's watcher may be at it when the program ends, as at the end of the desktop's session.
TEST(MidiPortName, canBeMadeWhileTheProgramEnds)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // so that nobody has made a name before
    // Static, because std::atexit() takes a plain function, so the lambda cannot capture. It is
    // made before the handler is registered and is therefore destroyed after the handler has run.
    static const JackPeer peer {.name = "Twin-102:out", .aliases = {"Twin:out"}};
    // Exit handlers and static destructors run in reverse order, so whatever the first
    // midiPortName() call creates is gone when the handler calls it again. The child ends with 0
    // for a name, 1 for an empty one, and 2 only if the handler does not end it.
    EXPECT_EXIT(
        {
            std::atexit([] { std::_Exit(midiPortName(peer).name.empty() ? 1 : 0); });  // after what is made from now on
            (void)midiPortName(peer);
            std::exit(2);
        },
        testing::ExitedWithCode(0), "");
}
