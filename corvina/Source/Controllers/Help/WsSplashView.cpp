/*
 * Draws a named picture in a widget of fixed size and reports mouse presses as a signal; a second
 * widget draws a line in a colour of the palette.
 */
#include "corvina/Source/Controllers/Help/WsSplashView.h"

#include <QPainter>

#include "platform/base/Log.h"

WsSplashView::WsSplashView(bool isAboutPanel, QWidget* parent)
    : QWidget(parent), m_picture(Picture::named(isAboutPanel ? "CorvinaAbout" : "CorvinaSplash"))
{
    if (!m_picture)
        logMessage("The picture of the %s panel is missing.", isAboutPanel ? "about" : "splash");
    // Without a picture the widget still takes up 480 by 280 pixels, so the layout around it
    // holds.
    setFixedSize(m_picture ? m_picture.size() : QSize(480, 280));
}

void WsSplashView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    m_picture.draw(painter, rect());
}

void WsSplashView::mousePressEvent(QMouseEvent* event)
{
    emit clicked();
    QWidget::mousePressEvent(event);
}

WsSplashSeparator::WsSplashSeparator(QWidget* parent) : QWidget(parent) { setFixedHeight(1); }

void WsSplashSeparator::paintEvent(QPaintEvent*)
{
    QPainter(this).fillRect(rect().adjusted(1, 0, -1, 0), palette().mid());
}
