// Pictures as textures take them: 32 bits a pixel, and the bottom row first, so that t = 0 is the picture's lower edge.
// From any thread.
#pragma once

#include <QImage>
#include <QRectF>

enum class WsGLAlpha { Straight, Premultiplied };

// Premultiplied. With `flip` the top row comes first.
QImage WsGLImagePixelData(const QImage& image, bool flip);
// Null when the file cannot be read.
QImage WsGLLoadPNGPixelData(const QString& path, WsGLAlpha alpha);

// The largest rectangle around the origin that has the image's proportions and fits the target.
QRectF WsGLAspectFitRect(const QSizeF& target, const QSizeF& image);
