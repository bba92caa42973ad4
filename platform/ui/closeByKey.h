#pragma once

class QWidget;

// Lets Ctrl+W close the window. Without this, a tool window inherits the shortcuts of its parent, which would be closed
// instead.
void closeByKey(QWidget& window);

// Lets Escape close the window, as it closes dialogs.
void closeByEscape(QWidget& window);
