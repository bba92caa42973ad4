/*
 * Checks on a real file that a WriteShield makes writes by this process fail while another process
 * can still write. The first test goes through refusal, a foreign write, the shield's return and
 * its release, in that order. The second creates more shields than the lowered descriptor limit
 * would allow and then opens one more file.
 */
#include "platform/base/WriteShield.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <sstream>
#include <vector>

#include "platform/base/Sanitizers.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/TemporaryFolder.h"

TEST(WriteShields, keepOnlyThisProgramFromWriting)
{
#if CORVINA_THREAD_SANITIZER
    GTEST_SKIP() << "it holds signals back";
#endif
    const TemporaryFolder folder;
    const auto path = folder.write("file", "mine");
    const auto open = [&] { return Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC)); };
    // The temporary descriptor closes at the end of this condition, which also gives up the trial
    // lease before the shields are made.
    if (::fcntl(open().get(), F_SETLEASE, F_RDLCK) != 0)
        GTEST_SKIP() << "this disk has no leases";
    const auto writeHere = [&] { return bool(std::ofstream(path, std::ios::trunc) << "written"); };
    const auto contents = [&] { return (std::ostringstream() << std::ifstream(path).rdbuf()).str(); };
    {
        const WriteShield shield(open()), another(open());
        for (int i = 0; i < 3; ++i)
            EXPECT_FALSE(writeHere());
        // Opening with trunc would have emptied the file, so the old text shows that the refusal
        // came before any change.
        EXPECT_EQ(contents(), "mine");
        EXPECT_TRUE(shield.wasNeeded());
        EXPECT_EQ(std::system(("echo other > '" + path + "'").c_str()), 0);
        EXPECT_EQ(contents(), "other\n");
        EXPECT_TRUE(eventually([&] { return !writeHere(); })) << "the shield returns after the other program's turn";
    }
    EXPECT_TRUE(writeHere());
    EXPECT_EQ(contents(), "written");
}

// A sampler that is a plug-in can name hundreds of samples, and desktops begin with a limit of 1024 open files.
TEST(WriteShields, leaveFilesForTheRestOfTheProgram)
{
    struct rlimit before {};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &before), 0);
    // Only the soft limit drops: with the hard one kept, the process may raise it again at the
    // end.
    const struct rlimit few {
        200, before.rlim_max
    };
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &few), 0);
    const TemporaryFolder folder;
    const auto path = folder.write("file");
    std::vector<std::unique_ptr<WriteShield>> shields;
    for (int i = 0; i < 400; ++i)
        shields.push_back(std::make_unique<WriteShield>(Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC))));
    // 400 shields with a descriptor each would exceed the limit of 200.
    EXPECT_TRUE(Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC)).isOpen());
    shields.clear();
    ::setrlimit(RLIMIT_NOFILE, &before);
}
