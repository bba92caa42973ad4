// Opens the input as a stream, asks it for all it has, and reads from it. The input's first bytes choose the reader, so
// a corpus of one format fuzzes that format's reader. Formats that streams know by their extension are named.
#include <sys/mman.h>
#include <unistd.h>

#include "kxfiles/Source/XStream/Files/ID3Tags.h"
#include "kxfiles/Source/XStream/Sources/XStreamFileSource.h"
#include "kxfiles/Source/XStream/XStream.h"
#include "kxfiles/Source/XStream/XStreamRefusal.h"
#include "platform/audio/codecs/AudioFormats.h"
#include "platform/base/Log.h"

namespace {

// `T` must be the type that XStreamProperty lists for the property. The object is freed on return.
template <typename T>
void getObject(XStreamRef stream, XStreamProperty property)
{
    std::unique_ptr<T> object;
    XStreamGetProperty(stream, property, object);
}

void getEverything(XStreamRef stream)
{
    getObject<XStreamMarkerList>(stream, kXStreamMarkerList);
    getObject<XStreamRegionList>(stream, kXStreamRegionList);
    getObject<CADictionary>(stream, kXStreamInfoDictionary);
    for (const auto property :
        {kXStreamMagicCookie, kXStreamChannelLayout, kXStreamChunkIDs, kXStreamPacketTableInfo}) {
        uint32_t size = 0;
        // The buffer gets exactly the reported size, so a sanitizer can notice a getter that
        // writes more than it announced.
        XStreamGetPropertyInfo(stream, property, &size, nullptr);
        std::vector<uint8_t> value(size);
        XStreamGetProperty(stream, property, &size, value.data());
    }
}

void readSomeFrames(XStreamRef stream)
{
    constexpr uint32_t kFrames = 600;
    std::vector<float> frames(2 * kFrames);
    XStreamSetProperty(stream, kXStreamClientFormat, audioformat::linearPCM(44100, 2, 32, kPCMIsFloat));
    // Reads from the start, then where the first 600 frames ended, then after a jump ahead, and at
    // last back at 100. The requests have no completion, so each call waits and may use this local
    // request and the shared buffer.
    for (const int64_t position : {0, 600, 5000, 100}) {
        XStreamFrameRequest request {.position = position, .requestCount = kFrames, .buffer = frames.data()};
        XStreamReadFrames(stream, &request);
    }
}

uint32_t formatOf(std::string_view text)
{
    if (text.substr(0, 8).ends_with("ftyp"))
        return bytes::fourCC("m4af");
    if (text.starts_with("\x0B\x77"))
        return bytes::fourCC("ac-3");
    if (text.starts_with("\x7F\xFE"))
        return bytes::fourCC("dts ");
    // The second byte tells the two frame headers apart by its layer bits: 0xFB & 6 is 2, an MP3
    // frame, while 0xF1 & 6 is 0, an ADTS frame. Other inputs return 0, which names no format.
    const bool isFrame = text.size() > 1 && text[0] == '\xFF';
    return !isFrame ? 0 : text[1] & 6 ? bytes::fourCC("MPG3") : bytes::fourCC("adts");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    // The file in memory and its path are made once and serve all runs in this process.
    static const int descriptor = memfd_create("input", 0);
    static const auto path = "/proc/self/fd/" + std::to_string(descriptor);
    const LogCapture quiet;
    XStreamInitialize(0);
    XStreamFileSource file(descriptor, kXStreamReadWrite, false);
    // Emptied first, because a shorter input would otherwise keep the tail of a longer one before
    // it.
    file.SetSize(0);
    file.WriteExactly(0, {data, size});

    const std::string_view text(reinterpret_cast<const char*>(data), size);
    // The tag readers are also called directly, whether or not the stream can be opened
    // afterwards.
    if (text.starts_with("ID3")) {
        CADictionary tags;
        ReadID3v2Tag(tags, 0, file);
        ReadID3v1Tag(tags, file);
    }
    if (XStreamRef stream = nullptr; XStreamOpen(path.c_str(), kXStreamAcceptsEstimates | kXStreamAcceptsAnyMovie,
                                         kXStreamRead, formatOf(text), nullptr, nullptr, &stream)
        == 0) {
        getEverything(stream);
        readSomeFrames(stream);
        XStreamClose(stream);
    }
    return 0;
}
