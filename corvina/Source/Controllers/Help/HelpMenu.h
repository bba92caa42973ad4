// Menus that are defined in property lists among the resources: the Help menu, and some items after Preferences. The
// array "_LOCALIZABLE_" has a dictionary for each item:
//
//   "Title", "Key"    the text and the keyboard shortcut
//   "Anchor", "URL"   a heading in the program's help and its page; without "URL" the first page
//   "URL" or "Path"   without an anchor: an address or a file to open; the file can be a resource
//
// Entries that are not dictionaries are separators. Items without a valid target are disabled. Main thread only.
#pragma once

#include <QString>

class QAction;
class QMenu;
class QWidget;

// Replaces the items of the menu. Their shortcuts work in the whole window.
void setupHelpMenu(QMenu& menu, QWidget& window);
// Adds the items of the definition "AppMenu" after the item with that title, below a separator.
void setupAppMenu(QMenu& menu, QWidget& window, const QString& preferencesTitle);
// Adds the items of one definition after this item, or at the end.
void setupPlistMenu(const QString& name, QMenu& menu, QWidget& window, QAction* after, bool prependLine);
