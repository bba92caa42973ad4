/*
 * Connects a tree of items with the columns of a browser that several controllers can share. A
 * reload lets the root item record its selection first, then rebuilds the columns if asked to, and
 * only then selects the row in them. Counting the rows of a column fills its entry in
 * m_columnCache, where the items for its cells are then looked up. A chosen row goes through a
 * delay to its item's action or the root's, while reloads are blocked. Searches by text and by tag
 * walk the items, not the columns.
 */
#include "corvina/Source/Patchlist/Browser/WsBrowserMainController.h"

#include <QApplication>
#include <QFileInfo>
#include <QScopedValueRollback>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"

Q_DECLARE_METATYPE(WsBrowserRow)

WsBrowserMainController::WsBrowserMainController(
    WsBrowser& browser, WsDocument* document, const std::shared_ptr<WsBrowserItem>& parentController)
    : m_browser(browser)
    , m_document(document)
    , m_parentController(parentController)
    , m_loadDelay(UserSettings::standard().doubleForKey("browserKeyboardDelay"))
{
    m_parentController->setParent(this);
}

// The browser's cells hold items of this controller.
WsBrowserMainController::~WsBrowserMainController()
{
    m_rootInfo = {};
    if (!isBound())
        return;
    m_browser.setDelegate(nullptr);
    m_browser.loadColumnZero();
}

WsDocument* WsBrowserMainController::document() const { return m_document; }
bool WsBrowserMainController::isBound() const { return m_browser.delegate() == this; }

bool WsBrowserMainController::hasRootInfo() const
{
    // Only a QPointer can lose its object; any other valid value counts as present.
    const bool hasGone = m_rootInfo.metaType() == QMetaType::fromType<QPointer<QObject>>()
        && !browserObjectIn<QObject>(m_rootInfo);
    return m_rootInfo.isValid() && !hasGone;
}

// ---- Showing -------------------------------------------------------------------------------------------------------

void WsBrowserMainController::bind()
{
    m_browser.setDelegate(this);
    m_columnCache.clear();
    m_browser.loadColumnZero();
}

void WsBrowserMainController::reloadMaintainSelectionNeedsFullReload(
    const QVariant& rootInfo, bool maintainSelection, bool needsFullReload)
{
    if (m_reloadBlocked)
        return;
    m_rootInfo = rootInfo;
    m_selectionValid = false;
    const bool hadFocus = m_browser.isAncestorOf(QApplication::focusWidget());
    // Kept in locals, because the root item's reload() may call setSelectionWithTagAndReference(),
    // which ends the validity of the click.
    const bool keepsClick = m_clickSelectionValid && maintainSelection;
    const int clickedTag = m_clickSelectionTag;
    const auto clickedReference = m_clickSelectionRef;
    {
        // Meanwhile a selection is only recorded, as the columns may be about to be rebuilt; it is
        // carried out below.
        const QScopedValueRollback reloading(m_isReloading, true);
        m_parentController->reload(rootInfo);
    }
    if (needsFullReload)
        bind();
    if (keepsClick) {
        setSelectionWithTagAndReference(clickedTag, clickedReference);
        // The call has just made this the ordinary selection, so the click is restored.
        m_clickSelectionTag = clickedTag;
        m_clickSelectionRef = clickedReference;
        m_clickSelectionValid = true;
    } else if (m_selectionValid && !setSelectionWithTagAndReference(m_selectionTag, m_selectionRef) && isBound()) {
        // A selected file belongs to the object that was shown before. Its folder stays open.
        if (const int column = m_browser.selectedColumn();
            column >= 0 && m_browser.selectedRows(column).front()->isLeaf)
            m_browser.reloadColumn(column);
    }
    if (hadFocus)
        m_browser.takeFocus();
}

void WsBrowserMainController::returnSelection()
{
    // During an action runActionOf() blocks reloads, and the one below would be ignored.
    m_reloadBlocked = false;
    reload(m_rootInfo);
}

std::shared_ptr<WsBrowserItem> WsBrowserMainController::setSelectionWithTagAndReference(
    int tag, const QVariant& reference)
{
    // Recorded even if no row is found or the browser shows another controller; during a reload
    // this is what gets selected once the columns are rebuilt.
    m_selectionTag = tag;
    m_selectionRef = reference;
    m_selectionValid = true;
    m_clickSelectionValid = false;
    WsBrowserPath path;
    auto found = m_parentController->setSelectionWithTagAndReferenceAndReturnPath(tag, reference, path);
    if (!found) {
        path = {};
        // An invalid reference matches rows that have none, so such a row with the same tag can
        // stand in.
        found = m_parentController->setSelectionWithTagAndReferenceAndReturnPath(tag, {}, path);
    }
    if (found && isBound() && !m_isReloading) {
        // From left to right, because the rows of a column depend on the row selected in the one
        // before. The path is empty if the root's own row matched; then no row is selected.
        for (int column = 0; column < int(path.rows.size()); ++column)
            m_browser.selectRow(path.rows[column], column);
        // What was selected in a folder that stays open belongs to the object that was shown before.
        if (const int next = int(path.rows.size()); m_browser.selectedColumn() >= next)
            m_browser.reloadColumn(next);
        m_browser.scrollLastColumnMaxXEdgeToVisible();
    }
    return found;
}

WsBrowserItems WsBrowserMainController::selectedObjectPath()
{
    if (!m_selectionValid)
        return {};
    WsBrowserPath path;
    if (!m_parentController->setSelectionWithTagAndReferenceAndReturnPath(m_selectionTag, m_selectionRef, path)) {
        path = {};
        m_parentController->setSelectionWithTagAndReferenceAndReturnPath(m_selectionTag, {}, path);
    }
    return path.items;
}

std::shared_ptr<WsBrowserItem> WsBrowserMainController::selectObject(const QVariant& object)
{
    return m_parentController->selectObject(object);
}

void WsBrowserMainController::fsPathsWereUpdated()
{
    m_folders.forget();
    reloadWhatIsOpen();
}

void WsBrowserMainController::reloadWhatIsOpen()
{
    if (!isBound())
        return;
    if (const auto row = selectedRow(); row && !m_reloadBlocked) {
        // If the path no longer exists, use the part of it that does.
        auto path = row.reference.toString();
        // Goes up folder by folder: if /a/b/c and /a/b are gone, /a is selected. It stops at / at
        // the latest, and references that are no paths stay as they are.
        while (path.startsWith('/') && path.size() > 1 && !isThere(path.toStdString()))
            path = QFileInfo(path).path();
        m_clickSelectionTag = row.tag;
        m_clickSelectionRef = path.startsWith('/') ? QVariant(path) : row.reference;
        m_clickSelectionValid = true;
    }
    // Maintaining the selection makes the reload go to the row that was just noted, not to the
    // root item's choice.
    reloadMaintainSelectionNeedsFullReload(m_rootInfo, true, true);
    m_clickSelectionValid = false;
}

// Compares titles, as folders of a control's targets cannot be found by tag and reference. reloadWhatIsOpen() uses
// these instead, as two files can have the same title.
void WsBrowserMainController::keepFolderOpenDuring(const std::function<void()>& reload)
{
    const int last = isBound() ? m_browser.selectedColumn() : -1;
    // If nothing or a leaf is selected, the path stays empty and nothing is opened again.
    const bool isFolder = last >= 0 && !m_browser.selectedRows(last).front()->isLeaf;
    std::vector<std::pair<int, QString>> path;  // the selected rows and their titles
    for (int column = 0; isFolder && column <= last; ++column)
        path.emplace_back(m_browser.selectedRow(column), m_browser.selectedRows(column).front()->title);
    reload();
    // The number of columns is asked for each time round, as selecting a folder can add one.
    for (int column = 0; column < std::min<int>(path.size(), m_browser.columnCount()); ++column) {
        const auto& [row, title] = path[column];
        // If row 5 was selected and only 3 rows are left, the search starts at row 2 and goes on
        // with 0 and 1.
        const auto* rows = m_browser.matrixInColumn(column)->model();
        // Begins with the former row, as a strip may have the same plug-in twice.
        const auto found = rows->match(rows->index(std::min(row, rows->rowCount() - 1), 0), Qt::DisplayRole, title, 1,
            Qt::MatchExactly | Qt::MatchWrap);
        if (found.isEmpty())
            break;
        m_browser.selectRow(found.first().row(), column);
    }
    if (m_browser.isAncestorOf(QApplication::focusWidget()))
        m_browser.takeFocus();
}

// ---- Columns -------------------------------------------------------------------------------------------------------

WsBrowserMainController::Position WsBrowserMainController::selectedObjectAndIndexAtRowColumn(int row, int column) const
{
    if (row < 0 || size_t(column) >= m_columnCache.size())
        return {};
    for (const auto& item : m_columnCache[size_t(column)]) {
        const int rows = item->count();
        // Row 4 of a column whose items have 3 and 5 rows is row 1 of the second item.
        if (row < rows)
            return {item, row};
        row -= rows;
    }
    return {};
}

int WsBrowserMainController::numberOfRowsInColumn(int column)
{
    if (!hasRootInfo())
        return 0;
    // Column 0 shows what lies below the root's row 0, every other column what lies below the
    // selected row to its left.
    const auto [item, index] = column == 0
        ? Position {m_parentController, 0}
        : selectedObjectAndIndexAtRowColumn(m_browser.selectedRow(column - 1), column - 1);
    if (!item || index >= item->count() || item->isLeafAtIndex(index))
        return 0;
    m_columnCache.resize(std::max(m_columnCache.size(), size_t(column) + 1));
    // The cache keeps these items for selectedObjectAndIndexAtRowColumn(), so a column must be
    // counted before its cells are filled.
    auto& items = m_columnCache[size_t(column)] = item->childrenAtIndex(index);
    int rows = 0;
    for (const auto& child : std::as_const(items))
        rows += child->count();
    return rows;
}

void WsBrowserMainController::willDisplayCell(WsBrowserCell& cell, int row, int column)
{
    const auto [item, index] = selectedObjectAndIndexAtRowColumn(row, column);
    if (!item)
        return;
    cell.isLeaf = item->isLeafAtIndex(index);
    item->updateCellAtIndex(cell, index);
    // The cell shares ownership of the item, which therefore outlives a replaced cache entry.
    cell.representedObject =
        QVariant::fromValue(WsBrowserRow {item, item->tag(), item->selectionReferenceAtIndex(index)});
}

WsBrowserRow WsBrowserMainController::selectedRow() const
{
    const int column = isBound() ? m_browser.selectedColumn() : -1;
    return column < 0 ? WsBrowserRow() : m_browser.selectedRows(column).front()->representedObject.value<WsBrowserRow>();
}

// ---- Choosing ------------------------------------------------------------------------------------------------------

void WsBrowserMainController::clearActionDelay() { m_delayed.cancelAll(); }

// By the time of the action, a reload may have selected another row.
void WsBrowserMainController::action()
{
    // Each choice cancels the one before: of three rows passed within the delay, only the last
    // runs its action.
    clearActionDelay();
    if (const auto row = selectedRow())
        m_delayed.perform("action", m_loadDelay, [this, row] { runActionOf(row); });
}

// The action may rebuild the columns, so `row` keeps the item.
void WsBrowserMainController::runActionOf(WsBrowserRow row)
{
    const auto path = row.reference.toString();  // its disk may have stopped answering since it was listed
    // Has to come before the block below, which would make the reload do nothing.
    if (path.startsWith('/') && !doesDiskAnswer(path.toStdString(), diskStart))
        return reloadWhatIsOpen();
    // The former value returns at the end, even if the action has switched the block off.
    const QScopedValueRollback blocked(m_reloadBlocked, true);
    m_clickSelectionTag = row.tag;
    m_clickSelectionRef = row.reference;
    m_clickSelectionValid = true;
    if (!row.item->performAction(row)) {
        if (m_parentController->action(row))
            m_browser.takeFocus();
        else
            logMessage("*** no action for:%d title:%s", row.tag, qUtf8Printable(row.item->title()));
    }
    m_clickSelectionValid = false;
}

// ---- Finding -------------------------------------------------------------------------------------------------------

bool WsBrowserMainController::findInBrowser(const QString& text)
{
    m_lastMatch = {};
    m_searchTerm = text;
    return findNext();
}

bool WsBrowserMainController::findNext()
{
    // The first pass goes on after the last match; the second starts at the top, because the
    // exchange has emptied m_lastMatch. A sole match is thus found again. An empty text skips both
    // passes and clears the selection.
    for (int pass = 0; pass < 2 && !m_searchTerm.isEmpty(); ++pass) {
        auto match = std::exchange(m_lastMatch, {});
        const auto found = m_parentController->searchForItem(m_searchTerm, match);
        m_clickSelectionTag = match.tag;
        m_clickSelectionRef = match.reference;
        m_clickSelectionValid = true;
        if (found) {
            // The visited folders are left out, or the next search could pass over them.
            m_lastMatch = {.tag = match.tag, .reference = match.reference};
            setSelectionWithTagAndReference(match.tag, match.reference);
            m_browser.takeFocus();
            return true;
        }
    }
    if (isBound())
        m_browser.loadColumnZero();
    return false;
}
