// The frame of a JxTexturedWindow. It fills the whole window behind its content, draws background and title, contains
// the title bar buttons, and lets the user move the window by any free area and resize it by its corner. Subclasses can
// override the dimensions. Main thread only.
#pragma once

#include <QWidget>
#include <array>
#include <optional>

#include "platform/model/application/Picture.h"

class JxTexturedWindow;

class JxTexturedFrameView : public QWidget {
    Q_OBJECT
public:
    explicit JxTexturedFrameView(JxTexturedWindow& window);

    // The frame's pictures, in the order of the delegate's list of names.
    // clang-format off
    enum Slot { ResizeCorner, LeftBottom, RightBottom, LeftTop, RightTop,
        MiddleBottom, MiddleTop, LeftMiddle, RightMiddle, Middle, slotCount };
    // clang-format on

    virtual QRect titleFrame() const { return {0, 0, width(), 22}; }
    virtual QRect resizeCornerFrame() const { return {width() - 15, height() - 15, 15, 15}; }

    // Adds a button to the right of the existing ones and takes ownership.
    void addWindowButton(QWidget* button);
    // Whether the mouse is over any of the title bar buttons.
    bool mouseInGroup(const QWidget* button) const;
    bool isWindowButton(const QWidget* widget) const { return m_buttons.contains(widget); }

    // ---- Offered: Corvina does not call these ----

    virtual QRect contentFrame() const { return rect().adjusted(0, titleFrame().height(), 0, 0); }

protected:
    // Positive: below the title.
    virtual int titleShadowYOffset() const { return 1; }
    // Distances of the buttons from the left edge, from each other, and from the top edge.
    virtual int windowWidgetXOffset() const { return 8; }
    virtual int windowButtonDistance() const { return 7; }
    virtual int windowWidgetVerticalPositionOffset() const { return 4; }
    virtual bool hasActiveAppearance() const { return isActiveWindow(); }
    virtual Picture loadImage(const QString& name) const { return Picture::named(name); }

    bool eventFilter(QObject* button, QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    using Images = std::array<Picture, slotCount>;
    const Images& images();
    void drawGround(QPainter& painter);
    void drawTitle(QPainter& painter) const;

    JxTexturedWindow& m_window;
    std::optional<Images> m_images;
    QList<QWidget*> m_buttons;

    struct Drag {
        QPoint start;  // mouse position in screen coordinates
        QRect geometry;
        bool resizes;
    };
    std::optional<Drag> m_drag;
};
