// Loads the input as a sampler instrument, has its samples loaded, as far as they lie inside the file, and saves it.
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "platform/base/Log.h"
#include "platform/testing/TemporaryFolder.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const TemporaryFolder folder;
    const LogCapture quiet;
    const CFileRef file(folder.write("a.ovt", {reinterpret_cast<const char*>(data), size}).c_str());
    const CFileRef other((folder.path() / "b.ovt").c_str());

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
