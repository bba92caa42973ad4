// Reads the input as the preset of a transform graph, and asks the graph.
#include "corvina/Source/Mixer/Models/TransformGraph.h"
#include "corvina/fuzz/Application.h"
#include "platform/base/Log.h"
#include "platform/model/archives/Coder.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    startApplication();
    const LogCapture quiet;
    try {
        const auto graph = unarchivedGraph({reinterpret_cast<const char*>(data), qsizetype(size)});
        unarchivedGraph(archivedGraph(graph));
    } catch (const ArchiveError&) {
        // a message, as it should be
    }
    return 0;
}
