/*
 * Builds the menu bar of a window from tables. menus() returns titles and items that name their
 * commands as strings, and addMainMenu() has Commands::menu() turn each table into a menu. The
 * script and debug menus follow if their preferences are set, and then the help menu. At the end
 * the first menu, File, is completed in place with the items of setupAppMenu() and a submenu of
 * recent concerts, which is filled anew each time it opens.
 */
#include "corvina/Source/Controllers/MainMenu.h"

#include <QCoreApplication>
#include <QMainWindow>
#include <QMenuBar>

#include "corvina/Source/Controllers/Document/RecentConcerts.h"
#include "corvina/Source/Controllers/Exchange/ExchangeCommands.h"
#include "corvina/Source/Controllers/Help/HelpMenu.h"
#include "corvina/Source/Controllers/Scripts/ScriptsMenu.h"
#include "corvina/Source/Controllers/Support/DebugMenu.h"
#include "corvina/Source/Models/WsWindowMode.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "corvina/Source/Workspace/Standard/Window/LayoutCommands.h"
#include "platform/model/application/UserSettings.h"
#include "platform/ui/Commands.h"

namespace {

// The functions here belong to no QObject class and so inherit no tr(). This one looks up every
// text in the translation context "MainMenu".
QString tr(const char* text) { return QCoreApplication::translate("MainMenu", text); }

struct Menu {
    // The & marks the letter that opens the menu together with Alt, so "&File" reacts to Alt+F.
    QString title;
    // An item can have a list of items itself, as "Import and Export" does.
    std::vector<MenuItem> items;
};

// The tags of modes are their numbers; for steps, 0 means previous and 1 next.
std::vector<Menu> menus()
{
    // Gives the last value of a row a readable name. The values go by position: title, command,
    // shortcut, tag, repeats. Undo has no tag, so it needs {} in the fourth place to reach the
    // fifth.
    constexpr bool repeats = true;
    return {
        {tr("&File"),
            {
                {tr("New…"), "newDocument", QKeySequence("Ctrl+Shift+N")},
                {tr("Open…"), "openDocument", QKeySequence::Open},
                {},
                {tr("Close"), "performClose", QKeySequence::Close},
                {tr("Save"), "saveDocument", QKeySequence::Save},
                {tr("Save As…"), "saveDocumentAs", QKeySequence("Ctrl+Shift+S")},
                {tr("Revert to Saved"), "revertDocumentToSaved"},
                {},
                {.title = tr("Import and Export"), .items = ExchangeCommands::menuItems()},
                {.title = tr("Project"), .items = ExchangeCommands::projectItems()},
                {},
                {tr("Preferences…"), "showPreferences", QKeySequence("Ctrl+,")},
                {tr("Plug-in Manager…"), "openAUManager"},
                {tr("Audio Interface Setup…"), "openApogeePanel"},
                {},
                {tr("Quit"), "terminate", QKeySequence("Ctrl+Q")},
            }},
        {tr("&Edit"),
            {
                {tr("Undo"), "undo", QKeySequence::Undo, {}, repeats},
                {tr("Redo"), "redo", QKeySequence("Ctrl+Shift+Z"), {}, repeats},
                {},
                {tr("Cut"), "cut", QKeySequence::Cut},
                {tr("Copy"), "copy", QKeySequence::Copy},
                {tr("Paste"), "paste", QKeySequence::Paste},
                {tr("Paste as Alias"), "pasteAsAlias", QKeySequence("Ctrl+Alt+V")},
                {tr("Duplicate"), "duplicate", QKeySequence("Ctrl+D")},
                {tr("Delete"), "delete_"},
                {tr("Select All"), "selectAll", QKeySequence::SelectAll},
                {},
                {tr("Learn"), "toggleLearnMode", QKeySequence("Ctrl+L")},
                {tr("New Mapping"), "createTab"},
                {tr("Remove Mapping"), "removeTab"},
                // For the second mapping of a screen control and those after it.
                {.title = tr("Relation to First Mapping"),
                    .items = {{tr("Keep Distance"), "setDefaultMappingRelationType", {}, 0},
                        {tr("Keep Ratio"), "setDefaultMappingRelationType", {}, 1},
                        {tr("Meet at Present Values"), "setDefaultMappingRelationType", {}, 2}}},
            }},
        {tr("&Concert"),
            {
                {tr("New Patch"), "addPatch", QKeySequence("Ctrl+N")},
                {tr("New Set"), "addSet", QKeySequence("Ctrl+Alt+N")},
                {tr("Move Again"), "moveAgain", QKeySequence("Ctrl+Shift+M")},
                {},
                {tr("Previous Patch"), "switchPatch", QKeySequence("Ctrl+Up"), 0},
                {tr("Next Patch"), "switchPatch", QKeySequence("Ctrl+Down"), 1},
                {tr("Previous Set"), "switchSet", QKeySequence("Ctrl+Shift+Up"), 0},
                {tr("Next Set"), "switchSet", QKeySequence("Ctrl+Shift+Down"), 1},
                {},
                {tr("Find Patch"), "allFindPatch", QKeySequence::Find},
                {},
                {tr("Play"), "togglePlayStop"},
                {tr("Record"), "toggleRecording", QKeySequence("Ctrl+R")},
                {tr("Metronome"), "toggleMetronome", QKeySequence("Ctrl+Shift+C")},
                {tr("Tap Tempo"), "tapTempo", QKeySequence("Ctrl+Shift+T")},
                {tr("Tuner"), "toggleTunerMode", QKeySequence("Ctrl+T")},
                {tr("Compare"), "resetPatch"},
                {tr("Mute All"), "toggleMasterMute", QKeySequence("Ctrl+Shift+U")},
                {tr("Panic"), "resetMIDI", QKeySequence("Ctrl+.")},
                {tr("Full Panic"), "resetMIDI", QKeySequence("Ctrl+Shift+."), fullPanicTag},
            }},
        {tr("&Layout"), LayoutCommands::menuItems()},
        {tr("&View"),
            {
                {tr("Layout"), "setWindowViewMode", QKeySequence("Ctrl+1"), int(WsWindowMode::Layout)},
                {tr("Edit"), "setWindowViewMode", QKeySequence("Ctrl+2"), int(WsWindowMode::Edit)},
                {tr("Perform"), "setWindowViewMode", QKeySequence("Ctrl+3"), int(WsWindowMode::Perform)},
                {tr("Full Screen"), "setWindowViewMode", QKeySequence("Ctrl+4"), int(WsWindowMode::FullScreen)},
                {},
                {tr("Inspector"), "toggleInspector"},
                {tr("Channel Strips"), "toggleChannelStrips"},
                {tr("Hide Plug-ins"), "togglePlugins"},
                {tr("Loop Browser"), "openLoopBrowser"},
                {tr("Keyboard"), "openKeyboardPanel", QKeySequence("Ctrl+K")},
                {tr("Keystrum"), "openCapsLockKeyboardPanel", QKeySequence("Ctrl+Shift+K")},
                {},
                {tr("Next Tab"), "selectNextTab", QKeySequence("Ctrl+PgDown"), {}, repeats},
                {tr("Previous Tab"), "selectPreviousTab", QKeySequence("Ctrl+PgUp"), {}, repeats},
                {},
                {tr("Customize Toolbar…"), "customizeToolbar"},
            }},
    };
}

// Lists the concerts, then a separator and the item that clears the list. Each concert's item
// carries the concert itself in its data(), as the title is only for display.
void fillWithRecentConcerts(QMenu& menu)
{
    // The same menu is filled at each opening, so without this the old entries would stay and the
    // list would grow.
    menu.clear();
    const auto concerts = recentConcerts();
    // Title i is shown for concert i, so both lists must have the same length and order.
    const auto titles = titlesOfConcerts(concerts);
    for (qsizetype i = 0; i < concerts.size(); ++i) {
        auto* item = addMenuItem(menu, titles[i]);
        item->setData(concerts[i]);
        Commands::connect(item, "openRecentDocument");
    }
    menu.addSeparator();
    auto* clear = menu.addAction(tr("Clear Menu"));
    // Without concerts the menu still opens, with this item greyed out.
    clear->setEnabled(!concerts.isEmpty());
    Commands::connect(clear, "clearRecentDocuments");
}

}  // namespace

// Call this once for a window, as each call adds a whole set of menus to its bar.
void addMainMenu(QMainWindow& window)
{
    // The order of the tables becomes the order on the bar. File has to stay first, as it is
    // looked up by position below.
    for (const auto& menu : menus())
        window.menuBar()->addMenu(Commands::menu(menu.title, menu.items, &window));
    // Sets the property on each action that the window has at this point: true for "resetMIDI",
    // false for the others. Panic and Full Panic share that command, so one test covers both.
    // Actions that the window gets further down are not marked here.
    for (auto* item : window.actions())
        item->setProperty("worksInDialogs", item->property("command") == "resetMIDI");
    // This preference and the next are read only while the bar is built, so a change shows in
    // windows that are set up later.
    if (UserSettings::standard().boolForKey("scriptMenu"))
        window.menuBar()->addMenu(new ScriptsMenu(&window));
    if (UserSettings::standard().boolForKey("debugMenu"))
        window.menuBar()->addMenu(setupDebugMenu(&window));
    // Comes after the optional menus, so that Help stays at the right end of the bar whether they
    // are there or not.
    auto* help = Commands::menu(tr("&Help"), {}, &window);
    setupHelpMenu(*help, window);
    window.menuBar()->addMenu(help);
    // Finds File as the first menu on the bar. With another table in front of it, the
    // application's items and the recent concerts would end up in that menu.
    auto* file = window.menuBar()->actions().first()->menu();
    // The text equals the title of the "Preferences…" row in the File table, so change both
    // together.
    setupAppMenu(*file, window, tr("Preferences…"));
    auto* recent = new QMenu(tr("Open Recent"), file);
    // The signal comes just before the menu appears, so the list is up to date at each opening.
    // With the menu as context, the connection ends when the menu is deleted, and the captured
    // pointer is not used after that.
    QObject::connect(recent, &QMenu::aboutToShow, recent, [recent] { fillWithRecentConcerts(*recent); });
    // Positions count from 0: in the File table "New…" is 0 and "Open…" is 1, so the submenu goes
    // right below "Open…" as long as these two stay on top. Check this number after any change to
    // the first rows.
    file->insertMenu(file->actions().at(2), recent);
}
