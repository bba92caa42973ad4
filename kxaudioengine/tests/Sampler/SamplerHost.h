// A host for tests of instruments: instrument list, preferences, and received messages.
#pragma once

#include <memory>
#include <vector>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Instrument/SamplerInstList.h"
#include "kxaudioengine/Sampler/MDSamplerPrefs.h"
#include "kxfiles/Source/CAudioFileIO.h"
#include "platform/testing/TemporaryFolder.h"

// Stands in for the application while a test runs. SamplerHost registers itself, its instrument
// list and a recorder of alerts through the static setters of CMDPelionInterface, so code under
// test finds them without being handed a host. Its destructor sets all three back to null, so one
// host at a time can serve. writeSound and addSample then make the files and instruments that
// tests load, usually in that order.
inline namespace engine_tests {

class SamplerHost : public MDSamplerPrefs {
public:
    SamplerHost()
    {
        CMDPelionInterface::SetMDSamplerPrefs(this);
        CMDPelionInterface::SetMDSamplerInstManager(&instruments);
        // Only the text arguments are kept, after the number of the message: "13 C3.wav".
        // Arguments of other types are dropped.
        CMDPelionInterface::SetMDalertCB([this](EMsgID message, auto&&... arguments) {
            messages.push_back(std::to_string(message));
            for (const MessageArgument& argument : { arguments... }) {
                if (const auto* text = std::get_if<std::string>(&argument))
                    messages.back() += " " + *text;
            }
            return answer;
        });
    }
    ~SamplerHost() override
    {
        // The interface was given pointers into this object, and the callback holds this: left
        // there, they would outlive the host.
        CMDPelionInterface::SetMDSamplerPrefs(nullptr);
        CMDPelionInterface::SetMDSamplerInstManager(nullptr);
        CMDPelionInterface::SetMDalertCB(nullptr);
    }

    Long KeepSamplesAsFloat() override { return asFloats; }
    Long IsDiskStreamingEnabled() override { return streams; }
    Long GetRootKeySource() override { return rootKeySource; }
    Long GetRootKeyNamePosition() override { return namePosition; }

    Long asFloats = 1;
    Long streams = 0;
    Long rootKeySource = 0;
    Long namePosition = 0;
    // Returned for each alert; tests set it before the call that asks.
    int answer = 0;
    std::vector<std::string> messages;  // message number and arguments
    SamplerInstList instruments;
};

// Writes a sound file with the given interleaved samples.
inline CFileRef writeSound(const std::filesystem::path& path, const std::vector<float>& samples, int bits = 16,
                           uint32_t type = bytes::fourCC("WAVE"), TAudioBusFormat format = kBusMono)
{
    // In frames: 600 values in 5.1 make 100.
    const Long length = Long(samples.size()) / channelCount(format);
    std::filesystem::create_directories(path.parent_path());
    const CFileRef file(path.c_str());
    CAudioFileIO io;
    io.CreateAndOpen(file, length, format, bits, 44100, type);
    io.Write(samples.data(), 0, length);
    io.Close();
    return file;
}

// Adds the sample and a zone that plays the whole sample.
inline CSamplerZone& addSample(CSamplerInst& instrument, const CFileRef& file)
{
    auto* sample = instrument.AddObject(std::make_unique<CSamplerFile>(&file));
    auto* zone = instrument.AddObject(std::make_unique<CSamplerZone>(instrument.GetNextIndex(kSamplerZone)));
    zone->file = sample;
    // Fills the zone from the file, its key and loop included, so the zone needs its sample first.
    sample->SearchInstrument(zone->data, true, true);
    return *zone;
}

}  // namespace engine_tests
