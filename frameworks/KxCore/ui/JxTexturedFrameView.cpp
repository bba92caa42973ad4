/*
 * Paints the window's background, title and resize corner, lines up the title bar's buttons, and
 * turns drags into moves and size changes. Picture names and the title's style come from the
 * window's delegate. The names are asked for once, when a picture is first needed, and the loaded
 * pictures are kept from then on, whereas the title's style is asked for at each painting. A press
 * records the starting point in m_drag, which the following mouse moves are measured against until
 * the release clears it.
 */
#include "frameworks/KxCore/ui/JxTexturedFrameView.h"

#include <QGuiApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QWindow>
#include <algorithm>

#include "frameworks/KxCore/ui/JxTexturedWindow.h"

JxTexturedFrameView::JxTexturedFrameView(JxTexturedWindow& window) : QWidget(&window), m_window(window)
{
    connect(&window, &QWidget::windowTitleChanged, this, [this] { update(titleFrame()); });
}

// ---- The title bar's buttons ---------------------------------------------------------------------------------------

void JxTexturedFrameView::addWindowButton(QWidget* button)
{
    // With the default distances the first button is at 8. If it is 13 wide its right() is 20, as
    // QRect counts the last pixel, and the next one starts at 20 + 1 + 7 = 28. A button therefore
    // needs its final size before the next is added.
    const int x =
        m_buttons.isEmpty() ? windowWidgetXOffset() : m_buttons.last()->geometry().right() + 1 + windowButtonDistance();
    button->setParent(this);
    button->move(x, titleFrame().top() + windowWidgetVerticalPositionOffset());
    button->installEventFilter(this);
    m_buttons << button;
}

bool JxTexturedFrameView::mouseInGroup(const QWidget* button) const
{
    return isWindowButton(button) && std::ranges::any_of(m_buttons, &QWidget::underMouse);
}

bool JxTexturedFrameView::eventFilter(QObject*, QEvent* event)
{
    // A button can change its look through mouseInGroup() when the mouse is over another one, so
    // the whole title area is repainted.
    if (event->type() == QEvent::Enter || event->type() == QEvent::Leave)
        update(titleFrame());
    return false;
}

// ---- Moving and resizing -------------------------------------------------------------------------------------------

void JxTexturedFrameView::mousePressEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton)
        return;
    const bool resizes =
        m_window.jxStyleMask() & JxTexturedWindow::Resizable && resizeCornerFrame().contains(event->pos());
    // Move and resize the window ourselves: window managers do not support varying size steps, and after a short click
    // some keep the mouse and keyboard until the next click. Wayland does not let windows move themselves.
    if (!resizes && QGuiApplication::platformName().startsWith("wayland"))
        m_window.windowHandle()->startSystemMove();
    else
        m_drag = Drag {event->globalPosition().toPoint(), m_window.geometry(), resizes};
}

void JxTexturedFrameView::mouseMoveEvent(QMouseEvent* event)
{
    // Nothing is stored after a press with another button, or when the system moves the window.
    if (!m_drag)
        return;
    // Measured from the press, not from the previous event, so limits on the size do not add up to
    // an error: 25 pixels to the right of the press always asks for the initial width plus 25.
    const auto way = event->globalPosition().toPoint() - m_drag->start;
    if (m_drag->resizes)
        m_window.resizeForUser(m_drag->geometry.size() + QSize(way.x(), way.y()));
    else
        m_window.move(m_drag->geometry.topLeft() + way);
}

void JxTexturedFrameView::mouseReleaseEvent(QMouseEvent*) { m_drag.reset(); }

// ---- Drawing -------------------------------------------------------------------------------------------------------

const JxTexturedFrameView::Images& JxTexturedFrameView::images()
{
    if (!m_images) {
        const auto names = m_window.delegate().texturedWindowGetImageNamesSet();
        m_images.emplace();
        for (int slot = 0; slot < slotCount; ++slot) {
            // A list that is too short gives empty names for the remaining slots, which keep their
            // empty pictures.
            if (const auto name = names.value(slot); !name.isEmpty())
                (*m_images)[size_t(slot)] = loadImage(name);
        }
    }
    return *m_images;
}

void JxTexturedFrameView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    drawGround(painter);
    drawTitle(painter);
    if (m_window.jxStyleMask() & JxTexturedWindow::Resizable)
        images()[ResizeCorner].draw(painter, resizeCornerFrame());
}

// Draws the corners at their original size, and stretches the edges and the centre.
void JxTexturedFrameView::drawGround(QPainter& painter)
{
    // Keeps a negative size, such as that of a default QSize, from putting the grid lines in the
    // wrong order.
    const auto topLeft = images()[LeftTop].size().expandedTo({0, 0});
    const auto bottomRight = images()[RightBottom].size().expandedTo({0, 0});
    // Two opposite corners determine the whole grid. In a width of 200, with corners 10 and 15
    // wide, the lines are at 0, 10, 185 and 200. The other two corners are drawn into the cells
    // that result, so they keep their size only if they match these.
    const std::array xs {0, topLeft.width(), width() - bottomRight.width(), width()};
    const std::array ys {0, topLeft.height(), height() - bottomRight.height(), height()};
    constexpr Slot grid[3][3] {
        {LeftTop, MiddleTop, RightTop}, {LeftMiddle, Middle, RightMiddle}, {LeftBottom, MiddleBottom, RightBottom}};
    for (size_t row = 0; row < 3; ++row) {
        for (size_t column = 0; column < 3; ++column) {
            images()[grid[row][column]].draw(
                painter, QRectF(QPointF(xs[column], ys[row]), QPointF(xs[column + 1], ys[row + 1])));
        }
    }
}

void JxTexturedFrameView::drawTitle(QPainter& painter) const
{
    // The delegate may change these defaults. The shadow stays invisible unless it is given a
    // colour.
    JxTitleAttributes title {font(), palette().color(QPalette::WindowText)}, shadow {font(), Qt::transparent};
    m_window.delegate().texturedWindowSetTitleFontAttributes(title, shadow);
    painter.setOpacity(hasActiveAppearance() ? 1 : 0.5);
    const auto draw = [&](const JxTitleAttributes& attributes, int offset) {
        painter.setFont(attributes.font);
        painter.setPen(attributes.color);
        painter.drawText(titleFrame().translated(0, offset), Qt::AlignCenter, m_window.windowTitle());
    };
    // The shadow comes first, so that the title covers it where they overlap.
    draw(shadow, titleShadowYOffset());
    draw(title, 0);
}
