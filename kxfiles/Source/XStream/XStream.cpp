#include "kxfiles/Source/XStream/XStream.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "kxfiles/Source/FileStatus.h"
#include "platform/base/Settings.h"

namespace {

constexpr const char* kFeederRangeSetting = "XSTREAM_FEEDERRANGE";

}  // namespace

int32_t XStreamOpenWithFileRef(const CFileRef& file, uint32_t, uint32_t, uint32_t, const AudioStreamBasicDescription*,
    const AudioChannelLayout*, XStreamRef* stream)
{
    FSRef item;
    if (!stream)
        return kFileBadParameter;
    if (!file.GetFSRef(&item))
        return -1;
    const int descriptor = open(item.path.c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0)
        return errno;
    close(descriptor);
    return kXStreamUnknownFileType;
}

int32_t XStreamReadFrames(XStreamRef, XStreamFrameRequest*)
{
    return kFileBadParameter;
}

int32_t XStreamGetProperty(XStreamRef, uint32_t, uint32_t*, void*)
{
    return kFileBadParameter;
}

int32_t XStreamSetProperty(XStreamRef, uint32_t, uint32_t, const void*)
{
    return kFileBadParameter;
}

int32_t XStreamClose(XStreamRef)
{
    return kFileBadParameter;
}

int32_t XStreamSetGlobalInfo(uint32_t property, uint32_t, const void*, uint32_t size, const void* value)
{
    if (!value || size == 0)
        return kFileBadParameter;
    if (property != bytes::fourCC("xsfe"))
        return kFileOk;
    int32_t frames = 0;
    if (size != sizeof(frames))
        return kXStreamWrongSize;
    std::memcpy(&frames, value, sizeof(frames));
    if (settings::value(kFeederRangeSetting) != Setting(frames))
        settings::setValue(kFeederRangeSetting, frames);
    return kFileOk;
}

int32_t XStreamReInitialize(uint32_t)
{
    return kFileOk;
}

XStreamSaver* XStreamSaver::s_First = nullptr;

XStreamSaver::XStreamSaver(XStreamRef openStream, const CFileRef& file) : next(s_First), stream(openStream), fileRef(file)
{
    s_First = this;
}

XStreamSaver::~XStreamSaver()
{
    for (auto** link = &s_First; *link; link = &(*link)->next) {
        if (*link == this) {
            *link = next;
            break;
        }
    }
    if (stream)
        XStreamClose(stream);
}

XStreamSaver* XStreamSaver::FindXStreamObject(const CFileRef& file)
{
    auto* saver = s_First;
    while (saver && !(saver->fileRef == file))
        saver = saver->next;
    return saver;
}
