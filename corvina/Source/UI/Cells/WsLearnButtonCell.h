// The look of a WsLearnButton: its title, and while it learns a red glow that swells once a second. Main thread only.
#pragma once

#include <QTimer>

class QPainter;
class Segment;

class WsLearnButtonCell : public QObject {
    Q_OBJECT
public:
    // Titles and redraws the segment, which outlives it.
    explicit WsLearnButtonCell(Segment& segment);

    // Tells nobody of the change.
    bool pulsating() const { return m_pulse.isActive(); }
    void setPulsating(bool pulsating);

    // The brightness of the glow, from 0 to 1, and its next step.
    double pulseStatus() const;
    void firePulse();

    void drawGlow(QPainter& painter) const;

private:
    Segment& m_segment;
    QTimer m_pulse;
    int m_step = 0;  // within the cycle
};
