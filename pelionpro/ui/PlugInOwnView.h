// Holds the window that a plug-in brings itself. Only with an X server.
#pragma once

#include <QWidget>

#include "pelionpro/ui/PlugInPlace.h"
#include "pelionpro/ui/XDisplay.h"

class QKeyEvent;

class PlugInOwnView : public QWidget {
    Q_OBJECT
public:
    // Whether the plug-in has such a window that can be shown here.
    static bool isPossibleFor(const PlugInPlace& place);

    explicit PlugInOwnView(const PlugInPlace& place, QWidget* parent = nullptr);
    ~PlugInOwnView() override;
    // Deletes it, or puts it out of sight for good when the plug-in hangs: its window may still be drawn by threads of
    // its own. Does nothing with null.
    static void end(PlugInOwnView* view);

    // False when the plug-in cannot open it.
    bool open();
    // To be called 30 times a second while it is seen. The plug-in may have been made anew: false when that one cannot
    // open it.
    bool refresh();

    // Hands a key to the plug-in while the pointer is on its window, as the X server does with all others. Only for a
    // window that is made with the program's own Qt, which sends keys elsewhere. False when the plug-in has no use for
    // it.
    bool handleKey(QKeyEvent& event) const;

protected:
    void changeEvent(QEvent* event) override;

private:
    void takeMainWindowKeys() const;
    void takeSize(QSize pixels);
    QSize sizeOfContents() const;
    XReply<xcb_query_tree_reply_t> contents() const;

    const PlugInPlace m_place;
    bool m_hasAskedForSize = false;
};
