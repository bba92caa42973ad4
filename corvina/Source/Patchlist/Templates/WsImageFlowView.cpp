/*
 * Lays a catalog's concerts out around m_position, a position that may lie between two items.
 * Keys, wheel and clicks end in select(), which clamps the index, passes it to setSelectedIndex()
 * and then tells the owner through didSelectItem; a direct call of setSelectedIndex() leaves that
 * callback out. The new position is taken at once or through the m_glide animation. Painting and
 * hit testing both get their frames from frameForIndex(), so a click meets what is drawn even
 * during a glide. The catalog is a plain pointer that is read again at each use, so it must stay
 * valid while it is set.
 */
#include "corvina/Source/Patchlist/Templates/WsImageFlowView.h"

#include <QKeyEvent>
#include <QPainter>
#include <QWheelEvent>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Patchlist/Templates/FlowAccessibility.h"
#include "frameworks/Tessel/theme.h"

namespace {

constexpr int notFound = WsFanshowTemplateCatalog::notFound;
constexpr int textHeight = 64;
constexpr int visibleNeighbours = 4;
constexpr int glideTime = 250;       // ms
constexpr double aspectRatio = 1.6;  // of stages

}  // namespace

WsImageFlowView::WsImageFlowView(QWidget* parent) : QWidget(parent), m_selectedIndex(notFound)
{
    showFlowToScreenReaders();
    setFocusPolicy(Qt::StrongFocus);
    setAccessibleName(tr("Template Browser"));
    m_glide.setDuration(glideTime);
    m_glide.setEasingCurve(QEasingCurve::OutCubic);
    // Each step stores a position between two items and repaints: a glide from 2 to 3 passes
    // through 2.5, where both are equally large.
    connect(&m_glide, &QVariantAnimation::valueChanged, this, [this](const QVariant& position) {
        m_position = position.toDouble();
        update();
    });
    connect(&m_thumbnails, &ConcertThumbnails::changed, this, qOverload<>(&QWidget::update));
}

void WsImageFlowView::setDataSource(const WsFanshowTemplateCatalog* catalog)
{
    m_catalog = catalog;
    reloadData();
}

void WsImageFlowView::reloadData()
{
    m_thumbnails.checkForChanges();
    m_selectedIndex = notFound;
    // A glide that kept running would overwrite the position that is reset next.
    m_glide.stop();
    m_position = 0;
    setAccessibleDescription(itemCount() == 0 ? emptyText() : tr("A list of selectable templates"));
    update();
}

WsFanshowTemplateCatalog::Items WsImageFlowView::items() const
{
    return m_catalog ? m_catalog->items() : WsFanshowTemplateCatalog::Items();
}

int WsImageFlowView::itemCount() const { return int(items().size()); }

int WsImageFlowView::indexOfPath(const QString& path) const
{
    const auto all = items();
    const auto found = std::ranges::find_if(all, [&](const auto& item) { return item->path() == path; });
    return found == all.end() ? -1 : int(found - all.begin());
}

void WsImageFlowView::setSelectedIndex(int index)
{
    // An index outside the list clears the selection, and the position stays as it is.
    m_selectedIndex = index >= 0 && index < itemCount() ? index : notFound;
    if (m_selectedIndex == notFound)
        return;
    m_glide.stop();
    if (m_animates && isVisible()) {
        // Starts from where the pictures are now, not from the item selected before. A second key
        // press at 2.5 therefore goes on from 2.5 without a jump.
        m_glide.setStartValue(m_position);
        m_glide.setEndValue(double(index));
        m_glide.start();
    } else {
        m_position = index;
        update();
    }
    tellScreenReadersOfFront(*this);
}

void WsImageFlowView::focusInEvent(QFocusEvent* event)
{
    QWidget::focusInEvent(event);
    // After this event, Qt announces the view itself.
    QMetaObject::invokeMethod(
        this, [this] { tellScreenReadersOfFront(*this); }, Qt::QueuedConnection);
}

void WsImageFlowView::select(int index)
{
    if (itemCount() == 0)
        return;
    // The check for an empty list must come first, as std::clamp needs an upper bound that is not
    // below the lower one. With five items, 9 becomes 4.
    index = std::clamp(index, 0, itemCount() - 1);
    // At either end a held arrow key stops here, so didSelectItem is not called again for the same
    // item.
    if (index == m_selectedIndex)
        return;
    setSelectedIndex(index);
    if (didSelectItem)
        didSelectItem(index);
}

QRectF WsImageFlowView::frameForIndex(int index) const
{
    // A neighbour at distance 1 has 0.74 of the front size and is shifted by (1 - 0.62) * 0.62,
    // about 24% of the width; at distance 2 it is about 38%. The steps shrink, so far pictures
    // crowd together, and the shift stays below 62%.
    const double distance = index - m_position, away = std::abs(distance);
    const double room = height() - textHeight;
    // The tighter of height and width decides. In a view of 800 by 464, the height would allow 344
    // but the width only 275.
    const double front = std::min(room * 0.86, width() * 0.55 / aspectRatio);
    const double size = front * std::pow(0.74, away);
    const double shift = std::copysign(1 - std::pow(0.62, away), distance) * width() * 0.62;
    const QPointF center(width() / 2.0 + shift, room / 2 + (front - size) * 0.12);
    return {center - QPointF(size * aspectRatio, size) / 2, QSizeF(size * aspectRatio, size)};
}

void WsImageFlowView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter.fillRect(rect(), Qt::black);
    if (itemCount() == 0)
        return drawEmptyText(painter, rect());
    const int front = int(std::lround(m_position));
    // From the outside in, so that nearer pictures cover those further away.
    for (int away = visibleNeighbours; away > 0; --away) {
        drawItem(painter, front - away);
        drawItem(painter, front + away);
    }
    drawItem(painter, front);

    const auto item = m_catalog ? m_catalog->templateAtIndex(m_selectedIndex) : nullptr;
    if (!item)
        return;
    const QRect text(16, height() - textHeight, width() - 32, textHeight / 2);
    painter.setPen(QColor(255, 255, 255, 242));
    painter.setFont(theme::font(14, true));
    painter.drawText(
        text, Qt::AlignCenter, painter.fontMetrics().elidedText(item->imageTitle(), Qt::ElideRight, text.width()));
    painter.setPen(QColor(178, 178, 178, 242));
    painter.setFont(theme::font(11));
    painter.drawText(text.translated(0, text.height() - 6), Qt::AlignCenter,
        painter.fontMetrics().elidedText(item->imageSubtitle(), Qt::ElideRight, text.width()));
}

void WsImageFlowView::drawItem(QPainter& painter, int index)
{
    if (index < 0 || index >= itemCount())
        return;
    const auto picture = m_thumbnails.pictureOf(m_catalog->templateAtIndex(index)->path());
    const auto room = frameForIndex(index);
    const QSizeF size(picture.size());
    // A picture grows to at most twice its own size: one of 100 by 100 in a room of 440 by 275 is
    // drawn at 200 by 200.
    QRectF frame({}, size.scaled(room.size().boundedTo(2 * size), Qt::KeepAspectRatio));
    frame.moveCenter(room.center());
    const bool isStage = size.width() != size.height();  // a drawn document has an edge of its own
    // Filled before the opacity is lowered, so a distant stage fades towards black and does not
    // let the pictures behind it shine through.
    if (isStage)
        painter.fillRect(frame, Qt::black);
    // At distance 1 this is 0.72. At distance 4 it would be -0.12, hence the lower bound.
    painter.setOpacity(std::max(1 - 0.28 * std::abs(index - m_position), 0.0));
    picture.draw(painter, frame);
    painter.setOpacity(1);
    if (!isStage)
        return;
    painter.setPen(QColor(255, 255, 255, index == m_selectedIndex ? 110 : 40));
    painter.drawRect(frame);
}

int WsImageFlowView::indexAt(QPointF point) const
{
    const int front = int(std::lround(m_position));
    // Front first, the reverse of the painting order: where pictures overlap, the one on top gets
    // the click.
    for (int away = 0; away <= visibleNeighbours; ++away) {
        for (const int index : {front + away, front - away}) {
            if (index >= 0 && index < itemCount() && frameForIndex(index).contains(point))
                return index;
        }
    }
    return notFound;
}

void WsImageFlowView::keyPressEvent(QKeyEvent* event)
{
    switch (event->key()) {
    case Qt::Key_Left: return select(m_selectedIndex - 1);
    case Qt::Key_Right: return select(m_selectedIndex == notFound ? 0 : m_selectedIndex + 1);
    case Qt::Key_Home: return select(0);
    case Qt::Key_End: return select(itemCount() - 1);
    default: event->ignore();
    }
}

void WsImageFlowView::wheelEvent(QWheelEvent* event)
{
    constexpr int angleOfStep = 120;
    const auto angle = event->angleDelta();
    // Small turns add up until they make a step. Three of 50 give 150: one step is taken and 30
    // remain for the next event.
    m_wheelAngle += std::abs(angle.x()) > std::abs(angle.y()) ? angle.x() : angle.y();
    if (const int steps = m_wheelAngle / angleOfStep; steps != 0 && m_selectedIndex != notFound) {
        m_wheelAngle -= steps * angleOfStep;
        select(m_selectedIndex - steps);
    }
}

void WsImageFlowView::mousePressEvent(QMouseEvent* event)
{
    if (const int index = indexAt(event->position()); index != notFound)
        select(index);
}

void WsImageFlowView::mouseDoubleClickEvent(QMouseEvent* event)
{
    // The first press of the double click has already selected the picture. A glide may since have
    // moved another one under the pointer, so the selected index is passed on and not the one that
    // is hit now.
    if (indexAt(event->position()) != notFound && cellWasDoubleClicked)
        cellWasDoubleClicked(m_selectedIndex);
}
