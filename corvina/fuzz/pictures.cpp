// Decodes the input as an image file of the user's.
#include "corvina/Source/Workspace/Standard/Render/Texture/DecodePicture.h"
#include "corvina/fuzz/Application.h"
#include "platform/base/Log.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    startApplication();
    const LogCapture quiet;
    const auto picture = decodePicture({reinterpret_cast<const char*>(data), qsizetype(size)});
    if (!picture.isNull())
        picture.pixel(picture.width() - 1, picture.height() - 1);
    return 0;
}
