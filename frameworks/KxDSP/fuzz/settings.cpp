// Loads the input as settings into each plug-in, and processes audio with them. The target adds the signature and the
// checksum.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "frameworks/KxCore/core/Checksum.h"
#include "frameworks/KxDSP/CDSPLibLoader.h"
#include "frameworks/KxDSP/KxDSPPlugIn.h"
#include "frameworks/KxDSP/SettingsFiles.h"
#include "platform/base/Bytes.h"

// Returns 0 after an input that the plug-ins have handled, and aborts when one of the three checks
// fails, so that the fuzzer keeps the input.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr size_t kHeadSize = 8;
    constexpr int32_t kFrames = 64;
    // Static, so that the plug-ins are initialised once for the whole process and not for each
    // input.
    static const int32_t count = CDSPLibLoader::InitPlugInsForHost(TDSPLibType::Standard);
    for (int32_t index = 0; index < count; ++index) {
        const auto plugIn = CDSPLibLoader::NewPlugInByIndex(index);
        plugIn->SelectConfiguration(0);
        plugIn->SetSampleRate(44100);
        plugIn->SetBlockSize(kFrames);
        const auto own = plugIn->GetSettings();
        if (own.size() < kHeadSize)
            continue;
        ByteWriter sealed;
        // The plug-in's own first eight bytes and a matching checksum get the input past the outer
        // checks to the code that reads the content.
        sealed.writeBytes({own.data(), kHeadSize});
        sealed.writeBytes({data, size});
        sealed.write<uint32_t>(checksumOf(sealed.data()));
        // Valid settings must give back two files, the empty path included, and invalid ones none,
        // so one means that a path was lost.
        if (filesInSettings(settingsWithFiles(sealed.data(), {"a.wav", ""})).size() == 1)
            std::abort();
        // Settings that a plug-in has accepted must still be accepted after it has saved them
        // itself.
        if (plugIn->SetSettings(sealed.data(), 0) && !plugIn->SetSettings(plugIn->GetSettings(), 0))
            std::abort();
        // Only the first sample is 1: an impulse, followed by silence.
        std::array<float, kFrames> sound {1};
        float* channels[] {sound.data(), nullptr};  // mono
        plugIn->Prime();
        plugIn->Process({.frames = kFrames, .inputs = channels, .outputs = channels});
        if (!std::ranges::all_of(sound, [](float sample) { return std::isfinite(sample); }))
            std::abort();
    }
    return 0;
}
