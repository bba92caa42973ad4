// The description of an audio file: format, location of the samples, loops, keys, regions and tempo. Only reads the
// header and chunks, in small blocks, so it is fast enough to be called for every sample that is loaded.
//
// Lists (markers, transients, embedded data) need two calls:
//     AudioFileInfo info;
//     if (GetAudioFileInfo(file, 0, &info) == 0 && info.numMarkers > 0) {
//         std::vector<AudioFileMarker> markers(info.numMarkers);
//         GetAudioFileInfo(file, 0, &info, markers.data(), int32_t(markers.size() * sizeof(AudioFileMarker)),
//                          eGetMarkers);
//     }
#pragma once

#include <cstdint>

#include "frameworks/KxCore/core/AudioBusFormat.h"

class CFileRef;

// File types and data formats are four-character codes, the first character highest: bytes::fourCC("AIFF").
struct AudioFileInfo {
    uint32_t fileType = 0;     // 'AIFF' (AIFC files too), 'WAVE', 'caff', 'Sd2f', 'SFIL', 'REX2', or a compressed type
    uint32_t dataFormat = 0;   // AIFF: its compression type; WAVE: 0 for integers, 3 for float; 'COMP' when compressed;
                               // CAF: 'lpcm' or 'fl32', and these reversed when little-endian
    int32_t sampleRate = 0;    // Hz
    int8_t bitDepth = 0;       // 32 means float in files written by this library; for others see isFloat
    int8_t numChannels = 0;
    bool swapped = false;      // the samples are not big-endian signed numbers (AudioFileDataNeedsSwap)
    bool isFloat = false;
    int32_t dataOffset = 0;    // offset of the first frame in bytes
    int32_t numFrames = 0;
    int64_t fileSize = 0;      // in bytes; of a compressed file the size of its data decoded to 16 bits
    bool isCompressed = false;
    bool isRex = false;        // a loop cut into slices
    bool isRaw = false;        // unknown format, described as raw samples: most likely noise
    TAudioBusFormat busFormat {};
    int32_t channelIDs[8] = {};  // speaker of each channel in file order; 11: none; unused entries are 11 or 0

    int32_t regionStart = 0;   // the main region in frames
    int32_t regionLength = 0;  // 0: none
    int64_t timestamp = 0;     // position of the first frame on the recording's timeline, in frames; 0: none
    int32_t loopStart = 0;     // the sustain loop in frames
    int32_t loopLength = 0;    // 0: none
    uint8_t rootKey = 0;       // MIDI note of the recorded pitch
    int8_t fineTune = 0;       // tuning correction in cents, -50 to +50; positive: play higher
    uint8_t lowKey = 0;        // clamped to 0 to 127
    uint8_t highKey = 127;
    uint8_t lowVelocity = 1;
    uint8_t highVelocity = 127;

    int32_t numTransients = 0;
    float numEighths = 0;      // length of the loop in eighth notes; 0: none, and then there are no transients either
    bool isOneShot = false;    // marked as a sound that does not loop

    // Embedded data: offset and size in bytes.
    int64_t midiOffset = 0;
    int32_t midiSize = 0;
    int64_t chtrOffset = 0;
    int32_t chtrSize = 0;
    int64_t chsOffset = 0;
    int32_t chsSize = 0;
    int64_t annotationOffset = 0;
    int32_t annotationSize = 0;
    int32_t numPacketOffsets = 0;
    uint32_t framesPerPacket = 0;
    int64_t cookieOffset = 0;
    int32_t cookieSize = 0;

    double tempo = 0;          // beats per minute, 5 to 999; 0: none
    int32_t numTempoEvents = 0;
    int32_t numMarkers = 0;
    int32_t numRegions = 0;

    // 0, or why the file cannot be described: -1 in general, -2 a WAVE file with compressed samples, -3 a WAVE file
    // without a usable format or without samples.
    int32_t readError = 0;
};

// The width argument for the sample converters: GetConvertNToFloat(converterWidth(info), info.swapped).
inline int converterWidth(const AudioFileInfo& info) { return info.isFloat ? -4 : (info.bitDepth + 7) / 8; }

// Selects the list that a call of GetAudioFileInfo copies into the caller's buffer.
enum eGetDataType : int32_t {
    eGetNothing = 0,
    eGetTransients = 1,     // uint32_t frame positions, numTransients
    eGetMidi = 2,           // bytes, midiSize
    eGetChs = 3,            // bytes, chsSize
    eGetMagicCookie = 4,    // bytes, cookieSize
    eGetPacketOffsets = 5,  // uint32_t byte offsets, numPacketOffsets
    eGetAnnotation = 7,     // characters, annotationSize
    eGetChtr = 8,           // bytes, chtrSize
    eGetMarkers = 9,        // AudioFileMarker, numMarkers
    eGetTempoEvents = 10,   // AudioFileTempoEvent, numTempoEvents
    eGetRegions = 11        // AudioFileRegion, numRegions
};

// Records are packed in the buffer, and their sizes are fixed. 64-bit fields are only aligned to 4 bytes: copy them
// instead of using references.
#pragma pack(push, 4)
struct AudioFileMarker {
    int32_t position = 0;  // frames
    char text[256] = {};
};
struct AudioFileTempoEvent {
    int32_t position = 0;  // frames
    double tempo = 0;      // beats per minute; 0 if the file states none from 5 to 999
};
struct AudioFileRegion {
    int32_t start = 0;       // frames
    int32_t length = 0;
    int32_t syncOffset = 0;  // from the start, 0 to length
    int64_t timestamp = 0;
    int64_t sourceTimestamp = 0;
    char name[256] = {};
};
#pragma pack(pop)
static_assert(sizeof(AudioFileMarker) == 260 && sizeof(AudioFileTempoEvent) == 12 && sizeof(AudioFileRegion) == 284);

// Describes a file. Returns 0, the error of opening the file (the description then says 16-bit mono at 44100 Hz), or
// -50 when the file cannot be described (readError says why). `openFlags` are those of CFileIO::OpenRead. With a data
// `type`, copies that list into `buffer`, as far as `bufferSize` allows. If the file lacks the list, the buffer is not
// changed and the count in the description is the capacity of the buffer, so first call the function without a buffer.
// Thread-safe, but not real-time safe.
int32_t GetAudioFileInfo(const CFileRef& file, uint32_t openFlags, AudioFileInfo* info, void* buffer = nullptr,
                         int32_t bufferSize = 0, eGetDataType type = eGetNothing);
inline int32_t GetAudioFileInfo(const CFileRef& file, AudioFileInfo* info, void* buffer = nullptr,
                                int32_t bufferSize = 0, eGetDataType type = eGetNothing)
{
    return GetAudioFileInfo(file, 0, info, buffer, bufferSize, type);
}

// ---- Offered: Corvina does not call these ----

// Call it after appending `addedBytes` of samples to a file: updates the file's header and its description. A channel
// count or sample rate other than 0 replaces the stored one. When the file cannot be opened for writing, the
// description is empty (no file type).
void UpdateAudioFileHeader(const CFileRef& file, int64_t addedBytes, int32_t numChannels, int32_t sampleRate,
                           AudioFileInfo* info);
