/*
 * Keeps numbers set by the program apart from those the user is typing. Typing sets m_isTyped,
 * which protects the text from show() until the edit is committed, stepped or cancelled, while
 * m_shown holds what Escape restores. Typed text passes validate() on each change and fixup() if
 * it is not acceptable at the end; take() then reports the number. A formatter replaces these
 * numeric rules with its own parsing.
 */
#include "platform/ui/NumberField.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <algorithm>
#include <utility>

#include "platform/ui/selectWholeByClick.h"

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
    selectWholeByClick(*lineEdit());
    connect(lineEdit(), &QLineEdit::textEdited, this, [this](const QString& text) {
        m_isTyped = true;
        // Typed text ends the multiple state, and deleting it again does not bring that back.
        m_isMultiple = m_isMultiple && text.isEmpty();
    });
    connect(this, &QAbstractSpinBox::editingFinished, this, [this] {
        // Return and the later loss of focus both finish editing; the exchange lets only the first
        // report a number. Differing numbers that nobody replaced are left alone.
        if (!std::exchange(m_isTyped, false) || m_isMultiple)
            return;
        lineEdit()->setText(lineEdit()->text());  // clears the field's undo history, so that undo goes to the program
        take();
    });
}

void NumberField::showNumber(double number) { show({number, false}); }

void NumberField::showMultiple(double first) { show({first, true}); }

void NumberField::show(const Shown& shown)
{
    m_shown = shown;
    if (m_isTyped)
        return;
    // Set before the calls below, because textFromValue() reads it when they rewrite the text.
    m_isMultiple = shown.isMultiple;
    setValue(shown.number);
    setSuffix(shown.isMultiple ? QString() : m_unit);  // also updates the text
}

void NumberField::take()
{
    m_shown = {value(), false};
    emit taken(value());
}

void NumberField::keyPressEvent(QKeyEvent* event)
{
    // The flag is cleared before show(), which would otherwise only store the number and leave the
    // typed text.
    if (event->key() == Qt::Key_Escape && std::exchange(m_isTyped, false))
        show(m_shown);
    else
        QDoubleSpinBox::keyPressEvent(event);
}

void NumberField::stepBy(int steps)
{
    // Cleared first, so that the step writes a number instead of an empty text.
    m_isMultiple = false;
    QDoubleSpinBox::stepBy(steps);
    // Cleared only after the step, because valueFromText() needs the flag when the base class
    // interprets typed text.
    m_isTyped = false;
    take();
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
    if (!m_isTyped)
        return value();  // the text can say less than the number, or something else
    const auto typed = m_formatter->getObjectValueForString(text);
    return typed.isValid() ? typed.toDouble() : value();
}

QValidator::State NumberField::validate(QString& text, int& position) const
{
    // Any text may be typed; if the formatter cannot read it, valueFromText() keeps the current
    // number.
    if (m_formatter)
        return QValidator::Acceptable;
    text = withPlainDigits(text);
    if (decimals() > 0 && !text.contains('.'))
        text.replace(',', '.');  // many users type a comma
    const auto state = QDoubleSpinBox::validate(text, position);
    // With a maximum of 100, Qt calls 129 invalid and would refuse the 9. As an intermediate text
    // it stays, and fixup() turns it into 100.
    return state == QValidator::Invalid && typedNumber(text) ? QValidator::Intermediate : state;
}

// Clamps the number. Qt would reject the digit that exceeds the range, and read 129 as 12.
void NumberField::fixup(QString& text) const
{
    if (const auto number = m_formatter ? std::nullopt : typedNumber(text))
        text = textFromValue(std::clamp(*number, minimum(), maximum())) + suffix();
    else
        QDoubleSpinBox::fixup(text);
}

// Also returns numbers outside of the range.
std::optional<double> NumberField::typedNumber(QString text) const
{
    text.chop(text.endsWith(suffix()) ? suffix().size() : 0);
    // For 1.25 this is 4 - 1 - 1 = 2 digits, which two decimals allow; 1.255 has 3 and is refused.
    const auto fraction = text.contains('.') ? text.size() - text.indexOf('.') - 1 : 0;
    const bool hasOtherSigns = std::ranges::any_of(text, [&](QChar sign) {
        return !QStringLiteral("0123456789").contains(sign) && !(sign == '.' && decimals() > 0)
            && !(sign == '-' && minimum() < 0);
    });
    bool isNumber = false;
    const double number = text.toDouble(&isNumber);
    return isNumber && !hasOtherSigns && fraction <= decimals() ? std::optional(number) : std::nullopt;
}
