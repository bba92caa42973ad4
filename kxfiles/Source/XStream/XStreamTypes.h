// The statuses, requests and properties of streams.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "kxfiles/Source/FileStatus.h"
#include "platform/audio/codecs/AudioTypes.h"
#include "platform/base/AudioChannelLayout.h"

// Operations also return kFileEnd, kFileBadParameter, kFileNoMemory, or an `errno` (above 0).
enum XStreamStatus : OSStatus {
    kXStreamNotRunning = -1,  // before XStreamInitialize(), or while the reading thread is being stopped
    kXStreamClosing = -38,
    kXStreamNonPCMClientFormat = -66563,
    kXStreamInvalidChannelMap = -66564,
    kXStreamOutOfOrder = -66565,
    kXStreamMaxPacketSizeUnknown = -66567,
    kXStreamUnknownFileType = bytes::fourCC("typ?"),
    kXStreamUnsupportedFormat = kAudioUnsupportedFormat,
    kXStreamUnsupportedOperation = kAudioUnsupportedOperation,
    kXStreamUnsupportedProperty = bytes::fourCC("pty?"),
    kXStreamPooledConverter = bytes::fourCC("prop"),  // the property cannot be set while the converter pool is on
    kXStreamWrongSize = bytes::fourCC("!siz"),
    kXStreamNoChunk = bytes::fourCC("chk?"),
    kXStreamNoPermission = bytes::fourCC("prm?"),
    kXStreamNotOptimized = bytes::fourCC("optm"),  // the sound cannot grow, because other chunks follow it
    kXStreamInvalidPacket = bytes::fourCC("pck?"),
    kXStreamTooLarge = bytes::fourCC("off?"),
    kXStreamInvalidFile = bytes::fourCC("dta?"),
    kXStreamUnspecified = bytes::fourCC("wht?"),
};

// Existing files can only be opened for reading, new ones only for writing.
enum XStreamPermissions : uint32_t { kXStreamRead = 1, kXStreamWrite = 2, kXStreamReadWrite = 3 };

enum XStreamPositionMode : uint16_t { kXStreamFromStart = 1, kXStreamFromEnd = 2 };

// A flag for requests: read directly into the caller's buffer, not in whole blocks through a shared one.
constexpr uint16_t kXStreamReadDirectly = 1;

// The fields of a request that are passed on to the file's data source.
struct XStreamAccess {
    uint16_t flags = 0;
    uint16_t positionMode = kXStreamFromStart;
    uint16_t passThrough = 0;
};

struct XStreamCompletion {
    void operator()() const
    {
        if (routine)
            routine(reference);
    }

    void (*routine)(void* reference) = nullptr;
    void* reference = nullptr;
};

struct XStreamFrameRequest {
    XStreamAccess access() const { return {flags, positionMode, passThrough}; }
    void complete() const { XStreamCompletion {completion, refCon}(); }

    uint16_t flags = 0;
    uint16_t positionMode = kXStreamFromStart;  // only writes use it
    uint16_t passThrough = 0;
    int64_t position = 0;  // of the first frame in the client format, or of the first packet or byte
    uint32_t requestCount = 0;
    uint32_t actualCount = 0;                    // out
    void (*completion)(void* refCon) = nullptr;  // called on the reading thread; null: the call waits for the frames
    void* refCon = nullptr;
    OSStatus status = 0;     // out
    uint32_t byteCount = 0;  // packets: the size of `buffer`, and after a read the bytes in it
    void* buffer = nullptr;  // frames: interleaved, in the client format
};

// The properties of a stream, with the type of each value. An *object* is got into a `std::unique_ptr` and set from a
// plain pointer, so its size is that of a pointer.
enum XStreamProperty : uint32_t {
    kXStreamFileFormat = bytes::fourCC("ffmt"),            // uint32_t, the format's key
    kXStreamFinderType = bytes::fourCC("#fmt"),            // uint32_t
    kXStreamDataFormat = bytes::fourCC("dfmt"),            // AudioStreamBasicDescription
    kXStreamDataOffset = bytes::fourCC("doff"),            // int64_t
    kXStreamByteCount = bytes::fourCC("bcnt"),             // int64_t; can be made smaller
    kXStreamPacketCount = bytes::fourCC("pcnt"),           // int64_t; can be made smaller
    kXStreamFrameCount = bytes::fourCC("#frm"),            // int64_t; only of formats that store it
    kXStreamEstimatedPacketCount = bytes::fourCC("~pkt"),  // int64_t; MP3
    kXStreamEncodingDelay = bytes::fourCC("xsey"),         // uint32_t; MP3
    kXStreamMaxPacketSize = bytes::fourCC("psze"),         // uint32_t
    kXStreamPacketSizeUpperBound = bytes::fourCC("pkub"),  // uint32_t
    kXStreamPacketTableInfo = bytes::fourCC("pnfo"),       // XStreamPacketTableInfo
    kXStreamPacketToFrame = bytes::fourCC("pkfr"),         // XStreamPacketTranslation, with `packet` filled in
    kXStreamFrameToPacket = bytes::fourCC("frpk"),         // XStreamPacketTranslation, with `frame` filled in
    kXStreamIsOptimized = bytes::fourCC("optm"),           // uint32_t
    kXStreamDeferSizeUpdates = bytes::fourCC("dszu"),      // uint32_t
    kXStreamMagicCookie = bytes::fourCC("mgic"),           // bytes
    kXStreamChannelLayout = bytes::fourCC("cmap"),         // AudioChannelLayout, of exactly the size that is reported
    kXStreamChunkIDs = bytes::fourCC("chid"),              // uint32_t[]
    kXStreamMarkerList = bytes::fourCC("mkls"),            // object: XStreamMarkerList
    kXStreamRegionList = bytes::fourCC("rgls"),            // object: XStreamRegionList
    kXStreamInfoDictionary = bytes::fourCC("info"),        // object: CADictionary

    // Read-only properties of the data source.
    kXStreamReadOrder = bytes::fourCC("iord"),            // uint32_t
    kXStreamTransactionGroup = bytes::fourCC("tgrp"),     // uint32_t
    kXStreamTransactionSubgroup = bytes::fourCC("tsgp"),  // uint32_t
    kXStreamTransactionCount = bytes::fourCC("tcnt"),     // uint32_t
    kXStreamPrerollMode = bytes::fourCC("#dir"),          // uint8_t
    kXStreamPhysicalPosition = bytes::fourCC("#adr"),     // int64_t
    // A pointer to an XStreamDeviceRecord. To get one, pass a pointer to its uint16_t index in the same place.
    kXStreamDeviceRecord = bytes::fourCC("iost"),

    // Properties of the conversion.
    kXStreamClientFormat = bytes::fourCC("cfmt"),    // set: AudioStreamBasicDescription, linear PCM
    kXStreamBitRate = bytes::fourCC("xebr"),         // set: uint32_t, after the client format
    kXStreamBitRateMode = bytes::fourCC("xebf"),     // set: AudioConverter::BitRateMode, likewise
    kXStreamAudioConverter = bytes::fourCC("acnv"),  // get: AudioConverter*, null when there is none or it is pooled
};

// For XStreamGetGlobalInfo(). If the property refers to a file format, the specifier is its key (uint32_t).
enum XStreamGlobalProperty : uint32_t {
    kXStreamReadableTypes = bytes::fourCC("afrf"),        // uint32_t[]
    kXStreamWritableTypes = bytes::fourCC("afwf"),        // uint32_t[]
    kXStreamAllFinderTypes = bytes::fourCC("ahfs"),       // uint32_t[]
    kXStreamAllExtensions = bytes::fourCC("alxt"),        // object: std::vector<std::string>
    kXStreamExtensionsOfFormat = bytes::fourCC("fext"),   // object: std::vector<std::string>
    kXStreamFinderTypesOfFormat = bytes::fourCC("fhfs"),  // uint32_t[]
    kXStreamFormatIDsOfFormat = bytes::fourCC("fmid"),    // uint32_t[]
    kXStreamNameOfFormat = bytes::fourCC("ftnm"),         // object: std::string
    // AudioStreamBasicDescription[]; the specifier is the key and a format ID.
    kXStreamDescriptionsOfFormat = bytes::fourCC("sdid"),
    kXStreamSwitches = bytes::fourCC("xspf"),     // uint32_t
    kXStreamReadAhead = bytes::fourCC("xspr"),    // uint32_t
    kXStreamFeederRange = bytes::fourCC("xsfe"),  // uint32_t: the frames that a file reads at a time; can be set
};

struct XStreamPacketTableInfo {
    int64_t validFrames = 0;
    int32_t primingFrames = 0;
    int32_t remainderFrames = 0;
};

struct XStreamPacketTranslation {
    int64_t frame = 0;
    int64_t packet = 0;
    uint32_t frameOffsetInPacket = 0;
};

struct XStreamDeviceRecord {
    uint16_t index = 0;
    uint8_t data[14] = {};
};

// WAVE and AIFF files keep the first three fields.
struct XStreamMarker {
    double framePosition = 0;
    std::optional<std::string> name;
    int32_t markerID = 0;
    std::array<uint8_t, 8> smpteTime {};
    uint32_t type = 0;
    uint16_t channel = 0;

    friend bool operator==(const XStreamMarker&, const XStreamMarker&) = default;
};

struct XStreamMarkerList {
    uint32_t smpteTimeType = 0;
    std::vector<XStreamMarker> markers;
};

struct XStreamRegion {
    uint32_t regionID = 0;
    std::optional<std::string> name;
    uint32_t flags = 0;
    std::vector<XStreamMarker> markers;

    friend bool operator==(const XStreamRegion&, const XStreamRegion&) = default;
};

struct XStreamRegionList {
    uint32_t smpteTimeType = 0;
    std::vector<XStreamRegion> regions;
};
