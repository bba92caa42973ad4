// Looks into index files, and writes them as hard as it can.
//     loopindex print FILE             one line for each record, and its keywords
//     loopindex write FILE COUNT       a new index with made-up records, which change while they are read
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <thread>

#include "kxloopmanagement/loop/CIndexFile.h"
#include "kxloopmanagement/loop/DfFileIndexInfo.h"
#include "kxloopmanagement/ztcore/CException.h"

using namespace loop;

namespace {

void print(const CIndexFile& file)
{
    const auto header = file.header();
    std::printf("%.*s\tstate %u\t%u records\t%u keywords\n", int(header.rootDirectory.view().size()),
        header.rootDirectory.c_str(), unsigned(header.state), header.recordCount, header.keywordCount);
    // Stays in scope for the whole loop, as the records come from it.
    const CIndexFile::Reading index(file);
    for (const auto& record : index.records()) {
        const auto& info = record->additionalFileInfo;
        std::printf("%d\t%s\t%g\t%d/%d\t%d\t%d\t%d", record->fileID, record->fileName.c_str(), double(info.tempo),
            record->timeSignature.topNumber, record->timeSignature.bottomNumber, info.rootNote, int(record->keyType),
            info.numberOfBeats);
        // The keywords come last because their number varies. The precision ends the output at the
        // keyword's own size, so no terminating zero is needed.
        for (const auto keyword : DfFileIndexInfo(record, false).allKeywords())
            std::printf("\t%.*s", int(keyword.size()), keyword.data());
        std::printf("\n");
    }
}

// Everything follows from the number, so the same number always gives the same record. Number 7 is
// a Strings loop in 4/4 with tempo 67, root note 55 and the descriptor Dry.
CFileIndexInfo madeUpRecord(int number)
{
    static constexpr std::string_view instruments[] = {"Bass", "Drums", "Guitars", "Strings"};
    CFileIndexInfo record;
    record.timeAdded = number;
    record.timeSignature = {int16_t(2 + number % 5), 4};
    record.additionalFileInfo = {.tempo = float(60 + number % 120), .rootNote = 48 + number % 12, .numberOfBeats = 8};
    record.instrumentKeyword = SearchKey(instruments[number % 4]);
    // Exactly one of the two, never both or neither: writeAndRead relies on this when it adds up
    // the results.
    record.descriptorKeywords[0] = SearchKey(number % 2 ? "Dry" : "Processed");
    record.descriptorCount = 1;
    record.fileName.assign("/loops/" + std::to_string(number) + ".aif");
    return record;
}

// Mixes additions, replacements and deletions to keep the index changing. The number of a record
// also serves as its ID, which takes a new index that counts from 1.
void write(CIndexFile& file, int count)
{
    const auto keywordsOf = [](const CFileIndexInfo& record) {
        return std::vector {record.instrumentKeyword, record.descriptorKeywords[0]};
    };
    for (int number = 1; number <= count; ++number) {
        const auto record = madeUpRecord(number);
        file.addRecord(record, keywordsOf(record));
        // Rewrites a record from the middle of those written so far. At 20, record 10 turns from
        // Processed into a copy of the made-up record 21, which is Dry, so its keywords must
        // change along with it.
        if (number % 10 == 0) {
            const auto changed = madeUpRecord(number + 1);
            file.replaceRecord(number / 2, changed, keywordsOf(changed));
        }
        if (number % 7 == 0)
            file.setRecordDeleted(number, true);
    }
    file.setState(IndexState::Complete);
    file.flush();
}

// Counts while another thread writes. Each record must be whole at any time.
void writeAndRead(CIndexFile& file, int count)
{
    std::atomic<bool> done = false;
    std::thread writer([&] {
        write(file, count);
        done = true;
    });
    size_t readings = 0;
    // The pause is in the loop's last part, so the Reading of the body is already destroyed while
    // this thread sleeps. If the writer is done at once, there may be no reading at all.
    for (; !done; std::this_thread::sleep_for(std::chrono::microseconds(100))) {
        // Both counts must come from one Reading, or records added in between would look like
        // errors. A new one for each round sees the writer's progress.
        const CIndexFile::Reading index(file);
        size_t found = 0;
        for (const char* descriptor : {"Dry", "Processed"})
            found += index.filesWithKeyword(SearchKey(descriptor)).size();
        // As a record has one of the two descriptors, the sums must agree. A record whose keywords
        // do not fit its state would be missing or counted twice.
        if (found != index.records().size()) {
            std::fprintf(stderr, "%zu of %zu records were found\n", found, index.records().size());
            // Leaves without any cleanup, because the writer is still running. Returning would
            // destroy a joinable thread, which calls std::terminate.
            std::_Exit(EXIT_FAILURE);
        }
        ++readings;
    }
    // The writer uses file, count and done by reference, so it has to end before this function
    // does.
    writer.join();
    std::fprintf(stderr, "Read %zu times meanwhile.\n", readings);
}

}  // namespace

int main(int count, char** arguments)
{
    // Stays empty with fewer than two arguments, which leads to the usage text below.
    const std::string_view command = count > 2 ? arguments[1] : "";
    // The pointer that open or create returns is a temporary that lives until the whole call is
    // over. A COUNT that is not a number becomes 0 and gives an index without records.
    try {
        if (command == "print" && count == 3)
            print(*CIndexFile::open(arguments[2]));
        else if (command == "write" && count == 4)
            writeAndRead(*CIndexFile::create(arguments[2], "/loops"), std::atoi(arguments[3]));
        else {
            std::fprintf(stderr, "loopindex print FILE | loopindex write FILE COUNT\n");
            return EXIT_FAILURE;
        }
    } catch (const ztcore::CException& problem) {
        std::fprintf(stderr, "%s\n", problem.what());
        return EXIT_FAILURE;
    }
}
