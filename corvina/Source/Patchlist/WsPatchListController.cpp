/*
 * Shows the document's node tree in the outline view and keeps rows, selection and current node in
 * step. Notifications from the engine and the nodes lead to reload() or nodeChanged(); a selection
 * made by the user goes through selectionDidChange() to setCurrentNode(). m_isUpdatingSelection is
 * set while one side updates the other, so that the answer does not start another round. Typed
 * characters are collected for a quick search, whose result is selected like a click. After the
 * document has closed, m_document is null and the model is empty.
 */
#include "corvina/Source/Patchlist/WsPatchListController.h"

#include <QAction>
#include <QApplication>
#include <QClipboard>
#include <QKeyEvent>
#include <QMenu>
#include <QMenuBar>
#include <QRegularExpression>
#include <QScopedValueRollback>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Window/StageMessage.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Patchlist/Inspectors/PatchListInspectors.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/PatchListDragData.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"
#include "corvina/Source/UI/Views/WsOutlineViewAdditions.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/model/values/Formatter.h"
#include "platform/model/values/WithoutAccents.h"

QString WsPatchListController::titleOf(const WsAbstractNode& node) { return ::titleOf(*node.engineNode()); }

QString WsPatchListController::fileNameOf(const WsAbstractNode& node, int digits)
{
    // A node without a name gets the title that the list shows for it, so that the file still has
    // something to be called by.
    auto name = node.exportNameWithNumDigits(digits);
    if (node.name().isEmpty())
        name += titleOf(node);
    static const QRegularExpression dots("^[. ]+");  // a file such as ".38 Special.patch" would be hidden
    return FileWrapper::fileName(name.remove(dots));
}

WsPatchListController::WsPatchListController(
    WsDocument* document, WsPatchListOutlineView& outlineView, QObject* parent)
    : QObject(parent), m_document(document), m_outlineView(&outlineView)
{
    m_model.columns = {{tr("Name"), "name"}};
    m_model.children = [this](const QVariant& object) {
        // An object that is no folder stands for the invisible root. Its only child is the
        // concert, or there is none once the document has closed.
        if (const auto folder = objectIn<WsAbstractFolder>(object))
            return listOf(folder->children());
        return m_document && m_document->concert() ? QVariantList {variantOf(m_document->concert())} : QVariantList();
    };
    m_model.isLeaf = [](const QVariant& object) {
        const auto node = objectIn<WsAbstractNode>(object);
        // A skipped set counts as a leaf: it has no triangle and its patches are not shown.
        return node->isPatch() || node->disabled();
    };
    m_model.dataFor = [](const QVariant& object, int, int role) {
        const auto node = objectIn<WsAbstractNode>(object);
        if (role == Qt::DisplayRole || role == Qt::ToolTipRole)
            return QVariant(titleOf(*node));
        const auto parent = node->parent();  // whose rows are indented
        // Screen readers do not convey the indentation, so a patch in a set says which set it
        // belongs to.
        const bool isInSet = role == Qt::AccessibleDescriptionRole && parent && parent->isSet();
        return isInSet ? QVariant(tr("in %1").arg(titleOf(*parent))) : QVariant();
    };
    m_model.flagsFor = [](const QVariant& object, int) {
        const auto node = objectIn<WsAbstractNode>(object);
        // The concert can be neither renamed nor dragged here. A skipped node can be dragged but
        // not renamed, as its thin bar has no room for an editor.
        const bool canBeNamed = !node->isConcert() && !node->disabled();
        return Qt::ItemIsEnabled | Qt::ItemIsSelectable | (canBeNamed ? Qt::ItemIsEditable : Qt::NoItemFlags)
            | (node->isConcert() ? Qt::NoItemFlags : Qt::ItemIsDragEnabled);
    };
    m_inspectors = std::make_unique<PatchListInspectors>(*this, document);
    outlineView.setController(this);
    outlineView.setModel(&m_model);
    // The rows must exist before one can be selected.
    reload();
    const auto current = document->currentNode();
    selectItemsByExtendingSelection({current ? current : document->concert()}, false);
    observe();
}

// Defined here, where PatchListInspectors is a complete type, as deleting it requires.
WsPatchListController::~WsPatchListController() = default;

void WsPatchListController::observe()
{
    auto& center = NotificationCenter::defaultCenter();
    // Listens only to the engine of this document, so other open documents do not cause reloads.
    // The observations are kept in a list, which documentDidClose() empties.
    const auto hear = [&](NotificationName<> name, void (WsPatchListController::*handler)()) {
        m_observations.push_back(center.addObserver(
            name, m_document->corvinaEngine(), [this, handler](const auto&) { (this->*handler)(); }));
    };
    hear(WsCorvinaEngine::currentNodeChangedNotification, &WsPatchListController::nodeChanged);
    hear(WsCorvinaEngine::nodesUpdatedNotification, &WsPatchListController::reload);
    hear(WsCorvinaEngine::nodeReconfiguredNotification, &WsPatchListController::reload);
    m_observations.push_back(
        center.addObserver(WsMainWindowController::windowModeChangedNotification, [this](const auto&) {
            // Rows and selection are not updated during a performance. On the way back both catch
            // up, the rows first, because nodeChanged() can only select a row that exists.
            reload();
            nodeChanged();
        }));
    m_observations.push_back(center.addObserver(
        WsCorvinaEngine::tempoNotification, m_document->corvinaEngine(), [this] { m_inspectors->tempoChanged(); }));
    m_observations.push_back(
        center.addObserver(MIDIConfChangedNotification, [this] { m_inspectors->devicesUpdated(); }));
    connect(m_document, &WsDocument::closed, this, &WsPatchListController::documentDidClose);
    // setModel() gives the view a new selection model, so this connection must be made after it.
    // Replacing the model later would mean connecting again.
    connect(m_outlineView->selectionModel(), &QItemSelectionModel::selectionChanged, this,
        &WsPatchListController::selectionDidChange);
    connect(m_outlineView, &QTreeView::expanded, this, &WsPatchListController::itemDidExpand);
    connect(m_outlineView, &QTreeView::collapsed, this, &WsPatchListController::itemDidCollapse);
    connect(m_outlineView, &WsPatchListOutlineView::becameFirstResponder, this,
        &WsPatchListController::postSelectionChanged);
}

void WsPatchListController::documentDidClose()
{
    // Observations and delayed calls go before the document does: reload() and nodeChanged() use
    // m_document without checking it.
    m_observations.clear();
    m_nodeObservations.clear();
    m_delayed.cancelAll();
    m_moveAgainPlace = {};
    m_newPatch = nullptr;
    // Must be null before the model reloads, since the model then finds no concert and drops its
    // rows.
    m_document = nullptr;
    const QScopedValueRollback guard(m_isUpdatingSelection, true);
    m_model.reload();  // releases the nodes
}

bool WsPatchListController::isPerforming() const
{
    const auto* window = m_document->mainWindowController();
    return window && ::isPerforming(window->windowMode());
}

// ---- Rows ----------------------------------------------------------------------------------------------------------

void WsPatchListController::reload()
{
    // The list is hidden during a performance, and is updated afterwards.
    if (m_ignoreUpdates || isPerforming())
        return;
    // Taken before the model reloads, as the old rows and their selection do not survive that
    // unchanged.
    const auto selected = selectedNodes();
    {
        // While this is set, rows that vanish and come back do not change the current node, so the
        // sound that is played stays.
        const QScopedValueRollback guard(m_isUpdatingSelection, true);
        m_model.reload();
        restoreExpandedChildren();
        // If the current row has disappeared, the view has selected one of its neighbours.
        if (selectedNodes() != selected)
            ::selectItemsByExtendingSelection(*m_outlineView, listOf(selected), false);
    }
    m_inspectors->showInspector();
    // Nodes may have been added or removed, so the observations are built anew for the present
    // ones.
    m_nodeObservations.clear();
    const auto& concert = m_document->concert();
    if (!concert)
        return;
    concert->resetCurrentPatchNumbers();
    for (const auto& node : concert->allNodes()) {
        m_nodeObservations.push_back(node->observeKeys([this](const QString& key) {
            // Goes through reloadSoon() because reload() clears m_nodeObservations, and with it
            // the very callback that is running here.
            if (key == "name" || key == "disabled" || key == "imagePath")
                reloadSoon();
        }));
    }
    // Everything that was selected is gone, for example after a deletion; the current node is
    // selected instead.
    if (!selected.isEmpty() && selectedNodes().isEmpty())
        nodeChanged();
}

QModelIndex WsPatchListController::indexOf(const std::shared_ptr<WsAbstractNode>& node) const
{
    return m_model.indexOf(variantOf(node));
}

void WsPatchListController::reloadSoon()
{
    // Replaces a reload that is still waiting: skipping twenty patches at once rebuilds the list
    // once and not twenty times.
    m_delayed.cancel("reload");
    m_delayed.perform("reload", 0, [this] { reload(); });
}

void WsPatchListController::restoreExpandedChildren()
{
    const auto& concert = m_document->concert();
    if (!concert)
        return;
    m_outlineView->expand(indexOf(concert));
    for (const auto& child : concert->children()) {
        // A skipped set stays closed, but its expanded() value is kept for when it is played
        // again.
        if (child->isSet())
            m_outlineView->setExpanded(indexOf(child), child->expanded() && !child->disabled());
    }
}

void WsPatchListController::itemDidExpand(const QModelIndex& index)
{
    // Remembered in the node, because the view's own state is rebuilt from it after each reload.
    objectIn<WsAbstractNode>(m_model.object(index))->setExpanded(true);
}

void WsPatchListController::itemDidCollapse(const QModelIndex& index)
{
    const auto node = objectIn<WsAbstractNode>(m_model.object(index));
    // The concert cannot be closed; it opens again at once.
    if (node->isConcert())
        return m_outlineView->expand(index);
    if (!node->disabled())  // a skipped set opens again when it is played again
        node->setExpanded(false);
    // Rows inside the set are no longer selected; the set takes their place.
    const auto selected = m_outlineView->selectionModel()->selectedRows();
    const bool hidSelection = std::ranges::any_of(selected, [&](const auto& row) { return row.parent() == index; });
    // While the selection is being updated by code, a set that closes must not change it.
    if (hidSelection && !m_isUpdatingSelection)
        selectItemsByExtendingSelection(selectedNodes() << node, false);
}

void WsPatchListController::expand(QObject*)
{
    // Works on a copy of the selection, so changes that the view makes to it on the way do not
    // disturb the loop. The same holds for collapse().
    for (const auto& node : selectedNodes())
        if (node->isSet() && !node->disabled())
            m_outlineView->expand(indexOf(node));
    // Opening a set need not change the selection, so this is called by hand; it also validates
    // the toolbars, whose expand and collapse commands depend on the state of the sets.
    selectionDidChange();
}

void WsPatchListController::collapse(QObject*)
{
    for (const auto& node : selectedNodes())
        if (node->isSet())
            m_outlineView->collapse(indexOf(node));
    selectionDidChange();
}

// ---- Selection -----------------------------------------------------------------------------------------------------

WsNodes WsPatchListController::selectedNodes() const
{
    WsNodes nodes;
    for (const auto& item : allSelectedItems(*m_outlineView))
        nodes.append(objectIn<WsAbstractNode>(item));
    return nodes;
}

WsNodes WsPatchListController::minimumSelectedNodeCover() const
{
    return WsAbstractNode::minimumNodeCoverFromNodesInArray(selectedNodes());
}

WsNodes WsPatchListController::selectedItemsIncludingSubItems() const
{
    if (isTheConcertSelected())
        return m_document->concert()->allNodes();
    WsNodes nodes;
    for (const auto& node : minimumSelectedNodeCover())
        nodes += node->allNodes();
    return nodes;
}

void WsPatchListController::deselectSelection() { m_outlineView->clearSelection(); }
void WsPatchListController::takeFocus()
{
    m_outlineView->activateWindow();  // a plug-in's window may have the keys
    m_outlineView->setFocus();
}

bool WsPatchListController::isTheConcertSelected() const
{
    // The concert is the only row at the top level. In an empty list the index is invalid and the
    // answer is false.
    return m_outlineView->selectionModel()->isSelected(m_model.index(0, 0));
}

void WsPatchListController::selectItemsByExtendingSelection(const WsNodes& nodes, bool extend)
{
    if (m_ignoreUpdates)
        return;
    // Closed sets are opened first, so that the nodes have visible rows to select.
    for (const auto& node : nodes)
        showItem(node);
    {
        // The view reports each change at once, and the guard keeps these reports from setting the
        // current node halfway through. At the end of the block the flag returns to its former
        // value: if nodeChanged() is the caller it stays set, and the call of selectionDidChange()
        // below leaves the current node alone. For other callers that call sets it.
        const QScopedValueRollback guard(m_isUpdatingSelection, true);
        ::selectItemsByExtendingSelection(*m_outlineView, listOf(nodes), extend);
        // A program change must not end the typing of a name, or Backspace would delete the patch.
        const bool isNaming = m_outlineView->isPersistentEditorOpen(m_outlineView->currentIndex());
        if (!nodes.isEmpty() && !isNaming) {
            const auto row = indexOf(nodes.first());
            // Moves the keyboard's position to the first node without touching the selection that
            // was just made.
            m_outlineView->selectionModel()->setCurrentIndex(row, QItemSelectionModel::NoUpdate);
            m_outlineView->scrollTo(row);
        }
    }
    selectionDidChange();
}

void WsPatchListController::showItem(const std::shared_ptr<WsAbstractNode>& node)
{
    const auto parent = node ? node->parent() : nullptr;
    // Null, children of the concert and patches in a skipped set are left alone; only a closed set
    // that is played is opened.
    if (parent && parent->isSet() && !parent->disabled() && !parent->expanded())
        m_outlineView->expand(indexOf(parent));
}

void WsPatchListController::selectionDidChange()
{
    if (!m_document || !m_document->concert())
        return;
    m_document->concert()->resetCurrentPatchNumbers();
    m_inspectors->showInspector();
    const auto selected = selectedNodes();
    // Everything up to here also runs when code changes the selection. Only the block below is
    // reserved for changes by the user.
    m_document->setPatchlistHasMultipleSelection(selected.size() > 1);
    if (!m_isUpdatingSelection) {
        // setCurrentNode() can make the engine report a new node, which arrives in nodeChanged();
        // the guard makes that return at once.
        const QScopedValueRollback guard(m_isUpdatingSelection, true);
        // The first selected node becomes the current one, or null if nothing is selected.
        const auto first = selected.value(0);
        // Extending the selection from patch 3 to patches 3 to 5 leaves the current node as it is.
        // The change of selection is then announced from here.
        if (!first || first == m_document->currentNode())
            postSelectionChanged();
        m_document->setCurrentNode(first);
    }
    Commands::validateToolBars();
}

void WsPatchListController::nodeChanged()
{
    const auto* window = m_document->mainWindowController();
    // Outside Edit mode the selection is left as it is; the change of mode calls this again.
    // Without a window the list is kept up to date.
    if (m_isUpdatingSelection || m_ignoreUpdates || (window && window->windowMode() != WsWindowMode::Edit))
        return;
    const QScopedValueRollback guard(m_isUpdatingSelection, true);
    const auto node = m_document->currentNode();
    // If the current node is already among the selected ones, the selection stays, so a program
    // change within several selected patches does not reduce it to one.
    if (node && node != m_document->layoutProxyNode() && !selectedNodes().contains(node))
        selectItemsByExtendingSelection({node}, false);
    m_outlineView->viewport()->update();  // of several selected patches, the one that is played looks different
    postSelectionChanged();
}

void WsPatchListController::postSelectionChanged()
{
    // The view can still get the focus after the document has closed, and then there is nothing to
    // announce.
    if (m_document)
        NotificationCenter::defaultCenter().post(
            WsDocument::selectionChangedNotification, m_document, {.sender = this});
}

std::shared_ptr<WsAbstractNode> WsPatchListController::chosenNode() const
{
    // Asks the engine and not the list, so a program change counts even before the selection has
    // followed it.
    return m_document->nodeFromEngineNode(m_document->corvinaEngine()->chosenNode());
}

void WsPatchListController::finish(const std::shared_ptr<WsAbstractNode>& begunIn, const std::function<void()>& work)
{
    // For work that started earlier, in the node begunIn. If that is still the chosen one, the
    // work may select what it likes.
    if (chosenNode() == begunIn)
        return work();
    {
        // A program change has come in between. What the work selects then does not become the
        // current node, and nodeChanged() afterwards selects the one that is played.
        const QScopedValueRollback keepsPlaying(m_isUpdatingSelection, true);
        work();
    }
    nodeChanged();
}

void WsPatchListController::selectAll(QObject*) { m_outlineView->selectAll(); }

// ---- The inspector -------------------------------------------------------------------------------------------------

QString WsPatchListController::headerTitle() const { return m_inspectors->headerTitle(); }
WsInspectorOwner::Tabs WsPatchListController::inspectors() { return m_inspectors->inspectors(); }
int WsPatchListController::selectedTabIndex() const { return m_inspectors->selectedTabIndex(); }
WsTabDelegate* WsPatchListController::tabViewDelegate() { return m_inspectors.get(); }
void WsPatchListController::inspectorWillReload() { m_inspectors->inspectorWillReload(); }

WsBrowserController* WsPatchListController::browserController() const
{
    auto* window = m_document ? m_document->mainWindowController() : nullptr;
    return window ? &window->browserController() : nullptr;
}

WsMixerViewController* WsPatchListController::mixerViewController() const
{
    const auto* window = m_document ? m_document->mainWindowController() : nullptr;
    return window ? window->mixerViewController() : nullptr;
}

QMenu* WsPatchListController::inspectorMenu()
{
    const auto* browser = browserController();
    return browser ? browser->currentMenu() : nullptr;
}

// ---- Quick search --------------------------------------------------------------------------------------------------

bool WsPatchListController::outlineViewKeyDown(const QKeyEvent& event)
{
    // A space cannot begin a search and is left to the view. Within a text it counts, as in "Organ
    // B".
    if (!m_document || (m_quickSearchString.isEmpty() && event.key() == Qt::Key_Space))
        return false;
    m_quickSearchString += event.text();
    // Qt owns the event only until the handler returns, so a copy is kept.
    // processQuickSearchString() may hand it to the view later.
    m_deferredQuickSearchEvent.reset(event.clone());
    searchSoon();
    return true;
}

bool WsPatchListController::takesForQuickSearch(int key)
{
    // Ending the search also makes the deadline expire, so Escape goes on to the check below, is
    // not taken, and keeps its usual effect.
    if (key == Qt::Key_Escape)
        endQuickSearch();
    const bool isReturn = key == Qt::Key_Return || key == Qt::Key_Enter;
    // For two seconds after the last typed key or search, these keys belong to the search. Without
    // this, a Return or Backspace that comes a moment late would rename or delete the patch.
    if (m_quickSearchEnd.hasExpired() || !(isReturn || key == Qt::Key_Backspace || key == Qt::Key_Delete))
        return false;
    // The search has already run, or its text was erased: the key is swallowed without effect.
    if (m_quickSearchString.isEmpty())
        return true;
    if (key == Qt::Key_Backspace) {
        m_quickSearchString.chop(1);
        searchSoon();
    } else if (isReturn) {
        // Return searches at once, so the waiting search must not run as well.
        m_delayed.cancel("quickSearch");
        processQuickSearchString(chosenNode());
    }
    return true;
}

void WsPatchListController::endQuickSearch()
{
    m_delayed.cancel("quickSearch");
    m_quickSearchString.clear();
    // A default deadline has already expired.
    m_quickSearchEnd = {};
}

void WsPatchListController::searchSoon()
{
    // Also renewed when Backspace has emptied the text, so that one Backspace too many does not
    // reach the patch.
    m_quickSearchEnd.setRemainingTime(2000);
    m_delayed.cancel("quickSearch");
    // Half a second without typing starts the search. The node chosen now is kept, so that the
    // search can tell whether a program change has come since.
    if (!m_quickSearchString.isEmpty())
        m_delayed.perform("quickSearch", 0.5, [this, chosen = chosenNode()] { processQuickSearchString(chosen); });
}

void WsPatchListController::processQuickSearchString(const std::shared_ptr<WsAbstractNode>& begunIn)
{
    // Emptied before the early return below, so that the next key starts a new text in either
    // case. The text taken here is not empty: both callers see to that, and front() relies on it.
    const auto text = std::exchange(m_quickSearchString, {});
    const auto event = std::move(m_deferredQuickSearchEvent);
    // Meanwhile the window's mode may have changed, or a program change may have come.
    if (!m_outlineView->isVisible() || chosenNode() != begunIn)
        return;
    // A single character that is no digit was meant as an ordinary key and is passed to the view.
    // A single digit is searched for, as patch 5 must be reachable.
    if (text.size() < 2 && !text.front().isDigit())
        m_outlineView->sendDeferredKeyEvent(*event);
    else
        processQuickSearchWithStringRestrictToPatches(text, false);
}

void WsPatchListController::processQuickSearchWithStringRestrictToPatches(const QString& text, bool restrictsToPatches)
{
    const auto plain = [](const QString& string) {
        // Makes digits from other keyboards and scripts comparable: full-width "４３" becomes "43".
        return withPlainDigits(string.normalized(QString::NormalizationForm_KC));
    };
    const auto nodes = m_document->concert()->allNodes();
    const auto isShown = [](const WsAbstractNode& node) {
        // Needs a node with a parent. The concert has none, and find() rules it out before asking.
        return node.parent()->isConcert() || node.parent()->expanded();
    };
    const auto isWholeName = [&](const WsAbstractNode& node) {
        return withoutAccents(titleOf(node)).compare(withoutAccents(text), Qt::CaseInsensitive) == 0;
    };
    // Several shows can have the same song, each in another key: those of other shows are skipped or in closed sets.
    // Among those of one show, "Organ" means "Organ" rather than an "Organ Bass" further up.
    const auto rank = [&](const WsAbstractNode& node) {
        // Pairs compare by their first value, then by the second. A shown "Organ Bass" at (0,
        // true) loses to a shown "Organ" at (0, false) but wins over a skipped "Organ" at (2,
        // false).
        return std::pair(node.disabled() ? 2 : isShown(node) ? 0 : 1, !isWholeName(node));
    };
    const auto find = [&](const auto& matches) {
        std::shared_ptr<WsAbstractNode> found;
        // Only a strictly better rank replaces a find, so among equals the one further up wins.
        // Nodes in skipped sets are left out, and those in closed sets count only if the search is
        // restricted to patches. The name is compared last, after the cheaper tests.
        for (const auto& node : nodes)
            if (node->parent() && !node->parent()->disabled() && (restrictsToPatches ? node->isPatch() : isShown(*node))
                && (!found || rank(*node) < rank(*found)) && matches(*node))
                found = node;
        return found;
    };
    // Zero unless the whole text is a number: "43A" gives 0, "06" gives 6.
    const int number = plain(text).toInt();  // patches count from 1
    // A skipped patch shows no number, and the number that it has stored may belong to another patch by now.
    const auto hasNumber = [&](const WsAbstractNode& node) {
        return node.isPatch() && !node.disabled() && static_cast<const WsPatch&>(node).patchNumber() == number;
    };
    const auto hasName = [&](const WsAbstractNode& node) {
        return plain(titleOf(node)).startsWith(plain(text), Qt::CaseInsensitive);
    };
    // In an opera, patches are called after the bars or numbers of the score, which are not those of the list. The
    // list's have no leading zero, so "06" only means "06 Storm".
    const auto isCalledSo = [&](const WsAbstractNode& node) {
        return plain(text).startsWith('0') ? hasName(node) : plain(titleOf(node)) == plain(text);
    };
    // The 43 of "43 Recitative", but not that of "43A": 0 if there is none.
    const auto numberInName = [&](const WsAbstractNode& node) {
        // The \d in the lookahead matters: without it, "43A" would match with its 4 alone.
        static const QRegularExpression wholeNumber(R"(^\d+(?![\p{L}\d]))");
        return wholeNumber.match(plain(titleOf(node))).captured().toInt();
    };
    std::shared_ptr<WsAbstractNode> found;
    // A typed 43 first looks for a node called just "43", and only then for patch number 43.
    if (number > 0)
        found = find(isCalledSo);
    if (number > 0 && !found) {
        found = find(hasNumber);
        // If patch 12 is called "40 Aria", the titles carry numbers of their own, and "12 Duet" is
        // preferred to it. If patch 12 is called "Organ", it stays the find. Without a patch 12, a
        // title that begins with 12 will do.
        if (!found || titleOf(*found).front().isDigit())
            if (const auto cue = find([&](const auto& node) { return numberInName(node) == number; }))
                found = cue;
    }
    // Reached by words, and by numbers that nothing above has matched: a title only has to begin
    // with the text.
    if (!found)
        found = find(hasName);
    if (!found) {
        // On stage nobody types the number of a song's file, the emoji or the invisible sign that a name begins with.
        const QRegularExpression beginning(
            R"(^(\d+\b|[^\p{L}\p{N}])*)" + QRegularExpression::escape(withoutAccents(text)),
            QRegularExpression::CaseInsensitiveOption);
        found = find([&](const auto& node) { return withoutAccents(titleOf(node)).contains(beginning); });
    }
    m_quickSearchEnd.setRemainingTime(2000);  // a second Return must not rename the patch
    if (found) {
        // Acts like a click on the row: the selected node becomes the current one.
        selectItemsByExtendingSelection({found}, false);
        return;
    }
    showBriefly(*m_outlineView->window(), tr("“%1” was not found.").arg(text), std::chrono::seconds(3));
}

// ---- Commands ------------------------------------------------------------------------------------------------------

bool WsPatchListController::validate(const QString& command, QAction&)
{
    // Tells whether a command can be used now. One that is neither known to need a selection nor
    // listed in the table below is disabled.
    if (!m_document)
        return false;
    const auto selected = selectedNodes();
    const auto any = [&](auto condition) { return std::ranges::any_of(selected, condition); };
    const auto anySet = [&](bool isExpanded) {
        // One set in the wanted state is enough, so with an open and a closed set selected both
        // expand and collapse are offered.
        return any([=](const auto& node) { return node->isSet() && !node->disabled() && node->expanded() == isExpanded; });
    };
    const auto always = [] { return true; };
    // A menu that was opened with the keyboard takes the focus from the list.
    const auto hasKeyboard = [&] {
        const auto* focus = QApplication::focusWidget();
        return m_outlineView->hasKeyboard() || qobject_cast<const QMenuBar*>(focus) || qobject_cast<const QMenu*>(focus);
    };
    // Also true if nothing is selected. Therefore newPatchFromSelection asks for at least two
    // nodes as well.
    const auto areAllPatches = [&] { return std::ranges::all_of(selected, &WsAbstractNode::isPatch); };
    const auto canBeTaken = [&] { return !selected.isEmpty() && !isTheConcertSelected(); };
    const auto canPaste = [&](bool asAliases) {
        const auto* data = QGuiApplication::clipboard()->mimeData();
        const auto* mixer = mixerViewController();
        // Nodes on the clipboard enable both kinds of paste; only for channels does the mixer
        // distinguish aliases.
        return hasKeyboard()
            && ((data && data->hasFormat(pasteboardType::nodes)) || (mixer && mixer->canPasteChannelsAsAliases(asAliases)));
    };

    // Duplicate also works while the library has the keyboard; Cut, Copy and Delete do not.
    const auto* library = browserController() ? browserController()->browser() : nullptr;
    // Asks for the widget that has the focus inside the library, because the library itself need
    // not be the one that has it.
    const bool isFromLibrary = command == "duplicate" && library && library->isAncestorOf(QApplication::focusWidget());
    // Answered before the table, which therefore does not list these commands.
    if (Commands::needsSelection(command))
        return canBeTaken() && (isFromLibrary || hasKeyboard());
    // The conditions are functions, so only that of the requested command is evaluated. They refer
    // to local variables and must not outlive this call.
    const struct {
        const char* command;
        std::function<bool()> isEnabled;
    } commands[] {
        {"expand", [&] { return anySet(false); }},
        {"collapse", [&] { return anySet(true); }},
        {"disableSelection", [&] { return any([](const auto& node) { return !node->isConcert() && !node->disabled(); }); }},
        {"enableSelection", [&] { return any(&WsAbstractNode::disabled); }},
        {"addSetFromSelection", areAllPatches},
        {"newPatchFromSelection", [&] { return selected.size() >= 2 && areAllPatches(); }},
        {"selectAll", hasKeyboard},
        {"paste", [&] { return canPaste(false); }},
        {"pasteAsAlias", [&] { return canPaste(true); }},
        {"moveAgain", [&] { return canBeTaken() && m_moveAgainPlace.folder; }},
        {"renumberProgramChanges", [&] { return m_document->concert()->patchCount() > 0; }},
        {"addPatch", always},
        {"addPatchWithChannelStrip", always},
        {"addSet", always},
    };
    const auto found = std::ranges::find_if(commands, [&](const auto& entry) { return command == entry.command; });
    return found != std::end(commands) && found->isEnabled();
}
