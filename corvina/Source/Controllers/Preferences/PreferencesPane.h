// A pane of the preferences window. A new one is created each time the user selects it. Main thread only.
#pragma once

#include <QWidget>

class PreferencesPane : public QWidget {
public:
    // Called when the pane is added to the window, or the window is shown again. Read and start to observe values here.
    virtual void awakeFromNib() {}
    // Called when another pane replaces this one, or the window has closed.
    virtual void removeFromWindow() {}
};
