// Reads the input as a MIDI file. What is read can be written, and read again with as many messages.
#include <cstdlib>

#include "platform/midi/MidiFile.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const auto file = readMidiFile({data, size});
    if (!file || file->devices.empty())
        return 0;
    MidiFileWriter writer(file->devices);
    for (const auto& message : file->messages)
        writer.add(message.track, message.time, message.bytes);
    const auto again = readMidiFile(writer.data());
    if (!again || again->messages.size() != file->messages.size())
        std::abort();
    return 0;
}
