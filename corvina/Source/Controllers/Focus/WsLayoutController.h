// Puts the panes of the main window into its regions, shows those that the window mode needs, and returns the keyboard
// to the pane that had it when the mode was left. Main thread only.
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
    // The panes go to the layout view, which the caller puts into the window.
    WsLayoutController(WsMainWindowController* windowController, QWidget* patchList, WorkspacePane* workspace,
        QWidget* channelStrips);

    WsLayoutView* layoutView() const { return m_layoutView; }

    // The palette is below the workspace in layout mode. It is taken, and without it the region stays hidden. The
    // controller can be a WsInspectorOwner.
    void setPaletteView(QWidget* palette, QObject* controller = nullptr);
    // The inspector is at the left in layout mode and below the workspace in edit mode.
    WsLayoutSubview* inspectorRegion() const;
    // What the workspace's header offers in layout mode.
    QMenu* workspaceLayoutMenu() const { return m_workspaceLayoutMenu; }

    // Called when the main window has changed its mode.
    void setWindowMode(WsWindowMode mode);
    // Called after a region was shown or hidden: the workspace takes the keyboard from a pane that is hidden now.
    void checkFocus();

private:
    // The controller can be a WsInspectorOwner.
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
    WsFocussingBox* m_inspectorBox;  // never the one with the focus
    WsFocussingBox* m_paletteBox = nullptr;
    QMap<WsWindowMode, WsFocussingBox*> m_focusState;
};
