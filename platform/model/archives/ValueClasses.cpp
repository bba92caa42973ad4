/*
 * Converts Qt's dates, points, sizes, rectangles and colours to and from the fields of archived
 * objects. platformValueClasses() pairs each Qt type with a ClassInfo, whose encode function
 * writes fields through a Coder and whose decode function reads the same fields back. The two must
 * therefore agree on keys and formats. Points, sizes and rectangles share one class name and one
 * decoder, which tells them apart by a stored number.
 */
#include "platform/model/archives/ValueClasses.h"

#include <QColor>
#include <QLocale>
#include <algorithm>

#include "platform/model/archives/Coder.h"
#include "platform/model/values/GeometryText.h"
#include "platform/model/values/ReferenceDate.h"

namespace {

void encodeDate(const QVariant& date, Coder& coder)
{
    coder.encodeDoubleForKey(secondsOfDate(date.toDateTime()), "NS.time");
}

QVariant decodeDate(Coder& coder)
{
    // Seconds out of range are refused here, whereas a plain property list turns them into an
    // invalid date.
    const auto date = dateFromSeconds(coder.decodeDoubleForKey("NS.time"));
    if (!date)
        throw ArchiveError(QStringLiteral("The archive holds a date that is out of range."));
    return *date;
}

// These numbers are stored in archives. Changing one would make existing archives decode as
// another kind, or not at all.
enum GeometryKind { Point = 1, Size = 2, Rect = 3 };

void encodePoint(const QVariant& point, Coder& coder)
{
    coder.encodeIntForKey(Point, "NS.special");
    coder.encodeObjectForKey(textOfPoint(point.toPointF()), "NS.pointval");
}

void encodeSize(const QVariant& size, Coder& coder)
{
    coder.encodeIntForKey(Size, "NS.special");
    coder.encodeObjectForKey(textOfSize(size.toSizeF()), "NS.sizeval");
}

void encodeRect(const QVariant& rect, Coder& coder)
{
    coder.encodeIntForKey(Rect, "NS.special");
    coder.encodeObjectForKey(textOfRect(rect.toRectF()), "NS.rectval");
}

QVariant decodeGeometry(Coder& coder)
{
    switch (coder.decodeIntForKey("NS.special")) {
    case Point:
        return pointFromText(coder.decodeObjectForKey("NS.pointval").toString());
    case Size:
        return sizeFromText(coder.decodeObjectForKey("NS.sizeval").toString());
    case Rect:
        return rectFromText(coder.decodeObjectForKey("NS.rectval").toString());
    default:
        throw ArchiveError(QStringLiteral("The archive holds an unknown kind of geometry."));
    }
}

void encodeColor(const QVariant& value, Coder& coder)
{
    const auto color = value.value<QColor>().toRgb();
    coder.encodeIntForKey(1, "NSColorSpace");
    // An invalid colour gets no components, and decodeColor() returns an invalid colour if it
    // finds fewer than three.
    if (!color.isValid())
        return;
    QByteArray components;
    // Uses the shortest digits that read back as the same number, separated by spaces: opaque red
    // becomes "1 0 0 1".
    for (const float part : { color.redF(), color.greenF(), color.blueF(), color.alphaF() })
        components += (components.isEmpty() ? "" : " ") + QByteArray::number(part, 'g', QLocale::FloatingPointShortest);
    coder.encodeBytesForKey(components, "NSRGB");
}

QVariant decodeColor(Coder& coder)
{
    const auto parts = coder.decodeBytesForKey("NSRGB").split(' ');
    if (parts.size() < 3)
        return QColor();
    const auto part = [&](int index) {
        // Limits components to 0 to 1: "1.2" gives 1 and "-0.1" gives 0. Text that is no number
        // gives 0, and so does NaN, as it fails the comparison.
        const float number = parts[index].toFloat();
        return number > 0 ? std::min(number, 1.0F) : 0;
    };
    // With only three components, the colour is opaque.
    return QColor::fromRgbF(part(0), part(1), part(2), parts.size() > 3 ? part(3) : 1);
}

ClassInfo valueClass(const char* name, QVariant (*decode)(Coder&), void (*encode)(const QVariant&, Coder&))
{
    return { .name = QString::fromLatin1(name), .decodeValue = decode, .encodeValue = encode };
}

}  // namespace

std::vector<std::pair<QMetaType, ClassInfo>> platformValueClasses()
{
    // The NSValue entries differ only in how they encode. Whichever of them a search by name finds
    // can decode all three kinds.
    return {
        { QMetaType(QMetaType::QDateTime), valueClass("NSDate", decodeDate, encodeDate) },
        { QMetaType(QMetaType::QPointF), valueClass("NSValue", decodeGeometry, encodePoint) },
        { QMetaType(QMetaType::QSizeF), valueClass("NSValue", decodeGeometry, encodeSize) },
        { QMetaType(QMetaType::QRectF), valueClass("NSValue", decodeGeometry, encodeRect) },
        { QMetaType(QMetaType::QColor), valueClass("NSColor", decodeColor, encodeColor) },
    };
}
