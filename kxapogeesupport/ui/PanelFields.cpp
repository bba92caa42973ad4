/*
 * Builds the two compound form fields and ties them to a Form. What the user enters goes out
 * through taken() and is written under the row's key; the function handed to Form::field() brings
 * the stored value back to the screen. Showing a value on the slider or the radio buttons emits no
 * taken(), so a refresh is not mistaken for input.
 */
#include "kxapogeesupport/ui/PanelFields.h"

#include <QBoxLayout>
#include <QButtonGroup>
#include <QRadioButton>
#include <QSignalBlocker>
#include <QSlider>

#include "platform/ui/Form.h"
#include "platform/ui/tabToChosen.h"

namespace {

// Wider than the sliders, so that a typed 90 still reaches the receiver of taken() where the
// slider ends at 75.
constexpr int widest = 999;

// The bool counts as 0 or 1 characters: "Gain:" becomes "Gain", and "Gain" stays as it is.
QString nameOf(const QString& label) { return label.chopped(label.endsWith(':')); }

}  // namespace

LevelField::LevelField(const QString& name)
    : m_slider(new QSlider(Qt::Horizontal)),
      m_number(new NumberField({.minimum = -widest, .maximum = widest, .unit = " dB"}))
{
    m_slider->setAccessibleName(name);
    m_slider->setMinimumWidth(60);
    m_number->setAccessibleName(name);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->addWidget(m_slider, 1);
    row->addWidget(m_number);
    connect(m_slider, &QSlider::valueChanged, this, &LevelField::taken);
    // Levels are whole decibels: a typed 12.6 goes out as 13.
    connect(m_number, &NumberField::taken, this, [this](double number) { emit taken(qRound(number)); });
}

void LevelField::setRange(std::pair<int, int> range)
{
    // A narrower range moves the slider's value, which would otherwise go out as the user's input.
    const QSignalBlocker blocker(m_slider);
    m_slider->setRange(range.first, range.second);
}

void LevelField::showLevel(int decibels)
{
    const QSignalBlocker blocker(m_slider);
    m_slider->setValue(decibels);
    m_number->showNumber(decibels);
}

RadioButtons::RadioButtons(const QString& name, const QStringList& titles) : m_buttons(new QButtonGroup(this))
{
    setAccessibleName(name);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    for (const auto& title : titles) {
        auto* button = new QRadioButton(title);
        // The size is read before the button is added, so the IDs are the positions in `titles`,
        // from 0.
        m_buttons->addButton(button, int(m_buttons->buttons().size()));
        row->addWidget(button);
    }
    row->addStretch();
    // setChecked() does not emit idClicked, so showChoice() reports nothing.
    connect(m_buttons, &QButtonGroup::idClicked, this, &RadioButtons::taken);
    tabToChosen(*m_buttons);
}

void RadioButtons::showChoice(int index)
{
    // An index without a button leaves the choice as it is.
    if (auto* button = m_buttons->button(index))
        button->setChecked(true);
}

FormRow& addLevel(Form& form, const QString& label, const QString& key, std::function<std::pair<int, int>()> range)
{
    auto* field = new LevelField(nameOf(label));
    QObject::connect(field, &LevelField::taken, &form, [&form, key](int decibels) { form.write(key, decibels); });
    // The range comes first: with an old range of 10 to 75, the slider would turn a new value of 5
    // into 10.
    return form.field(label, key, field, [field, range = std::move(range)](const QVariant& value) {
        field->setRange(range());
        field->showLevel(value.toInt());
    });
}

FormRow& addRadioButtons(Form& form, const QString& label, const QString& key, const QStringList& titles)
{
    auto* field = new RadioButtons(nameOf(label), titles);
    QObject::connect(field, &RadioButtons::taken, &form, [&form, key](int index) { form.write(key, index); });
    return form.field(label, key, field, [field](const QVariant& value) { field->showChoice(value.toInt()); });
}
