// The menus that come from definitions, property lists among the resources: the Help menu, and some items after
// Preferences. An array "_LOCALIZABLE_" has an entry for each item:
//
//     "Title", "Key"    its text and its keys
//     "Anchor", "URL"   a heading in the program's help, and the page that has it; without "URL" the first page
//     "URL" or "Path"   without an anchor: an address to open, or a file, which may be among the resources
//
// Whatever is no dictionary is a separator. An item that leads nowhere is disabled. Main thread only.
#pragma once

#include <QString>

class QAction;
class QMenu;
class QWidget;

// Fills the menu anew. Its keys work in the whole window.
void setupHelpMenu(QMenu& menu, QWidget& window);
// Puts what the definition "AppMenu" has after the item of that title, below a line.
void setupAppMenu(QMenu& menu, QWidget& window, const QString& preferencesTitle);
// The items of one definition: after this one, or at the end.
void setupPlistMenu(const QString& name, QMenu& menu, QWidget& window, QAction* after, bool prependLine);
