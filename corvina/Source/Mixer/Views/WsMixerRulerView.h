// The scale in dB beside the level meters. Main thread only.
#pragma once

#include <QWidget>

class WsMixerRulerView : public QWidget {
public:
    explicit WsMixerRulerView(QWidget* parent = nullptr);

    // The top of the meters.
    void setBaseline(double y);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    double m_baseline = 0;
};
