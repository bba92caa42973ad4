// A pane of the preferences window, made anew each time that the user chooses it. Main thread only.
#pragma once

#include <QWidget>

class PreferencesPane : public QWidget {
public:
    // The pane comes into the window, or the window is shown again: the time to read what may have changed, and to
    // observe it.
    virtual void awakeFromNib() {}
    // Another pane takes its place, or the window has closed.
    virtual void removeFromWindow() {}
};
