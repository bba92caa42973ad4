// Parses the input as a loop file, whose first bytes say of which format.
#include "kxloopmanagement/loop/Files/IFile.h"
#include "kxloopmanagement/loop/ReadLoopFile.h"
#include "kxloopmanagement/ztcore/CException.h"
#include "platform/testing/TemporaryFolder.h"

using namespace loop;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const TemporaryFolder folder;
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    const char* name = input.starts_with("RIFF") ? "loop.wav" : input.starts_with("c") ? "loop.caf" : "loop.aif";
    const auto path = folder.write(name, input);
    try {
        readLoopFile(path);
        const auto file = IFile::createFile(path);
        file->parser()->validate();
        file->parser()->parse(0xFFFF);
        file->parser()->setTargetSampleRate(22050);
        file->parser()->getTransients();
    } catch (const ztcore::CException&) {
        // a status, as it should be
    }
    return 0;
}
