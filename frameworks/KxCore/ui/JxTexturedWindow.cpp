/*
 * Assembles a frameless window from the parts its delegate supplies, and provides the standard
 * title bar buttons. setDelegate() creates the frame view first, as the close button is then
 * placed in it, and finally applies the style mask and size that the window already has. After
 * that the window keeps the frame at its own size, trims its corners and hands key events to its
 * parent window, if there is one.
 */
#include "frameworks/KxCore/ui/JxTexturedWindow.h"

#include <QAbstractButton>
#include <QCoreApplication>
#include <QEvent>
#include <QPainter>
#include <QPainterPath>

#include "frameworks/KxCore/ui/JxTexturedFrameView.h"

namespace {

constexpr int cornerRadius = 5;
constexpr QSize leastSize(60, 40);

class StandardButton : public QAbstractButton {
public:
    explicit StandardButton(JxWindowButton type) : m_type(type)
    {
        // Indexed by the button type, so the order must be that of the enumerators.
        const QString names[] {
            JxTexturedWindow::tr("Close"), JxTexturedWindow::tr("Minimize"), JxTexturedWindow::tr("Zoom")};
        setAccessibleName(names[int(type)]);
        setFixedSize(13, 13);
        setFocusPolicy(Qt::NoFocus);
        setAttribute(Qt::WA_Hover);
        // The button is created without a parent, so the window it acts on is looked up at the
        // time of the click.
        connect(this, &QAbstractButton::clicked, this, [this] { performWindowButton(m_type, *window()); });
    }

protected:
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        painter.setBrush(QColor(0, 0, 0, isDown() ? 220 : underMouse() ? 170 : 120));
        painter.drawEllipse(rect());
        painter.setPen(QPen(Qt::white, 1.3, Qt::SolidLine, Qt::RoundCap));
        // With the origin in the centre, two strokes make all symbols: a plus for Zoom, the same
        // turned by 45 degrees for Close, and the horizontal stroke alone for Miniaturize.
        painter.translate(QRectF(rect()).center());
        if (m_type == JxWindowButton::Close)
            painter.rotate(45);
        painter.drawLine(-3, 0, 3, 0);
        if (m_type != JxWindowButton::Miniaturize)
            painter.drawLine(0, -3, 0, 3);
    }

private:
    const JxWindowButton m_type;
};

}  // namespace

void performWindowButton(JxWindowButton type, QWidget& window)
{
    switch (type) {
    case JxWindowButton::Close: window.close(); break;
    case JxWindowButton::Miniaturize: window.showMinimized(); break;
    // Flips only the maximized bit, so a second click restores the window and other state bits are
    // kept.
    case JxWindowButton::Zoom: window.setWindowState(window.windowState() ^ Qt::WindowMaximized); break;
    }
}

QWidget* makeStandardWindowButton(JxWindowButton type) { return new StandardButton(type); }

JxTexturedFrameView* JxTexturedWindowDelegate::texturedWindowMakeFrameView(JxTexturedWindow& window) const
{
    return new JxTexturedFrameView(window);
}

QWidget* JxTexturedWindowDelegate::texturedWindowStandardButtonForType(JxWindowButton type) const
{
    return makeStandardWindowButton(type);
}

JxTexturedWindow::JxTexturedWindow() : QWidget(nullptr, Qt::Window | Qt::FramelessWindowHint) {}

void JxTexturedWindow::setDelegate(JxTexturedWindowDelegate& delegate)
{
    m_delegate = &delegate;
    m_frameView = delegate.texturedWindowMakeFrameView(*this);
    m_closeButton = delegate.texturedWindowStandardButtonForType(JxWindowButton::Close);
    m_frameView->addWindowButton(m_closeButton);
    // The mask may have been set while there was no close button to show or hide.
    setJxStyleMask(m_styleMask);
    // The window may already have its final size, in which case no resize event would follow to
    // fit the new frame.
    fitFrame();
}

QWidget* JxTexturedWindow::contentView() const { return m_frameView; }

void JxTexturedWindow::setJxStyleMask(int mask)
{
    m_styleMask = mask;
    if (m_closeButton)
        m_closeButton->setVisible(mask & Closable);
    update();
}

void JxTexturedWindow::setCanBecomeMainWindow(bool canBecomeMain)
{
    // Replaces only the type bits, so hints such as the missing system frame are kept. Qt hides a
    // window when its flags change, so a visible one has to be shown again afterwards.
    setWindowFlags((windowFlags() & ~Qt::WindowType_Mask) | (canBecomeMain ? Qt::Window : Qt::Tool));
}

void JxTexturedWindow::resizeForUser(QSize size)
{
    // The least size is applied after the delegate's answer and so has the last word: 50 x 100
    // becomes 60 x 100.
    resize(m_delegate->windowWillResizeToSize(size).expandedTo(leastSize));
}

bool JxTexturedWindow::event(QEvent* event)
{
    switch (event->type()) {
    case QEvent::Resize:
        fitFrame();
        emit resized();
        break;
    case QEvent::ParentChange:
        // If a window without a focus widget is activated, its parent forgets its own focus widget.
        if (!focusWidget())
            setFocus();
        break;
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
        // Key events that the focused child ignores arrive here too. With a parent, they go there
        // instead of to QWidget's own handling.
        if (passToParent(event))
            return true;
        break;
    default: break;
    }
    return QWidget::event(event);
}

void JxTexturedWindow::fitFrame()
{
    // A resize can come before there is a frame view; the mask is set even then.
    if (m_frameView)
        m_frameView->setGeometry(rect());
    // Use a mask, as transparent areas are black without a compositing window manager.
    QPainterPath outline;
    outline.addRoundedRect(rect(), cornerRadius, cornerRadius);
    setMask(outline.toFillPolygon().toPolygon());
}

bool JxTexturedWindow::passToParent(QEvent* event)
{
    if (!parentWidget())
        return false;
    auto* parent = parentWidget()->window();
    auto* focus = parent->focusWidget();
    // The parent window itself gets the event if it has no focus widget, or one that belongs to a
    // different window.
    QCoreApplication::sendEvent(focus && focus->window() == parent ? focus : parent, event);
    return true;
}
