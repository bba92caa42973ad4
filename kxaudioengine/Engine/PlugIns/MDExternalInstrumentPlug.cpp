/*
 * Plays one device input, or a pair of them, as the output of an instrument node. GetUsedIOStreams
 * supplies the streams that the input control selects, and Process copies the node's device inputs
 * to its output with the input volume applied. Because the streams depend on the input control, a
 * change of it asks the engine to compile the routing again.
 */
#include "kxaudioengine/Engine/PlugIns/MDExternalInstrumentPlug.h"

#include <tuple>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/MD.h"
#include "platform/base/Bytes.h"

MDExternalInstrumentPlug::MDExternalInstrumentPlug()
    : MDBuiltInPlug("External Instrument", bytes::fourCC("ExI1"),
          { { kMidiDestination, 0 }, { kInput, 0 }, { kInputVolume, 24 } })
{
    controlCount = 5;
    isGenerator = 1;
}

std::span<const MDBuiltInPlug::Configuration> MDExternalInstrumentPlug::configurations() const
{
    static constexpr std::array<Configuration, 2> all { { { kBusUnknown, kBusMono }, { kBusUnknown, kBusStereo } } };
    return all;
}

Long MDExternalInstrumentPlug::PlugName(short size, char* name)
{
    // "External" needs nine bytes with its terminator, so it still fits whole where the long name
    // is not tried.
    if (size >= 11)
        return MDBuiltInPlug::PlugName(size, name);
    copyText("External", size, name);
    return 0;
}

Long MDExternalInstrumentPlug::PlugMenuName(short size, char* name) { return MDBuiltInPlug::PlugName(size, name); }

Long MDExternalInstrumentPlug::PlugInfo(short selector)
{
    return selector == kInfoIsInstrument ? 1 : MDBuiltInPlug::PlugInfo(selector);
}

MDBuiltInPlug::Control MDExternalInstrumentPlug::describe(short control) const
{
    switch (control) {
    case kMidiDestination: return { "MIDI Destination", GetMD() ? CMDPelionInterface::GetMidiDestMax() : 0, 0x41 };
    // Control 2 is an unnamed gap between the destination and the input. The constructor stores no
    // value for it.
    case 2: return { "", 0, 0x44 };
    case kInput: return { "Input", numChoices(kDrvNumInputs, outputChannels), 0x41 };
    case kInputVolume: return { "Input Volume", GetMD() ? 36 : 0, 0, " dB" };
    default: return {};
    }
}

std::string MDExternalInstrumentPlug::valueText(short control, Long value) const
{
    switch (control) {
    case kMidiDestination: return value > 0 ? CMDPelionInterface::MidiDestString(value) : "---";
    case kInput: return channelText(value, outputChannels);
    // The stored 24 stands for 0 dB, so the range from 0 to 36 covers -24 to +12 dB.
    case kInputVolume: return signedText(value - 24);
    default: return "---";
    }
}

void MDExternalInstrumentPlug::controlChanged(short control)
{
    if (MD* engine = GetMD(); engine && control == kInput)
        engine->CompileRouting(Compile::Later);
}

MDStream* const* MDExternalInstrumentPlug::GetUsedIOStreams()
{
    // The last two of the four entries stay null, as this plug-in sends nothing to device outputs.
    std::tie(m_deviceStreams[0], m_deviceStreams[1]) = deviceStreams(kInputStream, value(kInput), outputChannels);
    return m_deviceStreams.data();
}

void MDExternalInstrumentPlug::Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long,
                                       Long frames, Long, const float*, eProcessLevel)
{
    copyDeviceInputs(*inputs, *outputs, frames, {m_gain.of(value(kInputVolume) - 24)});
}
