// The middle of the main window: a header, and the stage below it. Main thread only.
#pragma once

#include <QWidget>

class QMenu;
class SegmentedProjectHeader;

class WorkspacePane : public QWidget {
    Q_OBJECT
public:
    // Takes the view of the stage, which gets the keyboard in the pane's place.
    explicit WorkspacePane(QWidget* insertView, QWidget* parent = nullptr);

    SegmentedProjectHeader& header() { return *m_header; }
    // With a menu the header gets a button for it. The menu stays the caller's.
    void updateWorkspaceTitleMenu(const QString& title, QMenu* menu = nullptr);

private:
    SegmentedProjectHeader* m_header;
};
