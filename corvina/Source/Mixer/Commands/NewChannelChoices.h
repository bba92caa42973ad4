// The initial settings of new channel strips, as chosen by the user in the New Channel Strip sheet. They are remembered
// for later strips and for the next run. Main thread only.
//
// Tags are those of the mixer's menus: see WsMixerViewController.
#pragma once

#include <optional>

#include "corvina/Source/Mixer/Models/WsChannelType.h"

class ConcertDocument;

struct NewChannelChoices {
    static NewChannelChoices remembered();
    // `outputCount` is the number of the device's outputs. Older versions of the program expect the tags of buses after
    // those of the outputs.
    void remember(int outputCount) const;

    // The types in the sheet, with their numbers in the settings.
    enum Selection { Audio = 0, Instrument = 1, ExternalInstrument = 2, Aux = 3 };
    static WsChannelType channelTypeForNewChannelType(int selection);
    WsChannelType type() const { return channelTypeForNewChannelType(selection); }

    int count = 1;
    int selection = Audio;

    // The format and the input of a type.
    struct Input {
        int numChannels = 2;
        std::optional<int> tag;  // empty until the user has chosen
    };
    Input audioInput {1, {}};
    Input externalInstrumentInput;
    Input auxInput;
    // Null for a type without an input.
    Input* inputOfType(WsChannelType type);
    const Input* inputOfType(WsChannelType type) const { return const_cast<NewChannelChoices*>(this)->inputOfType(type); }
    // For an aux without a choice of its own, the bus of the last audio channel.
    int inputTagOfType(WsChannelType type) const;

    int outputTag = 0;
    // The same input and output, or the first ones if the device has no such socket. The choice itself is kept, as the
    // next device may have it again.
    int availableInputTagOfType(WsChannelType type) const;
    int availableOutputTag(const ConcertDocument& document) const;

    int keyboardIndex = 0;  // -1 for none
    // Remembered apart: an instrument that only gets MIDI clock has none, but the next sound needs one.
    int externalInstrumentKeyboardIndex = 0;
    // The same keyboard, or the first one if the layout has no such keyboard.
    int availableKeyboardIndexOfType(WsChannelType type, const ConcertDocument& document) const;
    int MIDIOutputPortTag = -1;
    int MIDIOutputChannel = 1;
};
