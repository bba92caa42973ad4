// The dB scale next to the level meters. Main thread only.
#pragma once

#include <QWidget>

class WsMixerRulerView : public QWidget {
public:
    explicit WsMixerRulerView(QWidget* parent = nullptr);

    // The upper edge of the meters.
    void setBaseline(double y);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    double m_baseline = 0;
};
