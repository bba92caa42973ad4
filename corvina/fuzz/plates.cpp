// Reads the input as the description of a plate, whose package has a picture, and asks the plate for all it has.
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureChain.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"
#include "corvina/fuzz/Application.h"
#include "platform/base/Log.h"
#include "platform/model/fuzz/DamagedPropertyList.h"

namespace {

struct Package {
    Package()
    {
        std::filesystem::create_directory(path);
        QImage picture(8, 4, QImage::Format_ARGB32);
        picture.fill(Qt::gray);
        picture.save(QString::fromStdString(path / "Plate8x4.png"));
    }
    ~Package() { std::filesystem::remove_all(path); }
    std::filesystem::path path = "/dev/shm/corvina-plate-" + std::to_string(getpid()) + ".rbx";
};

}  // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t mostBytes, unsigned seed)
{
    return mutatePropertyList(data, size, mostBytes, seed);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    startApplication();
    const LogCapture quiet;
    static const Package package;
    std::ofstream(package.path / "Description", std::ios::binary)
        .write(reinterpret_cast<const char*>(data), long(size));
    const WsGLTextureChain plate(QString::fromStdString(package.path));
    plate.textureBounds();
    plate.marginBounds();
    plate.borderDict();
    const auto context = WsGLNewContextKey();
    plate.textureForKey(context);
    WsGLAllocHelper::removeContextWithKey(context);
    return 0;
}
