// Reads the input as copied patches and sets, with their channels and mappings.
#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Patchlist/Models/WsKeyedUnarchiver.h"
#include "corvina/Source/Patchlist/Models/WsUnarchiverDelegate.h"
#include "corvina/fuzz/Application.h"
#include "platform/base/Log.h"
#include "platform/model/fuzz/PropertyListMutator.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    startApplication();
    const LogCapture quiet;
    static auto* const document = new WsDocument;
    try {
        WsUnarchiverDelegate delegate(document, WsUnarchiverDelegate::CopyNodes);
        WsKeyedUnarchiver unarchiver({reinterpret_cast<const char*>(data), qsizetype(size)});
        unarchiver.setDelegate(&delegate);
        WsAbstractNode::decodeNodesWithCoder(unarchiver);
    } catch (const ArchiveError&) {
        // a message, as it should be
    }
    return 0;
}
