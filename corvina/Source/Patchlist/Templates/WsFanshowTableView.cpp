/*
 * Shows the categories of a template catalog as a list in which one can be chosen. The model holds
 * no categories: its rows are bare indexes, and its callbacks look each one up in the current
 * catalog. setDataSource() therefore has to reload the model after each change of catalog.
 * Choosing a row emits selectionDidChange(), except while setDataSource() itself is setting the
 * selection.
 */
#include "corvina/Source/Patchlist/Templates/WsFanshowTableView.h"

#include <QPainter>
#include <QScopedValueRollback>
#include <algorithm>

#include "corvina/Source/Patchlist/Templates/WsFanshowTemplateCatalog.h"
#include "frameworks/Tessel/theme.h"

namespace {

constexpr int pictureRole = Qt::UserRole + 1;
constexpr int rowHeight = 38, margin = 8;

}  // namespace

void WsTemplateCategoryCell::paint(
    QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    const auto picture = index.data(pictureRole).value<Picture>();
    const auto frame = option.rect;
    painter->save();
    if (option.state & QStyle::State_Selected)
        painter->fillRect(frame, theme::color("solidSelectionColor"));
    // A picture may take up 32 of the 38 pixels. A smaller one keeps its size and is centred: one
    // of 16 pixels starts 11 below the top of the row.
    const QSize size = picture.size().boundedTo({rowHeight - 6, rowHeight - 6});
    const QRect pictureFrame(
        frame.left() + margin, frame.top() + (frame.height() - size.height() + 1) / 2, size.width(), size.height());
    picture.draw(*painter, pictureFrame);
    painter->setFont(theme::font(12));
    painter->setPen(option.palette.color(QPalette::Text));
    // The text starts after the picture with a margin on both sides of it, 48 pixels from the left
    // for a picture 32 wide.
    const auto text = frame.adjusted(2 * margin + size.width(), 0, -margin, 0);
    painter->drawText(text, Qt::AlignVCenter,
        painter->fontMetrics().elidedText(index.data().toString(), Qt::ElideRight, text.width()));
    painter->setPen(option.palette.color(QPalette::Dark));
    painter->drawLine(frame.bottomLeft(), frame.bottomRight());
    painter->restore();
}

QSize WsTemplateCategoryCell::sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    // The height is fixed whatever the font. The width adds 46 pixels to the usual hint, for the
    // picture and the margin.
    return {QStyledItemDelegate::sizeHint(option, index).width() + rowHeight + margin, rowHeight};
}

WsFanshowTableView::WsFanshowTableView(QWidget* parent) : OneChoiceView(parent)
{
    setItemDelegate(new WsTemplateCategoryCell(this));
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setAccessibleName(tr("Categories"));
    m_model.children = [this](const QVariant& parentRow) {
        QVariantList rows;
        // Only the invalid parent, the root, has rows, which keeps the list flat. Without a
        // catalog it is empty.
        for (int index = 0; !parentRow.isValid() && m_catalog && index < m_catalog->categories().size(); ++index)
            rows.append(index);
        return rows;
    };
    m_model.dataFor = [this](const QVariant& row, int, int role) -> QVariant {
        if (!m_catalog)
            return {};
        const auto category = m_catalog->categories().value(row.toInt());  // none if its row is just being removed
        switch (role) {
        case Qt::DisplayRole: return category.name;
        case Qt::ToolTipRole:
            // Row 0 is taken to be the category with all templates.
            return row.toInt() == 0 ? tr("Click to show all concert templates.")
                                    : tr("Click a template category to see the concert templates for that category.");
        case pictureRole:
            return QVariant::fromValue(category.image ? category.image : Picture::named("TemplatePicker_Icon_Folder"));
        default: return {};
        }
    };
    setModel(&m_model);
    // The connection has to follow setModel(), which gives the view a new selection model.
    connect(selectionModel(), &QItemSelectionModel::currentChanged, this, [this](const QModelIndex& current) {
        if (!m_isUpdatingSelection && current.isValid())
            emit selectionDidChange(current.row());
    });
}

void WsFanshowTableView::setDataSource(const WsFanshowTemplateCatalog* catalog)
{
    // Reloading and restoring the row would otherwise look like a choice by the user. The guard
    // resets the flag on return.
    const QScopedValueRollback guard(m_isUpdatingSelection, true);
    m_catalog = catalog;
    // The callbacks read m_catalog, so it is set before this, and the row can be selected only
    // once the new rows exist.
    m_model.reload();
    if (catalog)
        setCurrentIndex(m_model.index(catalog->selectedIndex(), 0));
}

void WsFanshowTableView::selectNeighbour(int distance)
{
    // Steps beyond an end stay on the last row there: with 5 rows, 1 down from row 4 is row 4
    // again, and no signal follows. With no current row, which counts as -1, a step of 1 selects
    // the first.
    setCurrentIndex(m_model.index(std::clamp(currentIndex().row() + distance, 0, m_model.rowCount() - 1), 0));
}
