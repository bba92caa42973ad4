/*
 * Maps stream numbers to shared handles in one table guarded by a mutex, and opens and closes the
 * converters behind each handle. Find() returns shared ownership, so a handle that another thread
 * unregisters stays alive until its last user lets go. Unregister() just takes the handle out of
 * the table; Close() is a separate step.
 */
#include "kxfiles/Source/XStream/Frames/XStreamHandle.h"

#include <unordered_map>

#include "kxfiles/Source/XStream/Utility/CAXException.h"

namespace {

struct OpenStreams {
    std::mutex mutex;
    std::unordered_map<XStreamRef, std::shared_ptr<XStreamHandle>> handles;
    uintptr_t lastNumber = 0;
};

// Never destroyed: streams may be closed while the process ends.
OpenStreams& openStreams()
{
    static auto* streams = new OpenStreams;
    return *streams;
}

}  // namespace

XStreamHandle::XStreamHandle(std::shared_ptr<XStreamFile> file, bool forWriting) : m_file(std::move(file))
{
    for (auto& converter : m_converters) {
        converter = std::make_shared<XStreamConverter>();
        converter->Open(m_file, forWriting);
    }
}

XStreamRef XStreamHandle::Register(std::shared_ptr<XStreamHandle> handle)
{
    auto& streams = openStreams();
    const std::lock_guard lock(streams.mutex);
    // Counting before use makes 1 the first number, so 0 does not stand for a stream.
    const auto stream = reinterpret_cast<XStreamRef>(++streams.lastNumber);
    streams.handles.emplace(stream, std::move(handle));
    return stream;
}

std::shared_ptr<XStreamHandle> XStreamHandle::Find(XStreamRef stream)
{
    auto& streams = openStreams();
    const std::lock_guard lock(streams.mutex);
    const auto found = streams.handles.find(stream);
    return found == streams.handles.end() ? nullptr : found->second;
}

std::shared_ptr<XStreamHandle> XStreamHandle::Unregister(XStreamRef stream)
{
    auto& streams = openStreams();
    const std::lock_guard lock(streams.mutex);
    auto entry = streams.handles.extract(stream);
    return entry ? std::move(entry.mapped()) : nullptr;
}

// Close the converters first: an encoder's last packets must reach the file while its gate is open.
OSStatus XStreamHandle::Close()
{
    OSStatus status = 0;
    for (const auto& converter : m_converters) {
        // Exceptions are caught for each converter, so that one failure keeps neither the other
        // converter nor the file from being closed.
        try {
            converter->Close();
        } catch (const CAXException& exception) {
            status = exception.error;
        } catch (...) {
            status = kXStreamUnspecified;
        }
    }
    const OSStatus fileStatus = m_file->Gate().passForClosing([this] { return m_file->Close(); });
    // A converter's failure takes precedence over the file's.
    return status != 0 ? status : fileStatus;
}
