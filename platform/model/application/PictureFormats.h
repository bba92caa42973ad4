// The formats of picture files that are read. Qt's plug-ins can know others, such as SVG, which opens the files that it
// names: a stranger's picture could have the program wait for a pipe for ever. Thread-safe.
#pragma once

#include <QByteArrayList>

class QImageReader;

// What an icon or preview may have: the photo of a phone can be one. A mixer reads twenty at once, on the main thread.
constexpr double mostPixelsOfIcon = 4096 * 4096;

// As Qt calls them, which are also their extensions in lower case.
const QByteArrayList& pictureFormats();
// Whether the reader's file has one of these formats, whatever its name is, and can be decoded within a second or so,
// and some hundred megabytes: a JPEG of some kilobytes may go over a large picture thousands of times. Ask this first,
// as the reader's other functions may already open what the file names.
bool hasPictureFormat(const QImageReader& reader);
// The same for an icon or preview, which is refused if it is larger than mostPixelsOfIcon.
bool isIconFile(const QImageReader& reader);
