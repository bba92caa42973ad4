// Runs every LV2 plug-in that is installed through its node, each in a process of its own, and tells which fail:
//     cmake --build --preset release --target everyplugin && build/release/pelionpro/core/everyplugin
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <random>
#include <thread>

#include "kxaudioengine/Engine/Host/PlugInSettings.h"
#include "pelionpro/core/PlugIns/Lv2Node.h"
#include "pelionpro/core/PlugIns/Lv2PlugIns.h"
#include "platform/base/Clock.h"

using namespace pelion;

namespace {

constexpr Long kRate = 48000;
constexpr Long kBlock = 256;

// Returns a loaded node with stereo output, or null if loading fails. Generators get no input
// channels, other plug-ins get two.
std::unique_ptr<Lv2Node> makeNode(const std::shared_ptr<const Lv2PlugIn>& plugIn)
{
    static const std::filesystem::path concertFolder;
    auto node = std::make_unique<Lv2Node>(plugIn, concertFolder);
    node->SetIO(node->isGenerator ? 0 : 2, 2, 0);
    return node->Load(4096, kRate, kBlock) == 0 ? std::move(node) : nullptr;
}

// Returns the highest peak; infinity if any sample is NaN or infinite.
float play(Lv2Node& node, int numBlocks)
{
    // The seed is fixed, so each call feeds the same noise and runs can be compared.
    std::minstd_rand random(1);
    std::uniform_real_distribution<float> noise(-0.3F, 0.3F);
    std::vector<float> in[2], out[2];
    // The arrays decay to pointers in this list, so the original vectors are resized, not copies.
    for (auto* channels : {in, out}) {
        for (int side = 0; side < 2; ++side)
            channels[side].resize(kBlock);
    }
    float peak = 0;
    for (int block = 0; block < numBlocks; ++block) {
        for (auto& channel : in)
            std::ranges::generate(channel, [&] { return noise(random); });
        // A note starts at block 0 of every 40 and ends at block 30, so it lasts 30 * 256 = 7680
        // frames, or 160 ms. A run of 50 blocks ends while its second note, from block 40, is
        // still held.
        if (block % 40 == 0 || block % 40 == 30) {
            // The time counts from the start of this call, like the one passed to Process, and
            // puts the event 5 frames into the block.
            const MidiRegion note {.time = block * kBlock + 5, .status = uint8_t(block % 40 ? 0x80 : 0x90), .data1 = 60,
                .data2 = 100};
            node.MidiEvent(&note, true);
        }
        float* inputs[] = {in[0].data(), in[1].data()};
        float* outputs[] = {out[0].data(), out[1].data()};
        const MDPlugInputBusList from {.numBuses = 1, .buses = {{{node.inputBusFormat[0], inputs}, {}}}};
        const MDPlugOutputBusList to {1, {{{node.outputBusFormat[0], outputs}}}};
        node.Process(&from, &to, block * kBlock, kBlock, 0, nullptr, kDeviceLevel);
        for (const auto& channel : out) {
            // Infinity sticks: once a sample is not finite, std::max keeps it over all later
            // finite ones.
            for (const float sample : channel)
                peak = std::isfinite(sample) ? std::max(peak, std::abs(sample)) : INFINITY;
        }
    }
    return peak;
}

// Runs in the child process: prints one line, and returns 0 on success.
int tryOne(const std::shared_ptr<const Lv2PlugIn>& plugIn)
{
    const uint64_t start = microsecondsNow();
    const auto node = makeNode(plugIn);
    const uint64_t loaded = microsecondsNow();
    if (!node)
        return std::printf("cannot be loaded"), 1;
    // 400 blocks of 256 frames are about 2.1 s of sound. The report below divides by the same 400,
    // and its time per block includes making the noise.
    const float peak = play(*node, 400);
    const uint64_t played = microsecondsNow();

    // Saves the settings after playing, loads them into a second, fresh node and saves them again.
    // Both copies must be equal byte for byte to count as the same.
    const auto settings = settingsOf(*node);
    const auto again = makeNode(plugIn);
    const bool isTaken = again && again->SetSettings(settings.data(), Long(settings.size()), 0) == 0;
    const bool isSame = isTaken && settingsOf(*again) == settings;
    int numPresets = 0;
    // Stops at the first preset that fails, and tries 20 at most, so the count only reaches the
    // expected number if each of them loads.
    while (numPresets < std::min<int>(int(plugIn->presets.size()), 20) && node->SetProgram(numPresets) == 0)
        ++numPresets;
    const bool havePresets = numPresets == std::min<int>(int(plugIn->presets.size()), 20);
    // Set all controls to their minimum, then to their maximum.
    for (const Long end : {0, INT32_MAX}) {
        // Control 0 is left out. The peak of these runs is discarded: they only show whether the
        // plug-in survives extreme values, and a crash reaches the parent as a signal.
        for (short control = 1; control < node->controlCount; ++control)
            node->SetControlValue(control, end);
        (void)play(*node, 50);
    }
    std::printf("%-10s load %5.1f ms, block %6.1f us, latency %5d, %zu bytes, %zu presets%s%s%s%s",
        node->isGenerator ? "instrument" : "effect", double(loaded - start) / 1000, double(played - loaded) / 400,
        node->PlugInfo(kInfoLatency), settings.size(), plugIn->presets.size(), peak == 0 ? ", SILENT" : "",
        std::isinf(peak) ? ", NO NUMBERS" : "", isSame ? "" : isTaken ? ", SETTINGS DIFFER" : ", SETTINGS REFUSED",
        havePresets ? "" : ", PRESET FAILS");
    // Silence and settings that differ are printed but do not count as failures; only refused
    // settings, a failing preset or samples that are not finite do.
    return isTaken && havePresets && !std::isinf(peak) ? 0 : 1;
}

}  // namespace

int main()
{
    // Child processes inherit this limit, so plug-ins that crash leave no core dumps behind.
    const rlimit noCore {0, 0};
    setrlimit(RLIMIT_CORE, &noCore);
    Lv2PlugIns plugIns;
    const uint64_t start = microsecondsNow();
    plugIns.scanner.start();
    while (plugIns.scanner.isScanning())
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    std::printf("Scan: %.2f s\n", double(microsecondsNow() - start) / 1e6);
    const uint64_t cached = microsecondsNow();
    plugIns.scanner.start();
    plugIns.update();
    std::printf("With the cache: %.1f ms\n", double(microsecondsNow() - cached) / 1000);

    int numTried = 0, numFailed = 0;
    for (const auto& bundle : plugIns.scanner.bundles()) {
        if (!bundle->failure.empty())
            std::printf("%s: %s\n", bundle->path.c_str(), bundle->failure.c_str());
        // Plug-ins that are not offered are listed with their reason, but count neither as tried
        // nor as failed.
        for (const auto& [about, failure] : bundle->plugIns) {
            if (!failure.empty() || about.kind() == lv2::Kind::None) {
                std::printf("%s: not offered. %s\n", about.uri.c_str(), failure.c_str());
                continue;
            }
            // Text still in the buffer would be copied into the child by fork and printed twice.
            std::fflush(stdout);
            const pid_t child = fork();
            if (child == 0) {
                // This shared pointer points to the description inside the bundle but shares
                // ownership of the whole bundle, which therefore lives as long as the plug-in is
                // used.
                Lv2PlugIn plugIn {std::shared_ptr<const lv2::PlugIn>(bundle, &about), {}};
                std::ranges::copy_if(bundle->presets, std::back_inserter(plugIn.presets),
                    [&](const auto& preset) { return preset.plugIn == about.uri; });
                // A plug-in that hangs is ended by SIGALRM after 60 seconds, which the parent then
                // reports like a crash.
                alarm(60);
                std::printf("%s: ", about.uri.c_str());
                const int result = tryOne(std::make_shared<const Lv2PlugIn>(std::move(plugIn)));
                std::printf("\n");
                // _exit does not flush stdio buffers, so this must come first. It also skips
                // static destructors and exit handlers, which belong to the parent.
                std::fflush(stdout);
                _exit(result);
            }
            int status = 0;
            waitpid(child, &status, 0);
            ++numTried;
            // The raw status is nonzero both for an exit code of 1 and for an end by a signal, so
            // this covers both.
            numFailed += status != 0;
            // The child may have died with its line still in the buffer, so the address of the
            // plug-in is printed again here.
            if (WIFSIGNALED(status))
                std::printf("%s: ENDED by signal %d\n", about.uri.c_str(), WTERMSIG(status));
        }
    }
    std::printf("%d tried, %d failed\n", numTried, numFailed);
}
