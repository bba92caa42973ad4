/*
 * Keeps open streams in a linked list, newest first, so that one can be found by its file;
 * destroying an entry unlinks it before it closes its stream, if it has one.
 */
#include "kxfiles/Source/XStream/XStream.h"

XStreamSaver* XStreamSaver::s_First = nullptr;

XStreamSaver::XStreamSaver(XStreamRef openStream, const CFileRef& file)
    : next(s_First), stream(openStream), fileRef(file)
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
