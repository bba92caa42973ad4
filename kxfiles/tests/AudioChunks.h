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

}  // namespace files_tests
