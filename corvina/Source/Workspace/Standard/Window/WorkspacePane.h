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
    // Has the controller make the view of the stage, which gets the keyboard in the pane's place.
    explicit WorkspacePane(WsStandardWorkspaceController& controller, QWidget* parent = nullptr);

    SegmentedProjectHeader& header() { return *m_header; }
    // With a menu the header gets a button for it. The menu stays the caller's.
    void updateWorkspaceTitleMenu(const QString& title, QMenu* menu = nullptr);

private:
    SegmentedProjectHeader* m_header;
};
