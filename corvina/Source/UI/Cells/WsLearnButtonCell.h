// The look of a WsLearnButton: its title, and while it learns a red glow that swells once a second. Main thread only.
#pragma once

#include <QTimer>

class QPainter;
class Segment;

class WsLearnButtonCell : public QObject {
    Q_OBJECT
public:
    // Sets the segment's title and redraws it. The segment must outlive the cell.
    explicit WsLearnButtonCell(Segment& segment);

    // Changing this emits no signal.
    bool pulsating() const { return m_pulse.isActive(); }
    void setPulsating(bool pulsating);

    // The brightness of the glow, from 0 to 1, and its next step.
    double pulseStatus() const;
    void firePulse();

    void drawGlow(QPainter& painter) const;

private:
    Segment& m_segment;
    QTimer m_pulse;
    int m_step = 0;  // position in the cycle
};
