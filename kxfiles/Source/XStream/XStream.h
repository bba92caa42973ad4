// Reads any audio file, compressed ones too, as frames of the linear PCM format that the caller chooses.
//
// Its file formats are still to come: XStreamOpenWithFileRef answers kXStreamUnknownFileType for every file that can be
// read, so no stream exists, and the operations on streams refuse theirs.
//
//     XStreamRef stream = nullptr;
//     if (XStreamOpenWithFileRef(file, 0, kXStreamRead, 0, &clientFormat, nullptr, &stream) == 0) {
//         XStreamFrameRequest request { .position = 0, .requestCount = 512, .buffer = frames };
//         XStreamReadFrames(stream, &request);
//         XStreamClose(stream);
//     }
//
// Operations answer 0, a FileStatus, an `errno` of the system (above 0) or one of the four-character codes below. They wait
// for the disk: never call them on a thread that plays.
#pragma once

#include "kxfiles/Source/CFileRef.h"
#include "platform/base/AudioStreamBasicDescription.h"

struct AudioChannelLayout;

// An open stream.
using XStreamRef = struct XStreamHandle*;

constexpr int32_t kXStreamUnknownFileType = bytes::fourCC("typ?");
constexpr int32_t kXStreamWrongSize = bytes::fourCC("!siz");

enum XStreamPermissions : uint32_t { kXStreamRead = 1, kXStreamReadWrite = 3 };

struct XStreamFrameRequest {
    uint16_t flags = 0;  // these three go to the file's format as they are
    uint16_t positionMode = 0;
    uint16_t passThrough = 0;
    int64_t position = 0;  // the first frame, counted in the client format
    uint32_t requestCount = 0;
    uint32_t actualCount = 0;  // out: the frames delivered
    void (*completion)(void* refCon) = nullptr;  // called on the reading thread; null: the call waits for the frames
    void* refCon = nullptr;
    int32_t status = 0;  // out
    uint32_t byteCount = 0;
    void* buffer = nullptr;  // for interleaved frames of the client format
};

// Opens a file. The hint is a four-character file type or 0; client format and layout may be null. Answers -50 without
// `stream` and -1 when the file does not exist.
int32_t XStreamOpenWithFileRef(const CFileRef& file, uint32_t flags, uint32_t permissions, uint32_t fileTypeHint,
    const AudioStreamBasicDescription* clientFormat, const AudioChannelLayout* clientLayout, XStreamRef* stream);

// Without a completion routine the call waits and fills in what was delivered. With one it returns at once; the request is
// copied, and the routine runs when the frames are in the buffer.
int32_t XStreamReadFrames(XStreamRef stream, XStreamFrameRequest* request);

// Properties of the stream's file, by four-character code: '#fmt' file type (4 bytes), 'dfmt' its own format
// (AudioStreamBasicDescription), 'doff' place of the audio data, '#frm' frames, 'pcnt' and '~pkt' packets (8 bytes each).
// `size` holds the room of `value` first, then what was written.
int32_t XStreamGetProperty(XStreamRef stream, uint32_t property, uint32_t* size, void* value);
// 'cfmt' sets the client format (AudioStreamBasicDescription).
int32_t XStreamSetProperty(XStreamRef stream, uint32_t property, uint32_t size, const void* value);

int32_t XStreamClose(XStreamRef stream);

// Settings for all streams. 'xsfe': how many frames a file reads at a time (4 bytes); the user's settings keep it.
int32_t XStreamSetGlobalInfo(
    uint32_t property, uint32_t specifierSize, const void* specifier, uint32_t size, const void* value);

// Stops the reading thread and starts it anew. No read may be under way.
int32_t XStreamReInitialize(uint32_t flags);

// Keeps an open stream for whoever opens the same file next. Who takes the stream sets `stream` to null and deletes the
// saver; otherwise the saver closes it. Made, found and deleted on one thread at a time.
class XStreamSaver {
public:
    XStreamSaver(XStreamRef openStream, const CFileRef& file);
    ~XStreamSaver();
    XStreamSaver(const XStreamSaver&) = delete;
    XStreamSaver& operator=(const XStreamSaver&) = delete;

    // The newest saver for the file, or null.
    static XStreamSaver* FindXStreamObject(const CFileRef& file);
    // The newest of all; `next` leads to the older ones.
    static XStreamSaver* GetFirstXStreamObject() { return s_First; }

    XStreamSaver* next = nullptr;
    XStreamRef stream = nullptr;
    CFileRef fileRef;

private:
    static XStreamSaver* s_First;
};
