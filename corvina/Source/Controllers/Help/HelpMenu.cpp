/*
 * Turns the entries of property lists into menu items. setupPlistMenu reads a definition and finds
 * the place in the menu, and makeItem creates an action for each entry, with its target as the
 * action's data and a command that opens it. The Help menu is built from scratch, with fixed items
 * at its end, while the items for the other menu are inserted after an existing one.
 */
#include "corvina/Source/Controllers/Help/HelpMenu.h"

#include <QAction>
#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QMenu>
#include <QUrl>
#include <algorithm>

#include "platform/base/Folders.h"
#include "platform/model/files/PropertyListFile.h"
#include "platform/ui/Commands.h"

namespace {

QString resource(const QString& path)
{
    // An absolute path comes back unchanged, so targetOf can pass both kinds of path.
    return QDir(QString::fromStdString(resourceFolder().string())).absoluteFilePath(path);
}

// The page in the program's help.
QUrl helpPage(const QVariantMap& entry)
{
    const auto page = entry["URL"].toString();
    // An entry with only the anchor "sound" leads to Help/playing.md#sound.
    auto url = QUrl::fromLocalFile(resource("Help/" + (page.isEmpty() ? "playing.md" : page)));
    url.setFragment(entry["Anchor"].toString());
    return url;
}

// Invalid if the entry has no target.
QUrl targetOf(const QVariantMap& entry)
{
    // An address takes precedence over a path. A relative path must exist among the resources, but
    // an absolute one is not checked.
    if (entry.contains("URL"))
        return QUrl(entry["URL"].toString());
    const auto path = entry["Path"].toString();
    const bool isThere = !path.isEmpty() && (QDir::isAbsolutePath(path) || QFile::exists(resource(path)));
    return isThere ? QUrl::fromLocalFile(resource(path)) : QUrl();
}

QAction* makeItem(const QVariant& entry, QMenu& menu, QWidget& window)
{
    auto* item = new QAction(&menu);
    if (entry.typeId() != QMetaType::QVariantMap) {
        item->setSeparator(true);
        return item;
    }
    const auto keys = entry.toMap();
    // The mere presence of an anchor decides how "URL" is read: as a page in the help folder, or
    // else as a complete address.
    const bool isHelp = keys.contains("Anchor");
    const auto target = isHelp ? helpPage(keys) : targetOf(keys);
    // Titles from all definitions are translated in the same context, also those that are not for
    // the Help menu.
    item->setText(QCoreApplication::translate("HelpMenu", keys["Title"].toString().toUtf8()));
    item->setShortcut(QKeySequence(keys["Key"].toString()));
    item->setData(target);
    Commands::connect(item, isHelp ? "openHelpBookItem" : "openURLItem");
    if (!item->shortcut().isEmpty())
        window.addAction(item);
    return item;
}

}  // namespace

void setupPlistMenu(const QString& name, QMenu& menu, QWidget& window, QAction* after, bool prependLine)
{
    const auto entries = readPropertyListFile(resource(name + ".plist")).toMap()["_LOCALIZABLE_"].toList();
    const auto all = menu.actions();
    // With Open, Preferences and Quit, and Preferences as the given item, this is Quit. After the
    // last item the index is out of range and the result is null, which makes the menu append.
    auto* before = after ? all.value(all.indexOf(after) + 1) : nullptr;
    // Without entries, the line would have nothing below it.
    if (prependLine && after && !entries.isEmpty())
        menu.insertSeparator(before);
    // Inserting each item before the same action keeps the order of the file.
    for (const auto& entry : entries)
        menu.insertAction(before, makeItem(entry, menu, window));
}

void setupHelpMenu(QMenu& menu, QWidget& window)
{
    menu.clear();
    setupPlistMenu("HelpMenu", menu, window, nullptr, false);
    const auto add = [&](const char* title, const QString& command) {
        Commands::connect(menu.addAction(QCoreApplication::translate("HelpMenu", title)), command);
    };
    menu.addSeparator();
    add("Create Support Profile...", "createSupportProfile");
    menu.addSeparator();
    add("About Corvina", "openAboutPanel");
}

void setupAppMenu(QMenu& menu, QWidget& window, const QString& preferencesTitle)
{
    const auto items = menu.actions();
    // The text must match exactly, including any "&" for a mnemonic. Without a match, nothing is
    // added.
    const auto preferences = std::ranges::find(items, preferencesTitle, &QAction::text);
    if (preferences != items.end())
        setupPlistMenu("AppMenu", menu, window, *preferences, true);
}
