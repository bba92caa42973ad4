// The pane of the main window with the inspectors for the current selection: a header with tabs below. The selection is
// that of the pane with the keyboard focus. WsFocusController fills this pane. Main thread only.
#pragma once

#include <QWidget>

class QMenu;
class SegmentedProjectHeader;
class WsPaneTabView;

class InspectorPane : public QWidget {
    Q_OBJECT
public:
    explicit InspectorPane(QWidget* parent = nullptr);

    SegmentedProjectHeader& header() { return *m_header; }
    WsPaneTabView& tabView() { return *m_tabView; }

    // The caller keeps ownership of the menu.
    void setInspectorHeader(const QString& title, bool hasPlusButton, QMenu* gearMenu);

private:
    SegmentedProjectHeader* m_header;
    WsPaneTabView* m_tabView;
};
