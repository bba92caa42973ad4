/*
 * Reads numbers at the start of typed text. Each function first converts the characters to plain
 * ones, then matches a pattern that ignores whatever follows the number.
 */
#include "platform/model/values/Formatter.h"

#include <QRegularExpression>
#include <algorithm>
#include <limits>

namespace {

const QRegularExpression& numberPattern()
{
    // Needs a digit on at least one side of the point: "5." and ".5" match, "." does not.
    static const QRegularExpression pattern(R"(^\s*([+-]?(\d+[.,]?\d*|[.,]\d+)([eE][+-]?\d+)?))");
    return pattern;
}

double capturedNumber(const QRegularExpression& pattern, const QString& text)
{
    return pattern.match(withPlainDigits(text)).captured(1).replace(',', '.').toDouble();
}

}  // namespace

QString withPlainDigits(QString text)
{
    for (QChar& sign : text) {
        if (sign.isDigit())
            sign = QChar('0' + sign.digitValue());
        else if (QStringLiteral("．٫").contains(sign))
            sign = '.';
        else if (QStringLiteral("－ー−").contains(sign))
            sign = '-';
    }
    return text;
}

double leadingNumber(const QString& text) { return capturedNumber(numberPattern(), text); }

bool hasLeadingNumber(const QString& text) { return numberPattern().match(withPlainDigits(text)).hasMatch(); }

int leadingInteger(const QString& text)
{
    static const QRegularExpression pattern(R"(^\s*([+-]?\d+))");
    using Limits = std::numeric_limits<int>;
    // Clamped as a double, since converting an out-of-range value to int is undefined:
    // "3000000000" gives 2147483647.
    return int(std::clamp<double>(capturedNumber(pattern, text), Limits::min(), Limits::max()));
}
