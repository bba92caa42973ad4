/*
 * Checks three small contracts of the stream layer without any real sound. Opening tells through
 * its status why it failed and leaves the caller's reference null, the feeder range lands in the
 * settings under a text key, and a file leads to the saver made last among those still alive.
 */
#include "kxfiles/Source/XStream/XStream.h"

#include <gtest/gtest.h>

#include <memory>

#include "kxfiles/Source/FileStatus.h"
#include "platform/base/Settings.h"
#include "platform/testing/TemporaryFolder.h"

TEST(Streams, openingTellsWhyItFails)
{
    const TemporaryFolder folder;
    XStreamRef stream = nullptr;
    const auto open = [&](const CFileRef& file, XStreamRef* out) {
        return XStreamOpenWithFileRef(file, 0, kXStreamRead, 0, nullptr, nullptr, out);
    };
    EXPECT_EQ(open(CFileRef("/nowhere/a.mp3"), &stream), -1);
    EXPECT_EQ(open(CFileRef("/nowhere/a.mp3"), nullptr), kFileBadParameter);
    EXPECT_EQ(open(CFileRef(folder.write("a.txt").c_str()), &stream), kXStreamUnknownFileType);
    EXPECT_EQ(stream, nullptr);
}

TEST(Streams, theFeederRangeIsASetting)
{
    const auto set = [](int32_t frames, uint32_t size) {
        return XStreamSetGlobalInfo(bytes::fourCC("xsfe"), 0, nullptr, size, &frames);
    };
    settings::install(nullptr);
    // Two bytes are too few for the int32_t behind the pointer, so the call must refuse and leave
    // the setting unset.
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
    EXPECT_EQ(XStreamSaver::FindXStreamObject(a), newer.get());
    // A saver that goes must also drop out of the lookup, or the next search would return a
    // dangling pointer.
    newer.reset();
    EXPECT_EQ(XStreamSaver::FindXStreamObject(a), older.get());
    older.reset();
    EXPECT_EQ(XStreamSaver::FindXStreamObject(a), nullptr);
    EXPECT_EQ(XStreamSaver::GetFirstXStreamObject(), &other);
}
