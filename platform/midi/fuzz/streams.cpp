// Parses the input as what comes from a MIDI port. Each event is a whole message, which gives the same event.
#include <cstdlib>

#include "platform/midi/MidiMessage.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    MidiParser parser;
    for (size_t i = 0; i < size; ++i) {
        const auto event = parser.add(data[i]);
        if (!event)
            continue;
        std::array<uint8_t, 3> room {};
        const auto message = messageFromEvent(*event, room);
        std::array<uint8_t, 3> roomAgain {};
        const auto again = eventFromMessage(message);
        if (message.empty() || messageFromEvent(again, roomAgain).size() != message.size())
            std::abort();
    }
    return 0;
}
