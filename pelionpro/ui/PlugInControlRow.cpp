/*
 * Shows one control of a plug-in as a button, check box, menu, or slider with a text field,
 * depending on its flags and limit. What the user does goes to moveTo(), which moves the control
 * in the plug-in's editor and then reads back what the editor holds. refresh() brings position and
 * text to the screen through m_show, which the make functions set to suit their widget. The editor
 * is fetched anew for each action, since it may be gone by then.
 */
#include "pelionpro/ui/PlugInControlRow.h"

#include <QAccessibleWidget>
#include <QCheckBox>
#include <QComboBox>
#include <QHBoxLayout>
#include <QPushButton>
#include <QSlider>

#include "kxaudioengine/Engine/Host/CPlugIn.h"
#include "platform/model/values/Formatter.h"
#include "platform/ui/TextField.h"
#include "platform/ui/scrollPast.h"
#include "platform/ui/selectWholeByClick.h"

namespace {

// After a click, Space still plays and stops the music. Tab reaches the control.
constexpr auto notByClick = Qt::TabFocus;

// Positions run from 0 to the limit, so a limit of 159 still gives a menu, with up to 160 items,
// and 160 gives a slider.
constexpr int32_t mostMenuItems = 160;

// A slider whose positions have texts.
class ControlSlider : public QSlider {
public:
    ControlSlider() : QSlider(Qt::Horizontal) {}

    std::function<QString(int position)> text = [](int) { return QString(); };
    std::function<std::optional<int32_t>(const QString&)> positionOfText = [](const QString&) { return std::nullopt; };
};

// Tells screen readers the value that the text field shows, without the unit: Qt passes on numbers only. If the texts
// at the ends are not numbers, the value is a percentage of the way.
class AccessibleControlSlider : public QAccessibleWidget, public QAccessibleValueInterface {
public:
    explicit AccessibleControlSlider(ControlSlider* slider) : QAccessibleWidget(slider, QAccessible::Slider) {}

    QString text(QAccessible::Text kind) const override
    {
        const bool isValue = kind == QAccessible::Value || kind == QAccessible::Description;
        return isValue ? slider().text(slider().value()) : QAccessibleWidget::text(kind);
    }
    void* interface_cast(QAccessible::InterfaceType type) override
    {
        // The cast is needed because the value interface is the second base class: its address
        // differs from that of the object, and a void pointer cannot be adjusted later.
        return type == QAccessible::ValueInterface ? static_cast<QAccessibleValueInterface*>(this)
                                                   : QAccessibleWidget::interface_cast(type);
    }
    QVariant currentValue() const override { return valueAt(slider().value()); }
    QVariant minimumValue() const override { return valueAt(slider().minimum()); }
    QVariant maximumValue() const override { return valueAt(slider().maximum()); }
    QVariant minimumStepSize() const override { return {}; }
    void setCurrentValue(const QVariant& value) override
    {
        // In percent, 50 with a maximum of 200 sets position 100. A text that the plug-in cannot
        // interpret leaves the slider alone.
        const auto position = hasNumbers() ? slider().positionOfText(value.toString())
                                           : std::optional(int32_t(value.toDouble() / 100 * slider().maximum()));
        if (position)
            slider().setValue(*position);
    }

private:
    ControlSlider& slider() const { return *static_cast<ControlSlider*>(widget()); }
    std::optional<double> numberAt(int position) const
    {
        bool isNumber = false;
        // Only the part before the first space counts: "-6.0 dB" gives -6.
        const double number = slider().text(position).section(' ', 0, 0).toDouble(&isNumber);
        return isNumber ? std::optional(number) : std::nullopt;
    }
    bool hasNumbers() const
    {
        // Numbers are used only if they rise from one end to the other and the present value is
        // one too. If the lowest position reads "Off", percentages are used instead.
        const auto least = numberAt(slider().minimum()), most = numberAt(slider().maximum());
        return least && most && *least < *most && numberAt(slider().value());
    }
    double valueAt(int position) const
    {
        // The position is the minimum, the maximum or the present value, the three that
        // hasNumbers() has just checked, so numberAt() has a result here.
        return hasNumbers() ? *numberAt(position) : std::round(100.0 * position / slider().maximum());
    }
};

QAccessibleInterface* makeInterface(const QString&, QObject* object)
{
    // Returning null for other objects lets Qt make its usual interface for them.
    auto* slider = dynamic_cast<ControlSlider*>(object);
    return slider ? new AccessibleControlSlider(slider) : nullptr;
}

}  // namespace

PlugInControlRow::PlugInControlRow(
    const PlugInPlace& place, int32_t control, const PnParamRecord& record, QWidget* parent)
    : QWidget(parent), m_place(place), m_control(control)
{
    // The editor must be open when a row is made. Later calls check for null.
    KxDSPEditor& editor = *place.editor();
    const int32_t limit = editor.limit(control);
    const auto name = QString::fromStdString(record.name);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins({});

    QWidget* widget = nullptr;
    // Tested first, as a momentary control with a limit of 1 would otherwise become a check box.
    if (record.flags & ControlFlag::Momentary)
        widget = makeButton(name);
    else if (limit == 1)
        widget = makeSwitch();
    else if ((record.flags & ControlFlag::Stepped) && limit < mostMenuItems)
        widget = makeMenu(editor);
    else
        widget = makeSlider(*row, name, limit);
    widget->setAccessibleName(name);
    // Put at the front because makeSlider() has already added its text field to the row.
    row->insertWidget(0, widget, 1);
    setEnabled(!(record.flags & ControlFlag::ReadOnly));
    refresh(editor);
}

QWidget* PlugInControlRow::makeButton(const QString& name)
{
    auto* button = new QPushButton(name);
    button->setFocusPolicy(notByClick);
    connect(button, &QPushButton::pressed, this, [this] { moveTo(1); });
    connect(button, &QPushButton::released, this, [this] { moveTo(0); });
    return button;
}

QWidget* PlugInControlRow::makeSwitch()
{
    auto* box = new QCheckBox;
    box->setFocusPolicy(notByClick);
    // clicked() is not emitted by setChecked(), so showing a position does not move the control
    // again.
    connect(box, &QCheckBox::clicked, this, [this](bool isOn) { moveTo(isOn); });
    m_show = [this, box](KxDSPEditor& editor, int32_t position) {
        box->setChecked(position != 0);
        box->setText(QString::fromStdString(editor.text(m_control, position)));
    };
    return box;
}

// Positions without text are gaps in the list, and are omitted.
QWidget* PlugInControlRow::makeMenu(KxDSPEditor& editor)
{
    auto* menu = new QComboBox;
    menu->setFocusPolicy(notByClick);
    scrollPast(*menu);
    menu->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    for (int32_t position = 0; position <= editor.limit(m_control); ++position) {
        // The position is stored with the item, as gaps shift the index: with texts "A", "" and
        // "C", the second item stands for position 2.
        if (const auto text = QString::fromStdString(editor.text(m_control, position)).trimmed(); !text.isEmpty())
            menu->addItem(text, position);
    }
    connect(menu, &QComboBox::activated, this, [this, menu] { moveTo(menu->currentData().toInt()); });
    m_show = [menu](KxDSPEditor&, int32_t position) { menu->setCurrentIndex(menu->findData(position)); };
    return menu;
}

QWidget* PlugInControlRow::makeSlider(QHBoxLayout& row, const QString& name, int32_t limit)
{
    // A static is initialised once, so the factory is installed with the first slider and not
    // again for each row.
    static const bool isAccessible = (QAccessible::installFactory(makeInterface), true);
    Q_UNUSED(isAccessible);
    auto* slider = new ControlSlider;
    scrollPast(*slider);
    slider->setRange(0, limit);
    // A limit of 1000 gives steps of 10 and 50. With a limit of 8 both divisions give 0, hence the
    // minimum of 1.
    slider->setSingleStep(std::max(limit / 100, 1));  // by an arrow key
    slider->setPageStep(std::max(limit / 20, 1));
    slider->text = [this](int position) { return textAt(position); };
    slider->positionOfText = [this](const QString& text) { return positionOfText(text); };
    slider->setMinimumWidth(90);
    connect(slider, &QSlider::valueChanged, this, &PlugInControlRow::moveTo);

    auto* field = new TextField;
    selectWholeByClick(*field);
    field->setAccessibleName(tr("%1 value").arg(name));
    field->setAlignment(Qt::AlignRight);
    field->setFixedWidth(field->fontMetrics().horizontalAdvance("-00000.0 cent"));
    field->setFocusPolicy(Qt::ClickFocus);
    connect(field, &TextField::taken, this, [this, field](const QString& text) {
        enter(text);
        PnPlugInReportEdits(m_place.document);
        field->clearFocus();
    });
    row.addWidget(field);

    m_show = [this, slider, field](KxDSPEditor&, int32_t position) {
        // Without the blocker, valueChanged() would call moveTo() for a position that is merely
        // being shown.
        const QSignalBlocker blocker(slider);
        // During a drag the knob stays with the mouse, while the field already shows the plug-in's
        // value.
        if (!slider->isSliderDown())
            slider->setValue(position);
        field->showText(textAt(position));
    };
    return slider;
}

QString PlugInControlRow::textAt(int32_t position) const
{
    auto* editor = m_place.editor();
    if (!editor)
        return {};
    auto text = QString::fromStdString(editor->text(m_control, position)).trimmed();
    const auto record = m_place.call(PnPlugInParamRecord, m_control);
    bool isNumber = false;
    text.toDouble(&isNumber);
    // The unit is added to plain numbers only: "3.5" becomes "3.5 dB", while "Off" or "3.5 dB"
    // stays as it is.
    if (isNumber && record && !record->unit.empty())
        text += ' ' + QString::fromStdString(record->unit).trimmed();
    return text;
}

void PlugInControlRow::moveTo(int32_t position)
{
    if (auto* editor = m_place.editor())
        editor->move(m_control, position);
    // Shows at once where the control really is, which may differ from the position asked for.
    refreshNow();
}

// Ignores text that the plug-in cannot interpret.
void PlugInControlRow::enter(const QString& text)
{
    const auto position = positionOfText(text);
    position ? moveTo(*position) : refreshNow();
}

std::optional<int32_t> PlugInControlRow::positionOfText(const QString& text) const
{
    auto* editor = m_place.editor();
    const auto record = m_place.call(PnPlugInParamRecord, m_control);
    if (!editor || !record)
        return std::nullopt;
    auto entry = text.trimmed();
    // Clearing the field and confirming it returns the control to its default.
    if (entry.isEmpty())
        return editor->defaultPosition(m_control);
    // The unit is removed before the number is interpreted: "3.5 db" becomes "3.5". An empty unit
    // matches too, but removes nothing.
    if (const auto unit = QString::fromStdString(record->unit).trimmed(); entry.endsWith(unit, Qt::CaseInsensitive))
        entry = entry.chopped(unit.size()).trimmed();
    if (hasLeadingNumber(entry))
        entry = withPlainDigits(entry);
    return editor->positionOfText(m_control, entry.toStdString());
}

void PlugInControlRow::refreshNow()
{
    // Forces m_show to run even if the position is the same, so that a rejected entry in the text
    // field gives way to the real value.
    m_shown.reset();
    if (auto* editor = m_place.editor())
        refresh(*editor);
}

void PlugInControlRow::refresh(KxDSPEditor& editor)
{
    // The revision is compared as well, so that texts are shown anew when it changes while the
    // position stays.
    const std::pair now(editor.position(m_control), editor.revision());
    if (std::exchange(m_shown, now) != now)
        m_show(editor, now.first);
}
