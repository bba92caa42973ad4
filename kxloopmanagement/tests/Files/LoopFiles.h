// Loop files built chunk by chunk, and what the program makes of them. Their sound is silence of one byte a frame.
#pragma once

#include <cmath>
#include <string>

#include "kxloopmanagement/loop/Files/IFile.h"
#include "kxloopmanagement/ztcore/CException.h"
#include "platform/testing/AudioChunks.h"
#include "platform/testing/TemporaryFolder.h"

inline namespace loops_tests {

// At one byte a frame, a byte of sound lasts a millisecond: 0.49 s are 490 bytes.
constexpr int kRate = 1000;
inline size_t framesOf(double seconds) { return size_t(std::lround(seconds * kRate)); }

inline std::string aiffLoop(double seconds, const std::string& chunks = {}, const std::string& type = "AIFF")
{
    return aiffFile(aiffCommon(1, 8, kRate) + chunks + aiffSound(framesOf(seconds)), type);
}
// The loop's description, and its search tags.
inline std::string basc(uint32_t beats, int16_t rootNote, int16_t keyType, int16_t top, int16_t bottom,
    int16_t loopType, uint32_t version = 1)
{
    // big() writes each value in the width of its type, so the parameter types fix the layout: 18
    // bytes of fields and 66 zeros. In the tests a loopType of 1 is a loop and 2 a one-shot.
    return aiffChunk("basc", big(version, beats, rootNote, keyType, top, bottom, loopType, zeros(66)));
}
// Takes at most 50 bytes, as the subtraction is unsigned. A text of exactly 50 has no zero at its
// end.
inline std::string text50(const std::string& text) { return text + zeros(50 - text.size()); }

inline std::string waveLoop(double seconds, const std::string& chunks = {})
{
    // Samples of 8 bits are unsigned in WAVE files, so silence is 0x80 and not 0.
    return waveFile(waveFormat(1, 1, 8, kRate) + chunks + waveChunk("data", std::string(framesOf(seconds), '\x80')));
}
// In the tests the flag 1 marks a one-shot, and 2 says that the root note counts. The signature is
// always 4/4 and the stored tempo 120, whatever the beats.
inline std::string acid(uint32_t flags, uint16_t rootNote, uint32_t beats)
{
    return waveChunk("acid", little(flags, rootNote, zeros(6), beats, uint16_t(4), uint16_t(4), 120.0F));
}

// The size has 64 bits, and an odd one gets no pad byte, unlike in AIFF and WAVE files.
inline std::string cafChunk(const std::string& type, const std::string& data)
{
    return type + big(int64_t(data.size())) + data;
}
inline std::string cafLoop(double seconds, const std::string& chunks = {})
{
    // The sound of a CAF file starts behind a four-byte edit count, hence the 4 extra zeros.
    return "caff" + big(0x10000) + cafChunk("desc", big(double(kRate), "lpcm", 0, 1, 1, 1, 8)) + chunks
        + cafChunk("data", zeros(4 + framesOf(seconds)));
}
// Contains no zero byte, so it can be joined to strings as a C string.
constexpr const char* kCAFMetadata = "\x29\x81\x92\x73\xB5\xBF\x4A\xEF\xB7\x8D\x62\xD1\xEF\x90\xBB\x2C";
// Keys and values one after another.
inline std::string cafMetadata(std::initializer_list<std::pair<std::string, std::string>> texts)
{
    auto data = kCAFMetadata + big(uint32_t(texts.size()));
    for (const auto& [key, value] : texts)
        data += key + '\0' + value + '\0';
    return cafChunk("uuid", data);
}

// An open file, with the folder that it is in.
struct OpenLoop {
    OpenLoop(const std::string& name, const std::string& contents)
        : path(folder.write(name, contents)), file(loop::IFile::createFile(path)), parser(*file->parser())
    {
    }
    // The order of the members matters: each is initialized from the one before it, and in reverse
    // the file is released before its folder is removed.
    TemporaryFolder folder;
    std::string path;
    loop::IFileRef file;
    loop::IFileParser& parser;
};

}  // namespace loops_tests
