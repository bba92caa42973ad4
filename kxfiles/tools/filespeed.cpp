// How long it takes to read audio files, to make their overviews and to copy large files, beside tools that do nothing
// else: libsndfile for linear PCM and ffmpeg for compressed sound, sox, and cp.
//     filespeed [FILE...]      without files, it makes some with sox and ffmpeg, and copies 1 GB
#include <sndfile.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "kxfiles/Source/CAudioFileIO.h"
#include "kxfiles/Source/CopyFile.h"
#include "kxfiles/Source/MDOverview.h"
#include "kxfiles/Source/XStream/XStream.h"
#include "kxfiles/Source/XStream/XStreamRefusal.h"
#include "platform/audio/codecs/AudioFormats.h"
#include "platform/base/Clock.h"

using std::filesystem::path;

namespace {

constexpr uint32_t kFramesAtATime = 32768;

// Takes any callable and counts wall-clock time, so time spent in a tool started by the shell is
// included.
double milliseconds(const auto& run)
{
    const uint64_t start = microsecondsNow();
    run();
    return double(microsecondsNow() - start) / 1000;
}

// The start values are far above any real run, so the first measurement replaces them.
struct Times {
    double ours = 1e9;
    double theirs = 1e9;
};

// The best of several runs of each, which take turns, as the machine has its moods.
Times compare(const auto& ours, const auto& theirs)
{
    Times best;
    for (int i = 0; i < 5; ++i) {
        // The smallest time is kept rather than the mean, as other work on the machine can only
        // make a run longer.
        best.ours = std::min(best.ours, milliseconds(ours));
        best.theirs = std::min(best.theirs, milliseconds(theirs));
    }
    return best;
}

// The figure after "of" is the time allowed, the other tool's times the factor: with 100 ms and
// 1.2 it is 120. It is printed for the reader and does not change the exit status.
void report(const std::string& what, const Times& times, const char* tool, double most = 1)
{
    std::printf("Benchmark: %s: %.2f ms of %.2f; %s: %.2f\n", what.c_str(), times.ours, most * times.theirs, tool,
        times.theirs);
}

// A failure ends the whole program with status 1, as a run that stopped early would pass for a
// fast one.
void expect(bool succeeded, const std::string& what)
{
    if (succeeded)
        return;
    std::fprintf(stderr, "%s failed\n", what.c_str());
    std::exit(1);
}

// The shell finds the file in the variable FILE.
void runTool(const std::string& command) { expect(std::system(command.c_str()) == 0, command); }

// ---- Reading -------------------------------------------------------------------------------------------------------

// Both read into the same memory, as its first use costs more than they differ.
float* framesOf(uint32_t channels)
{
    static std::vector<float> frames;
    // The memory grows but never shrinks, so the pointer holds until a call asks for more channels
    // than before. Two channels need 65536 floats.
    frames.resize(std::max(frames.size(), size_t(kFramesAtATime) * channels));
    return frames.data();
}

AudioStreamBasicDescription readAsStream(const path& path)
{
    XStreamRef stream = nullptr;
    expect(XStreamOpen(path.c_str(), kXStreamAcceptsEstimates, kXStreamRead, 0, nullptr, nullptr, &stream) == 0,
        "Opening " + path.string());
    AudioStreamBasicDescription format;
    XStreamGetProperty(stream, kXStreamDataFormat, format);
    // Rate and channels stay those of the file, so just the conversion to floats is measured,
    // without resampling or mixing.
    XStreamSetProperty(stream, kXStreamClientFormat,
        audioformat::linearPCM(format.sampleRate, format.channelsPerFrame, 32, kPCMIsFloat));
    XStreamFrameRequest request {.requestCount = kFramesAtATime, .buffer = framesOf(format.channelsPerFrame)};
    // The caller moves the position on by what it really got, which may be less than it asked for.
    while (XStreamReadFrames(stream, &request) == 0)
        request.position += request.actualCount;
    XStreamClose(stream);
    // The end of the file is also a status other than 0, so this tells it from an error halfway
    // through.
    expect(request.status == kFileEnd, "Reading " + path.string());
    return format;
}

void readWithLibsndfile(const path& path)
{
    // libsndfile wants this cleared before it opens a file for reading.
    SF_INFO info {};
    SNDFILE* file = sf_open(path.c_str(), SFM_READ, &info);
    expect(file, "libsndfile");
    while (sf_readf_float(file, framesOf(uint32_t(info.channels)), kFramesAtATime) > 0) {}
    sf_close(file);
}

void readWithFFmpeg(const std::string& options)
{
    // Options after the input apply to the output, so "-t 0" writes nothing but still starts the
    // program and opens the file. -y keeps ffmpeg from asking whether to overwrite /dev/null.
    runTool("ffmpeg -v error -i \"$FILE\" " + options + " -f f32le -y /dev/null");
}

void makeOverview(const path& path)
{
    CAudioFileIO file(CFileRef(path.c_str()), CFileIO::kReadOnly);
    const auto& info = file.info();
    std::vector<char> overview(overviewSize(info.numFrames));
    MDOverview builder(&overview);
    std::vector<float> samples(size_t(kFramesAtATime) * size_t(info.numChannels));
    // The last block is cut to what is left: 70000 frames give 32768, 32768 and 4464. The count is
    // declared in the loop's head so that the step can use it.
    for (int32_t start = 0, count = 0; start < info.numFrames; start += count) {
        count = std::min(int32_t(kFramesAtATime), info.numFrames - start);
        expect(file.Read(samples.data(), start, count) == kFileOk, "Reading " + path.string());
        builder.Add(samples.data(), start, count, info.numChannels);
    }
    // With no frames the loop does not run and no read can fail, so whether the file was opened is
    // checked here.
    expect(file.isOpen() && builder.Finalize(), "The overview of " + path.string());
}

void measure(const path& path)
{
    // Must come before any tool runs, as the commands find the file through this variable. Quoted
    // there, it may contain spaces.
    setenv("FILE", path.c_str(), 1);
    const auto name = path.stem().string();
    const auto reading = "Reading " + name;
    // This reading is not measured. It gives the format that decides between the tools, and means
    // that the file has been read once before timing begins.
    if (const auto format = readAsStream(path); format.formatID == kLinearPCM) {
        // Floats are not converted: both readers take as long as the kernel needs to copy them.
        const double most = (format.formatFlags & kPCMIsFloat) ? 1.1 : 1;
        report(reading, compare([&] { readAsStream(path); }, [&] { readWithLibsndfile(path); }), "libsndfile", most);
        report("An overview of " + name, compare([&] { makeOverview(path); }, [] { runTool("sox \"$FILE\" -n stats 2>/dev/null"); }),
            "sox");
        return;
    }
    auto times = compare([&] { readAsStream(path); }, [] { readWithFFmpeg(""); });
    // The start is measured in the same way, as the best of five, with an empty function in the
    // place of our own. If ffmpeg takes 80 ms in all and 30 for nothing, 50 are compared.
    times.theirs -= compare([] {}, [] { readWithFFmpeg("-t 0"); }).theirs;  // the program's start
    report(reading, times, "ffmpeg", 1.2);
}

// ---- Copying -------------------------------------------------------------------------------------------------------

void measureCopying(const path& folder)
{
    const auto large = folder / "large", copy = folder / "copy";
    const std::vector<char> megabyte(1'000'000, 'x');
    std::ofstream file(large, std::ios::binary);
    // 1000 blocks of a million bytes make the 1 GB of the report.
    for (int i = 0; i < 1000; ++i)
        file.write(megabyte.data(), std::streamsize(megabyte.size()));
    // Closing hands over what is still buffered; otherwise the first copy could lack the end.
    file.close();
    setenv("FILE", large.c_str(), 1);
    setenv("COPY", copy.c_str(), 1);
    Times best;
    for (int i = 0; i < 3; ++i) {
        best.ours = std::min(best.ours, milliseconds([&] { expect(copyFileData(copy, large) == 0, "Copying"); }));
        // The copy is removed after each run and outside the measured time, so both sides always
        // create a new file.
        std::filesystem::remove(copy);
        best.theirs = std::min(best.theirs, milliseconds([] { runTool("cp \"$FILE\" \"$COPY\""); }));
        std::filesystem::remove(copy);
    }
    report("Copying 1 GB", best, "cp", 1.2);
}

void measureMadeFiles()
{
    auto name = (std::filesystem::temp_directory_path() / "filespeed-XXXXXX").string();
    // mkdtemp replaces the six X in place, so the name has to be writable, and the path is made
    // from it afterwards.
    expect(mkdtemp(name.data()), "Making a folder");
    const path folder = name;
    setenv("FOLDER", folder.c_str(), 1);
    // The other files are made from the first, so they hold the same two minutes. Their names,
    // without the extension, appear in the report.
    runTool("cd \"$FOLDER\" && sox -n -r 44100 -c 2 -b 16 'two minutes of 16 bits.wav' synth 120 pinknoise vol 0.5"
            " && sox 'two minutes of 16 bits.wav' -b 24 'two minutes of 24 bits.aiff'"
            " && sox 'two minutes of 16 bits.wav' -b 32 -e float 'two minutes of floats.wav'"
            " && ffmpeg -v error -i 'two minutes of 16 bits.wav' -b:a 192k 'two minutes of MP3.mp3'"
            " && ffmpeg -v error -i 'two minutes of 16 bits.wav' -b:a 192k 'two minutes of AAC.m4a'");
    for (const char* file : {"two minutes of 16 bits.wav", "two minutes of 24 bits.aiff", "two minutes of floats.wav",
             "two minutes of MP3.mp3", "two minutes of AAC.m4a"})
        measure(folder / file);
    measureCopying(folder);
    std::filesystem::remove_all(folder);
}

}  // namespace

int main(int count, char** arguments)
{
    std::setvbuf(stdout, nullptr, _IOLBF, 0);  // each figure at once: the whole takes a while
    XStreamInitialize(0);
    for (const char* file : std::span(arguments, size_t(count)).subspan(1))
        measure(std::filesystem::absolute(file));
    // The program's own name counts as the first argument, so 1 means that no files were given.
    if (count == 1)
        measureMadeFiles();
    return XStreamFinalize();
}
