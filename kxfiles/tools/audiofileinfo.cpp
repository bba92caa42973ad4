// Prints what the system knows of audio files: audiofileinfo FILE...
#include <cstdio>
#include <filesystem>
#include <string>
#include <vector>

#include "kxfiles/Source/AudioFileInfo.h"
#include "kxfiles/Source/CFileRef.h"
#include "platform/base/Bytes.h"

namespace {

// A four-character code as text, and a plain number such as a WAVE file's format tag as digits.
std::string codeText(uint32_t code)
{
    // Four printable characters fill the upper two bytes as well, so they are above 0xFFFF: 1
    // becomes "1", and 0x57415645 becomes "WAVE".
    if (code <= 0xFFFF)
        return std::to_string(code);
    std::string text(4, ' ');
    // The first character is in the highest byte, so the order must not depend on the machine's
    // own.
    bytes::storeBig(text.data(), code);
    return text;
}

// The second of two steps: main asks for the info alone, which holds the number of records, and
// this asks again with room for that many.
template <typename Record>
std::vector<Record> fetch(const CFileRef& file, eGetDataType type, int32_t count)
{
    // A negative count is taken as 0, as it would turn into a huge size otherwise.
    std::vector<Record> records(size_t(std::max(count, 0)));
    // The call fills in an info as well. A separate one leaves the caller's untouched, whose
    // counts are still needed for the next lists.
    AudioFileInfo info;
    if (!records.empty())
        GetAudioFileInfo(file, &info, records.data(), int32_t(records.size() * sizeof(Record)), type);
    return records;
}

void printFormat(const AudioFileInfo& info)
{
    std::printf("type=%s\nformat=%s\nsample_rate=%d\nbits=%d\nchannels=%d\nswapped=%d\nfloat=%d\ncompressed=%d\n",
                codeText(info.fileType).c_str(), codeText(info.dataFormat).c_str(), info.sampleRate, info.bitDepth,
                info.numChannels, info.swapped, info.isFloat, info.isCompressed);
    // The cast makes the 64-bit size match %lld on platforms where int64_t is a plain long.
    std::printf("data_offset=%d\nframes=%d\nfile_size=%lld\nrex=%d\nbus_format=%d\nchannel_ids=", info.dataOffset,
                info.numFrames, static_cast<long long>(info.fileSize), info.isRex, info.busFormat);
    for (const int32_t id : info.channelIDs)
        std::printf("%d ", id);
    std::printf("\n");
}

void printMusic(const AudioFileInfo& info)
{
    std::printf("root_key=%d\nfine_tune=%d\nvelocity=%d to %d\nloop=%d + %d\nregion=%d + %d\ntimestamp=%lld\n",
                info.rootKey, info.fineTune, info.lowVelocity, info.highVelocity, info.loopStart, info.loopLength,
                info.regionStart, info.regionLength, static_cast<long long>(info.timestamp));
    std::printf("tempo=%g\neighths=%g\none_shot=%d\ntransients=%d\n", info.tempo, double(info.numEighths),
                info.isOneShot, info.numTransients);
    std::printf("midi=%lld + %d\nannotation=%lld + %d\n", static_cast<long long>(info.midiOffset), info.midiSize,
                static_cast<long long>(info.annotationOffset), info.annotationSize);
}

// The names of these lines differ from those of the single values, such as region_record from
// region, so a script can tell them apart.
void printLists(const CFileRef& file, const AudioFileInfo& info)
{
    for (const auto& marker : fetch<AudioFileMarker>(file, eGetMarkers, info.numMarkers))
        std::printf("marker=%d %s\n", marker.position, marker.text);
    for (const auto& event : fetch<AudioFileTempoEvent>(file, eGetTempoEvents, info.numTempoEvents))
        std::printf("tempo_event=%d %g\n", event.position, event.tempo);
    for (const auto& region : fetch<AudioFileRegion>(file, eGetRegions, info.numRegions))
        std::printf("region_record=%d + %d %s\n", region.start, region.length, region.name);
}

}  // namespace

int main(int argc, char** argv)
{
    // The exit status is 2 without files, 1 if at least one of them failed, and 0 otherwise. A
    // failure does not stop the loop, and what is known of that file is printed all the same.
    int result = argc > 1 ? 0 : 2;
    for (int i = 1; i < argc; ++i) {
        const CFileRef file(std::filesystem::absolute(argv[i]).c_str());
        AudioFileInfo info;
        const int32_t status = GetAudioFileInfo(file, &info);
        std::printf("file=%s\nstatus=%d\nread_error=%d\n", argv[i], status, info.readError);
        printFormat(info);
        printMusic(info);
        // This has to come after the first call for the file, as it depends on the counts in info.
        printLists(file, info);
        if (status != 0)
            result = 1;
    }
    return result;
}
