/*
 * Shows search results as a table whose column layout is kept in the user settings, and passes key
 * commands and drags on to its owner. The constructor restores the stored header state and only
 * then connects the signals that store it again. Scrolling after a new sort and deleting both rely
 * on selectedRow, which gives one row even if several are selected. A key command is seen twice:
 * event claims it from the menus, then keyPressEvent carries it out.
 */
#include "pelionloopbrowser/Browser/DfProSETableView.h"

#include <QDrag>
#include <QHeaderView>
#include <QKeyEvent>
#include <QMimeData>
#include <QPainter>

#include "frameworks/KxCore/ui/JxFavoriteTableCell.h"
#include "frameworks/Tessel/theme.h"
#include "pelionloopbrowser/Browser/LoopResults.h"
#include "pelionloopbrowser/LBResourceProvider.h"
#include "pelionloopbrowser/Library/SharedSearchEngine.h"
#include "platform/model/application/UserSettings.h"
#include "platform/ui/FileDrag.h"

namespace {

// The preference for the widths and the order of the columns.
constexpr char columnsKey[] = "LOOPBROWSER_TABLEVIEW";

}  // namespace

DfProSETableView::DfProSETableView(LoopResults& results, QWidget* parent) : QTableView(parent), m_results(results)
{
    constexpr int rowHeight = 18;
    constexpr int widths[LoopResults::ColumnCount] = {24, 22, 132, 46, 32, 42, 46};
    setModel(&results);
    setItemDelegateForColumn(LoopResults::Favorites, new JxFavoriteTableCell(LBImage::CheckBox, this));
    setSelectionBehavior(SelectRows);
    setSelectionMode(ExtendedSelection);
    setDragEnabled(true);
    setShowGrid(false);
    setTabKeyNavigation(false);
    setWordWrap(false);
    setTextElideMode(Qt::ElideMiddle);
    setFrameShape(NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    setFont(theme::font(11));
    verticalHeader()->hide();
    verticalHeader()->setMinimumSectionSize(rowHeight);
    verticalHeader()->setDefaultSectionSize(rowHeight);

    auto& header = *horizontalHeader();
    header.setFont(theme::font(10));
    header.setHighlightSections(false);
    header.setMinimumSectionSize(20);
    header.setSectionsMovable(true);
    header.setStretchLastSection(true);
    for (int column = 0; column < LoopResults::ColumnCount; ++column)
        header.resizeSection(column, widths[column]);
    // Comes after the default widths, which stay if nothing is stored, since restoreState rejects
    // an empty array.
    header.restoreState(UserSettings::standard().value(columnsKey).toByteArray());
    setSortingEnabled(true);
    // The restored header state brings its own sort column, so sorting by name has to follow it to
    // take effect.
    sortByColumn(LoopResults::Name, Qt::AscendingOrder);
    // The last column fills the window, so its width is not stored.
    connect(&header, &QHeaderView::sectionResized, this, [this, &header](int column) {
        if (header.visualIndex(column) < header.count() - 1)
            storeColumns();
    });
    connect(&header, &QHeaderView::sectionMoved, this, &DfProSETableView::storeColumns);
    connect(&results, &QAbstractItemModel::layoutChanged, this, [this] {
        if (selectedRow() >= 0)
            scrollTo(currentIndex());
    });
}

// Deferred until the mouse pauses, as settings are written to disk.
void DfProSETableView::storeColumns()
{
    // Restarts the wait, so dragging a column edge through many widths ends in a single write.
    m_delayed.cancelAll();
    m_delayed.perform("storeColumns", 0.5,
        [this] { UserSettings::standard().setValue(horizontalHeader()->saveState(), columnsKey); });
}

// The current row wins if it is selected. Ctrl-clicking can leave it current but deselected; then
// the first selected index counts, which need not be the topmost. Without a selection the result
// is -1.
int DfProSETableView::selectedRow() const
{
    const auto current = currentIndex();
    if (current.isValid() && selectionModel()->isSelected(current))
        return current.row();
    const auto selected = selectionModel()->selectedIndexes();
    return selected.isEmpty() ? -1 : selected.first().row();
}

void DfProSETableView::selectRowAndShow(int row)
{
    const auto index = m_results.index(row, LoopResults::Name);
    selectionModel()->setCurrentIndex(index, QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
    if (index.isValid())
        scrollTo(index);
}

bool DfProSETableView::event(QEvent* event)
{
    // The program's menus may know the same key.
    if (event->type() == QEvent::ShortcutOverride && isKeyCommand && isKeyCommand(static_cast<QKeyEvent&>(*event))) {
        // Accepting the override makes Qt send the key as a normal press, which reaches
        // keyPressEvent, instead of triggering a menu shortcut.
        event->accept();
        return true;
    }
    return QTableView::event(event);
}

void DfProSETableView::keyPressEvent(QKeyEvent* event)
{
    if (isKeyCommand && isKeyCommand(*event))
        return doKeyCommand();
    // Return stays accepted and so ends here, whereas the ignored Space moves on to the parent
    // widget.
    switch (event->key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter: return;
    case Qt::Key_Space: return event->ignore();
    case Qt::Key_Delete:
        if (selectedRow() >= 0)
            emit deletePressed(selectedRow());
        return;
    default: return QTableView::keyPressEvent(event);
    }
}

// If there are no loops at all, shows what to do.
void DfProSETableView::paintEvent(QPaintEvent* event)
{
    QTableView::paintEvent(event);
    // An empty search in a filled library gets no hint: 0 rows with 500 loops installed returns
    // here.
    if (m_results.rowCount() > 0 || sharedSEWrapper().totalNumberOfLoops() > 0)
        return;
    constexpr int margin = 24;
    QPainter painter(viewport());
    painter.setFont(theme::font(12));
    painter.setPen(palette().color(QPalette::PlaceholderText));
    painter.drawText(viewport()->rect().adjusted(margin, margin, -margin, -margin), Qt::AlignCenter | Qt::TextWordWrap,
        tr("There are no loops yet. Drop some here, or a folder of them."));
}

void DfProSETableView::startDrag(Qt::DropActions)
{
    const auto selected = selectionModel()->selectedIndexes();
    auto* data = m_results.mimeData(selected);
    if (!data)
        return;
    QPoint offset;
    // Selected indexes are in no sorted order and cover all columns, so the lowest row is looked
    // up and its name cell taken: for rows 7, 3 and 5 the image shows row 3.
    const auto first = std::ranges::min_element(selected, {}, &QModelIndex::row)->siblingAtColumn(LoopResults::Name);
    const auto image = LBResourceProvider::shared().dragImageForString(
        first.data().toString(), m_results.loop(first.row()).isMidiFile(), &offset);
    auto* drag = new QDrag(this);
    drag->setMimeData(data);
    auto pixmap = QPixmap::fromImage(image.image(devicePixelRatio()));
    drag->setPixmap(pixmap);
    drag->setHotSpot(offset);
    // Sent only once there is data to drag, so that every start is paired with the end sent after
    // dragFiles returns.
    emit dragStarted();
    dragFiles(*drag, Qt::CopyAction);
    emit dragEnded();
}
