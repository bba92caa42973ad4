// Describes the input as an audio file, fetches its lists, its transients and its overview, edits its chunks and appends
// to it. The input's first bytes choose the reader; an input that begins like a sidecar or a resource fork is that of a
// Sound Designer II file.
#include "kxfiles/Offered/OverviewStorage.h"
#include "kxfiles/Offered/Samples/CAuFileIO.h"
#include "kxfiles/Offered/Samples/Transients.h"
#include "kxfiles/Source/CAudioFileIO.h"
#include "kxfiles/Source/MDOverview.h"
#include "kxfiles/Source/ResourceFork.h"
#include "platform/base/Log.h"
#include "platform/testing/TemporaryFolder.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr int32_t kFrames = 1000;
    static const TemporaryFolder folder;
    const LogCapture quiet;
    XStreamInitialize(0);
    const std::string input(data, data + size);
    const bool isSidecar = input.starts_with('\0');
    const auto path = folder.write("sound", isSidecar ? std::string(4 * kFrames, 'x') : input);
    std::ofstream(sidecarPath(path), std::ios::binary) << (isSidecar ? input : "");
    const CFileRef file(path.c_str());

    AudioFileInfo info;
    std::vector<char> list(600);
    const auto type = eGetDataType(size % (eGetRegions + 1));
    GetAudioFileInfo(file, &info, list.data(), int32_t(list.size()), type);
    CTransients transients;
    LoadTransientsFromFilePath(&transients, path.c_str());

    ReadOverviewFromAudioFile(file, kFrames);
    std::vector<char> overview(overviewSize(kFrames));
    WriteOverviewToAudioFile(file, overview, kFrames);
    UpdateAudioFileHeader(file, 2, 0, 48000, &info);

    CAudioFileIO audio(file, CFileIO::kReadWrite);
    std::vector<float> frame(INT8_MAX);
    audio.Read(frame.data(), 0, 1);
    audio.RemoveChunk(bytes::fourCC("free"));
    audio.Close();

    CAuFileIO samples;
    if (samples.Open(file, true) == kFileOk) {
        samples.AddChunk({.data = {1, 2, 3}, .id = bytes::fourCC("LIST")});
        samples.WriteFloat(frame.data(), int32_t(samples.NumFrames()), 1);
        samples.RemoveChunk(bytes::fourCC("LIST"));
    }
    return 0;
}
