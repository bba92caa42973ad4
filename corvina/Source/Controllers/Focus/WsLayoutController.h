// Puts the panes of the main window into its regions, shows those that the window mode needs, and returns the keyboard
// to the pane that had it when the mode was left. Main thread only.
#pragma once

#include <QMap>
#include <QObject>

#include "corvina/Source/Controllers/Focus/WsLayoutView.h"
#include "corvina/Source/Controllers/WsWindowMode.h"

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

    // Called when the main window has changed its mode.
    void setWindowMode(WsWindowMode mode);
    // Called after a region was shown or hidden: the workspace takes the keyboard from a pane that is hidden now.
    void checkFocus();

private:
    WsFocussingBox* addPane(WsLayoutSubview* region, QWidget* pane, QSize minSize);
    void saveAndRestoreFocusState(WsFocussingBox* lastBox);

    WsMainWindowController* m_windowController;
    WsLayoutView* m_layoutView;
    WorkspacePane* m_workspace;
    WsFocussingBox* m_workspaceBox;
    QMap<WsWindowMode, WsFocussingBox*> m_focusState;
};
