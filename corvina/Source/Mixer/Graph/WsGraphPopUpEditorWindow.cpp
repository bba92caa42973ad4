/*
 * Shows two number fields in a popup and hands the numbers to a function when the popup closes.
 * Every way of accepting ends in closeEvent(), which calls m_take, and cancelling empties m_take
 * first so that the same path delivers nothing.
 */
#include "corvina/Source/Mixer/Graph/WsGraphPopUpEditorWindow.h"

#include <QFormLayout>
#include <QKeyEvent>
#include <QPainter>
#include <QScreen>
#include <cmath>

#include "corvina/Source/UI/Drawing/WsGeometry.h"
#include "frameworks/Tessel/Scrubber.h"

namespace {

Scrubber* makeScrubber(int minimum, int maximum, const Formatter* formatter, int value, const QString& name)
{
    // A hundredth of the maximum, rounded down but at least 1: a maximum of 1000 gives steps of
    // 10, and 150 gives 1.
    const double step = std::max(1.0, std::floor(maximum / 100.0));
    auto* scrubber =
        new Scrubber({.minimum = double(minimum), .maximum = double(maximum), .step = step, .formatter = formatter});
    scrubber->showNumber(value);
    scrubber->setAccessibleName(name);
    return scrubber;
}

}  // namespace

// The members are initialized in the order of their declaration. The formatters have to stay ahead
// of the fields, which receive pointers to them.
WsGraphPopUpEditorWindow::WsGraphPopUpEditorWindow(
    WsEditableGraph& graph, QPoint values, std::function<void(QPoint)> take)
    : QWidget(&graph, Qt::Popup | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint),
      m_xFormatter(graph.xFormatter()),
      m_yFormatter(graph.yFormatter()),
      m_xScrubber(makeScrubber(graph.xmin(), graph.xmax(), m_xFormatter.get(), values.x(), graph.xAxisLabel())),
      m_yScrubber(makeScrubber(graph.ymin(), graph.ymax(), m_yFormatter.get(), values.y(), graph.yAxisLabel())),
      m_take(std::move(take))
{
    setAttribute(Qt::WA_DeleteOnClose);
    setAttribute(Qt::WA_TranslucentBackground);
    auto* fields = new QFormLayout(this);
    fields->addRow(graph.xAxisLabel() + ':', m_xScrubber);
    fields->addRow(graph.yAxisLabel() + ':', m_yScrubber);
    setFocusProxy(m_xScrubber);
}

void WsGraphPopUpEditorWindow::openAtPoint(QPoint place)
{
    adjustSize();
    // The height is valid only after adjustSize(). For a place at y = 500 and a height of 70, the
    // top is at 430. The frame is then moved to fit the available area of the screen.
    const QRectF frame(place - QPoint(0, height()), size());
    move(WsRectMoveInside(frame, screen()->availableGeometry()).topLeft().toPoint());
    show();
    m_xScrubber->setFocus();
    m_xScrubber->selectAll();
}

void WsGraphPopUpEditorWindow::cancelPopUpEditing()
{
    m_take = nullptr;
    close();
}

void WsGraphPopUpEditorWindow::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Escape)
        cancelPopUpEditing();
    else if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
        endPopUpEditing();
}

void WsGraphPopUpEditorWindow::closeEvent(QCloseEvent* event)
{
    // Takes over text that was typed but not yet turned into a number, so closing by a click
    // elsewhere does not lose it.
    m_xScrubber->interpretText();
    m_yScrubber->interpretText();
    // m_take is emptied before the call, so the numbers are delivered at most once even if the
    // window is closed again meanwhile.
    if (const auto take = std::exchange(m_take, nullptr))
        take({int(m_xScrubber->value()), int(m_yScrubber->value())});
    QWidget::closeEvent(event);
}

void WsGraphPopUpEditorWindow::paintEvent(QPaintEvent*)
{
    constexpr double inset = 2.5;
    constexpr double radius = 5;
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor::fromRgbF(0, 0, 0, 0.8F));
    painter.drawRoundedRect(QRectF(rect()).adjusted(inset, inset, -inset, -inset), radius, radius);
}
