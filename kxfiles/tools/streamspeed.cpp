// streamspeed FILE...
// Opens each file and reads it as floats, and prints the best of five times, that of reading beside that of libsndfile,
// for linear PCM, or else of ffmpeg, less the time that ffmpeg takes to start.
#include <sndfile.h>

#include <cstdio>
#include <cstdlib>

#include "kxfiles/Source/XStream/XStream.h"
#include "platform/audio/codecs/AudioFormats.h"
#include "platform/base/Clock.h"

namespace {

constexpr uint32_t kFramesAtATime = 32768;

double bestMilliseconds(auto run)
{
    // The largest value there is, so the first run always replaces it.
    uint64_t best = UINT64_MAX;
    for (int i = 0; i < 5; ++i) {
        const uint64_t start = microsecondsNow();
        run();
        best = std::min(best, microsecondsNow() - start);
    }
    return double(best) / 1000;
}

// Returns the file's own format, not that of the floats. If opening fails or reading stops before
// the end, the description comes back empty, and main recognises this by a format ID of 0.
AudioStreamBasicDescription readAsStream(const char* path)
{
    XStreamRef stream = nullptr;
    AudioStreamBasicDescription format;
    if (XStreamOpen(path, 0, kXStreamRead, 0, nullptr, nullptr, &stream) != 0)
        return format;
    XStreamGetProperty(stream, kXStreamDataFormat, format);
    XStreamSetProperty(stream, kXStreamClientFormat,
        audioformat::linearPCM(format.sampleRate, format.channelsPerFrame, 32, kPCMIsFloat));
    // Taken anew in each run, as in the reader for libsndfile, so its cost weighs on both sides.
    std::vector<float> frames(kFramesAtATime * format.channelsPerFrame);
    XStreamFrameRequest request {.requestCount = kFramesAtATime, .buffer = frames.data()};
    // Any status other than 0 ends the loop, the end of the file included; the last line of the
    // function tells the two apart.
    while (XStreamReadFrames(stream, &request) == 0)
        request.position += request.actualCount;
    XStreamClose(stream);
    return request.status == kFileEnd ? format : AudioStreamBasicDescription();
}

// Measures what opening alone costs. The reading time that main prints contains this as well.
void openAsStream(const char* path)
{
    XStreamRef stream = nullptr;
    XStreamOpen(path, 0, kXStreamRead, 0, nullptr, nullptr, &stream);
    XStreamClose(stream);
}

void readWithLibsndfile(const char* path)
{
    SF_INFO info {};
    SNDFILE* file = sf_open(path, SFM_READ, &info);
    std::vector<float> frames(kFramesAtATime * size_t(info.channels));
    // sf_readf_float counts frames, not single floats, so the memory holds that many times the
    // channels. It returns 0 at the end.
    while (file && sf_readf_float(file, frames.data(), kFramesAtATime) > 0) {}
    sf_close(file);
}

double millisecondsOfFFmpeg(const char* path)
{
    setenv("STREAMSPEED_FILE", path, 1);
    // Gives the best time of five for one set of options. The path is not part of the command, so
    // the shell does not interpret its characters.
    const auto run = [](const std::string& options) {
        const auto command = "ffmpeg -v error -i \"$STREAMSPEED_FILE\" " + options + " -f f32le -y /dev/null";
        return bestMilliseconds([&] { return std::system(command.c_str()); });
    };
    // With "-t 0" ffmpeg starts and opens the file but writes no sound. A best of 90 ms and one of
    // 35 leave 55 for decoding.
    return run("") - run("-t 0");
}

}  // namespace

int main(int count, char** arguments)
{
    XStreamInitialize(0);
    for (const char* path : std::span(arguments + 1, size_t(count - 1))) {
        // This first reading is not measured; it sorts out unreadable files and chooses the tool
        // to compare with.
        const auto format = readAsStream(path);
        if (format.formatID == 0) {
            std::printf("%s: cannot be read\n", path);
            continue;
        }
        const bool isPCM = format.formatID == kLinearPCM;
        const double ours = bestMilliseconds([&] { readAsStream(path); });
        const double theirs = isPCM ? bestMilliseconds([&] { readWithLibsndfile(path); }) : millisecondsOfFFmpeg(path);
        // A ratio below 1 means that our reading was faster: 20 ms beside 25 give 0.80.
        std::printf("%s: opened in %.1f ms, read in %.1f ms, %s %.1f ms, ratio %.2f\n", path,
            bestMilliseconds([&] { openAsStream(path); }), ours, isPCM ? "libsndfile" : "ffmpeg", theirs,
            ours / theirs);
    }
    return XStreamFinalize();
}
