// The strip above a pane of the main window. Segment 0 shows the pane's title and takes the remaining width. The other
// segments are narrow buttons with a picture or a short label, each with an action or a menu. Main thread only.
//
//     header->setSegmentCount(3);
//     header->segment(0).setLabel(tr("Patch List"));
//     header->segment(1).setImage(Picture::named("plus"));
//     header->segment(1).toolTip = tr("Add a new patch");
//     header->segment(1).action = [this](Click) { addPatchFromPlusButton(nullptr); };
//     header->segment(2).setImage(Picture::named("action"));
//     header->segment(2).setMenu(patchMenu);
//     header->setPrimaryPaneView(outline);
#pragma once

#include <QPointer>

#include "frameworks/Tessel/SegmentedControl.h"

class SegmentedProjectHeader : public SegmentedControl {
    Q_OBJECT
public:
    explicit SegmentedProjectHeader(QWidget* parent = nullptr);

    // True if the header looks like that of the pane with the keyboard focus.
    bool showsFocus() const { return m_showsFocus; }
    void setShowsFocus(bool showsFocus);

    // Gets the focus when the user clicks a segment without an action, so that the commands of its menu go to this
    // pane.
    void setPrimaryPaneView(QWidget* view) { m_primaryPaneView = view; }

    // For panes that can be collapsed.
    bool isOpen() const { return m_isOpen; }

    // By default a small triangle marks only segment 0 if it has a menu. If this is on, every segment with a menu has
    // one.
    bool showMenuIndicator() const { return m_showMenuIndicator; }
    bool showMenuIndicatorForSegment(int index) const { return m_showMenuIndicator || index == 0; }

    // -1 past the last segment.
    int segmentAtPoint(QPointF point) const;
    // The left edge of a segment. For the number of segments, returns the header's width.
    int offsetOfSegment(int index) const;

    QSize sizeHint() const override { return {120, 24}; }

    // ---- Offered: Corvina does not call these ----

    // If this is off, segments keep the widths that they are given.
    void setHandleResize(bool handleResize);
    // The tool tip of the segment at the point, or else of the header.
    QString toolTipAtLocation(QPointF point) const;
    QWidget* primaryPaneView() const { return m_primaryPaneView; }
    void setIsOpen(bool isOpen);
    void setShowMenuIndicator(bool showMenuIndicator);

protected:
    void drawBackground(QPainter& painter) override;
    void drawSegment(QPainter& painter, const Segment& segment) override;
    void layoutCells() override;

private:
    void resetSegmentSizes();
    QPainterPath pathForControlBackground() const;
    void drawLabel(QPainter& painter, const Segment& segment, const QRectF& frame) const;

    QPointer<QWidget> m_primaryPaneView;
    bool m_showsFocus = false;
    bool m_isOpen = false;
    bool m_showMenuIndicator = false;
    bool m_handleResize = true;
};
