// Gives the input to a sampler and to a plug-in that stands for several channels as their settings.
#include "kxaudioengine/Engine/PlugIns/MDMultiMonoPlug.h"
#include "kxaudioengine/Sampler/MDSampler.h"
#include "platform/base/Log.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const LogCapture quiet;
    MultiMonoSettingInfo info;
    if (MultiMonoSettingGetInfo(&info, data, Long(size)) && (info.offset < 0 || size_t(info.offset + info.size) > size))
        std::abort();

    MDSampler sampler(0, 0);
    sampler.SetIO(0, 2, -1);
    if (sampler.SetSettings(data, Long(size), 0) == 0) {
        std::array<uint8_t, 1000> settings;
        sampler.GetSettings(settings.data());
        if (sampler.SetSettings(settings.data(), Long(settings.size()), 0) != 0)
            std::abort();
    }
    return 0;
}
