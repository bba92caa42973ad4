// The menu for developers and support staff, which the preference "debugMenu" adds to the main menu. Its commands are
// those of DebugCommands.
#pragma once

class QMenu;
class QWidget;

QMenu* setupDebugMenu(QWidget* window);
