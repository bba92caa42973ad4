// Shared by the readers of all audio file formats. A reader fills an AudioFileInfo from the chunks of an open file and,
// after samples were appended, also corrects the file's header.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <string_view>
#include <type_traits>

#include "kxfiles/Source/AudioFileInfo.h"
#include "kxfiles/Source/CFileIO.h"
#include "kxfiles/Source/XStream/XStream.h"
#include "platform/base/Bytes.h"

inline namespace kxfiles {
class ResourceFork;
}  // namespace kxfiles

inline namespace kxfiles {

// How a file changed whose header is to be corrected.
struct AudioFileUpdate {
    int64_t addedBytes = 0;
    int32_t sampleRate = 0;   // 0 keeps the stored one
    int32_t numChannels = 0;  // 0 keeps the stored one
};

// The one list that the caller of GetAudioFileInfo wants a copy of.
class WantedList {
public:
    WantedList() = default;
    WantedList(eGetDataType type, void* buffer, int32_t size)
        : m_type(type), m_data(static_cast<uint8_t*>(buffer)), m_size(buffer ? std::max(size, 0) : 0)
    {
    }

    bool is(eGetDataType type) const { return m_data && m_type == type; }
    std::span<uint8_t> bytes() const { return {m_data, size_t(m_size)}; }
    int32_t room(size_t recordSize) const { return int32_t(size_t(m_size) / recordSize); }

    // Copies the record to the caller's buffer if this list is wanted and the buffer has room.
    template <typename Record>
    void put(eGetDataType type, int32_t index, const Record& record) const
    {
        if (is(type) && index < room(sizeof(Record)))
            std::memcpy(m_data + size_t(index) * sizeof(Record), &record, sizeof(Record));
    }

private:
    eGetDataType m_type = eGetNothing;
    uint8_t* m_data = nullptr;
    int32_t m_size = 0;
};

struct StreamCloser {
    void operator()(XStreamRef stream) const { XStreamClose(stream); }
};
using OpenStream = std::unique_ptr<std::remove_pointer_t<XStreamRef>, StreamCloser>;

struct AudioFileReading {
    CFileIO& file;
    AudioFileInfo& info;
    WantedList wanted;
    const AudioFileUpdate* update = nullptr;  // null: the file is only read

    // Found so far, whether or not the caller's buffer had room for them.
    int32_t markersFound = 0;
    int32_t tempoEventsFound = 0;
    int32_t regionsFound = 0;

    OpenStream stream {};  // that of compressed sound
};

}  // namespace kxfiles

// The readers of the formats. They return the number of frames, or an error code.
constexpr int32_t kNoAudioData = -1;
constexpr int32_t kCompressedWAVE = -2;
int32_t ReadAIFFInfo(AudioFileReading& reading);
int32_t ReadWAVEInfo(AudioFileReading& reading);
int32_t ReadCAFInfo(AudioFileReading& reading);
int32_t ReadSoundDesigner1Info(AudioFileReading& reading);

// Returns true if the resources state the sample width.
bool describesSoundDesigner2(const ResourceFork& fork);
// Values that are missing in the resources are not changed.
void ReadSoundDesigner2Info(AudioFileReading& reading, const ResourceFork& fork);
// Appends the regions in the resources to those found so far. Needs the number of frames.
void ReadRegionResource(AudioFileReading& reading, const ResourceFork& fork);

// Describes compressed audio as the 16-bit samples that decoding it yields (see kKeepsSampleRate), by opening it as a
// stream. Returns false if that fails or the samples are not compressed; the file type may be set anyway. If the system
// cannot decode this type of file, returns true and sets nothing but the file type. `reading` keeps the stream.
bool ReadStreamInfo(AudioFileReading& reading, uint32_t openFlags, AudioFileInfo& info);

// Like GetAudioFileInfo(). For compressed sound, `stream` receives the stream that was opened to describe it: counting
// the packets of a long file can take a second.
int32_t describeAudioFile(const CFileRef& file, uint32_t openFlags, AudioFileInfo& info, OpenStream& stream);

// Helper functions of the readers.

inline namespace kxfiles {

// What to do after reading a chunk.
enum class Walk {
    Continue,
    Stop,   // with what was read so far
    Refuse  // the file cannot be described
};

}  // namespace kxfiles

// Converts bytes to frames in the described format; 0 if that has no channels or no sample width.
int32_t framesInBytes(const AudioFileInfo& info, int64_t numBytes);

// Stores the location of data that callers get unconverted, and copies the data if they are wanted.
void takeEmbeddedData(AudioFileReading& reading, eGetDataType type, int64_t offset, int64_t size, int64_t& infoOffset,
                      int32_t& infoSize);

// Sets root key and fine tuning from the recorded pitch, a fractional MIDI note. A sampler compensates for the
// fraction.
void takeRecordedPitch(AudioFileInfo& info, double note);

inline namespace kxfiles {

// A table of records in the file, each with the position of a transient.
struct TransientTable {
    int64_t offset = 0;  // of the first record in the file
    int64_t count = 0;   // of the records that are there
    int32_t recordSize = 0;
    int32_t positionAt = 0;       // offset of the position within a record
    bool beginsWithKind = false;  // the first 16 bits are 1 in a transient; any other record ends the table
    ByteOrder order = ByteOrder::Big;
};

}  // namespace kxfiles
void readTransients(AudioFileReading& reading, const TransientTable& table);

inline namespace kxfiles {

// A region as stored in a chunk or a resource, in frames.
struct StoredRegion {
    int64_t start = 0;
    int64_t end = 0;
    int64_t sync = 0;
    int64_t sourceTimestamp = 0;
    int64_t timestamp = 0;
    std::string_view name;
};

}  // namespace kxfiles
// Counts the region, cut to the file's frames, and copies it if it is wanted.
void takeRegion(AudioFileReading& reading, const StoredRegion& stored);

// Reads a 'regn' chunk, which only differs in its byte order between AIFF and WAVE files. Needs the number of frames.
void ReadRegionChunk(AudioFileReading& reading, int64_t dataPosition, uint32_t size, ByteOrder order);

// Returns true if the marker's text states a tempo, a time signature or a key. Only the tempo is stored.
bool takeTempoOrSignature(AudioFileReading& reading, int32_t position, std::string_view text);

// Counts a marker with any other text, and copies it if it is wanted.
void takeMarker(AudioFileReading& reading, int32_t position, std::string_view text);

// Removes the prefix from the text. Returns false if the text does not start with it.
bool removePrefix(std::string_view& text, std::string_view prefix);

// The number at the start of a text, 0 when there is none.
double decimalValue(std::string_view text);

// Like decimalValue(), but returns 0 unless it is a tempo from 5 to 999.
double tempoValue(std::string_view text);
// The digits at the start of a text as a number; 0 when there are none, or too many.
int32_t leadingNumber(std::string_view text);

inline std::string_view textOf(std::span<const uint8_t> data)
{
    return {reinterpret_cast<const char*>(data.data()), data.size()};
}
inline std::string_view beforeZero(std::string_view text) { return text.substr(0, text.find('\0')); }

// Copies a text into a field of a record, cut to its length, with a terminating zero.
template <size_t Size>
void copyText(char (&to)[Size], std::string_view text)
{
    to[text.copy(to, Size - 1)] = '\0';
}

// The bus format of a set of speakers, and the channel ID of each; the further entries become kChannelNone. An unknown
// set gives kBusUnknown.
TAudioBusFormat busFormatFromBitmap(uint32_t bitmap, int32_t channelIDs[8]);

// The same for the channel layout that AIFF and CAF files store: a tag, a bitmap and descriptions of the channels.
TAudioBusFormat BusFormatFromChannelLayout(std::span<const uint8_t> layout, int32_t channelIDs[8]);
