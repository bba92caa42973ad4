// Opens the input as an index file, searches it, changes it, and reads back what it has written.
#include "kxloopmanagement/loop/CIndexFile.h"
#include "kxloopmanagement/loop/DfFileIndexInfo.h"
#include "kxloopmanagement/ztcore/CException.h"
#include "platform/base/Log.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Goes from the keywords to their files and on to the records, so references inside the index get
// followed. The sum stands for the whole contents when two openings are compared.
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
    // Made once for all inputs, each of which overwrites the same file.
    static const TemporaryFolder folder;
    const LogCapture quiet;
    const auto path = folder.write("index", {reinterpret_cast<const char*>(data), size});
    try {
        size_t before = 0;
        {
            // The block ends the life of this object before the file is opened again below, so the
            // second search sees what was stored.
            const auto file = loop::CIndexFile::open(path);
            if (file->header().version != loop::CIndexFileHeader::kVersion)
                return 0;
            // A damaged index is emptied first, so the changes below are tried on such inputs too.
            if (file->state() == loop::IndexState::Damaged)
                file->clear();
            file->addRecord({}, std::vector {loop::SearchKey("Drums")});
            // The input's length decides: an odd one marks the record as deleted, an even one
            // clears the mark.
            file->setRecordDeleted(1, size % 2);
            before = search(*file);
        }
        if (search(*loop::CIndexFile::open(path)) != before)
            std::abort();
    } catch (const ztcore::CException&) {
        // too short for a header
    }
    return 0;
}
