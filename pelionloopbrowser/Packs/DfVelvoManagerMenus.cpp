// The manager's pop-ups and menus.
#include <QAbstractItemDelegate>
#include <QAbstractItemView>
#include <QComboBox>
#include <QFileInfo>
#include <QMenu>
#include <QPainter>
#include <QStandardItemModel>
#include <algorithm>

#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/LBResourceProvider.h"
#include "pelionloopbrowser/Packs/DfVelvoManager.h"
#include "pelionloopbrowser/Packs/Paths.h"

namespace {

// The function of a row in a library menu. Its text does not identify it, as libraries can have any name.
enum class Choice { ShowAll, Library, MultipleSelection, None };

// One line of a library menu, shown either in a pop-up by fill() or in a QMenu by addRow().
// Headings and separators keep the default choice, Library, so test `kind` before relying on
// `choice` or `library`.
struct Row {
    enum Kind { Item, Heading, Separator } kind = Item;
    QString title = {};
    Choice choice = Choice::Library;
    VelvoLibrary library = {};

    bool isIndented() const;
    QString menuTitle() const;
};

// A "&" in a menu would underline the letter after it.
QString plain(QString title) { return title.replace('&', "&&"); }

QString localized(const char* text) { return LBResourceProvider::localizedString(text); }

bool isShared(const VelvoLibrary& library)
{
    return library.key == velvoKey::oldUser || library.key == velvoKey::sharedLoops;
}

// True if the library is listed below a heading with its maker's name.
bool hasHeading(const VelvoLibrary& library)
{
    return !library.isByKorvan() && library.key != velvoKey::user && !isShared(library);
}

bool Row::isIndented() const { return kind == Item && choice == Choice::Library && hasHeading(library); }

// Only for a QMenu, where leading spaces make the indentation. The pop-up shows the bare title and
// is indented by IndentedRow.
QString Row::menuTitle() const { return (isIndented() ? "    " : "") + plain(title); }

// The library after velvoKey::brimble starts a group in any case, even a shared one. Otherwise a
// group starts where the manufacturer changes, or at the first library if it is not by Korvan;
// shared libraries then just continue the list.
bool beginsGroup(const VelvoLibrary& library, const VelvoLibrary* previous)
{
    if (previous && previous->key == velvoKey::brimble)
        return true;
    return !isShared(library) && (previous ? !haveSameManufacturer(library, *previous) : !library.isByKorvan());
}

// The libraries must be sorted so that those of one manufacturer are adjacent, or its heading
// would appear more than once.
void addLibraries(std::vector<Row>& rows, const QList<VelvoLibrary>& libraries, VelvoSide side)
{
    const VelvoLibrary* previous = nullptr;
    for (const auto& library : libraries) {
        if (beginsGroup(library, previous)) {
            // Avoids a separator at the top and two in a row: after "Show All" and its separator,
            // a first library with a heading adds just the heading.
            if (!rows.empty() && rows.back().kind != Row::Separator)
                rows.push_back({Row::Separator});
            if (hasHeading(library))
                rows.push_back({Row::Heading, DfVelvoManager::velvoManufacturerNameOfLibrary(library)});
        }
        const auto title = DfVelvoManager::velvoDisplayNameOfLibrary(library, side);
        rows.push_back({.title = title, .library = library});
        previous = &library;
    }
}

// `selected` is an index into `rows` that counts headings and separators too. It serves as the
// index in the pop-up as well, since fill() adds one entry for each row.
struct LibraryMenu {
    std::vector<Row> rows;
    int selected = 0;
};

// "Show All"; a row that says so if neither all libraries nor a single one is enabled; and the libraries.
LibraryMenu libraryMenu(const QList<VelvoLibrary>& libraries, VelvoSide side)
{
    const auto isOn = [side](const VelvoLibrary& library) { return library.isEnabled(side); };
    const auto count = std::ranges::count_if(libraries, isOn);
    LibraryMenu menu {{{.title = localized("Show All"), .choice = Choice::ShowAll}, {Row::Separator}}};
    // Also true if there are no libraries, or if the only one is enabled; "Show All", row 0, is
    // then selected.
    if (count == libraries.size()) {
        addLibraries(menu.rows, libraries, side);
        return menu;
    }
    if (count != 1) {
        menu.rows.push_back(count > 1
                ? Row {.title = localized("Multiple Selection"), .choice = Choice::MultipleSelection}
                : Row {.title = localized("None"), .choice = Choice::None});
        menu.rows.push_back({Row::Separator});
        // With 2 of 3 libraries enabled, the rows are 0 "Show All", 1 separator, 2 "Multiple
        // Selection", 3 separator, and then the libraries with their headings.
        menu.selected = 2;
    }
    addLibraries(menu.rows, libraries, side);
    if (count == 1)
        menu.selected = int(std::ranges::find_if(menu.rows, [&](const Row& row) {
            // The kind is tested because headings have the choice Library as well, with a default
            // library that stands for nothing.
            return row.kind == Row::Item && row.choice == Choice::Library && isOn(row.library);
        }) - menu.rows.begin());
    return menu;
}

// Draws a row of a pop-up's list like the others, but further to the right.
class IndentedRow : public QAbstractItemDelegate {
public:
    // The delegate of that view.
    static QAbstractItemDelegate* in(QAbstractItemView* view)
    {
        // Filling a pop-up again reuses the delegate of the first time instead of adding another
        // to the view. It is found by name and base class, as IndentedRow has no Q_OBJECT.
        auto* former = view->findChild<QAbstractItemDelegate*>(name);
        return former ? former : new IndentedRow(view);
    }

    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override
    {
        // The usual delegate paints only the narrowed rectangle, so the strip to its left is
        // filled here. In a row 200 wide, setLeft() keeps the right edge and leaves 188 for the
        // delegate.
        painter->fillRect(option.rect, option.palette.window());
        auto indented = option;
        indented.rect.setLeft(option.rect.left() + indentation);
        // itemDelegate() returns the view's general delegate. The one for this row is this object,
        // and calling it would recurse without end.
        m_view.itemDelegate()->paint(painter, indented, index);
    }
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override
    {
        // Widened by the indentation, so that the list leaves room for the whole title.
        return m_view.itemDelegate()->sizeHint(option, index) + QSize(indentation, 0);
    }

private:
    // The view is the parent and deletes the delegate, so m_view stays valid as long as it is
    // needed.
    explicit IndentedRow(QAbstractItemView* view) : QAbstractItemDelegate(view), m_view(*view) { setObjectName(name); }

    static constexpr const char* name = "Indented row";
    static constexpr int indentation = 12;
    QAbstractItemView& m_view;
};

void fill(QComboBox& popUp, const LibraryMenu& menu)
{
    popUp.clear();
    auto* view = popUp.view();
    auto* indented = IndentedRow::in(view);
    for (const auto& row : menu.rows) {
        // The count before adding is the index of the new entry, which keeps entries and menu.rows
        // in step; choose() depends on that.
        const int index = popUp.count();
        if (row.kind == Row::Separator)
            popUp.insertSeparator(index);
        else
            popUp.addItem(row.title);
        // Disabled so that the user cannot pick a heading. The pop-up must still have its default
        // model, a QStandardItemModel, as the result of the cast is not checked.
        if (row.kind == Row::Heading)
            qobject_cast<QStandardItemModel*>(popUp.model())->item(index)->setEnabled(false);
        // Delegates are set by row number and outlast clear(), so null removes one left there by
        // an earlier filling.
        view->setItemDelegateForRow(index, row.isIndented() ? indented : nullptr);
    }
    // This does not emit activated(), which is for choices by the user, so filling the pop-up
    // never calls choose().
    popUp.setCurrentIndex(menu.selected);
}

void choose(DfVelvoManager& manager, VelvoSide side, const Row& row)
{
    // "Multiple Selection" only describes the present state, so picking it changes nothing. For
    // None, the condition below is false for each library, which disables them all.
    if (row.choice != Choice::MultipleSelection)
        manager.enableLibraries(side, [&](const VelvoLibrary& library) {
            return row.choice == Choice::ShowAll || (row.choice == Choice::Library && library.key == row.library.key);
        });
}

QAction* addRow(QMenu& menu, const Row& row)
{
    switch (row.kind) {
    case Row::Separator: return menu.addSeparator();
    case Row::Heading: return menu.addSection(row.title);
    default: return menu.addAction(row.menuTitle());
    }
}

// Only the last suffix is cut off: "Warm 1.5.cst" becomes "Warm 1.5".
QString titleOfSetting(const QString& path) { return plain(QFileInfo(path).completeBaseName().trimmed()); }

void addSettings(QMenu& menu, const QStringList& paths)
{
    for (const auto& path : paths)
        menu.addAction(titleOfSetting(path))->setData(path);
}

// Adds a submenu, unless it would be empty.
void addSubmenu(QMenu& menu, const QString& title, const std::function<void(QMenu&)>& fill)
{
    // Whether there is anything to show is known only after filling. Deleting the submenu also
    // takes its entry out of the parent menu. `fill` is called before this returns, so callers may
    // capture local variables by reference.
    auto* submenu = menu.addMenu(title);
    fill(*submenu);
    if (submenu->isEmpty())
        delete submenu;
}

}  // namespace

// ---- Choosing libraries --------------------------------------------------------------------------------------------

void DfVelvoManager::setupInstrLibrPopUp(QComboBox& popUp) { setupLibraryPopUp(popUp, VelvoSide::Instruments); }

void DfVelvoManager::setupLoopLibrPopUp(QComboBox& popUp) { setupLibraryPopUp(popUp, VelvoSide::Loops); }

void DfVelvoManager::setupLibraryPopUp(QComboBox& popUp, VelvoSide side)
{
    const auto menu =
        libraryMenu(side == VelvoSide::Instruments ? sortedInstrLibraries() : sortedLoopLibraries(), side);
    fill(popUp, menu);
    // A pop-up can be set up repeatedly. Without this, one choice would call choose() once for
    // each setup, with outdated rows. The new connection has its own copy of the rows now shown.
    disconnect(&popUp, nullptr, this, nullptr);
    connect(&popUp, &QComboBox::activated, this,
        [this, side, rows = menu.rows](int index) { choose(*this, side, rows[index]); });
}

void DfVelvoManager::popUpContextLoopsMenu(const QPoint& globalPosition, QWidget* view)
{
    auto* menu = new QMenu(view);
    // popup() returns while the menu is still open, so the menu has to delete itself.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const auto [rows, selected] = libraryMenu(sortedLoopLibraries(), VelvoSide::Loops);
    for (const auto& row : rows) {
        auto* action = addRow(*menu, row);
        if (row.kind != Row::Item)
            continue;
        action->setCheckable(true);
        // The selected row is recognized by its address, which also marks "Show All", "Multiple
        // Selection" or "None". Enabled libraries are marked besides, so "Show All" appears
        // together with a mark at each library.
        action->setChecked(&row == &rows[selected] || row.library.hasLoopsEnabled);
        // The row is captured by value, because `rows` is gone by the time the user clicks.
        connect(action, &QAction::triggered, this, [this, row] { choose(*this, VelvoSide::Loops, row); });
    }
    menu->popup(globalPosition);
}

// ---- Choosing settings ---------------------------------------------------------------------------------------------

void DfVelvoManager::setupChannelStripsMenuForTrackType(QMenu& menu, const QString& trackType) const
{
    std::vector<Row> rows;
    addLibraries(rows, sortedInstrumentLibrariesForTrackType(trackType), VelvoSide::Instruments);
    for (const auto& row : rows) {
        if (row.kind != Row::Item) {
            addRow(menu, row);
            continue;
        }
        const auto& key = row.library.key;
        addSubmenu(menu, row.menuTitle(), [&](QMenu& categories) {
            // Both optionals are used unchecked: nullopt means an unknown library, and this key
            // comes from the manager's own list.
            const auto names = categoryNamesForTrackTypeAndVelvoKeyName(trackType, key);
            // Trimming is for the title alone; the lookup needs the category exactly as it was
            // returned. Categories without settings get no submenu.
            for (const auto& category : *names)
                addSubmenu(categories, plain(category.trimmed()), [&](QMenu& settings) {
                    addSettings(
                        settings, *channelStripsForTrackTypeAndCategoryAndVelvoKeyName(trackType, category, key));
                });
        });
    }
}

void DfVelvoManager::setupPlugInSettingsMenuForPlugInName(QMenu& menu, const QString& plugIn) const
{
    for (const auto& library : sortedInstrLibraries())
        addSubmenu(menu, plain(velvoDisplayNameOfLibrary(library, VelvoSide::Instruments)), [&](QMenu& settings) {
            // Without settings for the plug-in the list is empty, and addSubmenu() then leaves the
            // library out.
            addSettings(settings, settingsForPlugInNameAndVelvoKeyName(plugIn, library.key).value_or(QStringList()));
        });
}

void DfVelvoManager::setupFlatChannelStripsMenuForTrackTypeAndCategory(
    QMenu& menu, const QString& trackType, const QString& category)
{
    // Reads the two folders directly, without the list of libraries, so it makes no difference
    // here which ones are enabled.
    const auto& preferences = LBPreferences::sharedPreferences();
    const auto place = '/' + trackType + '/' + category;
    const auto ofFactory = filesIn(preferences.factoryTrackSettingsFolder() + place, "cst");
    const auto ofUser = filesIn(preferences.userTrackSettingsFolder() + place, "cst");
    if (!ofFactory.isEmpty())
        menu.addSection("Brimble");
    addSettings(menu, ofFactory);
    if (!ofUser.isEmpty())
        menu.addSection(localized("My Brimble Settings"));
    addSettings(menu, ofUser);
    // Sections count as separators for isEmpty(), so this is reached if neither folder has
    // settings. The menu is not cleared first: entries it already had would prevent "None".
    if (menu.isEmpty())
        menu.addSection(localized("None"));
}
