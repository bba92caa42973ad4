// The object for an XStreamRef. A reference is a unique number instead of an address, so using the reference of a
// closed stream is safe on any thread: it is simply not found.
#pragma once

#include "kxfiles/Source/XStream/Frames/XStreamConverter.h"
#include "kxfiles/Source/XStream/XStream.h"

class XStreamHandle {
public:
    // Creates both converters for the file. Throws on failure.
    XStreamHandle(std::shared_ptr<XStreamFile> file, bool forWriting);

    static XStreamRef Register(std::shared_ptr<XStreamHandle> handle);
    // These return null if the reference is not registered. Find() does not allocate.
    static std::shared_ptr<XStreamHandle> Find(XStreamRef stream);
    static std::shared_ptr<XStreamHandle> Unregister(XStreamRef stream);

    XStreamFile& File() const { return *m_file; }
    // The two converters have separate positions, so that synchronous reads do not disturb reading ahead.
    const std::shared_ptr<XStreamConverter>& Asynchronous() const { return m_converters[0]; }
    const std::shared_ptr<XStreamConverter>& Synchronous() const { return m_converters[1]; }
    std::span<const std::shared_ptr<XStreamConverter>> Converters() const { return m_converters; }

    // Closes everything, and returns the first failure.
    OSStatus Close();

private:
    const std::shared_ptr<XStreamFile> m_file;
    std::array<std::shared_ptr<XStreamConverter>, 2> m_converters;
};
