// Reads the input as a reply of Remotehost about a plug-in or bundle, and as the cache of such replies. The target adds
// the cache's checksum.
#include "frameworks/KxAudioUnitSupport/PlugInScanner.h"
#include "frameworks/KxCore/core/Checksum.h"

using namespace lv2;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    ByteReader forPlugIn({data, size});
    if (const auto plugIn = readPlugIn(forPlugIn)) {
        plugIn->kind();
        plugIn->obstacle();
    }
    ByteReader forContents({data, size});
    readBundleContents(forContents);

    ByteWriter sealed;
    sealed.writeBytes({data, size});
    sealed.write<uint32_t>(checksumOf({data, size}));
    writeCache(readCache(sealed.data()));
    return 0;
}
