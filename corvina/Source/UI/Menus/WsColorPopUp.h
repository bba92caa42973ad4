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
    // For owners whose colours differ from those of the menu: the action of "Default", if it is not to choose the
    // type's default colour; and the conversion of a colour that was chosen in the panel.
    std::function<void()> takeDefault;
    std::function<QColor(const QColor&)> colorFromPanel;

    // Selects the colour's item. A colour that is not a preset gets an item of its own. An invalid colour means that
    // several objects have different colours.
    void showColor(const QColor& color);

    QSize sizeHint() const override { return {76, 22}; }

signals:
    // Emitted when the user has chosen a colour; in the colour panel with each movement of the mouse.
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
    bool m_isTakingFromPanel = false;
};
