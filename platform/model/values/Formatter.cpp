#include "platform/model/values/Formatter.h"

#include <QRegularExpression>
#include <algorithm>
#include <limits>

namespace {

// QString reads numbers with a point.
double capturedNumber(const QRegularExpression& pattern, const QString& text)
{
    return pattern.match(text).captured(1).toDouble();
}

}  // namespace

double leadingNumber(const QString& text)
{
    static const QRegularExpression pattern(R"(^\s*([+-]?(\d+\.?\d*|\.\d+)([eE][+-]?\d+)?))");
    return capturedNumber(pattern, text);
}

int leadingInteger(const QString& text)
{
    static const QRegularExpression pattern(R"(^\s*([+-]?\d+))");
    using Limits = std::numeric_limits<int>;
    return int(std::clamp<double>(capturedNumber(pattern, text), Limits::min(), Limits::max()));
}
