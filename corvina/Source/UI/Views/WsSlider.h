// A slider that returns to its default value on a click with Alt, or with Shift, as many window managers keep Alt for
// themselves. Main thread only.
#pragma once

#include <QSlider>

class WsSlider : public QSlider {
    Q_OBJECT
public:
    explicit WsSlider(Qt::Orientation orientation = Qt::Horizontal, QWidget* parent = nullptr);

    int defaultValue() const { return m_defaultValue; }
    void setDefaultValue(int value) { m_defaultValue = value; }

    // Emits the same signals as a movement by the user.
    void resetToDefault();

    // ---- Offered: Corvina does not call these ----

    bool usesDefault() const { return m_usesDefault; }
    void setUsesDefault(bool usesDefault) { m_usesDefault = usesDefault; }

protected:
    void mousePressEvent(QMouseEvent* event) override;

private:
    int m_defaultValue = 0;
    bool m_usesDefault = true;
};
