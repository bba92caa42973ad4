// Assigns the panes of the main window to its regions, shows those that the window mode needs, and restores the
// keyboard focus of each mode. Main thread only.
#pragma once

#include <QMap>
#include <QObject>

#include "corvina/Source/Controllers/Focus/WsLayoutView.h"
#include "corvina/Source/Models/WsWindowMode.h"

class QMenu;
class WorkspacePane;
class WsFocussingBox;
class WsMainWindowController;

class WsLayoutController : public QObject {
    Q_OBJECT
public:
    // Adds the panes to the layout view, which the caller places in the window.
    WsLayoutController(WsMainWindowController* windowController, QWidget* patchList, WorkspacePane* workspace,
        QWidget* channelStrips);

    WsLayoutView* layoutView() const { return m_layoutView; }

    // Sets the palette, which is below the workspace in layout mode, and takes ownership of it. Without a palette, the
    // region stays hidden. `controller` may be a WsInspectorOwner.
    void setPaletteView(QWidget* palette, QObject* controller = nullptr);
    // The inspector is on the left in layout mode, and below the workspace in edit mode.
    WsLayoutSubview* inspectorRegion() const;

    // Call when the main window has changed its mode.
    void setWindowMode(WsWindowMode mode);
    // Call after showing or hiding a region: if the pane with the focus is hidden now, the workspace gets the focus.
    void checkFocus();

    // ---- Offered: Corvina does not call these ----

    // The menu in the workspace's header in layout mode.
    QMenu* workspaceLayoutMenu() const { return m_workspaceLayoutMenu; }

private:
    // `controller` may be a WsInspectorOwner.
    WsFocussingBox* newBox(QWidget* pane, QObject* controller = nullptr);
    void place(WsLayoutRegion region, WsFocussingBox* box, QSize minSize, const char* hidingSetting = nullptr);
    void saveAndRestoreFocusState(WsFocussingBox* lastBox);

    WsMainWindowController* m_windowController;
    WsLayoutView* m_layoutView;
    WorkspacePane* m_workspace;
    QMenu* m_workspaceLayoutMenu;
    WsFocussingBox* m_patchlistBox;
    WsFocussingBox* m_workspaceBox;
    WsFocussingBox* m_channelStripBox;
    WsFocussingBox* m_inspectorBox;  // never reported as having the focus
    WsFocussingBox* m_paletteBox = nullptr;
    QMap<WsWindowMode, WsFocussingBox*> m_focusState;
};
