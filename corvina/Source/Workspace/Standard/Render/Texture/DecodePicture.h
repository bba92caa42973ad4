// Decodes image files that come from the user. Thread-safe, but not real-time safe.
#pragma once

#include <QImage>
#include <limits>

class QThreadPool;

// The first picture in the bytes of a file, turned as its camera has noted. Besides pictureFormats() it knows
// JPEG 2000. If one of its sides is longer than `longestSide`, it is scaled down, for most formats already while it is
// read: a thumbnail of a photo takes a fraction of the time. Null when the bytes are damaged, or the picture is too
// large to be decoded.
QImage decodePicture(const QByteArray& data, int longestSide = std::numeric_limits<int>::max());

// For decoding beside the main thread. Qt's own pool would hold that up: painting waits for a free thread there.
QThreadPool& picturePool();
