// The pane of the main window that shows the concert's sets and patches: a header with the buttons to add and to change
// them, and below it the patch list. Main thread only.
//
// The controller's commands come to it while the pane has the focus. The window hands on those that work everywhere:
//     void WsMainWindowController::addPatch(QObject* sender) { m_patchListPane->controller().addPatch(sender); }
#pragma once

#include <QWidget>

class SegmentedProjectHeader;
class WsDocument;
class WsPatchListController;
class WsPatchListOutlineView;

class PatchListPane : public QWidget {
    Q_OBJECT
public:
    explicit PatchListPane(WsDocument* document, QWidget* parent = nullptr);

    WsPatchListController& controller() { return *m_controller; }
    SegmentedProjectHeader& header() { return *m_header; }
    WsPatchListOutlineView& outlineView() { return *m_outlineView; }

private:
    SegmentedProjectHeader* m_header;
    WsPatchListOutlineView* m_outlineView;
    WsPatchListController* m_controller;
};
