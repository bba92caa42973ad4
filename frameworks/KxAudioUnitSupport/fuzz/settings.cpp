// Reads the input as stored settings of a plug-in. The target adds the checksum.
#include <cstdlib>

#include "frameworks/KxAudioUnitSupport/Settings.h"
#include "frameworks/KxCore/core/Checksum.h"
#include "platform/base/Bytes.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    ByteWriter sealed;
    sealed.writeBytes({data, size});
    sealed.write<uint32_t>(checksumOf({data, size}));
    const auto settings = lv2::readSettings(sealed.data());
    if (settings && !lv2::readSettings(lv2::writeSettings(*settings)))
        std::abort();
    return 0;
}
