// Reads the input as the layout of a concert. What is read can be written, and read again.
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Workspace/Standard/Layout/LayoutArchive.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "corvina/fuzz/Application.h"
#include "platform/base/Log.h"
#include "platform/model/fuzz/PropertyListMutator.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    startApplication();
    const LogCapture quiet;
    static auto* const document = new WsDocument;
    auto& manager = *document->workspaceManager();
    QString error;
    const auto layout = readLayoutArchive({reinterpret_cast<const char*>(data), qsizetype(size)}, manager, &error);
    if (layout) {
        convertToStandardResolution(*layout);
        readLayoutArchive(writeLayoutArchive(*layout), manager, &error);
    }
    return 0;
}
