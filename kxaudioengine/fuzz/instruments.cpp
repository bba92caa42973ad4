// Loads the input as a sampler instrument, plays it, and saves it. Samples that do not lie inside the file are replaced
// by one that exists.
#include "kxaudioengine/tests/Sampler/PlayedSampler.h"
#include "platform/base/Log.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr int kKeys = 128, kKeysApart = 9;
    // Both are made once and serve all later runs in this process, while a.ovt is written anew
    // each time.
    static const TemporaryFolder folder;
    static const CFileRef sound = writeSound(folder.path() / "sound.wav", std::vector<float>(1000, 0.5F));
    const LogCapture quiet;
    const CFileRef file(folder.write("a.ovt", {reinterpret_cast<const char*>(data), size}).c_str());
    const CFileRef other((folder.path() / "b.ovt").c_str());

    const SamplerHost host;
    // Stands in for the user: answers yes only to the message about a newer instrument, and no to
    // all others.
    CMDPelionInterface::SetMDalertCB([](EMsgID message, auto&&...) { return message == kMsgInstrumentTooNew; });
    CSamplerInst instrument(true);
    instrument.Load(file);
    // Samples that are embedded keep their data, so the input's own sound is played as well.
    for (auto& sample : instrument.all<CSamplerFile>())
        if (sample.embeddedAt == 0)
            sample.SetFileRef(sound);
    PlayedSampler played;
    played.sampler.GetControlValueLimit(kControlInstrument);
    played.sampler.SetControlValue(kControlInstrument, 1);
    played.sampler.RecallParamFromInstrument();
    // Presses the 15 keys 0, 9, 18 and so on up to 126. The second value falls from 127 to 1 and
    // never reaches 0.
    for (int key = 0; key < kKeys; key += kKeysApart)
        played.press(key, kKeys - 1 - key);
    played.play(0.03);
    for (int key = 0; key < kKeys; key += kKeysApart)
        played.release(key);
    // Goes on after the release, so that the ends of the notes are computed, too.
    played.play(0.01);
    for (const auto& zone : instrument.all<CSamplerZone>())
        zone.CopyDescription();
    played.sampler.SetControlValue(kControlInstrument, 0);
    instrument.Save(&other);
    return 0;
}
