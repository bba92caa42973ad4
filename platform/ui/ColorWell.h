// A button that shows a colour and lets the user choose another, from a menu and from the colour panel. Main thread
// only.
#pragma once

#include <QAbstractButton>
#include <QColor>
#include <QList>

// What the menu offers; an invalid colour among the presets is a separator.
struct ColorChoices {
    QList<QColor> presets = {};
    QColor defaultColor = {};
};

class ColorWell : public QAbstractButton {
    Q_OBJECT
public:
    // Without presets the button opens the panel at once.
    explicit ColorWell(const ColorChoices& choices = {}, QWidget* parent = nullptr);

    // No colour is shown as "Multiple Selected".
    void showColor(const QColor& color);

    QSize sizeHint() const override { return {56, 20}; }

signals:
    // The user has chosen a colour; in the panel with each move of the mouse.
    void taken(const QColor& color);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void openMenu();
    void openPanel();

    const ColorChoices m_choices;
    QColor m_color;
};
