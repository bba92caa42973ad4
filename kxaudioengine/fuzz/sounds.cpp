// Plays the input as a song, and as a sample of the sampler.
#include "frameworks/KxDSP/Loops/Playback.h"
#include "kxaudioengine/Engine/PlugIns/PlugInSoundFiles.h"
#include "kxaudioengine/tests/Sampler/PlayedSampler.h"
#include "platform/base/Log.h"

namespace {

// Offers the song no more than a way to open its files; automation is ignored.
struct Host : CHost {
    void AutomationEvent(int32_t, int32_t) override {}
    std::unique_ptr<KxDSPSoundFile> OpenSoundFile(const std::string& path, double sampleRate) override
    {
        return openSoundFile(path, sampleRate);
    }
};

void playAsSong(const std::string& path)
{
    constexpr int32_t kFrames = 256;
    // Declared before the song, which has a pointer to it, so it is destroyed after it.
    Host host;
    Playback song;
    song.SetHost(&host);
    song.SelectConfiguration(0);
    song.SetSampleRate(48000);
    song.Start();
    // A file that is refused leaves nothing to play.
    if (song.SetUsedFiles({path}) != 0)
        return;
    std::array<float, kFrames> left {}, right {};
    float* channels[] {left.data(), right.data()};
    int32_t position = 0;
    // The position runs on through all four controls: 40 blocks of 256 frames are 10240 frames,
    // about 0.21 seconds.
    for (const int32_t control :
        {+Playback::Play, +Playback::NextMarker, +Playback::Cycle, +Playback::PreviousMarker}) {
        song.SetControlValue(control, 1);
        for (int block = 0; block < 10; ++block, position += kFrames)
            song.Process({position, kFrames, channels, channels});
    }
}

void playAsSample(const std::string& path)
{
    const SamplerHost host;
    CSamplerInst instrument(true);
    addSample(instrument, CFileRef(path.c_str()));
    PlayedSampler played;
    played.sampler.GetControlValueLimit(kControlInstrument);
    played.sampler.SetControlValue(kControlInstrument, 1);
    for (const int key : {20, 60, 110})
        played.press(key);
    played.play(0.05);
    // Deselects the instrument while it still exists.
    played.sampler.SetControlValue(kControlInstrument, 0);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const TemporaryFolder folder;
    const LogCapture quiet;
    XStreamInitialize(0);
    // The name has no extension that could tell the format, and each run overwrites the file.
    const auto path = folder.write("sound", {reinterpret_cast<const char*>(data), size});
    playAsSong(path);
    // Runs even if the song has refused the file, as the sampler loads it in its own way.
    playAsSample(path);
    return 0;
}
