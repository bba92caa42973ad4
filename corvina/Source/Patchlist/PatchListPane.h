// The pane of the main window that shows the concert's sets and patches: a header with the buttons to add and to change
// them, and below it the patch list. Main thread only.
//
//     auto* patchList = new PatchListPane(document);
//     Commands::setOwner(window, &patchList->controller());  // its commands work wherever the focus is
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
