// The menus of a concert's window, as tables. Commands that no object can currently handle are disabled.
#pragma once

class QMainWindow;

void addMainMenu(QMainWindow& window);
