/*
 * Runs the chooser around a catalog that exists only between show() and done(), so isShown()
 * simply asks whether there is one. The category table and the displays get bare pointers to it,
 * and of the two displays in the stacked layout only the visible one has it. A choice by the user
 * goes into the settings first. After a reload or a change of category the selection is looked up
 * again from the remembered path, because positions in the lists can shift. chooseTemplate() takes
 * what it needs from the catalog, closes the window, and reports the path from the event loop.
 */
#include "corvina/Source/Patchlist/Templates/WsFanshowWindowController.h"

#include <QAction>
#include <QBoxLayout>
#include <QEventLoopLocker>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QPushButton>
#include <QScreen>
#include <QStackedLayout>
#include <QTimer>
#include <QToolButton>

#include "corvina/Source/Controllers/Window/SpokenTexts.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowTableView.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowTemplateCatalog.h"
#include "corvina/Source/Patchlist/Templates/WsImageBrowserSubtitleView.h"
#include "corvina/Source/Patchlist/Templates/WsImageBrowserView.h"
#include "corvina/Source/Patchlist/Templates/WsImageFlowView.h"
#include "frameworks/Tessel/SegmentedControl.h"
#include "pelionpro/ui/CPnZoomSlider.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/values/GeometryText.h"
#include "platform/ui/Commands.h"

namespace {

constexpr const char* frameKey = "templatePickerFrame";
constexpr const char* viewKey = "templatePickerView";
constexpr const char* zoomKey = "templatePickerZoom";
constexpr const char* categoryKey = "selectedCategoryName";
constexpr const char* pathKey = "selectedTemplatePath";
constexpr int subtitleHeight = 57;
constexpr int titleHeight = 40;  // room for the window's own title bar
constexpr double usualZoom = 0.4;

UserSettings& settings() { return UserSettings::standard(); }

}  // namespace

// The widgets are created without a parent. The layouts hand them to the window when they are
// joined to its main layout, and the window then deletes them.
WsFanshowWindowController::WsFanshowWindowController()
    : m_categoryTable(new WsFanshowTableView),
      m_browserView(new WsImageBrowserView),
      m_subtitleView(new WsImageBrowserSubtitleView),
      m_flowView(new WsImageFlowView),
      m_contentView(new QStackedLayout),
      m_modeSelector(new SegmentedControl),
      m_zoomSlider(new CPnZoomSlider(Qt::Horizontal)),
      m_zoomControls(new QWidget),
      m_chooseButton(new QPushButton(tr("Choose")))
{
    setWindowTitle(tr("Open or Create a Concert"));
    setWindowModality(Qt::ApplicationModal);
    const QSize screen = QGuiApplication::primaryScreen()->availableSize();
    // Leaves space for the title bar on small screens: with 1024 x 600 available, the size becomes
    // 940 x 560.
    resize(QSize(940, 600).boundedTo(screen - QSize(0, titleHeight)));
    // Only the size of the remembered frame is used, since show() centres the window. A frame that
    // does not fit the primary screen, perhaps because it was saved on a larger one, is ignored.
    const auto frame = rectFromText(settings().value(frameKey).toString()).toRect();
    if (frame.height() > 1 && QGuiApplication::primaryScreen()->geometry().contains(frame))
        resize(frame.size());

    auto* grid = new QWidget;
    auto* gridLayout = new QVBoxLayout(grid);
    gridLayout->setContentsMargins({});
    gridLayout->setSpacing(0);
    gridLayout->addWidget(m_browserView);
    gridLayout->addWidget(m_subtitleView);
    m_subtitleView->setFixedHeight(subtitleHeight);
    // Grid and Flow are at once the page numbers here, the segment numbers of the selector and the
    // value stored under viewKey. Renumbering them would change what a stored setting means.
    m_contentView->insertWidget(Grid, grid);
    m_contentView->insertWidget(Flow, m_flowView);

    m_modeSelector->setAccessibleName(tr("View"));
    m_modeSelector->setSegmentCount(2);
    m_modeSelector->setTracking(SegmentedControl::Tracking::SelectOne);
    m_modeSelector->segment(Grid).setLabel(tr("Grid"));
    m_modeSelector->segment(Flow).setLabel(tr("Flow"));
    m_zoomSlider->setAccessibleName(tr("Zoom"));
    m_zoomSlider->setMaximumWidth(160);
    // Set before valueChanged() is connected below, so that the usual zoom does not overwrite the
    // remembered one.
    m_zoomSlider->setDoubleValue(usualZoom);
    auto* zoom = new QHBoxLayout(m_zoomControls);
    zoom->setContentsMargins({});
    const auto addZoomButton = [&](const QString& sign, const QString& name, auto slot) {
        auto* button = new QToolButton;
        button->setText(sign);
        button->setAccessibleName(name);
        button->setAutoRaise(true);
        connect(button, &QToolButton::clicked, this, slot);
        zoom->addWidget(button);
    };
    addZoomButton("−", tr("Smallest"), &WsFanshowWindowController::minZoom);
    zoom->addWidget(m_zoomSlider);
    addZoomButton("+", tr("Largest"), &WsFanshowWindowController::maxZoom);
    auto* openButton = new QPushButton(tr("Open an Existing Concert…"));
    openButton->setAutoDefault(true);  // Return presses it while it has the keys
    // Return that no other widget uses ends up in QDialog, which clicks the default button.
    m_chooseButton->setDefault(true);
    for (QWidget* part : std::initializer_list<QWidget*> {m_categoryTable, openButton, m_zoomSlider})
        part->setFocusPolicy(Qt::TabFocus);  // a click leaves the keys to the concerts

    auto* panes = new QHBoxLayout;
    panes->setSpacing(1);
    m_categoryTable->setFixedWidth(210);
    panes->addWidget(m_categoryTable);
    panes->addLayout(m_contentView, 1);
    auto* buttons = new QHBoxLayout;
    buttons->setContentsMargins(12, 8, 12, 10);
    buttons->addWidget(openButton);
    buttons->addStretch();
    buttons->addWidget(m_modeSelector);
    buttons->addWidget(m_zoomControls);
    buttons->addStretch();
    buttons->addWidget(m_chooseButton);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addLayout(panes, 1);
    layout->addLayout(buttons);

    connect(m_categoryTable, &WsFanshowTableView::selectionDidChange, this, &WsFanshowWindowController::selectCategory);
    connect(m_modeSelector, &SegmentedControl::clicked, this, &WsFanshowWindowController::changeView);
    connect(m_zoomSlider, &QSlider::valueChanged, this, &WsFanshowWindowController::adjustZoom);
    connect(m_chooseButton, &QPushButton::clicked, this, &WsFanshowWindowController::chooseTemplate);
    connect(openButton, &QPushButton::clicked, this, &WsFanshowWindowController::openExistingConcert);
    // Both displays report through the same two functions. The index of a double click is not
    // needed, as chooseTemplate() asks the visible display for its selection.
    for (WsTemplateDisplay* view :
        {static_cast<WsTemplateDisplay*>(m_browserView), static_cast<WsTemplateDisplay*>(m_flowView)}) {
        view->didSelectItem = [this](int index) { didSelect(index); };
        view->cellWasDoubleClicked = [this](int) { chooseTemplate(); };
    }
    // The only commands that work while this modal window is open.
    for (const auto& [command, keys] : {std::pair("terminate", "Ctrl+Q"), std::pair("showPreferences", "Ctrl+,")}) {
        auto* action = new QAction(this);
        action->setShortcut(QKeySequence(keys));
        Commands::connect(action, command);
        addAction(action);
    }
    // A missing setting would convert to 0, which is Grid. The test with isValid() makes Flow the
    // view for the first start.
    const auto mode = settings().value(viewKey);
    m_contentView->setCurrentIndex(mode.isValid() && mode.toInt() == Grid ? Grid : Flow);
    m_modeSelector->setSelectedSegment(m_contentView->currentIndex());
    m_zoomControls->setVisible(m_contentView->currentIndex() == Grid);
}

// Defined here because the header only declares WsFanshowTemplateCatalog, and unique_ptr needs the
// complete type to delete it.
WsFanshowWindowController::~WsFanshowWindowController() = default;

WsTemplateDisplay& WsFanshowWindowController::currentView() const
{
    if (m_contentView->currentIndex() == Grid)
        return *m_browserView;
    return *m_flowView;
}

// ---- Showing and closing -------------------------------------------------------------------------------------------

void WsFanshowWindowController::show(Offer offer)
{
    // If the window is already open, it only comes to the front: the offer is ignored and the
    // selection stays.
    if (!isShown()) {
        // The flow view must not animate while the first selection is being set up.
        m_flowView->setAnimates(false);
        m_catalog = std::make_unique<WsFanshowTemplateCatalog>();
        m_watcher = WsFSEventController::eventStreamControllerWithPathsLatencyDelegate(
            WsPreferences::buildSupportFolderListWithDocumentCreateUserFolder("Corvina Concerts", false, true), 0.5F,
            this);
        // Must come before showCategory(), which displays the category and the path that are
        // settled here.
        selectFirstCategory(offer);
        const auto zoom = settings().value(zoomKey);
        if (zoom.isValid() && zoom.toDouble() >= 0 && zoom.toDouble() <= 1)
            m_zoomSlider->setDoubleValue(zoom.toDouble());
        // Set explicitly, because a slider does not emit valueChanged() when it is given the value
        // it already has.
        m_browserView->setZoomValue(m_zoomSlider->doubleValue());
        showCategory();
        m_flowView->setAnimates(true);
        // The window's centre goes to the centre of the available area: for 1920 x 1080 and a
        // window of 940 x 600, (959, 539) - (469, 299) gives (490, 240).
        move(QGuiApplication::primaryScreen()->availableGeometry().center() - rect().center());
    }
    QDialog::show();
    raise();
    activateWindow();
    focusCurrentView();
}

void WsFanshowWindowController::selectFirstCategory(Offer offer)
{
    // Recent concerts win only if they are offered and there are some; otherwise the remembered
    // category is tried.
    const int recents = m_catalog->recentCategoryIndex();
    if (offer == Offer::RecentConcerts && !m_catalog->categories().at(recents).items.isEmpty()) {
        m_catalog->setSelectedIndex(recents);
        settings().remove(pathKey);  // selects the latest
        return;
    }
    // An unknown or missing name gives 0, the category with everything. The recent concerts are
    // replaced by it too, since here a template is to be selected.
    const int remembered = m_catalog->indexOfCategoryWithDisplayName(settings().value(categoryKey).toString());
    m_catalog->setSelectedIndex(remembered == recents ? 0 : remembered);
    // If the last choice was a recent concert, its path is forgotten, and the first item of the
    // category is selected instead. A path that is not found also leads to the first item, or to
    // null in an empty category.
    const auto item = m_catalog->templateAtIndex(m_catalog->indexOfItemAtPath(settings().value(pathKey).toString()));
    if (item && !item->isTemplate())
        settings().remove(pathKey);
}

// QDialog::accept() and reject() both end here. The views must let go of the catalog before it is
// destroyed, as they do not own it. From then on isShown() is false.
void WsFanshowWindowController::done(int result)
{
    settings().setValue(textOfRect(geometry()), frameKey);
    for (WsTemplateDisplay* view :
        {static_cast<WsTemplateDisplay*>(m_browserView), static_cast<WsTemplateDisplay*>(m_flowView)})
        view->setDataSource(nullptr);
    m_categoryTable->setDataSource(nullptr);
    m_watcher.reset();
    m_catalog.reset();
    QDialog::done(result);
}

void WsFanshowWindowController::fsPathsWereUpdated()
{
    if (!isShown())
        return;
    // The catalog keeps the category by its name, and showCategory() finds the item by its path,
    // so both survive when folders appear or vanish. If the path is gone, the first item is
    // selected.
    m_catalog->reloadData();
    showCategory();
}

void WsFanshowWindowController::updateRecentItems()
{
    if (!isShown())
        return;
    // The recent concerts are replaced at their old position, so the selected category index
    // remains right.
    m_catalog->updateRecents();
    showCategory();
}

// ---- Choosing ------------------------------------------------------------------------------------------------------

void WsFanshowWindowController::chooseTemplate()
{
    // This shared pointer keeps the item alive after accept() has destroyed the catalog. It is
    // null in an empty category, and then nothing happens.
    const auto item = isShown() ? m_catalog->templateAtIndex(currentView().selectedIndex()) : nullptr;
    if (!item || !didSelectTemplate)
        return;
    // Has to be read before accept(), while the catalog still exists.
    settings().setValue(m_catalog->categories().at(m_catalog->selectedIndex()).name, categoryKey);
    settings().setValue(item->path(), pathKey);
    // The program quits with its last window. It must not do so before the concert has opened.
    const auto keepsRunning = std::make_shared<QEventLoopLocker>();
    accept();
    // Runs once control is back in the event loop, with the window closed. The lambda holds the
    // locker, which is released when the lambda is destroyed after the call.
    QTimer::singleShot(0, this, [this, item, keepsRunning] { didSelectTemplate(item->path(), item->isTemplate()); });
}

void WsFanshowWindowController::openExistingConcert()
{
    if (didSelectTemplate)
        didSelectTemplate({}, false);
}

bool WsFanshowWindowController::allowSelection() const
{
    return isShown() && m_catalog->firstTemplateIndex() != WsFanshowTemplateCatalog::notFound;
}

void WsFanshowWindowController::selectCategory(int row)
{
    // Must precede the lines below: it removes and inserts a category, which would invalidate the
    // reference taken there. The row stays correct, since the recent concerts return to the same
    // position.
    m_catalog->updateRecents();  // the disk with a concert may have been plugged in meanwhile
    m_catalog->setSelectedIndex(row);
    const auto& category = m_catalog->categories().at(row);
    settings().setValue(category.name, categoryKey);
    showTemplates();  // a list of categories that is read again would be silent for screen readers
    // The category can change while the keys are with the concerts, through the up and down
    // arrows.
    if (!m_categoryTable->hasFocus())
        announce(tr("%1, %2 to choose from").arg(category.name, QString::number(category.items.size())));
}

void WsFanshowWindowController::showCategory()
{
    // Does not emit selectionDidChange(), so this cannot lead back into selectCategory().
    m_categoryTable->setDataSource(m_catalog.get());
    showTemplates();
}

// Selects the item that was chosen last.
void WsFanshowWindowController::showTemplates()
{
    // A new data source clears the selection of the grid, so the item has to be selected
    // afterwards.
    currentView().setDataSource(m_catalog.get());
    selectRememberedItem();
    m_chooseButton->setEnabled(allowSelection());
}

void WsFanshowWindowController::selectRememberedItem()
{
    // If the category lacks the remembered path, its first item is selected but the setting stays.
    // Back in the earlier category, the old choice is found again.
    currentView().setSelectedIndex(m_catalog->indexOfItemAtPath(settings().value(pathKey).toString()));
    updateSelection();
}

void WsFanshowWindowController::didSelect(int index)
{
    // Null when the selection was cleared (notFound); the remembered path is then kept.
    if (const auto item = m_catalog->templateAtIndex(index))
        settings().setValue(item->path(), pathKey);
    updateSelection();
}

void WsFanshowWindowController::updateSelection()
{
    // In an empty category both texts become empty, so that nothing of the previous item remains.
    const auto item = m_catalog->templateAtIndex(currentView().selectedIndex());
    m_subtitleView->setCurrentTitle(item ? item->imageTitle() : QString());
    m_subtitleView->setCurrentSubtitle(item ? item->imageSubtitle() : QString());
}

// ---- Views ---------------------------------------------------------------------------------------------------------

void WsFanshowWindowController::changeView(int mode)
{
    if (mode == m_contentView->currentIndex())
        return;
    // Read first, because clearing the data source also clears the selection. Both displays list
    // the same items, so item 3 of the grid is item 3 of the flow. After setCurrentIndex(),
    // currentView() is the other display.
    const int index = currentView().selectedIndex();
    currentView().setDataSource(nullptr);
    m_contentView->setCurrentIndex(mode);
    m_zoomControls->setVisible(mode == Grid);
    settings().setValue(mode, viewKey);
    if (!isShown())
        return;
    m_flowView->setAnimates(false);
    currentView().setDataSource(m_catalog.get());
    currentView().setSelectedIndex(index);
    updateSelection();
    m_flowView->setAnimates(true);
    focusCurrentView();
}

void WsFanshowWindowController::focusCurrentView()
{
    m_contentView->currentIndex() == Grid ? m_browserView->setFocus() : m_flowView->setFocus();
}

void WsFanshowWindowController::adjustZoom()
{
    // The signal carries the slider's integer position; the grid and the setting need the fraction
    // from 0 to 1.
    m_browserView->setZoomValue(m_zoomSlider->doubleValue());
    settings().setValue(m_zoomSlider->doubleValue(), zoomKey);
}

// Both buttons move the slider instead of the grid, so that the slider shows the zoom that is in
// use.
void WsFanshowWindowController::minZoom() { m_zoomSlider->setDoubleValue(0); }

void WsFanshowWindowController::maxZoom() { m_zoomSlider->setDoubleValue(1); }

// The grid ignores the up and down keys, so they arrive here and change the category while the
// concerts keep the focus.
void WsFanshowWindowController::keyPressEvent(QKeyEvent* event)
{
    switch (event->key()) {
    case Qt::Key_Up: return m_categoryTable->selectNeighbour(-1);
    case Qt::Key_Down: return m_categoryTable->selectNeighbour(1);
    default: QDialog::keyPressEvent(event);
    }
}
