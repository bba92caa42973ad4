// The middle of the main window: which patch is played, to be read from afar, the stage, and the piano.
// Main thread only.
#pragma once

#include <QWidget>

#include "platform/model/Observation.h"

class QLabel;
class SegmentedProjectHeader;
class WsDocument;

class WorkspacePane : public QWidget {
    Q_OBJECT
public:
    explicit WorkspacePane(WsDocument* document, QWidget* parent = nullptr);

    SegmentedProjectHeader& header() { return *m_header; }

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void currentNodeDidChange();
    void updateNames();

    WsDocument* m_document;
    SegmentedProjectHeader* m_header;
    QLabel* m_setName;
    QLabel* m_patchName;
    Observation m_nodeObservation;
    Observation m_nameObservation;
    Observation m_treeObservation;
};
