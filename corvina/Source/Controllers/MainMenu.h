// The menus of a concert's window, as tables. Commands that no object can currently handle are disabled.
#pragma once

class QMainWindow;

void addMainMenu(QMainWindow& window);

// The data() of a sender of "resetMIDI" that also ends the notes which external instruments hold by themselves. Without
// it, Alt or Shift asks for that.
constexpr int fullPanicTag = 1;
