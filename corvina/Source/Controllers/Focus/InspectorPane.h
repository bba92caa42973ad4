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

    // True while the user works in a list, such as the library, which takes all keys. What other fields do not take is
    // for the pane that the inspectors edit.
    bool listHasKeyboard() const;

signals:
    // Tab was pressed in a list, and nothing else in this pane takes the keys.
    void nextPaneWanted(int direction);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    bool focusNextPrevChild(bool next) override;

private:
    SegmentedProjectHeader* m_header;
    WsPaneTabView* m_tabView;
};
