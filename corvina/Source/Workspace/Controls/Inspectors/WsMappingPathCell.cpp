/*
 * Draws a path from left to right as icons, names and arrows, and measures the same row to suggest
 * a column width and to decide whether a tool tip is needed. Painting and measuring each add up
 * the widths themselves, from the same font and the same constants, so a change to one has to be
 * made in the other as well. The path is read from the index on each call, and nothing is kept in
 * between.
 */
#include "corvina/Source/Workspace/Controls/Inspectors/WsMappingPathCell.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QHelpEvent>
#include <QPainter>
#include <QToolTip>

#include "corvina/Source/Patchlist/Browser/Targets/WsMappingParentItem.h"
#include "frameworks/Tessel/theme.h"

namespace {

constexpr int imageWidth = 18;
constexpr int separatorWidth = 15;
constexpr QSize arrow(5, 6);

QFont textFont() { return theme::font(10); }

MappingPath pathAt(const QModelIndex& index) { return index.data().value<MappingPath>(); }

// An empty path has no arrows: std::max turns the -1 into 0. Three steps, two of them with an
// image, take 2 * 15 + 2 * 18 = 66 pixels plus their names.
int widthOf(const MappingPath& path)
{
    const QFontMetrics metrics(textFont());
    int width = separatorWidth * std::max(int(path.size()) - 1, 0);
    for (const auto& step : path)
        width += (step.image ? imageWidth : 0) + metrics.horizontalAdvance(step.text);
    return width;
}

void drawArrow(QPainter& painter, const QRect& room)
{
    const QRectF frame = QStyle::alignedRect(Qt::LeftToRight, Qt::AlignLeft | Qt::AlignVCenter, arrow, room);
    painter.drawPolyline(QPolygonF {frame.topLeft(), {frame.right(), frame.center().y()}, frame.bottomLeft()});
}

}  // namespace

void WsMappingPathCell::paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    auto background = option;
    initStyleOption(&background, index);
    // The style then paints just what lies behind the path, such as the selection.
    background.text.clear();
    const auto* style = option.widget ? option.widget->style() : QApplication::style();
    style->drawControl(QStyle::CE_ItemViewItem, &background, painter, option.widget);

    painter->save();
    painter->setClipRect(option.rect);
    painter->setRenderHint(QPainter::Antialiasing);
    painter->setFont(textFont());
    const bool isEnabled = option.state & QStyle::State_Enabled;
    const bool isSelected = option.state & QStyle::State_Selected;
    painter->setPen(option.palette.color(
        isEnabled ? QPalette::Active : QPalette::Disabled, isSelected ? QPalette::HighlightedText : QPalette::Text));
    const auto path = pathAt(index);
    const QFontMetrics metrics(textFont());
    auto room = option.rect.adjusted(2, 0, 0, 0);
    for (qsizetype step = 0; step < path.size() && room.width() > 0; ++step) {
        if (step > 0) {
            // (15 - 5) / 2 leaves 5 pixels free on both sides of the arrow.
            drawArrow(*painter, room.adjusted((separatorWidth - arrow.width()) / 2, 0, 0, 0));
            room.setLeft(room.left() + separatorWidth);
        }
        if (const auto& image = path[step].image) {
            image.draw(*painter,
                QStyle::alignedRect(Qt::LeftToRight, Qt::AlignLeft | Qt::AlignVCenter,
                    image.size().boundedTo({imageWidth, room.height()}), room));
            room.setLeft(room.left() + imageWidth);
        }
        const auto text = metrics.elidedText(path[step].text, Qt::ElideRight, room.width());
        painter->drawText(room, Qt::AlignLeft | Qt::AlignVCenter, text);
        // Advances by the full name even if it was elided. The room then has no width left, and
        // the loop ends before it draws anything after the ellipsis.
        room.setLeft(room.left() + metrics.horizontalAdvance(path[step].text));
    }
    painter->restore();
}

QSize WsMappingPathCell::sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    // The 4 pixels are the left margin of 2 in paint(), and as much on the right.
    return {widthOf(pathAt(index)) + 4, ActionCell::sizeHint(option, index).height()};
}

bool WsMappingPathCell::helpEvent(
    QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option, const QModelIndex& index)
{
    const auto path = pathAt(index);
    if (event->type() != QEvent::ToolTip || widthOf(path) <= option.rect.width())
        return ActionCell::helpEvent(event, view, option, index);
    QStringList names;
    for (const auto& step : path)
        names.append(step.text);
    QToolTip::showText(event->globalPos(), names.join(QStringLiteral(" › ")), view, option.rect);
    return true;
}
