// The program's pictures, by name, and sharp on every screen. "plus" is resources/pictures/plus.svg of any library; the
// build makes images of it in one, two and three times its size.
//
//     Picture::named("plus").draw(painter, frame);
//
// From any thread.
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
    // The picture of that name, or none. It is read once; equal names give equal pictures.
    static Picture named(const QString& name);
    // The same for any image file, such as an icon that the user has added. Larger ones can stand beside it, as
    // NAME@2x.png and NAME@3x.png.
    static Picture file(const QString& path);
    // A picture that the program draws, in units of its size; once for each kind of screen, and on any thread.
    static Picture drawn(const QSize& size, std::function<void(QPainter&)> draw);

    explicit operator bool() const { return m_images != nullptr; }
    friend bool operator==(const Picture&, const Picture&) = default;

    // In the units of painters and widgets, as are all rectangles here.
    QSize size() const;
    // Stretches the picture, or the `source` part of it, into `target`.
    void draw(QPainter& painter, const QRectF& target, QRectF source = {}) const;

    // A part as a picture of its own, such as one frame of a strip. None when it does not lie within the picture.
    Picture cut(const QRect& frame) const;
    // The pixels for a screen of that scale: those of the smallest image that is large enough.
    QImage image(qreal scale = 1) const;
    // For buttons, menus and lists.
    QIcon icon() const;

private:
    struct Images;
    explicit Picture(std::shared_ptr<Images> images) : m_images(std::move(images)) {}

    std::shared_ptr<Images> m_images;
};
