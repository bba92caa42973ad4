// The program's pictures, by name, for all screen scales. "plus" is resources/pictures/plus.svg of any library; the
// build renders it at one, two and three times its size.
//
//     Picture::named("plus").draw(painter, frame);
//
// Thread-safe.
#pragma once

#include <QIcon>
#include <QImage>
#include <QRectF>
#include <QSize>
#include <QString>
#include <functional>
#include <memory>

class QPainter;

class Picture {
public:
    // No picture: it has no size and draws nothing.
    Picture() = default;
    // Returns the picture of that name, or an empty one. Pictures are cached.
    static Picture named(const QString& name);
    // Loads any image file, such as an icon that the user has added. Versions for high-resolution screens can be
    // provided beside it as NAME@2x.png and NAME@3x.png.
    static Picture file(const QString& path);
    // A picture drawn by code, in logical pixels. `draw` is called once for each screen scale, on any thread.
    static Picture drawn(const QSize& size, std::function<void(QPainter&)> draw);

    explicit operator bool() const { return m_images != nullptr; }
    friend bool operator==(const Picture&, const Picture&) = default;

    // In logical pixels, like all rectangles in this class.
    QSize size() const;
    // Stretches the picture, or the `source` part of it, into `target`.
    void draw(QPainter& painter, const QRectF& target, QRectF source = {}) const;

    // Returns a part of the picture, such as one frame of a film strip; empty if it is not within the picture.
    Picture cut(const QRect& frame) const;
    // The image for a screen scale: the smallest one that is large enough.
    QImage image(qreal scale = 1) const;
    // For buttons, menus and lists.
    QIcon icon() const;

private:
    struct Images;
    explicit Picture(std::shared_ptr<Images> images) : m_images(std::move(images)) {}

    std::shared_ptr<Images> m_images;
};
