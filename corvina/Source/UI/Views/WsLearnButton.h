// The "Learn" button of the inspectors that assign hardware controllers: a click turns learning on or off. Main thread
// only.
//
//     connect(learnButton, &WsLearnButton::learnModeChanged, this, &DrumPadInspector::setLearnMode);
#pragma once

#include "corvina/Source/UI/Cells/WsLearnButtonCell.h"
#include "frameworks/Tessel/SegmentedControl.h"

class WsLearnButton : public SegmentedControl {
    Q_OBJECT
public:
    explicit WsLearnButton(QWidget* parent = nullptr);

    bool learning() const { return m_cell.pulsating(); }
    // Has the same effect as a click. cell().setPulsating() only changes the look.
    void setPulsating(bool pulsating);
    WsLearnButtonCell& cell() { return m_cell; }

    // Wide enough for both titles.
    QSize sizeHint() const override;

signals:
    // Emitted once for each change, after it.
    void learnModeChanged(bool isLearning, WsLearnButton* button);

protected:
    void mouseDoubleClickEvent(QMouseEvent*) override {}  // counts as one click, or it would end what it began
    void layoutCells() override { segment(0).setFrame(rect()); }
    void drawSegment(QPainter& painter, const Segment& segment) override;

private:
    Segment& makeSegment();

    WsLearnButtonCell m_cell {makeSegment()};
};
