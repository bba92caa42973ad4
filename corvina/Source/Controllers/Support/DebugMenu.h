// The menu for developers and support staff. The preference "debugMenu" adds it to the main menu. DebugCommands
// implements its commands.
#pragma once

class QMenu;
class QWidget;

QMenu* setupDebugMenu(QWidget* window);
