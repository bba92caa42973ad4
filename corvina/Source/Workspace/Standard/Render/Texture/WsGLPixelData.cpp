#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLPixelData.h"

QImage WsGLImagePixelData(const QImage& image, bool flip)
{
    return image.convertToFormat(QImage::Format_ARGB32_Premultiplied).mirrored(false, !flip);
}

QImage WsGLLoadPNGPixelData(const QString& path, WsGLAlpha alpha)
{
    const auto format = alpha == WsGLAlpha::Premultiplied ? QImage::Format_ARGB32_Premultiplied : QImage::Format_ARGB32;
    return QImage(path, "PNG").convertToFormat(format).mirrored();
}

QRectF WsGLAspectFitRect(const QSizeF& target, const QSizeF& image)
{
    const auto size = image.isEmpty() ? target : image.scaled(target, Qt::KeepAspectRatio);
    return {QPointF(-size.width() / 2, -size.height() / 2), size};
}
