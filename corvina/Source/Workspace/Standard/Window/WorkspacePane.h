// The middle of the main window: a header, and below it the stage with the tool bar of layout mode.
// Main thread only.
#pragma once

#include <QWidget>

class QMenu;
class SegmentedProjectHeader;
class WsStandardWorkspaceController;

class WorkspacePane : public QWidget {
    Q_OBJECT
public:
    // The controller creates the view of the stage, which becomes the pane's focus proxy.
    explicit WorkspacePane(WsStandardWorkspaceController& controller, QWidget* parent = nullptr);

    SegmentedProjectHeader& header() { return *m_header; }
    // With a menu the header gets a button for it. The caller keeps ownership of the menu.
    void updateWorkspaceTitleMenu(const QString& title, QMenu* menu = nullptr);

private:
    SegmentedProjectHeader* m_header;
};
