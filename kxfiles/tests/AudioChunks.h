// The descriptions of audio files that are built chunk by chunk.
#pragma once

#include <string>
#include <vector>

#include "kxfiles/Source/AudioFileInfo.h"
#include "kxfiles/Source/CFileRef.h"
#include "platform/testing/AudioChunks.h"
#include "platform/testing/TemporaryFolder.h"

inline namespace files_tests {

struct Description {
    int32_t status = 0;
    AudioFileInfo info;
};
inline Description describe(const std::string& contents)
{
    const TemporaryFolder folder;
    Description result;
    result.status = GetAudioFileInfo(CFileRef(folder.write("sound", contents).c_str()), &result.info);
    return result;
}

// A list of the file in a buffer with room for `room` records; the count that the description then gives goes to `count`.
template <typename Record>
std::vector<Record> listOf(const std::string& contents, eGetDataType type, size_t room, int32_t AudioFileInfo::*count)
{
    const TemporaryFolder folder;
    std::vector<Record> records(room);
    AudioFileInfo info;
    GetAudioFileInfo(CFileRef(folder.write("sound", contents).c_str()), &info, records.data(),
                     int32_t(room * sizeof(Record)), type);
    records.resize(std::min(room, size_t(info.*count)));
    return records;
}

// The chunks of an AIFF file that is a loop.
inline std::string loopDescription(uint32_t beats, int16_t rootKey, int16_t numerator, int16_t denominator, int16_t loopType)
{
    return aiffChunk("basc", big(uint32_t(1), beats, rootKey, int16_t(0), numerator, denominator, loopType, zeros(66)));
}

inline std::string loopTransients(const std::vector<uint32_t>& positions, uint32_t count, uint16_t version = 1)
{
    std::string data = big(version, zeros(70), count);
    for (const auto position : positions)
        data += big(uint16_t(1), uint16_t(0), position, zeros(16));
    return aiffChunk("trns", data);
}

}  // namespace files_tests
