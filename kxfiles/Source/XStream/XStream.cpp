/*
 * Carries calls on streams and file objects to the code that does the work, and turns failures
 * into statuses. Functions that take a stream look up its handle and run under guarded().
 * Properties and chunks of the file then pass the file's gate, while frames go to one of two
 * converters of the handle: one for blocking reads and writes, one for queued reads. Reading
 * frames also needs the manager, so XStreamInitialize() must come first. Packet and byte calls get
 * the file object itself, so they skip the lookup but still pass the gate.
 */
#include "kxfiles/Source/XStream/XStream.h"

#include <fcntl.h>

#include <cerrno>

#include "kxfiles/Source/XStream/Files/XStreamFormatRegistry.h"
#include "kxfiles/Source/XStream/Frames/XStreamHandle.h"
#include "kxfiles/Source/XStream/Frames/XStreamManager.h"
#include "kxfiles/Source/XStream/Sources/XStreamFileSource.h"
#include "kxfiles/Source/XStream/Utility/CAXException.h"
#include "platform/audio/codecs/AudioFormats.h"
#include "platform/base/Log.h"
#include "platform/base/OpenFile.h"

namespace {

// Returns the status of an operation; 'wht?' if it throws, and logs the failed step.
OSStatus guarded(auto operation)
try {
    return operation();
} catch (const CAXException& exception) {
    // The number in the exception goes to the log only; the caller gets the general status.
    logMessage("Stream: %s (%d)", exception.operation.c_str(), exception.error);
    return kXStreamUnspecified;
} catch (...) {
    return kXStreamUnspecified;
}

OSStatus withHandle(XStreamRef stream, auto operation)
{
    const auto handle = XStreamHandle::Find(stream);
    return handle ? guarded([&] { return operation(*handle); }) : kFileBadParameter;
}

OSStatus withFile(XStreamRef stream, auto operation)
{
    // guarded() encloses the gate, so an exception passes through pass() before it becomes a
    // status.
    return withHandle(stream,
        [&](XStreamHandle& handle) { return handle.File().Gate().pass([&] { return operation(handle.File()); }); });
}

// Call the completion routine outside the gate, so that it can use the file.
OSStatus transfer(XStreamFile* file, XStreamFrameRequest* request, auto operation)
{
    if (!file || !request)
        return kFileBadParameter;
    // Cleared first, so that a refused or throwing operation reports no data, not a count left
    // over from an earlier use of the request.
    request->actualCount = 0;
    const OSStatus status = guarded([&] { return file->Gate().pass(operation); });
    // With kXStreamClosing the completion routine is not called. A caller must look at the
    // returned status before it waits for the routine.
    if (status != kXStreamClosing)
        request->complete();
    return status;
}

// A null buffer gives an empty span whatever the size, so a length never travels with a null
// pointer.
std::span<uint8_t> bufferOf(const XStreamFrameRequest& request, uint32_t size)
{
    return {static_cast<uint8_t*>(request.buffer), request.buffer ? size : 0};
}

OSStatus findFormat(const char* path, uint32_t fileTypeHint, const XStreamFormat*& format)
{
    struct stat status {};
    const int descriptor = openFile(path, O_RDONLY, status);
    // Apart from ENOTSUP, errors of the system are passed on unchanged, for example 2 for ENOENT.
    // A status can therefore be an errno as well as a four-character code.
    if (descriptor < 0)
        return errno == ENOTSUP ? OSStatus(kXStreamUnknownFileType) : errno;
    // Has a name so that it lives until the return; a temporary would be gone before the search
    // below uses the descriptor.
    const XStreamFileSource closer(descriptor, kXStreamRead, true);
    format = XStreamFormatRegistry::Shared().FindForFile(path, fileTypeHint, descriptor);
    return format ? 0 : kXStreamUnknownFileType;
}

OSStatus setConverterProperty(XStreamConverter& converter, uint32_t property, std::span<const uint8_t> data)
{
    // The client format is a whole description, the other properties that arrive here are 32-bit
    // numbers. SetClientFormat() gives no status to return, so after the size check only an
    // exception can make that branch fail.
    if (property != kXStreamClientFormat)
        return xstream::withValue<uint32_t>(
            data, [&](uint32_t value) { return converter.SetEncoderProperty(property, value); });
    return xstream::withValue<AudioStreamBasicDescription>(data, [&](auto& format) {
        converter.SetClientFormat(format);
        return 0;
    });
}

}  // namespace

// ---- The thread

OSStatus XStreamInitialize(uint32_t flags)
{
    // A missing flag changes nothing: a restart with 0 keeps a pool that is on.
    if (flags & kXStreamUseConverterPool)
        XStreamConverterPool::Shared().SetOn(true);
    return guarded(XStreamManager::Start);
}

OSStatus XStreamFinalize()
{
    return guarded([] {
        XStreamManager::Shutdown();
        return 0;
    });
}

OSStatus XStreamReInitialize(uint32_t flags)
{
    // The status of the shutdown is dropped, so the result tells only whether the start succeeded.
    XStreamFinalize();
    return XStreamInitialize(flags);
}

OSStatus XStreamPreroll()
{
    XStreamDataSource::ForEachLiveSource([](XStreamDataSource& source) {
        source.SetTransactionGroup(0);
        source.SetTransactionSubgroup(0);
        source.SetPrerollMode(true);
    });
    return 0;
}

// ---- Opening and closing

OSStatus XStreamOpen(const char* path, uint32_t flags, uint32_t permissions, uint32_t fileTypeHint,
    const AudioStreamBasicDescription* clientFormat, const AudioChannelLayout* clientLayout, XStreamRef* stream)
{
    if (!path || !stream)
        return kFileBadParameter;
    // If no format is found, `stream` keeps its old value. From then on it is null until the
    // handle is registered, so later failures leave null.
    return guarded([&]() -> OSStatus {
        const XStreamFormat* format = nullptr;
        if (const OSStatus status = findFormat(path, fileTypeHint, format))
            return status;
        *stream = nullptr;
        auto file = format->NewFileObject();
        if (const OSStatus status = file->OpenWithFormat(path, clientFormat, flags, permissions))
            return status;
        // The handle takes over the file object. It is registered only after its converters are
        // set up, so a failure on the way leaves no stream that other calls could find.
        auto handle = std::make_shared<XStreamHandle>(std::move(file), false);
        const auto layout = clientLayout ? CAChannelLayout(*clientLayout) : CAChannelLayout();
        // Each converter gets the same settings, since one stream can serve both blocking and
        // queued reads. A layout without a format is passed with an empty description, a format
        // without a layout with a default one.
        for (const auto& converter : handle->Converters())
            if (clientFormat || clientLayout)
                converter->SetClientFormat(clientFormat ? *clientFormat : AudioStreamBasicDescription(), &layout);
        *stream = XStreamHandle::Register(std::move(handle));
        return 0;
    });
}

// Opens the file for reading just to learn why it would be refused. Nothing is registered, and the
// file object is gone when the inner function returns.
XStreamRefusal XStreamGetRefusal(const std::string& path, uint32_t flags)
{
    auto refusal = XStreamRefusal::Unknown;
    // The status is dropped because the answer is in `refusal`. That stays Unknown when no format
    // is found or a step throws.
    guarded([&]() -> OSStatus {
        const XStreamFormat* format = nullptr;
        if (const OSStatus status = findFormat(path.c_str(), 0, format))
            return status;
        const auto file = format->NewFileObject();
        const OSStatus status = file->Open(path, flags, kXStreamRead);
        if (status != 0)
            refusal = file->Refusal();
        else  // some formats support any codec
            refusal =
                audioformat::isDecodable(file->DataFormat().formatID) ? XStreamRefusal::None : XStreamRefusal::Codec;
        return status;
    });
    if (refusal != XStreamRefusal::Unknown || flags & kXStreamAcceptsAnyMovie)
        return refusal;
    // Tries once more with less strict flags; the added flag ends the recursion there. For
    // example, if the first attempt gives Unknown and the second opens a decodable file, the
    // result None becomes OtherContent, as only the flag made the difference. Any other result of
    // the second attempt is returned as it is.
    const auto otherwise = XStreamGetRefusal(path, flags | kXStreamAcceptsAnyMovie);
    return otherwise == XStreamRefusal::None ? XStreamRefusal::OtherContent : otherwise;
}

OSStatus XStreamOpenWithFileRef(const CFileRef& file, uint32_t flags, uint32_t permissions, uint32_t fileTypeHint,
    const AudioStreamBasicDescription* clientFormat, const AudioChannelLayout* clientLayout, XStreamRef* stream)
{
    FSRef item;
    if (!stream)
        return kFileBadParameter;
    if (!file.GetFSRef(&item))
        return -1;
    return XStreamOpen(item.path.c_str(), flags, permissions, fileTypeHint, clientFormat, clientLayout, stream);
}

OSStatus XStreamCreate(const char* path, uint32_t flags, uint32_t permissions, uint32_t fileType,
    const AudioStreamBasicDescription* dataFormat, const AudioChannelLayout* channelLayout, XStreamRef* stream)
{
    if (!path || !dataFormat || !stream)
        return kFileBadParameter;
    return guarded([&]() -> OSStatus {
        const auto* format = XStreamFormatRegistry::Shared().FindByKey(fileType);
        if (!format)
            return kXStreamUnknownFileType;
        // With one channel, interleaved and non-interleaved samples lie in memory in the same way.
        // The flag is cleared in a copy, so that the file is created with the plain description
        // and the caller's stays unchanged.
        auto stored = *dataFormat;
        if (stored.formatID == kLinearPCM && stored.channelsPerFrame == 1)
            stored.formatFlags &= ~kPCMIsNonInterleaved;
        auto file = format->NewFileObject();
        // On failure `stream` is not set, so only the status tells whether it can be used.
        if (const OSStatus status = file->CreateChecked(path, stored, flags, permissions))
            return status;
        auto handle = std::make_shared<XStreamHandle>(std::move(file), permissions > 0);
        for (const auto& converter : handle->Converters())
            if (channelLayout)
                converter->SetFileLayout(CAChannelLayout(*channelLayout));
        *stream = XStreamHandle::Register(std::move(handle));
        return 0;
    });
}

OSStatus XStreamCreateWithFSSpec(const FSSpec* parentDirectory, const char* fileName, uint32_t flags,
    uint32_t permissions, uint32_t fileType, const AudioStreamBasicDescription* dataFormat,
    const AudioChannelLayout* channelLayout, FSSpec* file, XStreamRef* stream)
{
    if (!parentDirectory || !fileName)
        return kFileBadParameter;
    const auto folder = filesystem::itemOf(*parentDirectory);
    // Only the folder must exist already; the file name is simply joined to its path.
    if (!folder)
        return kFileNotFound;
    const auto path = filesystem::join(folder->path, fileName);
    const OSStatus status =
        XStreamCreate(path.c_str(), flags, permissions, fileType, dataFormat, channelLayout, stream);
    // Filled in only after success, when the path has a file to describe.
    if (status == 0 && file)
        *file = filesystem::specOfPath(path);
    return status;
}

OSStatus XStreamClose(XStreamRef stream)
{
    if (!stream)
        return kFileBadParameter;
    // Unregistering comes first, so that later calls no longer find the stream while it closes. A
    // second close gets no handle here, and ends with kXStreamClosing.
    const auto handle = XStreamHandle::Unregister(stream);
    return handle ? guarded([&] { return handle->Close(); }) : kXStreamClosing;
}

// ---- Frames

OSStatus XStreamReadFrames(XStreamRef stream, XStreamFrameRequest* request)
{
    if (!request)
        return kFileBadParameter;
    return withHandle(stream, [&](XStreamHandle& handle) -> OSStatus {
        // Blocking reads need the manager too, because both kinds go through its queue. The stream
        // is looked up first: one that is not open gives kFileBadParameter even while the manager
        // is stopped.
        const auto manager = XStreamManager::Current();
        if (!manager)
            return kXStreamNotRunning;
        // The two kinds of reads use different converters of the handle, which is why
        // XStreamSetProperty() has to set both.
        return request->completion ? manager->FeederQueue().Enqueue(handle.Asynchronous(), *request)
                                   : manager->FeederQueue().Read(handle.Synchronous(), *request);
    });
}

OSStatus XStreamWriteFrames(XStreamRef stream, XStreamFrameRequest* request)
{
    if (!request || request->completion)
        return kFileBadParameter;
    return withHandle(stream, [&](XStreamHandle& handle) {
        // Goes straight to the converter, so writing works without a running manager.
        handle.Synchronous()->WriteFrames(*request);
        return 0;
    });
}

// ---- Properties

OSStatus XStreamGetPropertyInfo(XStreamRef stream, uint32_t property, uint32_t* size, uint32_t* isWritable)
{
    // The caller's values are set even on failure: a stream that is not open gives size 0 and not
    // writable.
    XStreamPropertyInfo info;
    const OSStatus status = withFile(stream, [&](XStreamFile& file) { return file.GetPropertyInfo(property, info); });
    if (size)
        *size = info.size;
    if (isWritable)
        *isWritable = info.isWritable;
    return status;
}

OSStatus XStreamGetProperty(XStreamRef stream, uint32_t property, uint32_t* size, void* value)
{
    if (!size || !value)
        return kFileBadParameter;
    // The cell refers to the caller's `size`, so whatever is stored in the cell's size reaches the
    // caller without a copy back.
    const XStreamPropertyCell cell {*size, value};
    if (property != kXStreamAudioConverter)
        return withFile(stream, [&](XStreamFile& file) { return file.GetProperty(property, cell); });
    // The converter belongs to the handle, not to the file, so this request does not pass the
    // file's gate. It returns the one for queued reads.
    return withHandle(stream, [&](XStreamHandle& handle) {
        cell.put(handle.Asynchronous()->PlatformConverter());  // ignores a wrong size
        return 0;
    });
}

OSStatus XStreamSetProperty(XStreamRef stream, uint32_t property, uint32_t size, const void* value)
{
    if (!value)
        return kFileBadParameter;
    // The size is not checked yet. For the converters, withValue() demands an exact match later: a
    // bit rate takes 4 bytes, and 2 or 8 give kXStreamWrongSize.
    const std::span data(static_cast<const uint8_t*>(value), size);
    if (property != kXStreamClientFormat && property != kXStreamBitRate && property != kXStreamBitRateMode)
        return withFile(stream, [&](XStreamFile& file) { return file.SetProperty(property, data); });
    // Start with the converter that writes: if it fails, the other one must not change the file.
    return withHandle(stream, [&](XStreamHandle& handle) {
        const OSStatus status = setConverterProperty(*handle.Synchronous(), property, data);
        return status != 0 ? status : setConverterProperty(*handle.Asynchronous(), property, data);
    });
}

// ---- Blobs

OSStatus XStreamGetBlobCount(XStreamRef stream, uint32_t type, uint32_t* count)
{
    // The null check must come before the call, since the inner function turns the pointer into a
    // reference.
    return count ? withFile(stream, [&](XStreamFile& file) { return file.GetBlobCount(type, *count); })
                 : kFileBadParameter;
}

OSStatus XStreamGetBlobTypeCount(XStreamRef stream, uint32_t* count)
{
    return count ? withFile(stream, [&](XStreamFile& file) { return file.GetBlobTypeCount(*count); })
                 : kFileBadParameter;
}

OSStatus XStreamGetBlobSize(XStreamRef stream, uint32_t type, uint32_t index, uint32_t* size)
{
    return size ? withFile(stream, [&](XStreamFile& file) { return file.GetBlobSize(type, index, *size); })
                : kFileBadParameter;
}

OSStatus XStreamReadBlob(XStreamRef stream, uint32_t type, uint32_t index, uint32_t* size, void* data)
{
    if (!size || !data)
        return kFileBadParameter;
    return withFile(stream, [&](XStreamFile& file) { return file.ReadBlob(type, index, {*size, data}); });
}

OSStatus XStreamWriteBlob(XStreamRef stream, uint32_t type, uint32_t index, uint32_t size, const void* data)
{
    // Null is accepted together with size 0, which passes on an empty span.
    if (!data && size > 0)
        return kFileBadParameter;
    return withFile(stream, [&](XStreamFile& file) {
        return file.WriteBlob(type, index, {static_cast<const uint8_t*>(data), size});
    });
}

// ---- Packets and bytes

OSStatus XStreamReadPackets(XStreamFile* file, XStreamFrameRequest* request, AudioStreamPacketDescription* descriptions)
{
    return transfer(file, request, [&] {
        // `byteCount` is the capacity of the buffer on entry, and the number of bytes read on
        // return. A request that is used again needs its capacity set anew.
        XStreamFile::PacketRead read {
            request->position, request->requestCount, bufferOf(*request, request->byteCount), descriptions};
        const OSStatus status = file->ReadPackets(request->access(), read);
        // Copied back whatever the status is, so that packets read before an error are counted. If
        // ReadPackets() throws, the count stays 0 and `byteCount` keeps the capacity.
        request->actualCount = read.numPackets;
        request->byteCount = read.numBytes;
        return status;
    });
}

OSStatus XStreamWritePackets(
    XStreamFile* file, XStreamFrameRequest* request, const AudioStreamPacketDescription* descriptions)
{
    return transfer(file, request, [&] {
        XStreamFile::PacketWrite write {
            request->position, request->requestCount, bufferOf(*request, request->byteCount), descriptions};
        const OSStatus status = file->WritePackets(request->access(), write);
        // Only the packet count comes back; `byteCount` keeps the size that the caller passed.
        request->actualCount = write.numPackets;
        return status;
    });
}

OSStatus XStreamReadBytes(XStreamFile* file, XStreamFrameRequest* request)
{
    return transfer(file, request, [&] {
        // The count of the request means bytes here, so it is also the length of the buffer;
        // `byteCount` is not used. Reading goes to the data source directly, past the file
        // object's own handling of packets.
        return file->DataSource()->ReadBytes(
            request->access(), request->position, bufferOf(*request, request->requestCount), request->actualCount);
    });
}

OSStatus XStreamWriteBytes(XStreamFile* file, XStreamFrameRequest* request)
{
    return transfer(file, request, [&] {
        // Unlike reading, this goes through the file object and not straight to its data source,
        // which fits the different start of the positions.
        return file->WriteBytes(
            request->access(), request->position, bufferOf(*request, request->requestCount), request->actualCount);
    });
}
