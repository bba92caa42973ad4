// A network folder whose server can stop to answer: then not even reading returns. Needs bindfs and /dev/fuse.
//
//     const HangingServer server(folder);        // its files are in "real", and seen in "disk"
//     if (!server.isThere)
//         GTEST_SKIP() << "nothing can be mounted here";
//     server.hang();
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>

#include "platform/base/HangingDisks.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/TemporaryFolder.h"

inline namespace platform_testing {

// The program waits for a disk that hangs as long as it does for its users, but longer for one that is only busy.
inline void setDiskHangs(bool hangs)
{
    diskTimeout = hangs ? std::chrono::seconds(1) : patience;
    diskStart = hangs ? std::chrono::seconds(5) : patience;
}

class HangingServer {
public:
    explicit HangingServer(const TemporaryFolder& folder) : path((folder.path() / "disk").string())
    {
        const auto real = (folder.path() / "real").string(), pid = (folder.path() / "pid").string();
        std::filesystem::create_directory(real);
        std::filesystem::create_directory(path);
        m_pidFile = pid;
        // Answers again and ends with this process, even if it crashes.
        m_guard = popen(("exec 2>/dev/null; bindfs -f " + real + ' ' + path + " & echo $! > " + pid
                            + "; read end; kill -CONT $!; umount -l " + path + "; kill $!")
                            .c_str(),
            "we");
        folder.write("real/file");
        isThere = run("command -v bindfs >/dev/null && test -w /dev/fuse")
            && eventually([&] { return answers() && run("test -s " + pid); });
    }
    ~HangingServer()
    {
        setDiskHangs(false);
        pclose(m_guard);
    }
    HangingServer(const HangingServer&) = delete;
    HangingServer& operator=(const HangingServer&) = delete;

    // Creates a folder that always answers, in which `name` is a link to the disk. Qt looks for icons in XDG_DATA_HOME.
    std::string folderWithLink(const std::string& name) const
    {
        const auto folder = std::filesystem::path(path + " is linked here");
        create_directory(folder);
        create_directory_symlink(path, folder / name);
        return folder.string();
    }

    bool answers() const { return ::isThere(path + "/file"); }
    void hang() const
    {
        hangUnnoticed();
        std::this_thread::sleep_for(diskTimeout + std::chrono::milliseconds(100));  // so long an answer counts
    }
    // The program still takes it for one that answers.
    void hangUnnoticed() const
    {
        EXPECT_TRUE(answers());
        EXPECT_TRUE(run("kill -STOP $(cat " + m_pidFile + ")"));
        setDiskHangs(true);
    }
    // As when it is unplugged: all later calls fail.
    void end() const { EXPECT_TRUE(run("kill -KILL $(cat " + m_pidFile + ")")); }
    void answer() const
    {
        EXPECT_TRUE(run("kill -CONT $(cat " + m_pidFile + ")"));
        setDiskHangs(false);
        EXPECT_TRUE(eventually([this] { return answers(); }));
    }

    const std::string path;
    bool isThere = false;

private:
    static bool run(const std::string& command) { return std::system((command + " 2>/dev/null").c_str()) == 0; }

    std::string m_pidFile;
    std::FILE* m_guard = nullptr;
};

}  // namespace platform_testing
