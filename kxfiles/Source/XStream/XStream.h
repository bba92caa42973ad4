// Reads any audio file, compressed ones too, as frames of the linear PCM format that the caller chooses, and writes new
// ones from such frames.
//
//     XStreamRef stream = nullptr;
//     if (XStreamOpenWithFileRef(file, 0, kXStreamRead, 0, &clientFormat, nullptr, &stream) == 0) {
//         XStreamFrameRequest request {.position = 0, .requestCount = 512, .buffer = frames};
//         XStreamReadFrames(stream, &request);
//         XStreamClose(stream);
//     }
//
// Operations return 0 or a status (XStreamStatus); kFileBadParameter for a null pointer or a stream that is not open.
// No exceptions are thrown. Thread-safe, but not real-time safe.
#pragma once

#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/XStream/XStreamTypes.h"

class XStreamFile;

// An open stream.
using XStreamRef = struct XStreamNumber*;

// ---- The thread that serves queued reads. Streams may stay open while it is stopped and started.

// Frees the converters of idle streams. Cannot be switched off again.
constexpr uint32_t kXStreamUseConverterPool = 1;

OSStatus XStreamInitialize(uint32_t flags);
// Both first complete all queued reads. Do not call them from a completion routine.
OSStatus XStreamFinalize();
OSStatus XStreamReInitialize(uint32_t flags);

// ---- Opening and closing

// The hint is the key of a file format, or 0. Client format and layout may be null, but frames can only be read with a
// format. Returns 'typ?' for a file of no known format, and 'fmt?' or 'wht?' when its sound cannot be converted.
OSStatus XStreamOpen(const char* path, uint32_t flags, uint32_t permissions, uint32_t fileTypeHint,
    const AudioStreamBasicDescription* clientFormat, const AudioChannelLayout* clientLayout, XStreamRef* stream);
// Returns -1 if the file does not exist.
OSStatus XStreamOpenWithFileRef(const CFileRef& file, uint32_t flags, uint32_t permissions, uint32_t fileTypeHint,
    const AudioStreamBasicDescription* clientFormat, const AudioChannelLayout* clientLayout, XStreamRef* stream);

// Waits for a read that is running; those still queued are completed later, without touching their buffers. A written
// file is whole only now, and only if 0 is returned. Returns kXStreamClosing when another call came first.
OSStatus XStreamClose(XStreamRef stream);

// ---- Frames

// Without a completion routine, blocks until the frames are read, and sets count and status (kFileEnd if the file ended
// before the last frame). With a completion routine, copies the request and returns at once; the routine is called on
// the reading thread when the buffer is filled. In both cases, frames that could not be read are silent.
OSStatus XStreamReadFrames(XStreamRef stream, XStreamFrameRequest* request);

// ---- Properties (XStreamProperty)

// `size` is the capacity of `value` on entry, and the size of the result on return.
OSStatus XStreamGetProperty(XStreamRef stream, uint32_t property, uint32_t* size, void* value);
OSStatus XStreamSetProperty(XStreamRef stream, uint32_t property, uint32_t size, const void* value);

// The same for values of a fixed size.
template <typename T>
OSStatus XStreamGetProperty(XStreamRef stream, uint32_t property, T& value)
{
    uint32_t size = sizeof value;
    return XStreamGetProperty(stream, property, &size, &value);
}
template <typename T>
OSStatus XStreamSetProperty(XStreamRef stream, uint32_t property, const T& value)
{
    return XStreamSetProperty(stream, property, sizeof value, &value);
}

// Information about file formats, and settings for all streams (XStreamGlobalProperty).
OSStatus XStreamSetGlobalInfo(
    uint32_t property, uint32_t specifierSize, const void* specifier, uint32_t size, const void* value);

// ---- Packets and bytes of a file object, on the caller's thread. A completion routine is called before they return.

// Keeps a stream open for the next code that opens the same file. To take the stream over, set `stream` to null and
// delete the saver; otherwise the saver closes it. Use it from one thread at a time.
class XStreamSaver {
public:
    XStreamSaver(XStreamRef openStream, const CFileRef& file);
    ~XStreamSaver();
    XStreamSaver(const XStreamSaver&) = delete;
    XStreamSaver& operator=(const XStreamSaver&) = delete;

    // The newest saver for the file, or null.
    static XStreamSaver* FindXStreamObject(const CFileRef& file);

    XStreamSaver* next = nullptr;
    XStreamRef stream = nullptr;
    CFileRef fileRef;

    // ---- Offered: Corvina does not call these ----

    // The newest of all; `next` leads to the older ones.
    static XStreamSaver* GetFirstXStreamObject() { return s_First; }

private:
    static XStreamSaver* s_First;
};

// ---- Offered: Corvina does not call these ----

// The next two have no effect.
inline void XStreamCatchCrash() {}
inline void XStreamFlushFSBuffers() {}

// Creates a file; the permissions must be kXStreamWrite. Set kXStreamClientFormat to write other formats.
OSStatus XStreamCreate(const char* path, uint32_t flags, uint32_t permissions, uint32_t fileType,
    const AudioStreamBasicDescription* dataFormat, const AudioChannelLayout* channelLayout, XStreamRef* stream);
// The same in a folder. `file` may be null.
OSStatus XStreamCreateWithFSSpec(const FSSpec* parentDirectory, const char* fileName, uint32_t flags,
    uint32_t permissions, uint32_t fileType, const AudioStreamBasicDescription* dataFormat,
    const AudioChannelLayout* channelLayout, FSSpec* file, XStreamRef* stream);

// Appends frames, on the caller's thread; the request has no completion routine, and its position is not used.
OSStatus XStreamWriteFrames(XStreamRef stream, XStreamFrameRequest* request);

// `size` and `isWritable` may be null.
OSStatus XStreamGetPropertyInfo(XStreamRef stream, uint32_t property, uint32_t* size, uint32_t* isWritable);
OSStatus XStreamGetGlobalInfoSize(uint32_t property, uint32_t specifierSize, const void* specifier, uint32_t* size);
OSStatus XStreamGetGlobalInfo(
    uint32_t property, uint32_t specifierSize, const void* specifier, uint32_t* size, void* value);

// Blobs are the chunks of a file, by type and by their number among those of that type. 'op??' where there are none.
OSStatus XStreamGetBlobCount(XStreamRef stream, uint32_t type, uint32_t* count);
OSStatus XStreamGetBlobTypeCount(XStreamRef stream, uint32_t* count);
// Includes the chunk's header, which XStreamReadBlob() does not return.
OSStatus XStreamGetBlobSize(XStreamRef stream, uint32_t type, uint32_t index, uint32_t* size);
OSStatus XStreamReadBlob(XStreamRef stream, uint32_t type, uint32_t index, uint32_t* size, void* data);
OSStatus XStreamWriteBlob(XStreamRef stream, uint32_t type, uint32_t index, uint32_t size, const void* data);

OSStatus XStreamReadPackets(
    XStreamFile* file, XStreamFrameRequest* request, AudioStreamPacketDescription* descriptions);
OSStatus XStreamWritePackets(
    XStreamFile* file, XStreamFrameRequest* request, const AudioStreamPacketDescription* descriptions);
// The position counts from the start of the file.
OSStatus XStreamReadBytes(XStreamFile* file, XStreamFrameRequest* request);
// The position counts from the start of the sound.
OSStatus XStreamWriteBytes(XStreamFile* file, XStreamFrameRequest* request);
// Tells the data sources of all open files that playing is about to start.
OSStatus XStreamPreroll();
