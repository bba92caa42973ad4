/*
 * Connects the widgets of the loop browser with the shared search engine and the preview of loops.
 * Keyword buttons, columns and the search field each start a search of their own kind, whose loops
 * go to m_view.results; updateSEInterface() then refreshes the count and the mark of the playing
 * loop. The notification before a library change stores the selection, and the one after it
 * restores it. Member flags, set for the length of a scope, keep nested calls from searching too
 * early, clearing the search text or reacting to changes that the browser makes itself.
 */
#include "pelionloopbrowser/Browser/BasicLoopBrowserController.h"

#include <QAction>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QScopedValueRollback>
#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "pelionloopbrowser/Browser/DfProBrowser.h"
#include "pelionloopbrowser/Browser/DfProSETableView.h"
#include "pelionloopbrowser/Browser/KeywordMenu.h"
#include "pelionloopbrowser/Browser/LoopBrowserView.h"
#include "pelionloopbrowser/Browser/LoopKeywordMatrix.h"
#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/LBResourceProvider.h"
#include "pelionloopbrowser/Library/AddLoops.h"
#include "pelionloopbrowser/Library/SharedSearchEngine.h"
#include "pelionloopbrowser/LoopBrowserNotifications.h"
#include "pelionloopbrowser/Packs/DfVelvoManager.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/Alert.h"

namespace {

const auto localized = &LBResourceProvider::localizedString;

LBPreferences& preferences() { return LBPreferences::sharedPreferences(); }

}  // namespace

BasicLoopBrowserController::BasicLoopBrowserController(LoopBrowserView& view) : m_view(view) {}

BasicLoopBrowserController::~BasicLoopBrowserController() = default;

void BasicLoopBrowserController::setupSearchEngineController()
{
    setupTable();
    setupDropping();
    setupKeywords();
    setupSearchField();
    setupObservers();
    // Comes last, as it reads the buttons that setupKeywords() has filled and can start a search
    // that shows its loops in the table.
    filterChanged();
}

void BasicLoopBrowserController::showNoLoopsInstalledWarning()
{
    if (sharedSEWrapper().totalNumberOfLoops() == 0)
        Alert(Alert::Warning, localized("No Korvan Loops found"),
            localized("There are no Korvan Loops installed on your System. Please reinstall the Korvan Loop Package"))
            .runModal();
}

void BasicLoopBrowserController::setupDropping()
{
    m_view.setDroppingEnabled(true);
    m_view.addSingleLoops = [this](const auto& paths) { importLoops(paths, false); };
    m_view.addDirectories = [this](
                                const auto& paths) { looplibrary::searchEngineAddDirectories(paths, m_view.window()); };
    // The browser's own loops cannot be dropped on it.
    connect(m_view.table, &DfProSETableView::dragStarted, this, [this] { m_view.setDroppingEnabled(false); });
    connect(m_view.table, &DfProSETableView::dragEnded, this, [this] { m_view.setDroppingEnabled(true); });
}

void BasicLoopBrowserController::setupKeywords()
{
    auto& matrix = *m_view.matrix;
    matrix.pressed = [this](auto& button) { sEngineSearchAction(&button); };
    matrix.keywordMenuWanted = [this](auto& button, const QPoint& position) { showKeywordMenu(button, position); };
    // With 40 stored keywords and 30 buttons, the new order of the buttons is followed by the
    // stored keywords from index 30 on.
    connect(&matrix, &DfDragMatrix::reordered, this, [this] {
        // The stored list can be longer than there are buttons.
        saveCustomKeywords(m_view.matrix->keywords() + customKeywords().mid(m_view.matrix->buttons().size()));
    });
    fillKeywordButtons();

    // Set before loadColumnZero(), so that the first load finds it. The rows of the second and
    // third column depend on what is selected in the columns before them.
    m_view.browser->createRows = [this](int column) {
        return column == 0 ? categories() : column == 1 ? keywordsOfCategory() : keywordsOfResult();
    };
    m_view.browser->titleForColumn = [](int) { return QString(); };
    connect(m_view.browser, &DfBrowserControl::clicked, this, &BasicLoopBrowserController::sEngineBrowserClicked);
    m_view.browser->loadColumnZero();
    const QString columns[] = {tr("Categories"), tr("Keywords"), tr("Keywords that occur with it")};
    for (int column = 0; column < DfProBrowser::columns; ++column)
        m_view.browser->matrixInColumn(column)->setAccessibleName(columns[column]);

    m_view.scale->setCurrentIndex(0);
    // QComboBox sends activated() for choices of the user, not for setCurrentIndex(), so the line
    // above starts no search.
    connect(m_view.scale, &QComboBox::activated, this, &BasicLoopBrowserController::filterPopUpAction);
}

void BasicLoopBrowserController::setupSearchField()
{
    auto* field = m_view.searchField;
    connect(field, &QLineEdit::returnPressed, this, [this, field] {
        searchTextFieldAction();
        if (!field->text().isEmpty())
            m_view.table->setFocus();
    });
    // Typing does not search until Return is pressed, but emptying the field acts at once. Changes
    // made in code do not send textEdited(), so sEngineSearchAction() can clear the field without
    // starting another search.
    connect(field, &QLineEdit::textEdited, this, [this](const QString& text) {
        if (text.isEmpty())
            searchTextFieldAction();
    });
}

void BasicLoopBrowserController::setupObservers()
{
    auto& center = NotificationCenter::defaultCenter();
    m_observations.push_back(
        center.addObserver(loopbrowser::loopLibraryWillChange, [this](const auto&) { loopLibraryWillChange(); }));
    m_observations.push_back(
        center.addObserver(loopbrowser::loopLibraryChanged, [this](const auto&) { loopLibraryChanged(); }));
    m_observations.push_back(
        center.addObserver(loopbrowser::resetKeywordButtons, [this](const auto&) { resetKeywordButtons(); }));
    for (const auto name : {loopbrowser::signatureChanged, loopbrowser::globalKeyChanged})
        m_observations.push_back(center.addObserver(name, [this](const auto&) {
            // The engine has to get the new signature and key first, as the columns are then
            // filled from its keywords.
            filterChanged();
            m_view.browser->loadColumnZero();
        }));
}

void BasicLoopBrowserController::updateSEInterface()
{
    const int count = m_view.results.rowCount();
    m_view.itemCount->setText(localized(count == 1 ? "%i item" : "%i items").replace("%i", QString::number(count)));
    m_view.results.setPlayingPath(getPreListenAudioFile());
    m_view.matrix->updateMoreButton();
}

// ---- Search by keyword buttons -------------------------------------------------------------------------------------

struct BasicLoopBrowserController::Choice {
    // At most one of these flags is set: a reset wins over "all", and "all" over favorites. A
    // default Choice removes the restriction to keywords and favorites, while the text, scale and
    // key still apply.
    bool isReset = false;
    bool wantsAll = false;
    bool wantsFavorites = false;
    DfSearchEngineWrapper::Keywords keywords;
};

void BasicLoopBrowserController::sEngineSearchAction(const JxButtonCell* sender)
{
    stopPrelistening();
    const auto choice = takeChoice(sender);
    auto& matrix = *m_view.matrix;
    // Undoes what enableKeywordsOfResult() disabled after the former search, as those keywords may
    // match again. Buttons without a tag stay disabled, because the current filters do not offer
    // their keyword.
    for (auto* button : matrix.keywordButtons())
        button->setEnabled(button->tag != LoopKeywordMatrix::noTag);
    // Has to happen before setSearchParameters(), which uses the text of this field as a name
    // filter. Callers that combine text and keywords set the flag to false for the length of their
    // call.
    if (m_clearsSearchField)
        m_view.searchField->clear();
    setSearchParameters(choice);

    auto& engine = sharedSEWrapper();
    auto found = choice.wantsAll ? engine.infoForNoFilters() : engine.doSearch();
    enableKeywordsOfResult(choice, found);
    // After enableKeywordsOfResult(), which can switch buttons off.
    matrix.reset().setEnabled(!matrix.onButtons().empty());
    m_view.table->clearSelection();
    // A reset leaves the table empty instead of listing what the unrestricted search has found.
    m_view.results.setSearchResults(choice.isReset ? DfSearchEngineWrapper::Results() : std::move(found));
    updateSEInterface();
}

// Reads the selected keywords, and switches off buttons that cannot be combined with the one that was pressed.
BasicLoopBrowserController::Choice BasicLoopBrowserController::takeChoice(const JxButtonCell* sender)
{
    auto& matrix = *m_view.matrix;
    Choice choice;
    choice.isReset = matrix.reset().isOn();
    // "All" counts just when it is the button that was pressed. If a keyword is pressed while
    // "all" is on, this is false and the loop below switches "all" off; if "all" is pressed, the
    // loop switches off the others. A call without a sender therefore drops "all", too.
    choice.wantsAll = !choice.isReset && sender == &matrix.all() && matrix.all().isOn();
    choice.wantsFavorites = !choice.isReset && !choice.wantsAll && matrix.favorites().isOn();
    for (auto* button : matrix.onButtons()) {
        const bool isAll = button == &matrix.all();
        if (choice.isReset || choice.wantsAll != isAll)
            button->setOn(false);
        else if (!isAll && button != &matrix.favorites())
            choice.keywords.push_back(LoopKeywordMatrix::keywordOf(*button));
    }
    return choice;
}

void BasicLoopBrowserController::setSearchParameters(const Choice& choice)
{
    auto& engine = sharedSEWrapper();
    // The engine is shared, so values of an earlier search are overwritten here even when the
    // choice is empty. Only the favorite paths are left alone while the search does not use them.
    engine.setSearchSignature(signature());
    engine.setSearchNameFilter(m_view.searchField->text().toStdString());
    engine.setSearchKeyType(m_view.scale->currentData().toInt());
    engine.setSearchKeywordArray(choice.keywords);
    // -1 stands for no restriction to a key.
    engine.setProjectKey(preferences().isLoopSearchKeyLimited() ? getGlobalKey() : -1);
    if (choice.wantsFavorites)
        engine.setFavoritePaths(enginePaths(preferences().favoritePaths()));
    engine.setSearchForFavorites(choice.wantsFavorites);
}

// Leaves only those buttons enabled that narrow the search further.
void BasicLoopBrowserController::enableKeywordsOfResult(
    const Choice& choice, const DfSearchEngineWrapper::Results& loops)
{
    auto& engine = sharedSEWrapper();
    const auto favorites = enginePaths(preferences().favoritePaths());
    bool hasFavorites = false;
    if (!choice.keywords.empty() || choice.wantsFavorites) {
        // These are the loops by keyword of the search that has just run, so doSearch() must come
        // first. If "Drums" is on and none of its loops is "Acoustic", the button "Acoustic" is
        // disabled.
        const auto& found = engine.realKeywordResults();
        for (auto* button : m_view.matrix->keywordButtons()) {
            if (found.contains(LoopKeywordMatrix::keywordOf(*button).keyword()))
                continue;
            button->setEnabled(false);
            // takeChoice() reads the buttons that are on, whether enabled or not, so a disabled
            // one must not stay on.
            button->setOn(false);
        }
        const std::unordered_set<std::string> paths(favorites.begin(), favorites.end());
        const auto isFavorite = [&](const auto& loop) { return paths.contains(loop.filename()); };
        hasFavorites = !paths.empty() && std::ranges::any_of(loops, isFavorite);
    } else {
        // Without keywords or favorites in the search, the engine itself is asked whether a
        // favorite matches.
        hasFavorites = !favorites.empty() && engine.anyResultsForPaths(favorites);
    }
    auto& button = m_view.matrix->favorites();
    button.setEnabled(hasFavorites);
    button.setOn(hasFavorites && choice.wantsFavorites);
}

void BasicLoopBrowserController::filterChanged()
{
    auto& engine = sharedSEWrapper();
    // An empty choice, so that the engine offers the keywords for the present text, scale, key and
    // signature, and not just those that go with the keywords selected before.
    setSearchParameters({});
    std::unordered_map<std::string, int> numbers;
    for (const auto& keyword : engine.localizedKeywordsForFilters())
        numbers.emplace(keyword.keyword(), keyword.searchKeyIndexNumber());
    auto& matrix = *m_view.matrix;
    for (auto* button : matrix.keywordButtons()) {
        const auto found = numbers.find(LoopKeywordMatrix::keywordOf(*button).keyword());
        // The tag is the engine's number for the keyword, which showAddedLoop() compares with the
        // numbers of a loop. It can change with the filters, so it is assigned anew each time.
        button->tag = found == numbers.end() ? LoopKeywordMatrix::noTag : found->second;
        button->setEnabled(button->tag != LoopKeywordMatrix::noTag);
        // A button whose keyword is no longer offered is switched off, and the search below uses
        // those that remain.
        button->setOn(button->isOn() && button->isEnabled());
    }
    matrix.reset().setOn(false);
    matrix.all().setOn(false);
    // reloadLibrary() turns this off, as the selection is restored later and searched then.
    if (m_searchesOnFilterChange)
        sEngineSearchAction();
}

void BasicLoopBrowserController::filterPopUpAction()
{
    filterChanged();
    auto& browser = *m_view.browser;
    // For the buttons, filterChanged() has done the work. In the columns view there is something
    // to refresh only once the third column is shown.
    if (selectedSEView() != LoopSearchView::Columns || browser.columnCount() <= 2)
        return;
    browser.reloadColumn(2);
    // keywordsOfResult() puts the keyword chosen in the second column into row 0 if it is among
    // the results, so this selects it again.
    browser.selectRow(0, 2);
    sEngineBrowserClicked();
}

// ---- Search by text ------------------------------------------------------------------------------------------------

void BasicLoopBrowserController::searchTextFieldAction()
{
    auto& matrix = *m_view.matrix;
    // With keywords selected, the text narrows their search as a name filter. Without them, or
    // with "all" on, the engine searches by the text alone.
    const bool hasKeywords = selectedSEView() == LoopSearchView::Columns
        ? m_view.browser->columnCount() > 2
        : !matrix.onButtons().empty() && !matrix.all().isOn();
    if (hasKeywords) {
        // Otherwise the search would clear the field before its text is read.
        const QScopedValueRollback guard(m_clearsSearchField, false);
        filterPopUpAction();
    } else {
        matrix.all().setOn(false);
        stopPrelistening();
        m_view.results.setSearchResults(
            sharedSEWrapper().infoForSearchString(m_view.searchField->text().toStdString()));
        updateSEInterface();
    }
    selectRow(m_view.results.rowCount() > 0 ? 0 : -1);
}

// ---- Columns of keywords -------------------------------------------------------------------------------------------

namespace {

// As the search interface numbers them.
enum Category { NoCategory = 0, Instruments = 1, InstrumentSubTypes = 2, Genres = 3, Moods = 4, FavoritesCategory = 5 };

std::shared_ptr<JxBrowserCell> row(const QString& title, const QVariant& object, const char* toolTip, bool isLeaf)
{
    auto cell = std::make_shared<JxBrowserCell>(title);
    // The title is localized and may end with a count, so other methods read the choice from this
    // object.
    cell->representedObject = object;
    cell->toolTip = localized(toolTip);
    cell->isLeaf = isLeaf;
    return cell;
}

void sortByTitle(DfBrowserControl::Rows& rows)
{
    std::ranges::sort(rows, {}, [](const auto& row) { return row->title; });
}

// The selection in a column: the number of a category, or a keyword.
QVariant chosenIn(const DfBrowserControl& browser, int column)
{
    // Without a selection, the empty QVariant becomes 0 through toInt(), which is NoCategory, and
    // an empty text through toString().
    const auto rows = browser.selectedRows(column);
    return rows.empty() ? QVariant() : rows.front()->representedObject;
}

}  // namespace

DfBrowserControl::Rows BasicLoopBrowserController::categories() const
{
    static constexpr struct {
        Category category;
        const char* title;
    } categories[] = {{NoCategory, "All"}, {Instruments, "By Instruments"}, {Genres, "By Genres"}, {Moods, "By Moods"},
        {FavoritesCategory, "Favorites"}};
    DfBrowserControl::Rows rows;
    for (const auto& [category, title] : categories)
        rows.push_back(row(
            localized(title), category, "Select whether to display keywords for instruments, genre, or mood.", false));
    sortByTitle(rows);
    return rows;
}

DfBrowserControl::Rows BasicLoopBrowserController::keywordsOfCategory() const
{
    auto& engine = sharedSEWrapper();
    const int category = chosenIn(*m_view.browser, 0).toInt();
    // The paths are handed over before the engine is asked for the keywords of this category.
    if (category == FavoritesCategory)
        engine.setFavoritePaths(enginePaths(preferences().favoritePaths()));
    auto keywords = engine.localizedKeywordsForCategory(category);
    // Sub-types have no row of their own in the first column, so they are listed with the
    // instruments.
    if (category == Instruments)
        std::ranges::move(engine.localizedKeywordsForCategory(InstrumentSubTypes), std::back_inserter(keywords));
    DfBrowserControl::Rows rows;
    std::unordered_set<DfLocalizedKeyword> known;
    for (const auto& keyword : keywords)
        if (known.insert(keyword).second)  // group keywords are in both lists
            rows.push_back(row(QString::fromStdString(keyword.localizedKeyword()),
                QString::fromStdString(keyword.keyword()), "Select a keyword category.", false));
    sortByTitle(rows);
    return rows;
}

DfBrowserControl::Rows BasicLoopBrowserController::keywordsOfResult()
{
    auto& engine = sharedSEWrapper();
    const auto chosen = chosenIn(*m_view.browser, 1).toString();
    // The rows of the third column are the keywords of the loops found, so filling it runs a
    // search for the selection in the first two. This also replaces the loops in the table.
    Choice choice;
    choice.wantsFavorites = chosenIn(*m_view.browser, 0).toInt() == FavoritesCategory;
    if (!chosen.isEmpty())
        choice.keywords = engine.localizedKeywordsForRealKeywords({chosen.toStdString()});
    if (m_clearsSearchField)
        m_view.searchField->clear();
    setSearchParameters(choice);
    m_view.results.setSearchResults(engine.doSearch());

    // Kept for sEngineBrowserClicked(), which looks up the loops of the selected keywords here
    // instead of searching again.
    m_loopsOfKeywords = engine.realKeywordResults();
    DfBrowserControl::Rows rows;
    for (const auto& keyword : engine.localizedKeywordsForRealKeywords(engine.sortedKeywordsFromResult())) {
        const auto found = m_loopsOfKeywords.find(keyword.keyword());
        const auto count = found == m_loopsOfKeywords.end() ? 0 : found->second.size();
        // A title such as "Drums (12)", where 12 is the number of loops found with that keyword.
        rows.push_back(row(QString("%1 (%2)").arg(QString::fromStdString(keyword.localizedKeyword())).arg(count),
            QString::fromStdString(keyword.keyword()), "Select keywords.", true));
    }
    sortByTitle(rows);
    // Moves the chosen keyword to the top and keeps the others sorted. filterPopUpAction() relies
    // on this place.
    std::ranges::stable_partition(rows, [&](const auto& row) { return row->representedObject.toString() == chosen; });
    return rows;
}

void BasicLoopBrowserController::sEngineBrowserClicked()
{
    stopPrelistening();
    DfSearchEngineWrapper::Results found;
    // With the selection in another column, no loops are collected and the table is emptied.
    if (m_view.browser->selectedColumn() == 2) {
        std::unordered_set<DfSearchEngineResultItem> known;
        for (const auto& keyword : m_view.browser->selectedRows(2)) {
            const auto ofKeyword = m_loopsOfKeywords.find(keyword->representedObject.toString().toStdString());
            if (ofKeyword == m_loopsOfKeywords.end())
                continue;
            for (const auto& loop : ofKeyword->second)
                if (known.insert(loop).second)
                    found.push_back(loop);
        }
    }
    m_view.table->clearSelection();
    m_view.results.setSearchResults(std::move(found));
    updateSEInterface();
}

// ---- The user's own keywords ---------------------------------------------------------------------------------------

QStringList BasicLoopBrowserController::customKeywords() const
{
    // Layout 0 has a list of its own; other layouts use the second one. saveCustomKeywords() must
    // make the same choice.
    return selectedButtonLayout() == 0 ? preferences().customKeywords() : preferences().customKeywords2();
}

void BasicLoopBrowserController::saveCustomKeywords(const QStringList& keywords)
{
    if (selectedButtonLayout() == 0)
        preferences().setCustomKeywords(keywords);
    else
        preferences().setCustomKeywords2(keywords);
}

void BasicLoopBrowserController::fillKeywordButtons()
{
    std::vector<std::string> keywords;
    for (const auto& keyword : customKeywords())
        keywords.push_back(keyword.toStdString());
    m_view.matrix->setKeywords(sharedSEWrapper().localizedKeywordsForRealKeywords(keywords));
}

void BasicLoopBrowserController::resetKeywordButtons()
{
    fillKeywordButtons();
    // Acts as if the reset button had been pressed: takeChoice() sees it on, switches the buttons
    // off and drops their keywords.
    m_view.matrix->reset().setOn(true);
    sEngineSearchAction();
}

void BasicLoopBrowserController::showKeywordMenu(JxMovableButtonCell& button, const QPoint& position)
{
    customButtonMenu(m_view.matrix, [this, &button](const auto& keyword) {
        changeButtonKeyword(button, keyword);
    })->popup(position);
}

void BasicLoopBrowserController::changeButtonKeyword(JxMovableButtonCell& button, const DfLocalizedKeyword& keyword)
{
    LoopKeywordMatrix::setKeyword(button, keyword);
    auto keywords = customKeywords();
    const auto& buttons = m_view.matrix->buttons();
    // The button is found by its address. Its place is also that of its keyword in the stored
    // list, because fillKeywordButtons() and reordering use the same order.
    const auto place =
        std::ranges::find(buttons, &button, &std::shared_ptr<JxMovableButtonCell>::get) - buttons.begin();
    // A button beyond the end of the stored list has no entry to replace.
    if (place < keywords.size())
        keywords[place] = QString::fromStdString(keyword.keyword());
    saveCustomKeywords(keywords);
    sEngineSearchAction(&button);
}

// ---- The table -----------------------------------------------------------------------------------------------------

void BasicLoopBrowserController::setupTable()
{
    auto& table = *m_view.table;
    m_view.results.setFavoritePaths(preferences().favoritePaths());
    connect(&m_view.results, &LoopResults::favoriteChanged, this, &BasicLoopBrowserController::favoriteChanged);
    // A click on another row arrives twice: first as a change of the current row, when the mouse
    // is pressed, and then as clicked(). The two handlers work together through m_lastClickedPath.
    connect(&table, &QTableView::clicked, this, [this](const QModelIndex& index) { sEngineTableClicked(index.row()); });
    // The table must have its model by now, since QTableView::setModel() creates a new selection
    // model, to which this connection would not apply.
    connect(table.selectionModel(), &QItemSelectionModel::currentRowChanged, this,
        [this](const QModelIndex& row) { tableViewSelectionDidChange(row.row()); });
    table.doKeyCommand = [this] { togglePrelistenOfSelectedRow(); };

    auto* reindex = new QAction(localized("Reindex Korvan Loops User Library"), &table);
    connect(reindex, &QAction::triggered, this, [this] { looplibrary::searchEngineReIndexAll(m_view.window()); });
    table.addAction(reindex);
    table.setContextMenuPolicy(Qt::ActionsContextMenu);
    connect(&table, &DfProSETableView::deletePressed, this,
        [this](int row) { looplibrary::removeLoop(m_view.results.path(row), m_view.window()); });
}

// Clicking the playing loop stops it. If another loop was playing, selecting this one has already started it.
void BasicLoopBrowserController::sEngineTableClicked(int row)
{
    // If A is playing and B is clicked, tableViewSelectionDidChange() has already switched to B.
    // As m_lastClickedPath is still A, B plays on; the next click on B finds both equal and stops
    // it.
    const auto path = m_view.results.path(row);
    const auto playing = getPreListenAudioFile();
    if (playing.isEmpty()) {
        if (const auto playable = playablePath(row); !playable.isEmpty())
            preListenAudioFile(playable);
    } else if (playing == path && path == m_lastClickedPath) {
        stopPrelistening();
    }
    m_lastClickedPath = path;
    updateSEInterface();
}

void BasicLoopBrowserController::tableViewSelectionDidChange(int row)
{
    // An invalid index has the row -1, which results.loop() must not get.
    if (row < 0)
        return;
    // A mouse press is followed by a click, which reports a missing loop itself.
    const bool isClick = QGuiApplication::mouseButtons() & Qt::LeftButton;
    const bool isSilent = isClick || m_isSelectingRow;
    const auto& loop = m_view.results.loop(row);
    // For a missing file, a silent change passes an empty path and avoids playablePath(), which
    // would also queue an alert.
    const auto path = isSilent && !LoopResults::isFileThere(loop) ? QString() : playablePath(row);
    // A mouse press leaves this to sEngineTableClicked(), which still needs the former loop. After
    // a move by keyboard the new loop counts as clicked, so a single click stops it.
    if (!isClick)
        m_lastClickedPath = path;
    preListenAudioFile(path, Prelisten::OnlyIfPlaying);
    updateSEInterface();
}

void BasicLoopBrowserController::selectRow(int row)
{
    // The change of the current row is reported within this scope. The flag keeps a missing file
    // from raising an alert for a selection made in code.
    const QScopedValueRollback guard(m_isSelectingRow, true);
    m_view.table->selectRowAndShow(row);
}

void BasicLoopBrowserController::togglePrelistenOfSelectedRow()
{
    const int row = m_view.table->selectedRow();
    preListenAudioFile(row < 0 ? QString() : playablePath(row), Prelisten::OrStop);
    updateSEInterface();
}

QString BasicLoopBrowserController::playablePath(int row)
{
    // The queued call below copies just the flag, as this reference may no longer be valid when it
    // runs.
    const auto& loop = m_view.results.loop(row);
    if (LoopResults::isFileThere(loop))
        return m_view.results.path(row);
    // Queued, as the result can replace the rows of the table that has sent this.
    QMetaObject::invokeMethod(
        this, [this, isWebLoop = loop.isWebLoop()] { showMissingLoopAlert(isWebLoop); }, Qt::QueuedConnection);
    return {};
}

void BasicLoopBrowserController::showMissingLoopAlert(bool isWebLoop)
{
    Alert alert(Alert::Informational, localized(isWebLoop ? "Loop available on internet" : "Can't Find Loop"),
        localized("Pelion couldn't find the selected loop in the indexed location. Do you want to continue, or reindex "
                  "your loops? If you have loops located on an external drive, make sure the drive is connected and "
                  "click Continue to use the loops."));
    // Escape presses the first button, as there is no second one.
    alert.setButtons(localized("Continue"), {}, localized(isWebLoop ? "Goto Web Velvos" : "Reindex Loops"));
    // runModal() processes events, during which the browser can be deleted, so this is checked
    // before members are used again.
    const QPointer browser = this;
    if (alert.runModal() != Alert::Other || isWebLoop || !browser)
        return;
    // Clears the selected keywords and the table before the loops are indexed anew.
    m_view.matrix->reset().setOn(true);
    sEngineSearchAction();
    looplibrary::searchEngineReIndexAll(m_view.window());
}

// Selects the loop's keywords, and searches all packs, so that the loop is found.
void BasicLoopBrowserController::showAddedLoop(const QString& path)
{
    {
        // Enabling the packs can announce library changes. Handling them would store and restore
        // the old selection, which is replaced below anyway.
        const QScopedValueRollback guard(m_ignoresLibraryChanges, true);
        DfVelvoManager::sharedVelvoManager().setAllLibrariesEnabled();
    }
    filterChanged();
    const auto keywords = sharedSEWrapper().searchKeyNumbersForPath(enginePath(path));
    // Uses the tags that filterChanged() has just assigned, as the engine's numbers are valid for
    // its current keywords.
    for (auto* button : m_view.matrix->keywordButtons())
        button->setOn(button->isEnabled() && keywords.contains(button->tag));
    sEngineSearchAction();
    // The search above has to fill the results first, as the row is looked up in them.
    selectRow(m_view.results.rowOfPath(path));
}

void BasicLoopBrowserController::startImportSheetForCreatedLoop(const QString& path, bool movesFile)
{
    importLoops({path}, movesFile);
}

void BasicLoopBrowserController::importLoops(const QStringList& paths, bool movesFiles)
{
    // Holds a QPointer, so a call after the browser's end does nothing.
    const auto show = [browser = QPointer(this)](const QString& added) {
        if (browser)
            browser->showAddedLoop(added);
    };
    looplibrary::addLoops(paths, movesFiles, m_view.window(), show);
}

void BasicLoopBrowserController::favoriteChanged(const QString& path, bool isFavorite)
{
    auto paths = preferences().favoritePaths();
    // Removed first in either case, so that a path is not stored twice. A loop that is marked
    // again moves to the end.
    paths.removeAll(path);
    if (isFavorite)
        paths.append(path);
    preferences().setFavoritePaths(paths);
    if (selectedSEView() != LoopSearchView::Buttons)
        return;
    auto& button = m_view.matrix->favorites();
    // The button can be used while at least one favorite passes the current filters.
    button.setEnabled(!paths.isEmpty() && sharedSEWrapper().anyResultsForPaths(enginePaths(paths)));
    // As long as favorites remain, the table is left as it is, and a loop that has just lost its
    // mark stays visible until the next search.
    if (button.isEnabled() || !button.isOn())
        return;
    button.setOn(false);
    sEngineSearchAction();
}

// ---- Other views, other libraries ----------------------------------------------------------------------------------

void BasicLoopBrowserController::searchEngineViewSwitched(LoopSearchView formerView, int formerLayout)
{
    m_view.searchField->clear();
    if (selectedSEView() != formerView) {
        searchEngineClosed();
        m_view.browser->loadColumnZero();
        // Do this even if the buttons are hidden now: active ones would restrict later searches.
        m_view.matrix->reset().setOn(true);
        sEngineSearchAction();
    }
    if (selectedButtonLayout() != formerLayout) {
        // Fills the buttons with the keywords of the new layout. filterChanged() must follow, to
        // give these keywords their tags and disable those that are not offered.
        resetKeywordButtons();
        filterChanged();
    }
}

void BasicLoopBrowserController::searchEngineClosed()
{
    m_view.matrix->abortMoveMode();
    stopPrelistening();
}

// Remembers the selection, to restore it when the library has changed.
void BasicLoopBrowserController::loopLibraryWillChange()
{
    if (m_ignoresLibraryChanges)
        return;
    auto& matrix = *m_view.matrix;
    // Keywords are remembered by name and not by tag, as reloading assigns new tags.
    m_formerKeywords.clear();
    for (auto* button : matrix.keywordButtons())
        if (button->isOn())
            m_formerKeywords.append(button->representedObject.toString());
    m_hadFavoritesOn = matrix.favorites().isOn();
    m_hadAllOn = matrix.all().isOn();
    m_formerSearchText = m_view.searchField->text();
    const auto& browser = *m_view.browser;
    for (int column = 0; column < DfProBrowser::columns; ++column) {
        m_formerRows[column].clear();
        // A column that is not shown is remembered as one without a selection.
        for (const auto& row : column < browser.columnCount() ? browser.selectedRows(column) : DfBrowserControl::Rows())
            m_formerRows[column].append(row->representedObject);
    }
    // Comes after everything has been stored, because it fills the buttons and columns anew.
    reloadLibrary();
}

void BasicLoopBrowserController::reloadLibrary()
{
    // Keeps filterChanged() from searching here; loopLibraryChanged() searches after it has
    // restored the selection.
    const QScopedValueRollback guard(m_searchesOnFilterChange, false);
    sharedSEWrapper().reloadKeywords();
    // The buttons are filled from the reloaded keywords, and filterChanged() then matches them
    // with the engine's numbers.
    fillKeywordButtons();
    filterChanged();
    m_view.browser->loadColumnZero();
    updateSEInterface();
}

void BasicLoopBrowserController::loopLibraryChanged()
{
    if (m_ignoresLibraryChanges)
        return;
    reloadLibrary();
    auto& matrix = *m_view.matrix;
    // reloadLibrary() has updated which buttons are enabled, so a keyword that the changed library
    // no longer offers is not selected again.
    for (auto* button : matrix.keywordButtons())
        button->setOn(button->isEnabled() && m_formerKeywords.contains(button->representedObject.toString()));
    matrix.favorites().setOn(m_hadFavoritesOn && matrix.favorites().isEnabled());
    matrix.all().setOn(m_hadAllOn);
    // setText() would move the cursor to the end, so an unchanged text is not set again.
    if (m_view.searchField->text() != m_formerSearchText)  // the user may be typing
        m_view.searchField->setText(m_formerSearchText);
    {
        // Restoring the second column can fill the third one through keywordsOfResult(), which
        // would clear the search text. The columns go from left to right, as each depends on the
        // selection before it.
        const QScopedValueRollback guard(m_clearsSearchField, false);
        for (int column = 0; column < DfProBrowser::columns; ++column)
            m_view.browser->selectObjects(m_formerRows[column], column);
    }
    // Repeats the search that fits the restored state: the columns if the third one is shown,
    // otherwise the text, which searchTextFieldAction() combines with selected buttons, and
    // otherwise the buttons alone.
    if (m_view.browser->columnCount() > 2) {
        sEngineBrowserClicked();
    } else if (!m_formerSearchText.isEmpty()) {
        searchTextFieldAction();
    } else {
        // "All" has to be passed as the sender, or takeChoice() would switch it off.
        sEngineSearchAction(m_hadAllOn ? &matrix.all() : nullptr);
    }
}
