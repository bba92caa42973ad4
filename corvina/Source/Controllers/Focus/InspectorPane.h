// The pane of the main window that shows the inspectors of whatever is selected in the pane with the keyboard focus: a
// header, and below it the tabs. WsFocusController fills it. Main thread only.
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

    // The menu stays the caller's.
    void setInspectorHeader(const QString& title, bool hasPlusButton, QMenu* gearMenu);

private:
    SegmentedProjectHeader* m_header;
    WsPaneTabView* m_tabView;
};
