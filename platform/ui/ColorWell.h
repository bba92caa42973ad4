// A button that shows a colour and lets the user choose another in the colour panel. Main thread only.
#pragma once

#include <QAbstractButton>
#include <QColor>

class ColorWell : public QAbstractButton {
    Q_OBJECT
public:
    explicit ColorWell(QWidget* parent = nullptr);

    // An invalid colour is shown as "Multiple Selected".
    void showColor(const QColor& color);

    QSize sizeHint() const override { return {56, 20}; }

signals:
    // Emitted when the user chooses a colour; continuously while dragging in the panel.
    void taken(const QColor& color);

protected:
    void paintEvent(QPaintEvent* event) override;
    void showEvent(QShowEvent* event) override;

private:
    void setColor(const QColor& color);
    void take(const QColor& color);

    QColor m_color;
};
