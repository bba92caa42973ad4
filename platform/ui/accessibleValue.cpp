/*
 * Gives buttons a value that screen readers can query. setAccessibleValue() stores it in a dynamic
 * property of the button, which makeInterface() looks for when Qt wants an accessible interface,
 * and which AccessibleButton reads again at each query. Qt keeps the interface that it once made
 * for a button, so the first value must be set before that. colorName() stands apart and puts a
 * colour into words.
 */
#include "platform/ui/accessibleValue.h"

#include <QAbstractButton>
#include <QAccessibleWidget>
#include <QColor>
#include <QCoreApplication>
#include <algorithm>

#include "platform/ui/notifyScreenReader.h"

namespace {

constexpr const char* valueProperty = "accessibleValue";

QString tr(const char* text) { return QCoreApplication::translate("ColorName", text); }

class AccessibleButton : public QAccessibleWidget {
public:
    explicit AccessibleButton(QAbstractButton* button) : QAccessibleWidget(button, QAccessible::Button) {}

    QString text(QAccessible::Text kind) const override
    {
        const auto value = button()->property(valueProperty).toString();
        // Like Qt's combo boxes on Linux: a button without a name of its own uses its value as name, and screen readers
        // find its label through the relation between both.
        if (kind == QAccessible::Value || (kind == QAccessible::Name && button()->accessibleName().isEmpty()))
            return value;
        const auto text = QAccessibleWidget::text(kind);
        if (kind != QAccessible::Description)
            return text;
        // Begins with the value, because Qt does not pass QAccessible::Value on to screen readers on Linux.
        QStringList parts {value, text};
        parts.removeAll(QString());
        return parts.join(", ");
    }
    QStringList actionNames() const override { return {pressAction()}; }
    void doAction(const QString& name) override
    {
        if (name == pressAction())
            button()->click();
    }

private:
    QAbstractButton* button() const { return static_cast<QAbstractButton*>(widget()); }
};

// Null leaves the object to Qt's other factories, so buttons without the property keep their usual
// interface.
QAccessibleInterface* makeInterface(const QString&, QObject* object)
{
    auto* button = qobject_cast<QAbstractButton*>(object);
    return button && button->property(valueProperty).isValid() ? new AccessibleButton(button) : nullptr;
}

}  // namespace

void setAccessibleValue(QAbstractButton& button, const QString& value)
{
    // A static initialiser runs once, so later calls do not install the factory again.
    static const bool isInstalled = (QAccessible::installFactory(makeInterface), true);
    Q_UNUSED(isInstalled);
    if (button.property(valueProperty) == value)
        return;
    button.setProperty(valueProperty, value);
    // Sent after the property is set, since a screen reader may ask for the value in response.
    QAccessibleValueChangeEvent event(&button, value);
    QAccessible::updateAccessibility(&event);
    if (button.hasFocus())
        notifyScreenReader(value);
}

QString colorName(const QColor& color)
{
    // Upper bounds in degrees, ascending: the first one that is not below the hue wins. 216 is
    // past 195 and gives blue, up to 255. Red is at both ends of the circle.
    static constexpr std::pair<int, const char*> hues[] {{15, QT_TR_NOOP("red")}, {45, QT_TR_NOOP("orange")},
        {70, QT_TR_NOOP("yellow")}, {160, QT_TR_NOOP("green")}, {195, QT_TR_NOOP("turquoise")},
        {255, QT_TR_NOOP("blue")}, {290, QT_TR_NOOP("purple")}, {350, QT_TR_NOOP("pink")}, {360, QT_TR_NOOP("red")}};
    float hue = 0, saturation = 0, lightness = 0;
    color.getHslF(&hue, &saturation, &lightness);
    if (lightness < 0.08F)
        return tr("black");
    if (lightness > 0.95F)
        return tr("white");
    // Greys have no hue and Qt reports -1, which finds red, but their saturation of 0 then selects
    // grey.
    const auto* last = std::ranges::find_if(hues, [&](const auto& entry) { return 360 * hue <= float(entry.first); });
    const auto name = saturation < 0.12F ? tr("grey") : tr(last->second);
    // For RGB 0, 0, 128, the hue is 240 degrees and the lightness 0.25, which gives "dark blue".
    return lightness < 0.35F ? tr("dark %1").arg(name) : lightness > 0.7F ? tr("light %1").arg(name) : name;
}
