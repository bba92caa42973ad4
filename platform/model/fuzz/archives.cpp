// Reads the input as an archive. What is read can be archived, and that can be read.
#include "platform/base/Log.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const LogCapture quiet;
    QVariant value;
    try {
        value = KeyedUnarchiver::unarchivedObject({reinterpret_cast<const char*>(data), qsizetype(size)});
    } catch (const ArchiveError&) {
        return 0;
    }
    KeyedUnarchiver::unarchivedObject(KeyedArchiver::archivedData(value));
    return 0;
}
