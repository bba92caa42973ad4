#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLPixelData.h"

#include <QFileInfo>

#include "corvina/Source/Workspace/Standard/Render/GL/WsStageResources.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/DecodePicture.h"
#include "platform/model/files/FileContents.h"

QImage WsGLImagePixelData(const QImage& image, bool flip)
{
    return image.convertToFormat(QImage::Format_ARGB32_Premultiplied).mirrored(false, !flip);
}

QImage WsGLLoadPNGPixelData(const QString& path, WsGLAlpha alpha)
{
    const auto format = alpha == WsGLAlpha::Premultiplied ? QImage::Format_ARGB32_Premultiplied : QImage::Format_ARGB32;
    // A concert can bring plates with it, so what is called a picture may be a pipe. Or it may be a link to a private
    // one, which would get into the picture of the layout that is saved with the concert.
    constexpr qint64 mostBytes = 64 << 20;
    if (!WsIsProgramResource(path) && QFileInfo(path).isSymLink())
        return {};
    return decodePicture(contentsOfFile(path, mostBytes).value_or(QByteArray())).convertToFormat(format).mirrored();
}

QRectF WsGLAspectFitRect(const QSizeF& target, const QSizeF& image)
{
    const auto size = image.isEmpty() ? target : image.scaled(target, Qt::KeepAspectRatio);
    return {QPointF(-size.width() / 2, -size.height() / 2), size};
}
