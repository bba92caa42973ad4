// Decodes image files that come from the user. Thread-safe, but not real-time safe.
#pragma once

#include <QImage>

// The first picture in the bytes of a file, turned as its camera has noted. Besides the formats of Qt it knows
// JPEG 2000. Null when the bytes are damaged, or the picture would take more memory than Qt allows an image.
QImage decodePicture(const QByteArray& data);
