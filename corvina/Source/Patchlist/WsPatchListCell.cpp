/*
 * Paints the rows of the patch list and places the editor for their names. The node is fetched
 * from the model at each call and nothing is cached; a row without a node is left blank. Painting
 * and editor placement both start from frameOf(), so the editor lies over the name. The outline
 * view is the delegate's parent and supplies the row height, the selection and the controller. The
 * height that sizeHint() gives a skipped node fits the thin bar that paint() draws for it.
 */
#include "corvina/Source/Patchlist/WsPatchListCell.h"

#include <QFocusEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"
#include "corvina/Source/UI/Drawing/WsThemeColor.h"
#include "platform/ui/ObjectModel.h"

namespace {

constexpr int disabledHeight = 10;
constexpr int gap = 2;  // between two rows
constexpr int indentation = 14;

std::shared_ptr<WsAbstractNode> nodeOf(const QModelIndex& index)
{
    return objectIn<WsAbstractNode>(index.data(rowObjectRole));
}

Picture imageOf(const WsAbstractNode& node)
{
    if (!node.isPatch())
        return Picture::named(node.isConcert() ? "Large_Icon_Concert" : "Large_Icon_Set");
    const auto image = WsPreferences::iconForPath(node.imagePath());
    return image ? image : Picture::named("Patch");
}

// The row's frame without the gap. The concert has no triangle, so its frame starts further left.
QRectF frameOf(const QRect& row, const WsAbstractNode& node)
{
    // Half of the gap goes above and half below: a row of 42 leaves a frame of 40. sizeHint() adds
    // the same gap.
    const auto frame = QRectF(row).adjusted(0, gap / 2, 0, -gap / 2);
    return node.isConcert() ? frame.adjusted(-indentation, 0, 0, 0) : frame;
}

void drawDisabled(QPainter& painter, const QRectF& frame, bool isPatch)
{
    // Rounded down to whole coordinates, so that the edges of the small bar stay sharp.
    const QRectF bar(std::floor(frame.x()) + 7, std::floor(frame.y()) + 1, 52, 5);
    const auto fill = [&](const QRectF& rect, const QColor& top, const QColor& bottom) {
        QLinearGradient gradient(rect.topLeft(), rect.bottomLeft());
        gradient.setColorAt(0, top);
        gradient.setColorAt(1, bottom);
        painter.setBrush(gradient);
        painter.drawRoundedRect(rect, 3, 3);
    };
    painter.setPen(Qt::NoPen);
    // The dark bar comes first; the lighter one on top is smaller by one on each side and leaves
    // it visible as a border.
    fill(bar, QColor(122, 122, 122), QColor(82, 82, 82));
    if (isPatch)
        fill(bar.adjusted(1, 1, -1, -1), QColor(191, 191, 191), Qt::white);
    else
        fill(bar.adjusted(1, 1, -1, -1), QColor(112, 143, 168), QColor(153, 176, 196));
}

}  // namespace

WsPatchListCell::WsPatchListCell(WsPatchListOutlineView& outlineView)
    : QStyledItemDelegate(&outlineView), m_outlineView(outlineView)
{
}

QSize WsPatchListCell::sizeHint(const QStyleOptionViewItem&, const QModelIndex& index) const
{
    const auto node = nodeOf(index);
    // A skipped node gets 2 + 10 = 12, whatever the height of the other rows.
    return {0, gap + (node && node->disabled() ? disabledHeight : m_outlineView.cellHeight())};
}

void WsPatchListCell::paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    const auto node = nodeOf(index);
    if (!node)
        return;
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    const auto parent = node->parent();
    // Sets and direct children of the concert get a line above them, patches inside a set do not.
    // It starts at 0 and not at the row's own left edge, so it also crosses the indentation.
    if (node->isSet() || (parent && parent->isConcert()))
        painter->fillRect(0, option.rect.top(), m_outlineView.viewport()->width(), 1,
            WsThemeColor::patchlistSeparatorLineColor());

    const auto frame = frameOf(option.rect, *node);
    const auto height = frame.height();
    if (node->disabled()) {
        drawDisabled(*painter, frame, node->isPatch());
        painter->restore();
        return;
    }
    const bool isSelected = option.state & QStyle::State_Selected;
    // While a new patch is selected, its icon and number are left out and only the name is drawn.
    const bool showsOnlyName = isSelected && m_outlineView.controller()->isNewPatch(*node);
    const auto image = imageOf(*node);
    const auto imageSize = QSizeF(image.size());
    // Shrinks a large image to the row but does not enlarge a small one. At a height of 40, an
    // image of 128 by 64 becomes 40 by 20. The 1.0 in the maximum prevents a division by zero if
    // the image has no size.
    const auto size = imageSize * std::min(1.0, height / std::max({imageSize.width(), imageSize.height(), 1.0}));
    const double inset = node->isPatch() ? 7 : 5;
    const QPointF corner(
        frame.x() + inset + (height - size.width()) / 2, frame.y() + std::ceil((height - size.height()) / 2));
    if (!showsOnlyName)
        image.draw(*painter, {corner, size});

    // The icon has a square as wide as the row is high, so names line up whatever the shape of the
    // icon.
    const auto text = frame.adjusted(height + 6 + inset, 0, 0, 0);
    if (const auto* patch = dynamic_cast<const WsPatch*>(node.get()); patch && !showsOnlyName) {
        painter->setFont(theme::font(9));
        painter->setPen(WsThemeColor::patchlistLabelColor());
        // For a patch this works out at 10 left of the frame, inside the indentation. TextDontClip
        // lets a long number run beyond the 20 that are reserved.
        const QRectF number(text.x() - height - 23, frame.y(), 20, height);
        painter->drawText(number, Qt::AlignVCenter | Qt::TextDontClip, QString::number(patch->patchNumber()));
    }
    auto font = option.font;
    const bool isOneOfSeveral = isSelected && m_outlineView.selectionModel()->selectedIndexes().size() > 1;
    // Bold marks the current node only among several selected rows; with a single one the
    // highlight says enough.
    font.setBold(isOneOfSeveral && node->document()->currentNode() == node);  // the one that is played
    painter->setFont(font);
    painter->setLayoutDirection(Qt::LayoutDirectionAuto);  // puts the "…" of Hebrew and Arabic names at their end
    painter->setPen(option.palette.color(isSelected ? QPalette::HighlightedText : QPalette::Text));
    // Line breaks and repeated spaces in a name become single spaces, so that it stays on one
    // line.
    const auto name =
        QFontMetrics(font).elidedText(index.data().toString().simplified(), Qt::ElideRight, int(text.width()) - 4);
    painter->drawText(text, Qt::AlignVCenter, name);
    painter->restore();
}

QWidget* WsPatchListCell::createEditor(
    QWidget* parent, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    auto* editor = QStyledItemDelegate::createEditor(parent, option, index);
    if (editor)
        editor->setAccessibleName(tr("Name"));
    return editor;
}

void WsPatchListCell::updateEditorGeometry(
    QWidget* editor, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    const auto node = nodeOf(index);
    if (!node)
        return;
    const auto frame = frameOf(option.rect, *node).toRect();
    // The editor is centred and no higher than the row. At a frame height of 40 it starts at 51,
    // just before a patch's name at 40 + 6 + 7 = 53, and ends 2 before the right edge.
    const int height = std::min(frame.height(), editor->sizeHint().height());
    editor->setGeometry(frame.x() + frame.height() + 11, frame.y() + (frame.height() - height) / 2,
        frame.width() - frame.height() - 13, height);
}

// Takes the name, but keeps the editor open while another window is in front, such as a message that comes while the
// user types. Otherwise Backspace would delete the patch when the message has closed.
bool WsPatchListCell::eventFilter(QObject* editor, QEvent* event)
{
    // The type is tested before the cast, because the filter also sees events that are no
    // QFocusEvent.
    const bool isOfWindow = event->type() == QEvent::FocusOut
        && static_cast<const QFocusEvent*>(event)->reason() == Qt::ActiveWindowFocusReason;
    if (!isOfWindow)
        return QStyledItemDelegate::eventFilter(editor, event);
    // Stores the text without closing the editor, whereas the base class would also close it.
    // Returning false lets the editor handle the loss of focus itself.
    emit commitData(static_cast<QWidget*>(editor));
    return false;
}
