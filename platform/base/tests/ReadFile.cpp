#include "platform/base/ReadFile.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "platform/testing/TemporaryFolder.h"

namespace {

TEST(ReadFile, readsWholeFilesAndNothingElse)
{
    const TemporaryFolder folder;
    const std::string text(40'000, 'x');
    const auto whole = readFile(folder.write("text", text));
    ASSERT_TRUE(whole);
    EXPECT_EQ(std::string(whole->begin(), whole->end()), text);
    EXPECT_EQ(readFile(folder.write("empty", "")), std::vector<uint8_t>());

    const auto pipe = folder.path() / "pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_FALSE(readFile(pipe)) << "it would wait for a writer";
    EXPECT_FALSE(readFile("/dev/zero")) << "it would never end";
    EXPECT_FALSE(readFile(folder.path()));
    EXPECT_FALSE(readFile(folder.path() / "none"));

    std::error_code error;
    EXPECT_TRUE(readFile(folder.path() / "text", text.size(), &error));
    EXPECT_FALSE(error);
    EXPECT_FALSE(readFile(folder.path() / "text", text.size() - 1, &error));
    EXPECT_EQ(error, std::errc::file_too_large);
}

}  // namespace
