// A test host for Playback and Loopback with files in memory, a song, and a simulated device.
//
//     LoopRig<Playback> rig;
//     rig.host.files["song"] = {sine(2, 100)};
//     rig.plugIn.SetUsedFiles({"song"});
//     const auto sound = rig.play(1);
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <map>
#include <mutex>
#include <numbers>

#include "frameworks/KxDSP/CHost.h"
#include "frameworks/KxDSP/Loops/LoopPlugIn.h"
#include "platform/testing/Eventually.h"

// Inline, so that the tests can use these names without a qualifier.
inline namespace kxdsp_tests {

constexpr double kRate = 48000;
using Samples = std::vector<float>;

inline Samples sine(double seconds, double frequency, double gain = 0.5)
{
    Samples samples(size_t(seconds * kRate));
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = float(gain * std::sin(2 * std::numbers::pi * frequency * double(i) / kRate));
    return samples;
}
// The largest positive sample, not the largest magnitude. There must be sound after `from`, as the
// end of the vector would be dereferenced otherwise.
inline float peak(const Samples& sound, double from = 0)
{
    return *std::max_element(sound.begin() + int64_t(from * kRate), sound.end());
}
// Reveals clicks: a sine of 100.7 Hz with gain 0.2 moves by at most 0.0026 per frame, and a bad
// seam by much more.
inline float largestStep(const Samples& sound)
{
    float largest = 0;
    for (size_t i = 1; i < sound.size(); ++i)
        largest = std::max(largest, std::abs(sound[i] - sound[i - 1]));
    return largest;
}

// Host and song clock in one object. Tests set the song, the files and the faults directly, and
// read back what the plug-in has requested. OpenFile refers to the host, so the destructor has to
// wait until the last one is closed.
struct LoopHost : CHost, KxDSPSongClock {
    LoopHost() = default;
    ~LoopHost() override
    {
        (void)eventually([&] { return numOpen == 0; });
    }  // reading threads end after their plug-ins

    struct File {
        Samples samples;
        std::vector<KxDSPSoundFile::Marker> markers {};
        int64_t firstSlowFrame = INT64_MAX;  // reading from this frame on blocks while `isSlow` is set
    };
    std::map<std::string, File> files;
    std::atomic<bool> isSlow = false;
    // While set, reads fail and give silence, as if the disk had been removed.
    std::atomic<bool> isGone = false;
    std::atomic<int> numExports = 0;  // a file that was opened before the last one fails: it is written anew
    bool isDiskFull = false;
    std::atomic<int> numOpen = 0;
    // The number of reads that are blocked at the moment, so that a test can tell when the reading
    // thread is stuck.
    std::atomic<int> numHanging = 0;

    // The song: playing since songStart.
    bool isPlaying = false;
    double tempo = 120;
    int64_t songStart = 0;
    // Reported as `jumps`. A test that moves songStart to simulate a new start or a jump raises it
    // as well; without that, only the beats change.
    uint32_t numStarts = 0;
    // What plug-ins have requested of its clock. `beats` is -1 for the end of a lead.
    struct Lead {
        int32_t position = 0;
        double beats = 0;
        friend bool operator==(const Lead&, const Lead&) = default;
    };
    std::vector<Lead> leads;
    std::vector<int32_t> countIns;
    bool isClicking = false;

    std::vector<int32_t> requests;
    int numUnsavedChanges = 0;
    // also written by the reading thread, so only read them while the plug-in is idle
    std::vector<std::string> failures;
    std::atomic<int> numFailures = 0;

    // Requests have negative numbers. KeepSettings is only counted, so that it does not get in the
    // way of tests that compare the whole list; changes of ordinary controls are ignored.
    void AutomationEvent(int32_t control, int32_t) override
    {
        if (control == HostRequest::KeepSettings)
            ++numUnsavedChanges;
        else if (control < 0)
            requests.push_back(control);
    }
    KxDSPSongClock* GetSongClock() override { return this; }
    KxDSPSongPosition songPosition(int32_t position) const override
    {
        KxDSPSongPosition song {.isPlaying = isPlaying, .tempo = tempo, .jumps = numStarts, .nextTempo = tempo};
        // Beats follow from the frames since songStart: at 120 beats a minute, 72000 frames are
        // 1.5 seconds or 3 beats. Positions before songStart give negative beats.
        song.beats = isPlaying ? double(position - songStart) / kRate * song.beatsPerSecond() : 0;
        return song;
    }
    void lead(const void*, int32_t position, double beats) override { leads.push_back({position, beats}); }
    void leadNext(const void*) override {}
    void endLead(const void*, std::optional<int32_t> position) override
    {
        // An end without a position is recorded as {-1, -1}.
        leads.push_back({position.value_or(-1), -1});
    }
    void countIn(const void*, int32_t position) override { countIns.push_back(position); }
    void changeLoop(Loop, Loop) override {}
    void startWithLoop(int32_t position, double bpm) override
    {
        // Takes over the tempo of the loop and records the start as a lead of 0 beats, which tests
        // compare with the end of the take. The song itself does not begin to play; a test sets
        // isPlaying for that.
        tempo = bpm;
        lead(nullptr, position, 0);
    }
    void loopWasHeard(int32_t, double, double, double) override {}
    std::optional<double> timeOfLoops(int32_t) const override { return std::nullopt; }
    std::optional<double> timeToBegin(int32_t, int32_t, double quarters) override { return quarters; }
    bool othersPlay(Loop) const override { return false; }
    void startForLoops() override {}
    bool returnsToOutside() override { return false; }
    void returnToTempoOfPatch() override {}
    bool isMetronomeOn() const override { return isClicking; }
    void setMetronomeOn(bool isOn) override { isClicking = isOn; }
    void SoundFileFails(const std::string& path) override
    {
        failures.push_back(path);
        ++numFailures;
    }

    // Has its own copy of the file, so that later changes to `files` do not affect it. It
    // remembers the value of numExports when it was opened, and is outdated as soon as that
    // changes.
    struct OpenFile : KxDSPSoundFile {
        OpenFile(LoopHost& ownHost, const File& ownFile) : host(ownHost), file(ownFile)
        {
            ++host.numOpen;
            numFrames = int64_t(file.samples.size());
            numChannels = 1;
            markers = file.markers;
        }
        ~OpenFile() override { --host.numOpen; }
        bool read(int64_t start, std::span<float> left, std::span<float> right) override
        {
            if (start + int64_t(left.size()) > file.firstSlowFrame) {
                // Counted before the wait and after it, so that numHanging is above 0 exactly
                // while the read is held up.
                ++host.numHanging;
                (void)eventually([&] { return !host.isSlow; });
                --host.numHanging;
            }
            // A failed read leaves silence in both channels, as left is copied to the right one in
            // either case.
            std::ranges::fill(left, 0.0F);
            const bool isRead = !host.isGone && exports == host.numExports;
            // The caller must stay within the file; the range is not clipped here.
            if (isRead)
                std::copy_n(file.samples.begin() + start, left.size(), left.begin());
            std::ranges::copy(left, right.begin());
            return isRead;
        }
        std::unique_ptr<KxDSPSoundFile> openAgain() override
        {
            // An outdated file cannot be opened again through its old object, only by its path.
            return exports == host.numExports ? std::make_unique<OpenFile>(host, file) : nullptr;
        }
        LoopHost& host;
        const File file;
        const int exports = host.numExports;
    };
    std::unique_ptr<KxDSPSoundFile> OpenSoundFile(const std::string& path, double) override
    {
        const auto found = files.find(path);
        return found == files.end() ? nullptr : std::make_unique<OpenFile>(*this, found->second);
    }
    std::string WriteSoundFile(double, int32_t channels, int64_t frames, const SoundSupply& supply) override
    {
        // The empty name tells the plug-in that nothing was written.
        if (isDiskFull)
            return {};
        Samples samples(size_t(frames * channels));
        // Fetches the whole sound in a single call, interleaved.
        supply(0, samples);
        File file;
        // Files here are mono, so only the first channel is kept: of L0 R0 L1 R1, L0 and L1
        // remain.
        for (size_t i = 0; i < samples.size(); i += size_t(channels))
            file.samples.push_back(samples[i]);
        // Numbered by the files there are, so the first one in an empty host is "loop 0". A test
        // that removed files could get a name twice.
        const auto name = "loop " + std::to_string(files.size());
        files[name] = std::move(file);
        return name;
    }
};

template <typename PlugIn>
struct LoopRig {
    // The host is set first, so that the plug-in can reach it during the steps that follow. The
    // last configuration is selected, and a start that fails is reported as a test failure.
    LoopRig()
    {
        plugIn.SetHost(&host);
        plugIn.SelectConfiguration(plugIn.GetNumConfigurations() - 1);
        plugIn.SetSampleRate(float(kRate));
        EXPECT_EQ(plugIn.Start(), 0);
    }

    // Returns the left output for the given input samples, or for a number of seconds.
    Samples play(const Samples& input)
    {
        Samples output;
        for (size_t start = 0; start < input.size(); start += block) {
            const size_t count = std::min(block, input.size() - start);
            Samples channels[2];
            // Both channels get the same input, and the plug-in overwrites them with its output.
            for (auto& channel : channels)
                channel.assign(input.begin() + int64_t(start), input.begin() + int64_t(start + count));
            float* pointers[] = {channels[0].data(), channels[1].data()};
            plugIn.Process({int32_t(position), int32_t(count), pointers, pointers});
            position += int64_t(count);
            // Only for plug-ins with isReadAhead. The test runs faster than real time, so whenever
            // a block crosses a multiple of 4096 frames it waits for the reading thread. With a
            // slow or missing disk that could not succeed, so there is no wait.
            if constexpr (requires { plugIn.isReadAhead(); }) {
                if (!host.isSlow && !host.isGone && start / 4096 != (start + count) / 4096)
                    EXPECT_TRUE(eventually([&] { return plugIn.isReadAhead(); }));
            }
            output.insert(output.end(), channels[0].begin(), channels[0].end());
        }
        // Idle runs once after the whole sound, not between blocks. With isMainThreadBusy set it
        // does not run at all, as if the main thread were held up.
        if (!isMainThreadBusy)
            plugIn.Idle();
        return output;
    }
    // Silence as input, so that only what the plug-in itself plays is heard.
    Samples play(double seconds) { return play(Samples(size_t(std::lround(seconds * kRate)))); }
    void set(int32_t control, int32_t value = 1) { plugIn.SetControlValue(control, value); }

    // Declared before the plug-in, so that it is destroyed after it.
    LoopHost host;
    bool isMainThreadBusy = false;
    size_t block = 128;
    int64_t position = 1000;
    PlugIn plugIn;
};

}  // namespace kxdsp_tests
