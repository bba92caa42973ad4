/*
 * Shows the items of the catalog's selected category as a grid of pictures with titles. The model
 * stores only row numbers and asks the catalog and the thumbnails for the rest, so the catalog
 * must outlive its use here or be replaced with null first. Loading a data source leaves nothing
 * selected, and the caller then sets the index. Changes made by the code itself are kept from
 * didSelectItem by m_isUpdatingSelection.
 */
#include "corvina/Source/Patchlist/Templates/WsImageBrowserView.h"

#include <QKeyEvent>
#include <QPainter>
#include <QScopedValueRollback>
#include <algorithm>
#include <array>

#include "corvina/Source/Patchlist/Templates/WsFanshowTemplateCatalog.h"
#include "frameworks/Tessel/theme.h"

namespace {

constexpr int notFound = WsFanshowTemplateCatalog::notFound;
constexpr int pictureRole = Qt::UserRole + 1;
constexpr int titleHeight = 22;
constexpr double smallestWidth = 96, largestWidth = 420, aspectRatio = 1.6;
constexpr QMargins cellMargins(10, 12, 10, 12);

// The mirror image below the picture.
void drawReflection(QPainter& painter, const Picture& picture, const QRectF& frame)
{
    constexpr double opacity = 0.1;
    painter.save();
    painter.setOpacity(opacity);
    // Together with the scaling this maps y to 2 * bottom - y. With the bottom at 200, the middle
    // at 150 lands at 250 and the lower edge stays in place, so the mirrored half hangs from the
    // picture.
    painter.translate(0, 2 * frame.bottom());
    painter.scale(1, -1);
    const QRectF lowerHalf(0, picture.size().height() / 2.0, picture.size().width(), picture.size().height() / 2.0);
    picture.draw(painter, QRectF(frame.left(), frame.center().y(), frame.width(), frame.height() / 2), lowerHalf);
    painter.restore();
}

}  // namespace

void WsImageBrowserCell::paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    const auto picture = index.data(pictureRole).value<Picture>();
    const auto cell = option.rect.marginsRemoved(cellMargins);
    const QRectF room = cell.adjusted(0, 0, 0, -titleHeight);
    // The largest size with the picture's own proportions that fits above the title.
    QRectF frame({}, QSizeF(picture.size()).scaled(room.size(), Qt::KeepAspectRatio));
    frame.moveCenter(room.center());

    painter->save();
    painter->setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    if (frame.width() != frame.height())
        drawReflection(*painter, picture, frame);
    picture.draw(*painter, frame);
    if (option.state & QStyle::State_Selected) {
        // The outline lies 3 pixels outside the picture and still fits into the cell margins of at
        // least 10.
        painter->setPen(QPen(QColor(60, 140, 211), 2));
        painter->drawRoundedRect(frame.adjusted(-3, -3, 3, 3), 2.5, 2.5);
    } else {
        painter->setPen(QColor(51, 51, 51));
        painter->drawRect(frame);
    }
    // The title comes last because the reflection reaches down into its area.
    painter->setPen(QColor(255, 255, 255, 242));
    painter->setFont(theme::font(12, true));
    // Moved down by 6, the title ends 5 pixels below the cell's inner area, within the bottom
    // margin of 12.
    const QRect title(cell.left(), cell.bottom() - titleHeight + 6, cell.width(), titleHeight);
    painter->drawText(title, Qt::AlignCenter,
        painter->fontMetrics().elidedText(index.data().toString(), Qt::ElideRight, title.width()));
    painter->restore();
}

QSize WsImageBrowserCell::sizeHint(const QStyleOptionViewItem& option, const QModelIndex&) const
{
    // This is the icon size from setZoomValue(). An icon of 226 x 141 gives a cell of 246 x 187:
    // 20 for the side margins, 22 for the title and 24 for the margins above and below.
    const auto picture = option.decorationSize;
    return (picture + QSize(0, titleHeight)).grownBy(cellMargins);
}

WsImageBrowserView::WsImageBrowserView(QWidget* parent) : OneChoiceView(parent)
{
    setViewMode(IconMode);
    setResizeMode(Adjust);
    setMovement(Static);
    // Allowed because sizeHint() does not depend on the index.
    setUniformItemSizes(true);
    setVerticalScrollMode(ScrollPerPixel);
    setItemDelegate(new WsImageBrowserCell(this));
    setFrameShape(NoFrame);
    auto colors = palette();
    colors.setColor(QPalette::Base, Qt::black);
    setPalette(colors);
    setAccessibleName(tr("Template Browser"));

    m_model.children = [this](const QVariant& parentRow) {
        QVariantList rows;
        // Only the invalid parent, the top level, has rows; the list is flat. Without a catalog it
        // is empty.
        for (int index = 0; !parentRow.isValid() && m_catalog && index < m_catalog->items().size(); ++index)
            rows.append(index);
        return rows;
    };
    m_model.dataFor = [this](const QVariant& row, int, int role) -> QVariant {
        const auto item = m_catalog ? m_catalog->templateAtIndex(row.toInt()) : nullptr;
        if (item && role == Qt::DisplayRole)
            return item->imageTitle();
        return item && role == pictureRole ? QVariant::fromValue(m_thumbnails.pictureOf(item->path())) : QVariant();
    };
    // Must come before the connection below, since setModel() installs a new selection model.
    setModel(&m_model);
    // Not currentChanged(): on a click, that comes before the selection has changed.
    connect(selectionModel(), &QItemSelectionModel::selectionChanged, this, [this] {
        if (!m_isUpdatingSelection && didSelectItem)
            didSelectItem(selectedIndex());
    });
    connect(this, &QListView::doubleClicked, this, [this](const QModelIndex& index) {
        if (cellWasDoubleClicked)
            cellWasDoubleClicked(index.row());
    });
    // Repainting is enough: the delegate asks for the picture again each time it paints.
    connect(&m_thumbnails, &ConcertThumbnails::changed, viewport(), qOverload<>(&QWidget::update));
    setZoomValue(0.4);
}

void WsImageBrowserView::setDataSource(const WsFanshowTemplateCatalog* catalog)
{
    m_catalog = catalog;
    reloadData();
}

void WsImageBrowserView::reloadData()
{
    m_thumbnails.checkForChanges();
    // Reloading and clearing can both change the selection, which must not be reported as a choice
    // by the user.
    const QScopedValueRollback guard(m_isUpdatingSelection, true);
    m_model.reload();
    selectionModel()->clear();
    setAccessibleDescription(m_model.rowCount() == 0 ? emptyText() : tr("A grid of selectable templates"));
}

void WsImageBrowserView::paintEvent(QPaintEvent* event)
{
    OneChoiceView::paintEvent(event);
    // Opened after the base class has finished painting, so that the text lies on top.
    QPainter painter(viewport());
    if (m_model.rowCount() == 0)
        drawEmptyText(painter, viewport()->rect());
}

int WsImageBrowserView::selectedIndex() const
{
    const auto rows = selectionModel()->selectedRows();
    // The catalog returns null for notFound, so callers can pass this on without testing it.
    return rows.isEmpty() ? notFound : rows.first().row();
}

void WsImageBrowserView::setSelectedIndex(int index)
{
    const QScopedValueRollback guard(m_isUpdatingSelection, true);
    // An index out of range, such as notFound for an empty category, becomes an invalid one, and
    // nothing is selected.
    const auto row = index >= 0 && index < m_model.rowCount() ? m_model.index(index, 0) : QModelIndex();
    selectionModel()->setCurrentIndex(row, QItemSelectionModel::ClearAndSelect);
    if (row.isValid())
        scrollTo(row);
}

void WsImageBrowserView::setZoomValue(double zoom)
{
    // Expects a zoom from 0 to 1. For 0.4 the width is 96 + 0.4 * 324 = 225.6 and the height 141,
    // rounded to 226 x 141.
    const double width = smallestWidth + zoom * (largestWidth - smallestWidth);
    setIconSize(QSizeF(width, width / aspectRatio).toSize());
    doItemsLayout();
}

// Keys that choose, cancel or change the category are handled by the window.
void WsImageBrowserView::keyPressEvent(QKeyEvent* event)
{
    constexpr std::array windowsKeys {Qt::Key_Return, Qt::Key_Enter, Qt::Key_Escape, Qt::Key_Up, Qt::Key_Down};
    // An ignored key event goes on to the parent widgets, and so reaches the window. Left and
    // right stay with the list.
    if (std::ranges::count(windowsKeys, event->key()))
        return event->ignore();
    QListView::keyPressEvent(event);
}
