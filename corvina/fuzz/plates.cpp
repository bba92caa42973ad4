// Reads the input as the description of a plate, whose package has a picture, and asks the plate for all it has.
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureChain.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"
#include "corvina/fuzz/Application.h"
#include "platform/base/Log.h"
#include "platform/model/fuzz/PropertyListMutator.h"
#include "platform/testing/TemporaryFolder.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    startApplication();
    const LogCapture quiet;
    static const TemporaryFolder folder;
    static const auto package = QString::fromStdString(folder.path() / "Plate.rbx");
    // The description is replaced for each input, but the picture below is written once, by the
    // initializer of a static. Both are in the folder before the plate is constructed.
    folder.write("Plate.rbx/Description", {reinterpret_cast<const char*>(data), size});
    [[maybe_unused]] static const bool hasPicture = [] {
        // The size agrees with the 8x4 in the file's name.
        QImage picture(8, 4, QImage::Format_ARGB32);
        picture.fill(Qt::gray);
        return picture.save(package + "/Plate8x4.png");
    }();
    const WsGLTextureChain plate(package);
    plate.textureBounds();
    plate.marginBounds();
    plate.borderDict();
    // Each input takes a key of its own and gives it up at the end, so that textures held under it
    // do not accumulate over the inputs.
    const auto context = WsGLNewContextKey();
    plate.textureForKey(context);
    WsGLAllocHelper::removeContextWithKey(context);
    return 0;
}
