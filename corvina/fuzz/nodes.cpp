// Reads the input as copied patches and sets, with their channels and mappings.
#include "corvina/Source/Models/Archives/WsKeyedUnarchiver.h"
#include "corvina/Source/Models/Archives/WsUnarchiverDelegate.h"
#include "corvina/fuzz/TriedConcert.h"
#include "platform/base/Log.h"
#include "platform/model/fuzz/PropertyListMutator.h"

// An ArchiveError from the decoding ends in tryOut(), which also undoes the nodes that were added
// before it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    startApplication();
    const LogCapture quiet;
    static auto& concert = *new TriedConcert;
    concert.tryOut([&] {
        // The unarchiver is given a pointer to the delegate. Declared first, the delegate is
        // destroyed last and outlives it.
        WsUnarchiverDelegate delegate(&concert.document, WsUnarchiverDelegate::CopyNodes);
        WsKeyedUnarchiver unarchiver({reinterpret_cast<const char*>(data), qsizetype(size)});
        unarchiver.setDelegate(&delegate);
        WsAbstractNode::decodeNodesWithCoder(unarchiver);
    });
    return 0;
}
