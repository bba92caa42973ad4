// The menus of a concert's window, as tables. A command that nobody can carry out just now is disabled.
#pragma once

class QMainWindow;

void addMainMenu(QMainWindow& window);
