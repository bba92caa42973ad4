#pragma once

class QWidget;

// Lets Ctrl+W close the window. Without this, a tool window has the shortcuts of its parent, and that one is closed.
void closeByKey(QWidget& window);

// Lets Escape close it, too, as it does dialogs by itself.
void closeByEscape(QWidget& window);
