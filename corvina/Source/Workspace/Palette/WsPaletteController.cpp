/*
 * Gathers the entries of the palette, divides them among tabs and connects the selected one with
 * the stage and the inspector. The built-in kinds are read once, in the constructor; update()
 * reads the grouped controls from their folders at the start, when the folder watcher reports a
 * change, and after one was created or deleted here. A single collection view serves all the tabs,
 * and a change of tab only gives it other content. Its signals lead back here to delete the
 * selected entry, to announce the selection or to create an object on the stage. The inspector's
 * fields write into the shared item, which stores the change itself.
 */
#include "corvina/Source/Workspace/Palette/WsPaletteController.h"

#include <QApplication>
#include <QDir>
#include <QMenu>
#include <QPushButton>
#include <QScrollArea>
#include <QVBoxLayout>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/Window/DamagedFiles.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"
#include "corvina/Source/UI/Views/WsIconPicker.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Controls/Decoration/PictureFiles.h"
#include "corvina/Source/Workspace/Controls/Themes/WsPluginThemeEngine.h"
#include "corvina/Source/Workspace/Palette/WsPaletteCollectionView.h"
#include "corvina/Source/Workspace/Palette/WsPaletteCollectionViewItem.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/DecodePicture.h"
#include "corvina/Source/Workspace/Standard/Window/WsInsertView.h"
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "platform/base/Folders.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/ClassRegistry.h"
#include "platform/model/files/PropertyListFile.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/model/values/NameCollator.h"
#include "platform/ui/Form.h"
#include "platform/ui/TextField.h"

namespace {

constexpr const char* tabSetting = "GroupedControlsTab";
// Tabs 0 and 1 hold the panel and shelf controls. Without grouped controls of the user there are
// four tabs and index 3 is All Controls; with them there are five, and All Controls moves to 4.
constexpr int groupedControlsTab = 2;
constexpr int userGroupedControlsTab = 3;  // while there are any

QString pictureFolder() { return QString::fromStdString(resourceFolder() / "Palette"); }

// Labels decide, and displayed names only break a tie between equal labels.
bool comesBefore(const WsPaletteController::Item& a, const WsPaletteController::Item& b)
{
    static const auto collator = nameCollator();
    const int labels = collator.compare(a->label(), b->label());
    return labels < 0 || (labels == 0 && collator.compare(a->displayName(), b->displayName()) < 0);
}

// Items are reused as long as their folders exist.
WsPaletteController::Items itemsFor(const QList<GroupedControl>& controls, const WsPaletteController::Items& before)
{
    // Reuse keeps the pointers of known entries. WsPluginPrototype::isSelected() compares
    // pointers, so a new object for the same folder would not count as the selected one.
    WsPaletteController::Items items;
    for (const auto& control : controls) {
        const auto known = std::ranges::find(before, control.path, &WsPaletteCollectionViewItem::path);
        if (known == before.end()) {
            items.append(std::make_shared<WsPaletteCollectionViewItem>(control));
            continue;
        }
        const auto& item = *known;
        // An unchanged entry is left alone, so its observers hear nothing when another folder
        // changed. An empty display name is replaced by the label before the comparison because
        // item->displayName() does the same; otherwise each control without a name of its own
        // would look changed at every update.
        if (item->creation() != control.creation || item->icon() != control.icon || item->toolTip() != control.description
            || item->displayName() != (control.displayName.isEmpty() ? control.label() : control.displayName))
            item->setRepresentedObject(control);
        items.append(item);
    }
    // Controls with equal labels and names keep the order in which their folders were read.
    std::ranges::stable_sort(items, comesBefore);
    return items;
}

}  // namespace

// ---- Life cycle ----------------------------------------------------------------------------------------------------

WsPaletteController::WsPaletteController(WsMainWindowController& mainWindowController)
    : m_mainWindowController(mainWindowController)
{
    // Read before anything else: update() can already load the tabs, and tabWasSelectedAtIndex()
    // overwrites this setting.
    const int selectedTab = UserSettings::standard().intForKey(tabSetting);
    // Must come before update(), which can call paletteIcons(). That list is built once, partly
    // from the items read here, and would stay without their icons.
    readPalette();
    // update() uses the tab view and the collection view, so both must exist by then.
    makePaletteView();
    m_fsEventController = WsFSEventController::eventStreamControllerWithPathsLatencyDelegate(
        WsPreferences::buildSupportFolderListWithDocumentCreateUserFolder(GroupedControl::folderName, false, true),
        0.5F, this);
    update();
    loadTabs(selectedTab);  // how many there are depends on the user's grouped controls
}

WsPaletteController::~WsPaletteController()
{
    // The tab view belongs to the widget tree and can be gone already, or can outlive this
    // controller and would then keep a dangling delegate.
    if (m_tabView)
        m_tabView->setDelegate(nullptr);
}

WsDocument* WsPaletteController::document() const
{
    return WsDocument::of(m_mainWindowController.document());
}

void WsPaletteController::makePaletteView()
{
    auto* header = new SegmentedProjectHeader;
    m_paletteView = new QWidget;
    // The filter catches the moment when the palette is shown, for the message about damaged
    // files.
    m_paletteView->installEventFilter(this);
    m_tabView = new WsPaneTabView;
    // The window must have its document by now, since the pointer is dereferenced.
    m_collectionView = new WsPaletteCollectionView(*document());
    auto* layout = new QVBoxLayout(m_paletteView);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(header);
    layout->addWidget(m_tabView, 1);
    m_paletteView->setFocusProxy(m_collectionView);
    Commands::setOwner(m_paletteView, this);

    auto scrolled = std::make_unique<QScrollArea>();
    scrolled->setFrameShape(QFrame::NoFrame);
    scrolled->setWidgetResizable(true);
    scrolled->setFocusPolicy(Qt::NoFocus);
    scrolled->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scrolled->setWidget(m_collectionView);
    // The one view that loadTabs() puts into every tab.
    m_panelView = tabContent(std::move(scrolled));
    m_tabView->setStyle(WsPaneTabView::Style::Flat);
    m_tabView->setDelegate(this);

    header->setSegmentCount(2);
    header->setPrimaryPaneView(m_collectionView);
    header->segment(0).setLabel(tr("Screen Controls"));
    auto& actions = header->segment(1);
    actions.setImage(Picture::named("action"));
    actions.toolTip = tr("Palette actions");
    actions.setMenu(Commands::menu({}, {{tr("Delete Grouped Control"), "removeSelectedObject"}}, m_paletteView));

    connect(m_collectionView, &WsPaletteCollectionView::deleteWanted, this, [this] { removeSelectedObject(); });
    connect(m_collectionView, &WsPaletteCollectionView::selectionChanged, this, [this] {
        NotificationCenter::defaultCenter().post(
            WsDocument::selectionChangedNotification, document(), {.sender = this});
    });
    connect(m_collectionView, &WsPaletteCollectionView::objectWanted, this,
        [this](const QVariantMap& creation, bool refocuses) {
            auto* stage = m_mainWindowController.standardWorkspaceController()->insertView()->performanceView();
            // The new control is selected, which gives the stage the keyboard. Screen readers stay in the palette.
            const QPointer<QWidget> former(QApplication::focusWidget());
            stage->createObject(creation);
            // A double click passes true and the keyboard stays with the stage.
            // WsPluginPrototype::click() passes false, and the widget that had the focus before
            // gets it back, unless there was none or it was deleted meanwhile.
            if (auto* focused = refocuses ? stage : former.get())
                focused->setFocus();
        });
}

// ---- The kinds of screen control -----------------------------------------------------------------------------------

QString WsPaletteController::classNameForName(const QString& name)
{
    // Asked by readPalette() only for names to which the theme gives no class. An unknown name
    // yields an empty string.
    static const QHash<QString, QString> classNames {
        {"Selector", "WsPSSPlugin"},
        {"Text", "WsPTextPlugin"},
        {"Image", "WsPImagePlugin"},
        {"Keyboard", "WsPKBPlugin"},
        {"Activity", "WsPActivityPlugin"},
        {"Waveform", "WsPLooperPlugin"},
        {"Glass Plate", "WsPBackgroundPlugin"},
    };
    return classNames.value(name);
}

QImage WsPaletteController::imageForObjectInTheme(const QString& name, const WsPluginTheme* theme)
{
    // The theme's picture takes precedence. Without a theme, or if it has no such picture, the
    // file of that name in the palette folder is used; the result is null if that cannot be loaded
    // either.
    const auto image = theme ? theme->imageForKey(name) : QImage();
    return image.isNull() ? QImage(pictureFolder() + '/' + name + ".png") : image;
}

void WsPaletteController::readPalette()
{
    QString error;
    const auto palette = readPropertyListFile(resourceFolder() / "Palette.plist", &error);
    // An unreadable list is only logged. toList() is then empty, the loop does nothing, and the
    // palette shows grouped controls alone.
    if (!palette.isValid())
        logMessage("Palette error %s", qPrintable(error));
    const WsPluginThemeEngine themes;
    const auto* theme = themes.themeForName("Default");
    for (const auto& each : palette.toList()) {
        const auto entry = each.toMap();
        const auto name = entry["Name"].toString();
        // The theme can determine the class of any entry; "Themeable" below only decides whether
        // it also supplies the picture.
        const auto* themed = theme ? theme->classForKey(name) : nullptr;
        const auto className = themed ? themed->name : classNameForName(name);
        // An instance is made just to learn the control's size. A name for which the factory
        // returns nothing is left out of the palette.
        const auto sample = WsPluginFactory::pluginOfClassNamed(className);
        if (!sample)
            continue;
        const auto image = imageForObjectInTheme(name, entry["Themeable"].toBool() ? theme : nullptr);
        // Missing pictures and labels are logged, but the entry is still added.
        if (image.isNull())
            logMessage("No palette image found named %s", qPrintable(name));
        if (!entry.contains("Label"))
            logText("No label found");
        const bool sitsOnShelf = entry["SitsOnShelf"].toBool();
        // This map becomes the item's creation(), which is written into the drag data and handed
        // to createObject(). "MetaType" is false, so isEditable() is false as well, and such an
        // entry can be neither edited nor deleted.
        const auto size = sample->prototypeUnitSize();
        (sitsOnShelf ? m_shelfDefaultObjects : m_panelDefaultObjects)
            .append(std::make_shared<WsPaletteCollectionViewItem>(
                QCoreApplication::translate("Palette", entry["Label"].toByteArray()), image,
                QVariantMap {
                    {"SitsOnShelf", sitsOnShelf},
                    {"Width", float(size.width())},
                    {"Height", float(size.height())},
                    {"Class", className},
                    {"MetaType", false},
                }));
    }
}

const QList<QImage>& WsPaletteController::paletteIcons()
{
    // Built at the first call and kept from then on, so pictures added to the folder later do not
    // appear.
    if (!m_paletteIcons.isEmpty())
        return m_paletteIcons;
    // In the format in which Qt reads TIFF files, so that the icon of a grouped control is found among them.
    const auto add = [this](const QImage& image) {
        if (const auto icon = image.convertToFormat(QImage::Format_ARGB32_Premultiplied);
            !m_paletteIcons.contains(icon))
            m_paletteIcons.append(icon);
    };
    // The generic picture must stay first, as new grouped controls get the first icon. This call
    // meets an empty list and so always appends, which is why first() in groupedControlsInFolder()
    // finds an element.
    add(QImage(pictureFolder() + "/CustomGroupGeneric.png"));
    for (const auto& item : m_panelDefaultObjects + m_shelfDefaultObjects)
        add(item->icon());
    // The folder also holds the pictures of the built-in kinds; those already in the list are
    // dropped by the comparison in add().
    for (const auto& file : QDir(pictureFolder()).entryInfoList({"*.png"}, QDir::Files, QDir::Name))
        add(QImage(file.filePath()));
    return m_paletteIcons;
}

// ---- Grouped controls ----------------------------------------------------------------------------------------------

WsPaneTabView* WsPaletteController::tabView() const { return m_tabView; }

// A grouped control without a picture gets the icon of a new one.
QList<GroupedControl> WsPaletteController::groupedControlsInFolder(const QString& folder, bool isFactory)
{
    auto found = GroupedControl::inFolder(folder, isFactory, &m_damagedObjects);
    for (auto& control : found)
        if (control.icon.isNull())
            control.icon = paletteIcons().first();
    return found;
}

void WsPaletteController::update()
{
    // Taken before the list is replaced, to notice below when the user's first grouped control
    // appears or the last one goes.
    const bool hadOwn = !m_sortedUserDynamicObjects.isEmpty();
    // Cleared once here, because the paths are collected over the user's folder and all factory
    // folders.
    m_damagedObjects.clear();
    m_sortedUserDynamicObjects =
        itemsFor(groupedControlsInFolder(GroupedControl::userFolder(), false), m_sortedUserDynamicObjects);
    // The factory folders are joined before sorting, so that their controls form one alphabetical
    // list.
    QList<GroupedControl> factory;
    for (const auto& folder : GroupedControl::factoryFolders())
        factory += groupedControlsInFolder(folder, true);
    m_sortedDynamicObjects = itemsFor(factory, m_sortedDynamicObjects);
    // Only this change adds or removes the tab of the user's controls. Other updates leave the
    // tabs alone and just renew the content.
    if (hadOwn != !m_sortedUserDynamicObjects.isEmpty())
        loadTabs(m_tabView->selectedTabIndex());
    updateContent();
    tellOfDamagedObjects();
}

// Waits until the palette is shown, so that a concert that is opened for a performance is not interrupted.
void WsPaletteController::tellOfDamagedObjects() const
{
    // If the palette is hidden, the list is kept and eventFilter() calls this again on the next
    // show event.
    if (m_paletteView->isVisible())
        tellOfDamagedFiles(m_paletteView->window(), m_damagedObjects);
}

bool WsPaletteController::eventFilter(QObject* receiver, QEvent* event)
{
    // The event is only observed. The base class returns false, so the widget still receives it.
    if (receiver == m_paletteView && event->type() == QEvent::Show)
        tellOfDamagedObjects();
    return QObject::eventFilter(receiver, event);
}

void WsPaletteController::showNewGroupedControl(const QString& name)
{
    // The new folder must be read first, or there is no item to select yet.
    update();
    // Compares with the label, not with the displayed name, which can differ from it.
    const auto item = std::ranges::find(m_sortedUserDynamicObjects, name, &WsPaletteCollectionViewItem::label);
    if (item == m_sortedUserDynamicObjects.end())
        return;
    // A tab that already shows the control, such as All Controls, stays selected. Otherwise the
    // user's tab is chosen; it exists, since the item was just found in the user's list.
    if (!contentForTabIndex(m_tabView->selectedTabIndex()).contains(*item))
        m_tabView->selectTabAtIndexPerformAction(userGroupedControlsTab, true);
    // The inspector is built for the selected item, so the selection has to precede the search for
    // its text field.
    m_collectionView->selectItem(*item);
    m_collectionView->scrollToSelectedItem();
    if (auto* pane = m_mainWindowController.focusController().inspectorView())
        if (auto* field = pane->findChild<TextField*>()) {
            field->setFocus();
            field->selectAll();
        }
}

void WsPaletteController::removeSelectedObject(QObject*)
{
    // The local shared pointer keeps the item alive while update() drops it from the lists. If
    // nothing was deleted, the folders are not read again.
    if (const auto item = m_collectionView->selectedItem(); item && item->deleteObject())
        update();
}

bool WsPaletteController::validate(const QString&, QAction&)
{
    // The command's name is not looked at: whatever is validated here needs a selected entry that
    // can be edited.
    const auto& item = m_collectionView->selectedItem();
    return item && item->isEditable();
}

// ---- Tabs ----------------------------------------------------------------------------------------------------------

void WsPaletteController::loadTabs(int selectedIndex)
{
    // The order of the titles must match the indices in contentForTabIndex().
    QStringList titles {tr("Panel Controls"), tr("Shelf Controls"), tr("Grouped Controls")};
    if (!m_sortedUserDynamicObjects.isEmpty())
        titles.append(tr("My Grouped Controls"));
    titles.append(tr("All Controls"));
    QList<std::shared_ptr<WsTabbedViewObject>> tabs;
    for (const auto& title : titles)
        tabs.append(WsTabbedViewObject::tabWithViewTitle(m_panelView, title));
    // The index can come from a time with more tabs. If All Controls was selected as 4 and the
    // user's last grouped control goes, four tabs remain and 4 becomes 3, which is All Controls
    // again.
    m_tabView->setTabsSelectedIndex(tabs, std::clamp(selectedIndex, 0, int(tabs.size()) - 1));
}

WsPaletteController::Items WsPaletteController::contentForTabIndex(int index) const
{
    const bool hasOwn = !m_sortedUserDynamicObjects.isEmpty();
    if (index == 0)
        return m_panelDefaultObjects;
    if (index == 1)
        return m_shelfDefaultObjects;
    if (index == groupedControlsTab)
        return m_sortedDynamicObjects;
    // Without controls of the user, index 3 falls through to the last line and means everything.
    if (index == userGroupedControlsTab && hasOwn)
        return m_sortedUserDynamicObjects;
    // The four groups follow one another and are not sorted together.
    return m_panelDefaultObjects + m_shelfDefaultObjects + m_sortedDynamicObjects + m_sortedUserDynamicObjects;
}

void WsPaletteController::updateContent()
{
    m_collectionView->setContent(contentForTabIndex(m_tabView->selectedTabIndex()));
}

void WsPaletteController::tabWasSelectedAtIndex(WsTabbedViewObject&, int index)
{
    UserSettings::standard().setValue(index, tabSetting);
    updateContent();
}

// ---- The inspector -------------------------------------------------------------------------------------------------

qsizetype WsPaletteController::numberOfSelectedObjects() const
{
    // The collection view is a QPointer and null once Qt has deleted the view, for instance while
    // the window closes.
    return m_collectionView && m_collectionView->selectedItem() ? 1 : 0;
}

WsInspectorOwner::Tabs WsPaletteController::inspectors()
{
    // Needs a selected item, so it may be called only while numberOfSelectedObjects() is 1.
    const auto& item = m_collectionView->selectedItem();
    return {WsTabbedViewObject::tabWithViewTitle(scrolledTabContent(newInspector(item)), item->displayName())};
}

void WsPaletteController::inspectorWillLoseFocus()
{
    if (m_collectionView)
        m_collectionView->setSelectedItem(nullptr);
}

std::unique_ptr<QWidget> WsPaletteController::newInspector(const Item& item)
{
    auto form = std::make_unique<Form>();
    // Built-in kinds get an empty form. Grouped controls that come with the program show the same
    // rows as the user's, but disabled through "isEditable". The keys are names of the item's
    // properties, so a change in a field ends in the matching setter.
    if (item->isMetaObject()) {
        form->title(tr("Grouped Control"));
        form->text(tr("Name:"), "displayName").enabled("isEditable");
        form->text(tr("Description:"), "toolTip").enabled("isEditable");
        addIconRow(*form, item);
        form->setObject(std::shared_ptr<Observable>(item));
    }
    return form;
}

void WsPaletteController::addIconRow(Form& form, const Item& item)
{
    constexpr int wellSize = 68, iconSize = 48;
    auto* picker = new WsIconPicker;
    picker->setAccessibleName(tr("Icon"));
    picker->setFixedSize(wellSize, wellSize);
    auto& popUp = picker->popUp();
    popUp.numberOfVisibleRows = 6;
    popUp.numberOfVisibleColumns = 4;
    popUp.cellSize = QSize(wellSize, wellSize);
    // Leaves (68 - 48) / 2 = 10 on each side of the icon.
    popUp.iconInset = (popUp.cellSize - QSize(iconSize, iconSize)) / 2;
    // The control's own image comes first if it is not one of the palette's icons.
    const auto icons = [this, item] {
        // A copy, so prepending leaves the shared list as it is. The functions below all use this
        // one, so that an index means the same icon everywhere: if the control's own image is at
        // 0, the palette's icons start at 1.
        auto all = paletteIcons();
        if (!all.contains(item->icon()))
            all.prepend(item->icon());
        return all;
    };
    const auto pictureOf = [](const QImage& image) {
        return Picture::drawn(QSize(iconSize, iconSize), [image](QPainter& painter) {
            painter.setRenderHint(QPainter::SmoothPixmapTransform);
            painter.drawImage(QRectF(0, 0, iconSize, iconSize), image);
        });
    };
    popUp.dataSource = {
        .numberOfIcons = [icons] { return int(icons().size()); },
        .iconAtIndex = [icons, pictureOf](int index) { return pictureOf(icons().value(index)); },
        .selectedIndex = [icons, item] { return int(icons().indexOf(item->icon())); },
    };
    // Choosing another icon can remove the control's own image from the list and shift the
    // indices, so each change of "icon" reloads the picker.
    form.field(tr("Icon:"), "icon", picker, [picker](const QVariant&) { picker->reloadData(); }).enabled("isEditable");
    // An index outside the list gives a null image, which setIcon() ignores.
    connect(picker, &JxIconPicker::picked, &form, [item, icons](int index) { item->setIcon(icons().value(index)); });

    auto* button = new QPushButton(tr("Choose Image…"));
    // The button displays no value, hence the empty function. The row is tied to the item only to
    // be enabled and disabled with it.
    form.field({}, "icon", button, [](const QVariant&) {}).enabled("isEditable");
    connect(button, &QPushButton::clicked, &form, [this, item] { selectImage(*item); });
}

void WsPaletteController::selectImage(WsPaletteCollectionViewItem& item)
{
    const auto path = PictureFiles::ask(QDir::homePath());
    // An empty path or an unreadable file ends here without a change. If the data cannot be
    // decoded to an image, the null result passes through checkAndResizeImage() and setIcon()
    // ignores it.
    if (const auto data = path.isEmpty() ? std::nullopt : PictureFiles::read(path))
        item.setIcon(WsPaletteCollectionViewItem::checkAndResizeImage(decodePicture(*data)));
}
