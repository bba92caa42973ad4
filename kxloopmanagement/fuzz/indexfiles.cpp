// Opens the input as an index file, searches it, changes it, and reads back what it has written.
#include <filesystem>
#include <fstream>
#include <string>
#include <unistd.h>

#include "kxloopmanagement/loop/CIndexFile.h"
#include "kxloopmanagement/loop/DfFileIndexInfo.h"
#include "kxloopmanagement/ztcore/CException.h"
#include "platform/base/Log.h"

namespace {

struct Scratch {
    ~Scratch() { std::filesystem::remove(file); }
    std::string file = "/dev/shm/corvina-fuzz-index-" + std::to_string(getpid());
};

size_t search(const loop::CIndexFile& file)
{
    const loop::CIndexFile::Reading index(file);
    size_t length = 0;
    for (const auto& [keyword, files] : index.keywords())
        for (const auto fileID : index.filesWithKeyword(keyword))
            length += loop::DfFileIndexInfo(index.record(int32_t(fileID)), false).iconName().size();
    return length + index.records().size();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const Scratch scratch;
    const LogCapture quiet;
    std::ofstream(scratch.file, std::ios::binary) << std::string(data, data + size);
    try {
        size_t before = 0;
        {
            const auto file = loop::CIndexFile::open(scratch.file);
            if (file->header().version != loop::CIndexFileHeader::kVersion)
                return 0;
            if (file->state() == loop::IndexState::Damaged)
                file->clear();
            file->addRecord({}, std::vector {loop::SearchKey("Drums")});
            file->setRecordDeleted(1, size % 2);
            before = search(*file);
        }
        if (search(*loop::CIndexFile::open(scratch.file)) != before)
            std::abort();
    } catch (const ztcore::CException&) {
        // too short for a header
    }
    return 0;
}
