// A pop-up button that shows a colour, and offers the presets of a colour type, the type's default and the colour
// panel. Main thread only.
//
//     WsColorPopUp::addTo(form, tr("Color:"), "objectColor", WsColorSource::objectColors).shown("canHaveColor");
#pragma once

#include <QColor>
#include <functional>

#include "corvina/Source/UI/Menus/WsPopUpButton.h"

class Form;
class FormRow;

class WsColorPopUp : public WsPopUpButton {
    Q_OBJECT
public:
    explicit WsColorPopUp(int colorType, QWidget* parent = nullptr);
    static FormRow& addTo(Form& form, const QString& label, const QString& key, int colorType);

    const QColor& color() const { return m_color; }
    // For owners whose colours differ from those of the menu: what "Default" does, in place of taking the type's default
    // colour, and which colour is meant by one that was mixed in the panel.
    std::function<void()> takeDefault;
    std::function<QColor(const QColor&)> colorFromPanel;

    // Selects the colour's item; one that is no preset gets an item of its own. An invalid colour stands for several.
    void showColor(const QColor& color);

    QSize sizeHint() const override { return {76, 22}; }

signals:
    // The user has chosen a colour; in the panel with each move of the mouse.
    void taken(const QColor& color);

protected:
    void paintEvent(QPaintEvent* event) override;
    void showEvent(QShowEvent* event) override;

private:
    void rebuildMenu();
    void selectItemOfColor();
    void choose(const QAction* item);
    void openPanel();
    void takeMixed(const QColor& color);
    void take(const QColor& color);

    const int m_colorType;
    QColor m_color;
    QColor m_mixedColor;  // the last one from the panel
};
