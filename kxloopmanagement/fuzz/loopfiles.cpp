// Parses the input as a loop file, whose first bytes say of which format.
#include <filesystem>
#include <fstream>

#include <unistd.h>

#include "kxloopmanagement/loop/Files/IFile.h"
#include "kxloopmanagement/loop/ReadLoopFile.h"
#include "kxloopmanagement/ztcore/CException.h"

using namespace loop;

namespace {

struct Scratch {
    Scratch() { std::filesystem::create_directory(folder); }
    ~Scratch() { std::filesystem::remove_all(folder); }
    std::filesystem::path folder = "/dev/shm/corvina-loops-" + std::to_string(getpid());
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const Scratch scratch;
    const std::string input(data, data + size);
    const std::string path = scratch.folder
        / (input.starts_with("RIFF")     ? "loop.wav"
                : input.starts_with("c") ? "loop.caf"
                                         : "loop.aif");
    std::ofstream(path, std::ios::binary) << input;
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
