// Converts values to displayed text, and typed text back to values. Numbers always use a decimal point, independent of
// the locale.
#pragma once

#include <QString>
#include <QVariant>

class Formatter {
public:
    virtual ~Formatter() = default;

    virtual QString stringForObjectValue(const QVariant& value) const = 0;
    // The initial text when the user starts editing.
    virtual QString editingStringForObjectValue(const QVariant& value) const { return stringForObjectValue(value); }
    // Parses typed text. Returns an invalid QVariant if it makes no sense.
    virtual QVariant getObjectValueForString(const QString& /*string*/) const { return {}; }
};

// Replaces the digits, points and signs that Japanese and Arabic keyboards type: "１２０．５" and "١٢٠٫٥" are 120.5.
QString withPlainDigits(QString text);
// Parses the number at the start of the text, after any spaces: -3.5 for " -3.5 dB" and "-3,5". Returns 0 if there is
// none.
double leadingNumber(const QString& text);
// Like leadingNumber(), but truncated to an integer and clamped to the range of int.
int leadingInteger(const QString& text);
bool hasLeadingNumber(const QString& text);
