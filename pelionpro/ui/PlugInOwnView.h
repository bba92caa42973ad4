// Embeds a plug-in's own window. Only works with an X server.
#pragma once

#include <QWidget>

#include "pelionpro/ui/PlugInPlace.h"
#include "pelionpro/ui/ProgramKeys.h"
#include "platform/ui/XDisplay.h"

class QKeyEvent;

class PlugInOwnView : public QWidget {
    Q_OBJECT
public:
    // Whether the plug-in has its own window that can be embedded.
    static bool isPossibleFor(const PlugInPlace& place);

    // True while a dialog or menu is open beside such a window. A plug-in that has made its window with the program's
    // own Qt may be waiting for it in the window's code, and must not be deleted.
    static bool isAnyWaiting();

    explicit PlugInOwnView(const PlugInPlace& place, QWidget* parent = nullptr);
    ~PlugInOwnView() override;
    // Deletes the view. If the plug-in hangs, only hides it forever, as the plug-in's threads may still draw into the
    // window. Ignores null.
    static void end(PlugInOwnView* view);

    // Opens the plug-in's window. Returns false on failure.
    bool open();
    // Call it 30 times a second while the view is visible. Reopens the window if the plug-in was recreated; returns
    // false if that fails.
    bool refresh();

    // Forwards a key to the plug-in while the pointer is over its window, as the X server does for other plug-ins. Only
    // needed for windows that are created with the program's own Qt, which sends keys elsewhere. Returns false if the
    // plug-in does not use the key.
    bool handleKey(QKeyEvent& event) const;

protected:
    void changeEvent(QEvent* event) override;

private:
    void takeMainWindowKeys();
    void takeSize(QSize pixels);
    QSize sizeOfContents() const;
    XReply<xcb_query_tree_reply_t> contents() const;
    // Those of the program's own Qt that are embedded here.
    QWidgetList widgets() const;

    const PlugInPlace m_place;
    bool m_hasAskedForSize = false;
    bool m_isOfThisQt = false;  // whether the plug-in has made its window with the program's own Qt
    // When takeMainWindowKeys() was called:
    bool m_wasLive = false;
    std::multiset<KeyCode> m_neededKeys;
};
