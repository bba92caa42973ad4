// Reads the input as a mesh, and shoots at all of its objects.
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "platform/base/Log.h"
#include "platform/model/archives/PropertyList.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const LogCapture quiet;
    const auto contents = readPropertyList({reinterpret_cast<const char*>(data), qsizetype(size)}).toMap();
    WsGLMesh mesh("input", contents);
    for (const auto& name : contents["Groups"].toMap().keys())
        mesh.createObjectNamedUseForHitTesting(name.toStdString(), true);
    mesh.windowBounds([](const glPoint3f& corner) { return QPointF(corner.x, corner.y); });
    return 0;
}
