/*
 * Checks the search index file: its layout in bytes, its recovery after crashes, full disks and
 * damage, and its use by several threads, programs and users. A file is a header of 1064 bytes,
 * records of 1464 bytes and a table of keywords with 40 bytes per entry. A change marks the file
 * on disk as unfinished at once, and a later flush or close writes the table and the good state.
 * Many tests therefore open the same path a second time, to see what another program would find
 * while the first object is still open.
 */
#include <atomic>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

#include "kxloopmanagement/loop/CIndexFile.h"
#include "kxloopmanagement/ztcore/CException.h"
#include "platform/base/Bytes.h"
#include "platform/base/ReadFile.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/FileSizeLimit.h"
#include "platform/testing/TemporaryFolder.h"

using namespace loop;

namespace {

// Leaves fileID alone, as addRecord gives out the numbers. The keywords in the record are not what
// the table is made from: that gets the list passed beside the record, so "Part" cannot be found
// in the files made here.
CFileIndexInfo recordOf(const std::string& fileName, std::string_view instrument = "Drums")
{
    CFileIndexInfo record;
    record.timeAdded = 1700000000;
    record.timeSignature = {6, 8};
    record.keyType = KeyType::Minor;
    record.additionalFileInfo = {-1.0f, 57, 12, 1, 0, 1};
    record.instrumentKeyword = instrument;
    record.descriptorCount = 2;
    record.descriptorKeywords[0] = SearchKey("Dry");
    record.descriptorKeywords[1] = SearchKey("Part");
    record.fileName.assign(fileName);
    record.contentFileType = ContentFileType::Midi;
    return record;
}

class IndexFiles : public testing::Test {
protected:
    std::string path() const { return folder.path() / "Search Index 1.txt"; }

    // A file with the records 1 to 3, closed whole.
    void makeFile() const
    {
        // The object has to be gone before a test looks at the bytes, since closing it writes the
        // keyword table and the final state. Three records with two keywords each give six table
        // entries.
        const auto file = CIndexFile::create(path(), "/loops");
        for (const char* name : {"/loops/a.wav", "/loops/b.wav", "/loops/c.wav"})
            file->addRecord(recordOf(name), std::vector<SearchKey> {{"Drums"}, {"Dry"}});
        file->setState(IndexState::Complete);
    }

    void overwrite(size_t offset, const std::string& bytes) const
    {
        // Opened for reading as well, because opening for output alone would empty the file. The
        // stream closes on return, so the bytes are in place before the index is opened.
        std::fstream file(path(), std::ios::in | std::ios::out | std::ios::binary);
        file.seekp(std::streamoff(offset));
        file << bytes;
    }

    TemporaryFolder folder;
};

}  // namespace

TEST_F(IndexFiles, ReadBackWhatWasWritten)
{
    makeFile();
    const auto file = CIndexFile::open(path());
    EXPECT_EQ(file->state(), IndexState::Complete);
    EXPECT_EQ(file->rootDirectory(), "/loops");
    const CIndexFile::Reading index(*file);
    ASSERT_EQ(index.records().size(), 3u);
    const auto& record = *index.record(2);
    EXPECT_EQ(record.fileID, 2);
    EXPECT_EQ(record.fileName.view(), "/loops/b.wav");
    EXPECT_EQ(record.timeSignature, (TimeSignature {6, 8}));
    EXPECT_EQ(record.keyType, KeyType::Minor);
    EXPECT_EQ(record.additionalFileInfo, (AdditionalFileInfo {-1.0f, 57, 12, 1, 0, 1}));
    EXPECT_EQ(record.descriptors().size(), 2u);
    EXPECT_EQ(record.contentFileType, ContentFileType::Midi);
    EXPECT_EQ(index.filesWithKeyword(SearchKey("Drums")), (std::vector<uint32_t> {1, 2, 3}));
}

// The form that other programs read: every field at its place, big-endian.
TEST_F(IndexFiles, HaveTheirFieldsWhereOthersLookForThem)
{
    makeFile();
    const auto bytes = *readFile(path());
    // 1064 + 4392 + 240 = 5696 bytes.
    ASSERT_EQ(bytes.size(), 1064u + 3 * 1464 + 6 * 40);
    const auto number = [&](size_t at) { return bytes::loadBig<uint32_t>(&bytes[at]); };
    const auto text = [&](size_t at) { return std::string(reinterpret_cast<const char*>(&bytes[at])); };
    EXPECT_EQ(number(0), 2u);
    EXPECT_EQ(number(4), 0xABCDDCBAu);
    EXPECT_EQ(number(8), 1u);
    EXPECT_EQ(number(12), 1u);
    EXPECT_EQ(number(16), 3u);
    EXPECT_EQ(bytes::loadBig<uint64_t>(&bytes[24]), 1064u + 3 * 1464);
    EXPECT_EQ(number(32), 6u);
    EXPECT_EQ(text(36), "/loops");
    const size_t second = 1064 + 1464;
    EXPECT_EQ(number(second), 2u);
    EXPECT_EQ(bytes::loadBig<uint16_t>(&bytes[second + 10]), 8);
    EXPECT_EQ(bytes::loadBig<float>(&bytes[second + 16]), -1.0f);
    EXPECT_EQ(number(second + 24), 12u);
    EXPECT_EQ(text(second + 40), "Drums");
    EXPECT_EQ(number(second + 132), 2u);
    // Descriptors start at 136 and take 30 bytes each. Ten of them end at 436, where the file name
    // begins, which is why a count above 10 must not be believed.
    EXPECT_EQ(text(second + 136 + 30), "Part");
    EXPECT_EQ(text(second + 436), "/loops/b.wav");
    EXPECT_EQ(bytes::loadBig<uint16_t>(&bytes[second + 1462]), 1);
    const size_t table = 1064 + 3 * 1464;
    EXPECT_EQ(text(table + 4), "Drums");
    // Entries are grouped by keyword and not kept in the order they were added: the second entry
    // is "Drums" of file 2. In the order of adding it would be "Dry" of file 1.
    EXPECT_EQ(number(table + 40 + 36), 2u);
}

TEST_F(IndexFiles, AnEmptyOneGetsItsTableWithTheFirstFlush)
{
    const auto file = CIndexFile::create(path(), "/loops");
    // Right after creation there is a header and nothing more. The table has no place until a
    // flush sets its offset, here directly behind the header as there are no records.
    EXPECT_EQ(readFile(path())->size(), 1064u);
    file->flush();
    EXPECT_EQ(file->header().keywordTableOffset, 1064u);
    EXPECT_EQ(CIndexFile::open(path())->state(), IndexState::New);
}

TEST_F(IndexFiles, OneThatWasBeingChangedIsDamagedAndCanBeStartedOver)
{
    makeFile();
    {
        const auto file = CIndexFile::open(path());
        // The copy below has to be made while this object is open. Closing it would write the
        // table and the good state, and the copy would show no crash.
        file->addRecord(recordOf("/loops/d.wav"), {});
        std::filesystem::copy_file(path(), path() + ".crash");  // what a crash would leave
    }
    const auto file = CIndexFile::open(path() + ".crash");
    EXPECT_EQ(file->state(), IndexState::Damaged);
    EXPECT_FALSE(file->isSearched());
    EXPECT_TRUE(CIndexFile::Reading(*file).records().empty());
    // A flush must not turn a damaged file into a good one. That takes clear(), after which
    // records are numbered from 1 again.
    file->flush();
    EXPECT_EQ(CIndexFile::open(path() + ".crash")->state(), IndexState::Damaged);

    file->clear();
    file->addRecord(recordOf("/loops/e.wav"), {});
    file->setState(IndexState::Complete);
    file->flush();
    const auto again = CIndexFile::open(path() + ".crash");
    EXPECT_TRUE(again->isSearched());
    EXPECT_EQ(CIndexFile::Reading(*again).record(1)->fileName.view(), "/loops/e.wav");
}

TEST_F(IndexFiles, AreDamagedWhenTheyHaveLessThanTheySay)
{
    // Wrong numbers in the header make the whole file damaged. Wrong values within a record or a
    // table entry leave it complete, and the reader has to limit them. The 1028 letters run from
    // 436 to the record's end at 1464, so no zero ends the name.
    const struct {
        const char* what;
        size_t offset;
        std::string bytes;
        IndexState state;
    } cases[] = {
        {"too many records", 16, std::string("\x7f\xff\xff\xff", 4), IndexState::Damaged},
        {"a table beyond the end", 24, std::string("\x7f\0\0\0\0\0\0\0", 8), IndexState::Damaged},
        {"too many keywords", 32, std::string("\xff\xff\xff\xff", 4), IndexState::Damaged},
        {"a state that does not exist", 12, std::string("\0\0\0\x9", 4), IndexState::Damaged},
        {"a descriptor count that lies", 1064 + 132, std::string("\x7f\0\0\0", 4), IndexState::Complete},
        {"a name without its end", 1064 + 436, std::string(1028, 'x'), IndexState::Complete},
        {"a keyword of a record that does not exist", 1064 + 3 * 1464 + 36, std::string("\0\0\0\x7", 4),
            IndexState::Complete},
    };
    for (const auto& damage : cases) {
        SCOPED_TRACE(damage.what);
        std::filesystem::remove(path());
        makeFile();
        overwrite(damage.offset, damage.bytes);
        const auto file = CIndexFile::open(path());
        EXPECT_EQ(file->state(), damage.state);
        const CIndexFile::Reading index(*file);
        for (const auto& record : index.records()) {
            EXPECT_LE(record->descriptors().size(), 10u);
            EXPECT_LE(record->fileName.view().size(), 1024u);
        }
        // An entry that names record 7 of 3 has to be left out by keywords(), since record()
        // throws for a number that does not exist.
        for (const auto& [keyword, files] : index.keywords())
            for (const auto fileID : files)
                EXPECT_TRUE(index.record(int32_t(fileID)));
    }
}

// In an archive, a hole takes no room.
TEST_F(IndexFiles, AreDamagedWhenTheyAreAHoleThatFillsTheMemory)
{
    makeFile();
    constexpr auto numRecords = uint32_t(kMostRecords + 1);
    std::string bytes(4, '\0');
    bytes::storeBig(bytes.data(), numRecords);
    overwrite(16, bytes);
    // Makes the file as long as its number of records demands, so a comparison with the file's
    // length finds nothing wrong. The limit kMostRecords has to catch it.
    std::filesystem::resize_file(path(), uintmax_t(offsetOfRecord(int64_t(numRecords) + 1)));
    EXPECT_EQ(CIndexFile::open(path())->state(), IndexState::Damaged);

    std::filesystem::remove(path());
    makeFile();
    bytes::storeBig(bytes.data(), uint32_t(1) << 20);
    overwrite(32, bytes);
    // 1048576 entries of 40 bytes need 40 MiB, so here too the file is long enough for what it
    // claims.
    std::filesystem::resize_file(path(), uintmax_t(64) << 20);
    EXPECT_EQ(CIndexFile::open(path())->state(), IndexState::Damaged);
}

TEST_F(IndexFiles, ChangeARecordTogetherWithItsKeywords)
{
    makeFile();
    {
        const auto file = CIndexFile::open(path());
        file->replaceRecord(2, recordOf("/loops/b.wav", "Bass"), std::vector<SearchKey> {{"Bass"}});
        file->setRecordDeleted(3, true);
    }
    const auto file = CIndexFile::open(path());
    const CIndexFile::Reading index(*file);
    // Replacing a record takes its old keywords out of the table, so 2 is gone from "Drums".
    // Deleting one leaves its keywords in place and turns its fileID negative, so 3 is still
    // listed.
    EXPECT_EQ(index.filesWithKeyword(SearchKey("Drums")), (std::vector<uint32_t> {1, 3}));
    EXPECT_EQ(index.filesWithKeyword(SearchKey("Bass")), (std::vector<uint32_t> {2}));
    EXPECT_EQ(index.record(2)->instrumentKeyword.view(), "Bass");
    EXPECT_EQ(index.record(3)->fileID, -3);
    EXPECT_THROW(index.record(0), ztcore::CException);
    EXPECT_THROW(index.record(4), ztcore::CException);
}

TEST_F(IndexFiles, ThatMayOnlyBeReadAreSearchedAndStayAsTheyAre)
{
    makeFile();
    // The other user has to be able to get through the folder to the file, or opening would fail
    // for the wrong reason.
    std::filesystem::permissions(folder.path(), std::filesystem::perms(0755));
    std::filesystem::permissions(path(), std::filesystem::perms(0444));
    const auto before = readFile(path());
    {
        const AnotherUser user;  // root may write to every file
        // Declared after the user and so destroyed before it: whatever closing does is still done
        // with that user's rights.
        const auto file = CIndexFile::open(path());
        EXPECT_TRUE(file->isReadOnly());
        EXPECT_TRUE(file->isSearched());
        file->addRecord(recordOf("/loops/d.wav"), {});
    }
    EXPECT_EQ(readFile(path()), before);
}

// As another user could plant them in a folder that everybody writes to.
TEST_F(IndexFiles, AreNoWayToAPrivateFile)
{
    makeFile();
    const TemporaryFolder home;
    const auto secret = home.path() / "secret";
    // The private file is itself a good index, so a refusal comes from how the path leads to it
    // and not from its contents.
    std::filesystem::rename(path(), secret);
    std::filesystem::permissions(secret, std::filesystem::perms(0600));
    std::filesystem::permissions(folder.path(), std::filesystem::perms(0777));
    // Opening must also leave the private file's permissions as they are. Removing the path takes
    // away the link and not its target, and makes room for the next one.
    const auto expectRefusal = [&] {
        EXPECT_THROW(CIndexFile::open(path()), ztcore::CException);
        EXPECT_EQ(std::filesystem::status(secret).permissions(), std::filesystem::perms(0600));
        std::filesystem::remove(path());
    };
    std::filesystem::create_symlink(secret, path());
    expectRefusal();
    std::filesystem::create_hard_link(secret, path());
    expectRefusal();
    // A pipe without a writer can keep an opening program waiting, so this also shows that the
    // refusal comes at once.
    ASSERT_EQ(::mkfifo(path().c_str(), 0666), 0);
    expectRefusal();
}

TEST_F(IndexFiles, LeaveWhatSomebodyHasMovedThereClosedAndInPlace)
{
    std::filesystem::permissions(folder.path(), std::filesystem::perms(0777));
    // Longer than the header of 1064 bytes, so it is not refused for being too short.
    std::ofstream(path()) << std::string(2000, 'a');
    std::filesystem::permissions(path(), std::filesystem::perms(0600));
    EXPECT_THROW(CIndexFile::open(path()), ztcore::CException);
    EXPECT_EQ(std::filesystem::status(path()).permissions(), std::filesystem::perms(0600));
}

TEST_F(IndexFiles, AreNotMarkedGoodWhenTheDiskIsFull)
{
    makeFile();
    const auto file = CIndexFile::open(path());
    file->replaceRecord(2, recordOf("/loops/b.wav", "Bass"), std::vector<SearchKey> {{"Bass"}});
    {
        // The table begins at 5456 and writing stops at 5466, in the middle of its first entry.
        const FileSizeLimit limit(1064 + 3 * 1464 + 10);  // the records fit, their keywords do not
        EXPECT_THROW(file->flush(), ztcore::CException);
    }
    EXPECT_EQ(CIndexFile::open(path())->state(), IndexState::Damaged);
    // The failed flush must not lose the changes held in memory: the same object writes them once
    // there is room, and then the good state.
    file->flush();
    EXPECT_EQ(CIndexFile::open(path())->state(), IndexState::Complete);
}

TEST_F(IndexFiles, AreMarkedAsChangingBeforeTheyChangeThoughThatFailedOnce)
{
    makeFile();
    const auto file = CIndexFile::open(path());
    {
        const FileSizeLimit limit(0);
        EXPECT_THROW(file->addRecord(recordOf("/loops/d.wav"), {}), ztcore::CException);
    }
    EXPECT_EQ(CIndexFile::open(path())->state(), IndexState::Complete);
    // After the failure the object must not believe that the mark is on the disk. If it did, this
    // change would go into a file that still calls itself complete.
    file->addRecord(recordOf("/loops/d.wav"), {});
    EXPECT_EQ(CIndexFile::open(path())->state(), IndexState::Damaged);
}

TEST_F(IndexFiles, LeaveNothingBehindWhenTheyCannotBeMade)
{
    const FileSizeLimit limit(0);
    EXPECT_THROW(CIndexFile::create(path(), "/loops"), ztcore::CException);
    EXPECT_THROW(CIndexFile::create(path(), std::string(1025, 'x')), ztcore::CException);
    EXPECT_FALSE(std::filesystem::exists(path()));
}

// A file can be marked good and have lost its end, by a copy that was broken off.
TEST_F(IndexFiles, AreMarkedAsChangingWhenATruncatedOneIsStartedOver)
{
    makeFile();
    std::filesystem::resize_file(path(), std::filesystem::file_size(path()) - 1);
    const auto file = CIndexFile::open(path());
    ASSERT_EQ(file->state(), IndexState::Damaged);
    file->clear();
    // Five records reach 1064 + 5 * 1464 = 8384 bytes, more than the 5696 the old header needs.
    // Without a new mark on the disk, the old good state would look right again.
    for (int i = 0; i < 5; ++i)
        file->addRecord(recordOf("/loops/again"), {});
    EXPECT_EQ(CIndexFile::open(path())->state(), IndexState::Damaged);
}

// Two programs, or two users of the machine, have the same file open.
TEST_F(IndexFiles, AreSwitchedOffWithoutHarmToWhatAnotherProgramHasAdded)
{
    makeFile();
    {
        const auto ours = CIndexFile::open(path());
        const auto theirs = CIndexFile::open(path());
        theirs->addRecord(recordOf("/loops/d.wav"), std::vector<SearchKey> {{"Bass"}});
        theirs->flush();
        // This object still knows three records. It may change the switch alone: writing its own
        // header or table, now or when it closes after the other, would lose the fourth record.
        ours->setEnabled(false);
    }
    const auto file = CIndexFile::open(path());
    EXPECT_FALSE(file->isEnabled());
    const CIndexFile::Reading index(*file);
    EXPECT_EQ(index.records().size(), 4u);
    EXPECT_EQ(index.filesWithKeyword(SearchKey("Bass")), (std::vector<uint32_t> {4}));
}

TEST_F(IndexFiles, KnowALoopByItsRecordThatIsNotDeleted)
{
    const auto file = CIndexFile::create(path(), "/loops");
    for (int i = 0; i < 3; ++i)
        file->addRecord(recordOf("/loops/a.wav"), {});
    // First the oldest of three records with the same name is deleted, then the newest, so neither
    // taking the first match nor taking the last one is enough.
    for (const int deleted : {1, 3}) {
        file->setRecordDeleted(deleted, true);
        const auto record = CIndexFile::Reading(*file).recordOfFile("/loops/a.wav");
        ASSERT_TRUE(record);
        EXPECT_FALSE(record->isDeleted()) << deleted;
    }
}

// Run under ThreadSanitizer, too.
TEST_F(IndexFiles, CanBeReadWhileTheyChange)
{
    const auto file = CIndexFile::create(path(), "/loops");
    std::atomic<bool> done = false;
    std::thread writer([&] {
        // Each record has "Drums" when added and keeps it when replaced, which the reading loop
        // relies on. Every fifth step gives "Kick" to the record before it, 500 / 5 = 100 in all.
        for (int i = 1; i <= 500; ++i) {
            file->addRecord(recordOf("/loops/" + std::to_string(i)), std::vector<SearchKey> {{"Drums"}});
            if (i % 5 == 0)
                file->replaceRecord(i - 1, recordOf("/loops/again"), std::vector<SearchKey> {{"Drums"}, {"Kick"}});
            if (i % 7 == 0)
                file->setRecordDeleted(i, true);
            if (i % 100 == 0)
                file->flush();
        }
        done = true;
    });
    while (!done) {
        // One Reading has to show a single state throughout. If a record became visible before its
        // keywords, the two sizes would differ.
        const CIndexFile::Reading index(*file);
        const auto drums = index.filesWithKeyword(SearchKey("Drums"));
        ASSERT_EQ(drums.size(), index.records().size());
        // Deleted records stay in the table with a negative fileID, hence the absolute value.
        for (const auto fileID : drums)
            ASSERT_EQ(uint32_t(std::abs(index.record(int32_t(fileID))->fileID)), fileID);
    }
    writer.join();
    EXPECT_EQ(CIndexFile::Reading(*file).filesWithKeyword(SearchKey("Kick")).size(), 100u);
}
