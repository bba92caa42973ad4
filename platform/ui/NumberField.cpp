#include "platform/ui/NumberField.h"

#include <QLineEdit>
#include <utility>

#include "platform/ui/TextField.h"

NumberField::NumberField(const NumberRange& range, QWidget* parent)
    : QDoubleSpinBox(parent), m_formatter(range.formatter), m_unit(range.unit)
{
    setLocale(QLocale::c());
    setKeyboardTracking(false);
    setDecimals(range.decimals);
    setRange(range.minimum, range.maximum);
    setSingleStep(range.step);
    setSuffix(m_unit);
    lineEdit()->setPlaceholderText(tr("Multiple Selected"));
    connect(lineEdit(), &QLineEdit::textEdited, this, [this](const QString& text) {
        m_isTyped = true;
        m_isMultiple = m_isMultiple && text.isEmpty();
    });
    connect(this, &QAbstractSpinBox::editingFinished, this, [this] {
        if (!std::exchange(m_isTyped, false) || m_isMultiple)
            return;
        lineEdit()->setText(lineEdit()->text());  // forgets what was typed, so that undo is the program's again
        emit taken(value());
    });
}

void NumberField::showNumber(double number)
{
    show(number, false);
}

void NumberField::showMultiple(double first)
{
    show(first, true);
}

void NumberField::show(double number, bool isMultiple)
{
    if (m_isTyped)
        return;
    m_isMultiple = isMultiple;
    setValue(number);
    setSuffix(isMultiple ? QString() : m_unit);  // also shows the text anew
}

bool NumberField::event(QEvent* event)
{
    return isUndoKeyForProgram(*event, *lineEdit()) ? false : QDoubleSpinBox::event(event);
}

void NumberField::stepBy(int steps)
{
    m_isMultiple = false;
    QDoubleSpinBox::stepBy(steps);
    m_isTyped = false;
    emit taken(value());
}

QString NumberField::textFromValue(double value) const
{
    if (m_isMultiple)
        return {};
    return m_formatter ? m_formatter->stringForObjectValue(value) : QDoubleSpinBox::textFromValue(value);
}

double NumberField::valueFromText(const QString& text) const
{
    if (!m_formatter)
        return QDoubleSpinBox::valueFromText(text);
    const auto typed = m_formatter->getObjectValueForString(text);
    return typed.isValid() ? typed.toDouble() : value();
}

QValidator::State NumberField::validate(QString& text, int& position) const
{
    return m_formatter ? QValidator::Acceptable : QDoubleSpinBox::validate(text, position);
}
