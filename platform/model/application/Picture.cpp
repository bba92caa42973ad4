/*
 * Keeps each picture as a set of up to three images, for the screen scales 1, 2 and 3, which
 * copies of a Picture share. Files, drawing code and parts of other pictures differ just in the
 * function that makes the image for a scale; it runs when that scale is first asked for, except
 * that scale 1 is made at once to learn the size. Drawing picks the scale from the painter's
 * transformation and converts logical rectangles to pixels of the chosen image.
 */
#include "platform/model/application/Picture.h"

#include <QBuffer>
#include <QFileInfo>
#include <QHash>
#include <QImageReader>
#include <QMutex>
#include <QPainter>
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <mutex>

#include "platform/base/Folders.h"
#include "platform/model/application/PictureFormats.h"
#include "platform/model/files/FileContents.h"

// The images of one picture. Each is made when a screen first needs it.
struct Picture::Images {
    static constexpr int largest = 3;

    // `size` has to stay the last member: members are initialised in the order of their
    // declaration, and at(1) already uses `make` and `images`. At scale 1, pixels and logical
    // pixels are the same.
    explicit Images(std::function<QImage(int scale)> source) : make(std::move(source)), size(at(1).size()) {}

    // `scale` must be from 1 to `largest`, as it becomes the array index. The reference is valid
    // as long as this object.
    const QImage& at(int scale)
    {
        auto& image = images[size_t(scale - 1)];
        // Threads that ask for the same scale meanwhile wait here until it is made; other scales
        // are not held up.
        std::call_once(image.isMade, [&] {
            image.pixels = make(scale).convertToFormat(QImage::Format_ARGB32_Premultiplied);
            image.pixels.setDevicePixelRatio(scale);
        });
        return image.pixels;
    }

    // For example, 1.25 gives the image for 2, 2.005 still gives 2, and 4 gives 3, which is then
    // stretched.
    const QImage& atLeast(qreal scale)
    {
        // Ignore rounding errors slightly above a whole number.
        return at(int(std::clamp<qreal>(std::ceil(scale - 0.01), 1, largest)));
    }

    struct Image {
        std::once_flag isMade;
        QImage pixels;
    };
    const std::function<QImage(int scale)> make;
    std::array<Image, largest> images;
    const QSize size;
};

Picture Picture::named(const QString& name)
{
    return file(QString::fromStdString((resourceFolder() / "pictures").string()) + "/" + name + ".png");
}

namespace {

// It may come with a stranger's archive, where QImage would wait for a pipe for ever. Larger ones than any icon or
// preview needs become smaller, as each stays in memory. `scale` is that of the screen for which the file is made.
QImage imageIn(const QString& path, int scale)
{
    constexpr qint64 mostBytes = 64 << 20;
    const int largest = 512 * scale;
    QBuffer file;
    // Without contents the buffer is empty, the reader finds no format, and the result is a null
    // image.
    file.setData(contentsOfFile(path, mostBytes).value_or(QByteArray()));
    file.open(QIODevice::ReadOnly);
    QImageReader reader(&file);
    const auto image =
        isIconFile(reader) ? reader.read().convertToFormat(QImage::Format_ARGB32_Premultiplied) : QImage();
    // Compares areas, not sides: at scale 1, 1024 × 256 pixels stay as they are, while 2000 × 1000
    // become 512 × 256. A null image has no area and is returned unchanged.
    return qint64(image.width()) * image.height() <= largest * largest
        ? image
        : image.scaled(largest, largest, Qt::KeepAspectRatio, Qt::SmoothTransformation);
}

}  // namespace

Picture Picture::file(const QString& path)
{
    static QMutex mutex;
    static QHash<QString, Picture> pictures;
    // Held while the file is decoded, so that a second thread asking for the same path waits and
    // then finds it in the cache.
    const QMutexLocker lock(&mutex);
    if (const auto known = pictures.constFind(path); known != pictures.constEnd())
        return *known;
    // A failure is not cached: the next call for this path tries again. What has been loaded
    // stays, even if the file changes later.
    const auto image = imageIn(path, 1);
    if (image.isNull())
        return {};
    return *pictures.insert(path, Picture(std::make_shared<Images>([path, image](int scale) {
        if (scale == 1)
            return image;
        const QFileInfo file(path);
        const auto name = QStringLiteral("%1/%2@%3x.%4")
                              .arg(file.path(), file.completeBaseName(), QString::number(scale), file.suffix());
        const auto larger = imageIn(name, scale);
        return larger.isNull() ? image.scaled(image.size() * scale, Qt::IgnoreAspectRatio, Qt::SmoothTransformation)
                               : larger;
    })));
}

Picture Picture::drawn(const QSize& size, std::function<void(QPainter&)> draw)
{
    if (size.isEmpty())
        return {};
    return Picture(std::make_shared<Images>([size, draw = std::move(draw)](int scale) {
        QImage image(size * scale, QImage::Format_ARGB32_Premultiplied);
        // Set before painting, so that `draw` works in logical pixels: 16 × 16 at scale 2 has 32 ×
        // 32 pixels but the same coordinates.
        image.setDevicePixelRatio(scale);
        // A new QImage has undefined contents.
        image.fill(Qt::transparent);
        QPainter painter(&image);
        painter.setRenderHint(QPainter::Antialiasing);
        draw(painter);
        return image;
    }));
}

QSize Picture::size() const
{
    return m_images ? m_images->size : QSize();
}

void Picture::draw(QPainter& painter, const QRectF& target, QRectF source) const
{
    if (!m_images || target.isEmpty())
        return;
    if (source.isNull())
        source = QRectF(QPointF(), size());
    const auto toScreen = painter.deviceTransform();
    // Pixels on the device for each logical pixel of the picture, in the direction that needs
    // more. hypot() gives the right length under rotation too. A picture 16 wide, drawn 24 wide on
    // a screen of scale 2, needs 24 / 16 * 2 = 3.
    const auto stretching = std::max(target.width() / source.width() * std::hypot(toScreen.m11(), toScreen.m12()),
        target.height() / source.height() * std::hypot(toScreen.m21(), toScreen.m22()));
    const auto& image = m_images->atLeast(stretching);
    const auto scale = image.devicePixelRatio();
    const bool wasSmooth = painter.testRenderHint(QPainter::SmoothPixmapTransform);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    // The source rectangle counts in pixels of the image, the target in the painter's coordinates.
    painter.drawImage(target, image, QRectF(source.topLeft() * scale, source.size() * scale));
    painter.setRenderHint(QPainter::SmoothPixmapTransform, wasSmooth);
}

Picture Picture::cut(const QRect& frame) const
{
    if (frame.isEmpty() || !QRect(QPoint(), size()).contains(frame))
        return {};
    // Keeps the images of the whole picture alive, as the part is copied from them for each scale
    // when needed. A frame at (10, 0) of 10 × 10 is at (20, 0) with 20 × 20 pixels for scale 2.
    return Picture(std::make_shared<Images>([whole = m_images, frame](int scale) {
        return whole->at(scale).copy(QRect(frame.topLeft() * scale, frame.size() * scale));
    }));
}

QImage Picture::image(qreal scale) const
{
    return m_images ? m_images->atLeast(scale) : QImage();
}

QIcon Picture::icon() const
{
    QIcon icon;
    // Makes the images for all three scales now, as the icon gets finished pixmaps.
    for (int scale = 1; m_images && scale <= Images::largest; ++scale) {
        const auto& image = m_images->at(scale);
        icon.addPixmap(QPixmap::fromImage(image));
        // Qt's own disabled version of a light picture looks enabled on a dark background.
        QPixmap faint(image.size());
        faint.fill(Qt::transparent);
        QPainter painter(&faint);
        painter.setOpacity(0.35);
        painter.drawImage(faint.rect(), image);
        painter.end();
        // Set after painting: until then, rect() and the painter both count in pixels, so the
        // image fills the whole pixmap.
        faint.setDevicePixelRatio(scale);
        icon.addPixmap(faint, QIcon::Disabled);
    }
    return icon;
}
