// overviewspeed FILE...: how long making a waveform overview takes, beside `sox FILE -n stats`.
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "kxfiles/Source/CAudioFileIO.h"
#include "kxfiles/Source/MDOverview.h"

namespace {

// The best of several runs, in milliseconds; negative when one fails.
double bestTime(const auto& run)
{
    // An hour serves as a start value that the first run replaces.
    std::chrono::duration<double, std::milli> best = std::chrono::hours(1);
    for (int i = 0; i < 5; ++i) {
        const auto start = std::chrono::steady_clock::now();
        if (!run())
            return -1;
        // The clock has its own unit, so the type is named to convert both sides to milliseconds
        // before they are compared.
        best = std::min<decltype(best)>(best, std::chrono::steady_clock::now() - start);
    }
    return best.count();
}

bool makeOverview(const char* path)
{
    constexpr int32_t kBlock = 8192;
    CAudioFileIO file(CFileRef(std::filesystem::absolute(path).c_str()), CFileIO::kReadOnly);
    const auto& info = file.info();
    std::vector<char> overview(overviewSize(info.numFrames));
    MDOverview builder(&overview);
    std::vector<float> samples(size_t(kBlock * info.numChannels));
    // Blocks follow each other without gaps, the last one shorter: 20000 frames give 8192, 8192
    // and 3616.
    for (int32_t start = 0, count = 0; start < info.numFrames; start += count) {
        count = std::min(kBlock, info.numFrames - start);
        if (file.Read(samples.data(), start, count) != kFileOk)
            return false;
        builder.Add(samples.data(), start, count, info.numChannels);
    }
    // A file without frames skips the loop, so this is where one that could not be opened turns
    // into a failure.
    return file.isOpen() && builder.Finalize();
}

}  // namespace

int main(int count, char** arguments)
{
    XStreamInitialize(0);
    for (const char* path : std::span(arguments, size_t(count)).subspan(1)) {
        // sox gets the path through the environment, so spaces and quotes in it need no escaping
        // for the shell.
        setenv("SOUND", path, 1);
        // A failure on either side shows as -1.0 ms, and the other figure is still printed.
        std::printf("%s: overview %.1f ms, sox %.1f ms\n", path, bestTime([&] { return makeOverview(path); }),
            bestTime([] { return std::system("sox \"$SOUND\" -n stats 2>/dev/null") == 0; }));
    }
    XStreamFinalize();
}
