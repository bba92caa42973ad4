// Finding a file's format, creating files, global information, settings and savers.
#include "kxfiles/tests/XStream/Streams.h"

#include <sys/stat.h>

#include "kxfiles/Source/FileAttributes.h"
#include "kxfiles/Source/XStream/Files/XStreamFile.h"
#include "kxfiles/Source/XStream/Files/XStreamFormatRegistry.h"
#include "platform/base/Settings.h"

using namespace streamtest;

namespace {

// A format that gives every file the same answer. Its key is also its extension and its Finder type.
class StubbornFormat final : public XStreamFormat {
public:
    StubbornFormat(const char (&key)[5], Probe answer)
        : XStreamFormat({.fileType = fourCC(key), .extensions = {key}, .finderTypes = {fourCC(key)}}), m_answer(answer)
    {
    }
    Probe DataSourceIsThisFormat(XStreamDataSource&) const override { return m_answer; }
    // The registry tests only look formats up and open no file with them, so no file object is
    // needed.
    std::unique_ptr<XStreamFile> NewFileObject() const override { return nullptr; }

private:
    Probe m_answer;
};

// Asks for the size first, then for the items. Some properties hand over a pointer that the caller
// must delete; with a unique_ptr as T the bytes are written straight into it, and the vector frees
// the object.
template <typename T>
std::vector<T> globalList(XStreamGlobalProperty property, const std::vector<uint32_t>& specifier = {})
{
    const auto specifierSize = uint32_t(specifier.size() * sizeof(uint32_t));
    uint32_t size = 0;
    EXPECT_EQ(XStreamGetGlobalInfoSize(property, specifierSize, specifier.data(), &size), 0);
    std::vector<T> items(size / sizeof(T));
    EXPECT_EQ(XStreamGetGlobalInfo(property, specifierSize, specifier.data(), &size, items.data()), 0);
    return items;
}

}  // namespace

TEST(Streams, openingTellsWhyItFails)
{
    const TemporaryFolder folder;
    XStreamRef stream = nullptr;
    const auto open = [&](const CFileRef& file, XStreamRef* out) {
        return XStreamOpenWithFileRef(file, 0, kXStreamRead, 0, nullptr, nullptr, out);
    };
    EXPECT_EQ(open(CFileRef("/nowhere/a.mp3"), &stream), -1);
    // The missing place for the result is reported before the missing file.
    EXPECT_EQ(open(CFileRef("/nowhere/a.mp3"), nullptr), kFileBadParameter);
    EXPECT_EQ(open(CFileRef(folder.write("a.txt").c_str()), &stream), kXStreamUnknownFileType);
    EXPECT_EQ(stream, nullptr);
    EXPECT_EQ(Stream("/nowhere/a.wav").status, ENOENT);
    // Opening a pipe for reading normally waits for a writer, and there is none here. Both names
    // must be refused at once, whatever their extension suggests.
    for (const auto* name : {"pipe.wav", "pipe.mp3"}) {
        ASSERT_EQ(mkfifo((folder.path() / name).c_str(), 0600), 0);
        EXPECT_EQ(Stream(folder.path() / name).status, kXStreamUnknownFileType);
    }
}

TEST(Streams, theFeederRangeIsASetting)
{
    const auto set = [](int32_t frames, uint32_t size) {
        return XStreamSetGlobalInfo(bytes::fourCC("xsfe"), 0, nullptr, size, &frames);
    };
    settings::install(nullptr);
    // A value of the wrong size must leave the setting untouched, which the next line checks.
    EXPECT_EQ(set(65536, 2), kXStreamWrongSize);
    EXPECT_TRUE(settings::value("XSTREAM_FEEDERRANGE").isNone());
    EXPECT_EQ(set(65536, 4), kFileOk);
    EXPECT_EQ(settings::value("XSTREAM_FEEDERRANGE").toInt(), 65536);
}

TEST(Streams, aSaverIsFoundByItsFileUntilItGoes)
{
    const CFileRef a("/nowhere/a"), b("/nowhere/b");
    auto older = std::make_unique<XStreamSaver>(nullptr, a);
    auto newer = std::make_unique<XStreamSaver>(nullptr, a);
    const XStreamSaver other(nullptr, b);
    // Two savers may stand for the same file. The newest one is found first, and the older one
    // again when the newest is gone.
    EXPECT_EQ(XStreamSaver::FindXStreamObject(a), newer.get());
    newer.reset();
    EXPECT_EQ(XStreamSaver::FindXStreamObject(a), older.get());
    older.reset();
    EXPECT_EQ(XStreamSaver::FindXStreamObject(a), nullptr);
    EXPECT_EQ(XStreamSaver::GetFirstXStreamObject(), &other);
}

TEST(Streams, aFormatThatCannotTellMustBeNamed)
{
    using enum XStreamFormat::Probe;
    XStreamFormatRegistry::Formats formats;
    // yes2 is added before yes1, yet yes1 is expected below, so the order of adding does not
    // decide between two formats that both say yes.
    formats.push_back(std::make_unique<StubbornFormat>("yes2", Yes));
    formats.push_back(std::make_unique<StubbornFormat>("yes1", Yes));
    formats.push_back(std::make_unique<StubbornFormat>("nope", No));
    formats.push_back(std::make_unique<StubbornFormat>("hmm1", CannotTell));
    formats.push_back(std::make_unique<StubbornFormat>("hmm2", CannotTell));
    const XStreamFormatRegistry registry(std::move(formats));
    const auto find = [&](const std::string& path, uint32_t hint) {
        return big(registry.FindForFile(path, hint, -1)->FileType());
    };
    EXPECT_EQ(find("/nowhere/a", 0), "yes1");
    // Neither a hint nor an extension helps a format that has looked at the contents and said no.
    EXPECT_EQ(find("/nowhere/a.nope", fourCC("nope")), "yes1");
    // A format that cannot tell is chosen over those that say yes if the extension names it, in
    // upper or lower case. A hint in turn counts for more than the extension.
    EXPECT_EQ(find("/nowhere/a.HMM1", 0), "hmm1");
    EXPECT_EQ(find("/nowhere/a.hmm1", fourCC("hmm2")), "hmm2");

    const TemporaryFolder folder;
    // The Finder type outranks both the hint and the extension. This is checked only where the
    // file system can store it.
    if (const auto path = folder.write("a.yes2"); writeFinderInfo(path, {.type = fourCC("hmm1")}))
        EXPECT_EQ(find(path, fourCC("hmm2")), "hmm1");
}

TEST(Streams, theContentsCountForMoreThanTheExtension)
{
    const TemporaryFolder folder;
    const Stream stream(folder.write("a.wav", aiffFile(aiffCommon(1, 16, 44100) + aiffSound(2))));
    EXPECT_EQ(stream.get<uint32_t>(kXStreamFileFormat), fourCC("AIFF"));
}

TEST(Streams, creatingTellsWhyItFails)
{
    const TemporaryFolder folder;
    const auto path = (folder.path() / "a.wav").string();
    auto format = shorts(44100, 1);
    EXPECT_EQ(Stream(path, "xxxx", format).status, kXStreamUnknownFileType);
    // This description contradicts itself: a packet has 2 bytes and 2 frames, but each frame has 2
    // bytes too.
    EXPECT_EQ(Stream(path, "WAVE", {44100, kLinearPCM, kPCMIsSigned | kPCMIsPacked, 2, 2, 2, 1, 16}).status,
        kXStreamUnsupportedFormat);
    // Both refusals must come before anything is created on the disk.
    EXPECT_FALSE(std::filesystem::exists(path));
    // An existing file is neither replaced nor emptied, as its contents show.
    EXPECT_EQ(Stream(folder.write("old.wav", "mine"), "WAVE", format).status, EEXIST);
    EXPECT_EQ(contentsOf(folder.path() / "old.wav"), "mine");

    Stream stream("");
    EXPECT_EQ(XStreamCreate(path.c_str(), 0, kXStreamReadWrite, fourCC("WAVE"), &format, nullptr, &stream.ref),
        kXStreamInvalidFile);
    // With one channel there is nothing to interleave, so the flag is accepted, and the file
    // reports its format without it.
    format.formatFlags |= kPCMIsNonInterleaved;
    const auto parent = filesystem::specOfPath(folder.path());
    FSSpec created;
    ASSERT_EQ(
        XStreamCreateWithFSSpec(&parent, "b.wav", 0, 0, fourCC("WAVE"), &format, nullptr, &created, &stream.ref), 0);
    EXPECT_EQ(created.name, "b.wav");
    EXPECT_EQ(stream.get<Format>(kXStreamDataFormat), shorts(44100, 1));
    EXPECT_EQ(stream.write(std::vector<int16_t>(1), 1), kXStreamUnspecified);
}

TEST(Streams, propertiesCheckTheirSizes)
{
    const TemporaryFolder folder;
    // The rate of 0 leaves the sample rate open. Setting a client format of 48000 Hz further down
    // fills it in.
    Stream stream(folder.path() / "a.wav", "WAVE", shorts(0, 1));
    uint32_t small = 0, size = 1, isWritable = 1;
    EXPECT_EQ(XStreamGetProperty(stream.ref, kXStreamPacketCount, small), kXStreamWrongSize);
    EXPECT_EQ(stream.set(kXStreamClientFormat, small), kXStreamWrongSize);
    // size and isWritable start at 1 so that the next line can tell that the failing call has set
    // both to 0.
    EXPECT_EQ(XStreamGetPropertyInfo(stream.ref, fourCC("what"), &size, &isWritable), kXStreamUnsupportedProperty);
    EXPECT_EQ(size + isWritable, 0U);
    EXPECT_EQ(stream.set(kXStreamClientFormat, Format {.formatID = kFormatAAC}), kXStreamUnspecified);
    EXPECT_EQ(stream.set(kXStreamClientFormat, shorts(48000, 1)), 0);
    EXPECT_EQ(stream.get<Format>(kXStreamDataFormat).sampleRate, 48000);

    const XStreamDeviceRecord record {254, {7}};
    EXPECT_EQ(stream.set(kXStreamDeviceRecord, &record), 0);
    for (const uint16_t index : {uint16_t(254), uint16_t(255)}) {
        // The same cell carries the question in and the answer out: it points to the index before
        // the call, and afterwards to the record, or is null if there is none. Index 254 gives the
        // record with 7, index 255 gives null.
        const void* cell = &index;
        EXPECT_EQ(XStreamGetProperty(stream.ref, kXStreamDeviceRecord, cell), 0);
        EXPECT_EQ(cell ? static_cast<const XStreamDeviceRecord*>(cell)->data[0] : -1, index == 254 ? 7 : -1);
    }
}

TEST(Streams, globalInformationListsTheFormats)
{
    const auto types = globalList<uint32_t>(kXStreamWritableTypes);
    // std::ranges::includes needs sorted input, so this is also the condition for the next check.
    EXPECT_TRUE(std::ranges::is_sorted(types));
    EXPECT_TRUE(
        std::ranges::includes(types, std::vector {fourCC("AIFC"), fourCC("AIFF"), fourCC("WAVE"), fourCC("caff")}));
    // An extension that several formats share may appear only once in the combined list.
    EXPECT_EQ(
        std::ranges::count(*globalList<std::unique_ptr<std::vector<std::string>>>(kXStreamAllExtensions).at(0), "aif"),
        1);
    EXPECT_EQ(
        *globalList<std::unique_ptr<std::string>>(kXStreamNameOfFormat, {fourCC("caff")}).at(0), "Korvan CAF File");
    EXPECT_EQ(globalList<Format>(kXStreamDescriptionsOfFormat, {fourCC("caff"), kLinearPCM}).size(), 11U);
    EXPECT_EQ(
        globalList<Format>(kXStreamDescriptionsOfFormat, {fourCC("AIFC"), kFormatIMA4}).at(0).framesPerPacket, 64U);
    const auto decodable = globalList<uint32_t>(kXStreamFormatIDsOfFormat, {fourCC("caff")});
    // If each ID is listed at most once, the difference is 1 only when AAC is in the list and the
    // lossless format is not.
    EXPECT_EQ(std::ranges::count(decodable, kFormatAAC) - std::ranges::count(decodable, kFormatLossless), 1);

    // Seven bytes have room for one whole item of four. The call fills that one, leaves the second
    // at 0 and still succeeds, then reports the size of the full list, at least 16 bytes for four
    // types.
    uint32_t value[2] = {}, size = 7;
    EXPECT_EQ(XStreamGetGlobalInfo(kXStreamReadableTypes, 0, nullptr, &size, value), 0);
    EXPECT_EQ(std::tuple(value[0], value[1]), std::tuple(fourCC("AIFC"), 0U));
    EXPECT_GE(size, 16U);
    // The first pair names a known file type with data that it cannot hold, which is a different
    // error from an unknown type. Passing only 4 of its 8 bytes is a third one, as this property
    // needs both values.
    const uint32_t unknown = fourCC("abcd"), noSuchData[] = {fourCC("WAVE"), kFormatAAC};
    EXPECT_EQ(XStreamGetGlobalInfo(kXStreamExtensionsOfFormat, 4, &unknown, &size, value), kXStreamUnknownFileType);
    EXPECT_EQ(size, 0U);
    EXPECT_EQ(XStreamGetGlobalInfoSize(kXStreamDescriptionsOfFormat, 8, noSuchData, &size), kXStreamUnsupportedFormat);
    EXPECT_EQ(XStreamGetGlobalInfoSize(kXStreamDescriptionsOfFormat, 4, noSuchData, &size), kXStreamWrongSize);
}

TEST(Streams, settingsThatAreMissingOrNoNumbersGetTheirDefaults)
{
    settings::install(nullptr);
    // A number stored as text is still used, while a dictionary is no number and is replaced by
    // the default 32768. XSTREAM is not set at all and gets 6.
    settings::setValue("XSTREAM_READAHEAD", "12");
    settings::setValue("XSTREAM_FEEDERRANGE", Setting::Dictionary());
    ASSERT_EQ(XStreamInitialize(0), 0);
    EXPECT_EQ(settings::value("XSTREAM"), Setting(6));
    EXPECT_EQ(settings::value("XSTREAM_FEEDERRANGE"), Setting(32768));
    EXPECT_EQ(globalList<uint32_t>(kXStreamReadAhead), std::vector {12U});
    EXPECT_EQ(XStreamFinalize(), 0);
}
