// Loads the input as a sampler instrument, has its samples loaded, as far as they lie inside the file, and saves it.
#include <filesystem>
#include <fstream>

#include <unistd.h>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Sampler/CSamplerInst.h"
#include "platform/base/Log.h"

namespace {

struct Scratch {
    Scratch() { std::filesystem::create_directory(folder); }
    ~Scratch() { std::filesystem::remove_all(folder); }
    std::filesystem::path folder = "/dev/shm/corvina-instruments-" + std::to_string(getpid());
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const Scratch scratch;
    const LogCapture quiet;
    const auto path = scratch.folder / "a.ovt";
    std::ofstream(path, std::ios::binary) << std::string(data, data + size);
    const CFileRef file(path.c_str());
    const CFileRef other((scratch.folder / "b.ovt").c_str());

    CMDPelionInterface::SetMDalertCB([](EMsgID message, auto&&...) { return message == kMsgInstrumentTooNew; });
    CSamplerInst instrument(false);
    instrument.Load(file);
    instrument.IncRefCount(false);
    for (const auto& zone : instrument.all<CSamplerZone>())
        zone.CopyDescription();
    instrument.DecRefCount();
    instrument.Save(&other);
    return 0;
}
