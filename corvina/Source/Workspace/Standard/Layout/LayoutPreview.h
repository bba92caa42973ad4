// The picture of the stage that is stored with a layout, as "layoutPreview.jp2".
#pragma once

#include <QByteArray>

class QImage;

// A JPEG 2000 file of middling quality, without transparency. Empty when there is no picture, or it cannot be encoded.
QByteArray encodeLayoutPreview(const QImage& picture);
