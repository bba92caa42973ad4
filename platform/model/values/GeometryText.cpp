/*
 * Writes points, sizes and rectangles as text in braces and reads them back. Both directions share
 * one helper each, and a rectangle is written as a pair of pairs.
 */
#include "platform/model/values/GeometryText.h"

#include <QLocale>
#include <array>
#include <cmath>

namespace {

QString textOfPair(double first, double second)
{
    // The shortest digits that read back as the same double, so 0.1 stays "0.1".
    const auto text = [](double number) { return QString::number(number, 'g', QLocale::FloatingPointShortest); };
    return QStringLiteral("{%1, %2}").arg(text(first), text(second));
}

template <size_t count>
std::array<double, count> numbersIn(QString text)
{
    std::array<double, count> numbers {};
    // Without braces, "{{1, 2}, {3, 4}}" becomes four parts, so nesting is not checked, only the
    // count.
    const auto parts = text.remove('{').remove('}').split(',');
    if (parts.size() != qsizetype(count))
        return numbers;
    for (size_t i = 0; i < count; ++i) {
        numbers[i] = parts[qsizetype(i)].toDouble();
        // One part such as "inf" or "nan" turns all numbers into zeros.
        if (!std::isfinite(numbers[i]))
            return {};
    }
    return numbers;
}

}  // namespace

QString textOfPoint(const QPointF& point)
{
    return textOfPair(point.x(), point.y());
}

QString textOfSize(const QSizeF& size)
{
    return textOfPair(size.width(), size.height());
}

QString textOfRect(const QRectF& rect)
{
    return QStringLiteral("{%1, %2}").arg(textOfPoint(rect.topLeft()), textOfSize(rect.size()));
}

QPointF pointFromText(const QString& text)
{
    const auto [x, y] = numbersIn<2>(text);
    return { x, y };
}

QSizeF sizeFromText(const QString& text)
{
    const auto [width, height] = numbersIn<2>(text);
    return { width, height };
}

QRectF rectFromText(const QString& text)
{
    const auto [x, y, width, height] = numbersIn<4>(text);
    return { x, y, width, height };
}
