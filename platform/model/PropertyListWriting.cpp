/*
 * Turns a tree of QVariants into the bytes of a property list, binary or XML. Both writers walk
 * down from the root, ask kindOf() what each value is and let checkDepth() bound the nesting. The
 * XML writer appends its text as it goes; the binary one first collects numbered objects and puts
 * them together at the end, when it knows how wide the numbers must be. Whatever cannot be written
 * is thrown as ArchiveError, which writePropertyList() turns into an error text and an empty
 * result.
 */
#include <QHash>
#include <QLocale>
#include <algorithm>
#include <bit>
#include <limits>
#include <vector>

#include "platform/model/Coder.h"
#include "platform/model/Key.h"
#include "platform/model/PropertyList.h"
#include "platform/model/ReferenceDate.h"

namespace {

// The kinds of value that property lists know; whole numbers that need it are Unsigned.
enum class Kind { Map, List, Text, Data, Bool, Integer, Unsigned, Float, Double, Date, Uid };

// Throws for all that has no place in a property list, an invalid QVariant included, so a null
// from a binary file cannot be written again.
Kind kindOf(const QVariant& value)
{
    switch (value.typeId()) {
    case QMetaType::QVariantMap:
        return Kind::Map;
    case QMetaType::QVariantList:
    case QMetaType::QStringList:
        return Kind::List;
    case QMetaType::QString:
        return Kind::Text;
    case QMetaType::QByteArray:
        return Kind::Data;
    case QMetaType::Bool:
        return Kind::Bool;
    case QMetaType::Char:
    case QMetaType::SChar:
    case QMetaType::UChar:
    case QMetaType::Short:
    case QMetaType::UShort:
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::Long:
    case QMetaType::LongLong:
        return Kind::Integer;
    case QMetaType::ULong:
    case QMetaType::ULongLong:
        // Only what exceeds 9223372036854775807 is Unsigned. A 5 is an Integer whatever its C++
        // type, and so gets the same bytes everywhere.
        return value.toULongLong() > quint64(std::numeric_limits<qint64>::max()) ? Kind::Unsigned : Kind::Integer;
    case QMetaType::Float:
        return Kind::Float;
    case QMetaType::Double:
        return Kind::Double;
    case QMetaType::QDateTime:
        return Kind::Date;
    default:
        break;
    }
    if (value.metaType() == QMetaType::fromType<ArchiveUid>())
        return Kind::Uid;
    if (value.metaType() == QMetaType::fromType<Dictionary>())
        return Kind::Map;
    throw ArchiveError(QStringLiteral("A property list cannot hold a value of type \"%1\".")
                           .arg(QLatin1String(value.isValid() ? value.typeName() : "none")));
}

// The comparison of the counts notices entries that were lost when the Dictionary became a map, so
// that none goes missing silently.
QVariantMap mapIn(const QVariant& value)
{
    const auto map = value.toMap();
    if (value.metaType() == QMetaType::fromType<Dictionary>() && map.size() != value.value<Dictionary>().size())
        throw ArchiveError(QStringLiteral("A property list cannot hold a dictionary whose keys are not texts."));
    return map;
}

// The root has depth 0. The limit is the one that the readers use, and it also bounds the
// recursion of the writers.
void checkDepth(int depth)
{
    if (depth > maxPropertyListDepth)
        throw ArchiveError(QStringLiteral("The property list nests too deep."));
}

class BinaryWriter {
public:
    // Lays out the header, the objects, the table of their offsets and the trailer. Nothing is
    // cleared at the start, so a writer serves for one call.
    QByteArray write(const QVariant& value)
    {
        add(value, 0);
        // The width of a reference depends on the final number of objects, which is why add()
        // keeps members as numbers. With 300 objects each reference takes two bytes.
        const int referenceSize = sizeOf(m_objects.size());
        QByteArray data("bplist00");
        std::vector<quint64> offsets;
        offsets.reserve(m_objects.size());
        for (const auto& object : m_objects) {
            offsets.push_back(quint64(data.size()));
            data += object.bytes;
            for (const auto member : object.members)
                appendNumber(data, member, referenceSize);
        }
        const auto table = quint64(data.size());
        // All offsets lie before the table, so the width that holds the table's own place holds
        // each of them.
        const int offsetSize = sizeOf(table);
        for (const auto offset : offsets)
            appendNumber(data, offset, offsetSize);
        // The trailer has 6 + 1 + 1 + 8 + 8 + 8 = 32 bytes, in the order that BinaryReader::read()
        // expects. The root is object 0, because add() gives the first value the first index.
        data.append(6, '\0');
        data += char(offsetSize);
        data += char(referenceSize);
        appendNumber(data, offsets.size(), 8);
        appendNumber(data, 0, 8);
        appendNumber(data, table, 8);
        return data;
    }

private:
    struct Object {
        QByteArray bytes;               // all of a plain value, the head of a list or dictionary
        std::vector<quint32> members;   // of a dictionary first the keys, then the values
    };

    // Only powers of two, since the marker of an integer holds the logarithm of its size: 70000
    // needs three bytes and gets four.
    static int sizeOf(quint64 number)
    {
        return number <= 0xff ? 1 : number <= 0xffff ? 2 : number <= 0xffffffff ? 4 : 8;
    }

    // Highest byte first: 300 in two bytes gives 01 2C.
    static void appendNumber(QByteArray& data, quint64 number, int size)
    {
        for (int shift = 8 * (size - 1); shift >= 0; shift -= 8)
            data += char(number >> shift);
    }

    // 300 becomes 11 01 2C, the lower 1 of the marker standing for two to the power of 1 bytes. A
    // negative number arrives with its top bit set and so gets eight bytes, the only one of these
    // sizes that is read as signed.
    static QByteArray integer(quint64 number)
    {
        const int size = sizeOf(number);
        QByteArray data(1, char(0x10 + std::countr_zero(unsigned(size))));
        appendNumber(data, number, size);
        return data;
    }

    // Up to 14 the count fits into the marker: a text of 14 letters starts with 5E. One of 20
    // starts with 5F 10 14, where the count is an integer of its own.
    static QByteArray head(int marker, qsizetype count)
    {
        return count < 15 ? QByteArray(1, char(marker + count)) : char(marker + 15) + integer(quint64(count));
    }

    quint32 add(const QVariant& value, int depth)
    {
        checkDepth(depth);
        const auto kind = kindOf(value);
        if (kind != Kind::Map && kind != Kind::List)
            return addPlain(plain(kind, value));

        // Takes the index before the members take theirs, so that the root stays object 0. The
        // object is built outside the vector, because the calls below make the vector grow and
        // would leave a reference into it dangling.
        const auto index = m_objects.size();
        m_objects.emplace_back();
        Object object;
        if (kind == Kind::Map) {
            const auto map = mapIn(value);
            object.bytes = head(0xD0, map.size());
            object.members.reserve(size_t(2 * map.size()));
            // All keys, then all values. Both loops run through the same map, which keeps the n-th
            // key with the n-th value.
            for (auto entry = map.begin(); entry != map.end(); ++entry)
                object.members.push_back(addPlain(plain(Kind::Text, entry.key())));
            for (const auto& member : map)
                object.members.push_back(add(member, depth + 1));
        } else {
            const auto list = value.toList();
            object.bytes = head(0xA0, list.size());
            object.members.reserve(size_t(list.size()));
            for (const auto& member : list)
                object.members.push_back(add(member, depth + 1));
        }
        m_objects[index] = std::move(object);
        return quint32(index);
    }

    // Equal plain values stand in the file once.
    quint32 addPlain(const QByteArray& bytes)
    {
        const auto next = quint32(m_objects.size());
        // A text that is not found yields `next`, an index no stored value can have yet, so one
        // lookup tells new from known.
        const auto index = m_plain.value(bytes, next);
        if (index == next) {
            m_plain.insert(bytes, next);
            m_objects.push_back({ bytes, {} });
        }
        return index;
    }

    // Gives marker and content in one piece, ready for comparison in addPlain().
    static QByteArray plain(Kind kind, const QVariant& value)
    {
        QByteArray data;
        switch (kind) {
        case Kind::Text: {
            const auto text = value.toString();
            // ASCII takes one byte a letter. A single letter beyond it puts the whole text into
            // UTF-16: "é" becomes 61 00 E9, with the count in units of two bytes.
            if (std::all_of(text.begin(), text.end(), [](QChar letter) { return letter < QChar(128); }))
                return head(0x50, text.size()) + text.toLatin1();
            data = head(0x60, text.size());
            for (const auto letter : text)
                appendNumber(data, letter.unicode(), 2);
            return data;
        }
        case Kind::Data:
            return head(0x40, value.toByteArray().size()) + value.toByteArray();
        case Kind::Bool:
            return QByteArray(1, value.toBool() ? 9 : 8);
        case Kind::Integer:
            return integer(quint64(value.toLongLong()));
        case Kind::Unsigned:
            // Written in 16 bytes with an upper half of zero. In eight bytes, 9223372036854775808
            // would be read as a negative number.
            data = QByteArray(1, 0x14);
            appendNumber(data, 0, 8);
            appendNumber(data, value.toULongLong(), 8);
            return data;
        case Kind::Float:
            data = QByteArray(1, 0x22);
            appendNumber(data, std::bit_cast<quint32>(value.toFloat()), 4);
            return data;
        case Kind::Double:
            data = QByteArray(1, 0x23);
            appendNumber(data, std::bit_cast<quint64>(value.toDouble()), 8);
            return data;
        case Kind::Date:
            data = QByteArray(1, 0x33);
            appendNumber(data, std::bit_cast<quint64>(secondsOfDate(value.toDateTime())), 8);
            return data;
        case Kind::Uid: {
            const auto index = value.value<ArchiveUid>().index;
            const int size = sizeOf(index);
            // Here the marker holds the size less one and not its logarithm: a reference to object
            // 300 is 81 01 2C.
            data = QByteArray(1, char(0x80 + size - 1));
            appendNumber(data, index, size);
            return data;
        }
        // add() handles these two itself and never passes them on; they stand here to complete the
        // switch.
        case Kind::Map:
        case Kind::List:
            break;
        }
        return data;
    }

    // An object's place in this vector is the number by which others refer to it.
    std::vector<Object> m_objects;
    // From a plain value's bytes to its index. The marker is part of the key, so the text "1", 51
    // 31, and the data "1", 41 31, stay apart.
    QHash<QByteArray, quint32> m_plain;
};

class XmlWriter {
public:
    QByteArray write(const QVariant& value)
    {
        m_data = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<plist version=\"1.0\">\n";
        add(value, 0);
        return m_data + "</plist>\n";
    }

private:
    void add(const QVariant& value, int depth)
    {
        checkDepth(depth);
        switch (kindOf(value)) {
        case Kind::Map: {
            const auto map = mapIn(value);
            line(depth, "<dict>");
            for (auto entry = map.begin(); entry != map.end(); ++entry) {
                element(depth + 1, "key", escaped(entry.key()));
                add(entry.value(), depth + 1);
            }
            line(depth, "</dict>");
            break;
        }
        case Kind::List:
            line(depth, "<array>");
            for (const auto& member : value.toList())
                add(member, depth + 1);
            line(depth, "</array>");
            break;
        case Kind::Text:
            element(depth, "string", escaped(value.toString()));
            break;
        case Kind::Data:
            // Base64 has no letter that XML would need escaped.
            element(depth, "data", value.toByteArray().toBase64());
            break;
        case Kind::Bool:
            line(depth, value.toBool() ? "<true/>" : "<false/>");
            break;
        case Kind::Integer:
            element(depth, "integer", QByteArray::number(value.toLongLong()));
            break;
        case Kind::Unsigned:
            element(depth, "integer", QByteArray::number(value.toULongLong()));
            break;
        case Kind::Float:
        case Kind::Double:
            // The shortest digits that give the same double again, with a decimal point in every
            // locale. A float is widened first, so 0.1f is written as 0.10000000149011612.
            element(depth, "real", QByteArray::number(value.toDouble(), 'g', QLocale::FloatingPointShortest));
            break;
        case Kind::Date:
            // The Z says UTC, so the time has to be converted first. Fractions of a second are
            // dropped.
            element(depth, "date", value.toDateTime().toUTC().toString(u"yyyy-MM-ddTHH:mm:ssZ").toLatin1());
            break;
        // XML has no element for references; XmlReader::map() makes one again of a dictionary with
        // just this key.
        case Kind::Uid:
            line(depth, "<dict>");
            element(depth + 1, "key", "CF$UID");
            element(depth + 1, "integer", QByteArray::number(value.value<ArchiveUid>().index));
            line(depth, "</dict>");
            break;
        }
    }

    void line(int depth, const char* text)
    {
        m_data.append(depth, '\t');
        m_data += text;
        m_data += '\n';
    }

    // Writes the content as it is; texts and keys must have gone through escaped() before.
    void element(int depth, const char* name, const QByteArray& content)
    {
        m_data.append(depth, '\t');
        m_data.append('<').append(name).append('>').append(content).append("</").append(name).append(">\n");
    }

    // Control characters other than tab and the line ends, as well as U+FFFE and U+FFFF, cannot
    // stand in XML 1.0 and are left out: "a", a zero and "b" become "ab". The halves of surrogate
    // pairs pass and are joined by toUtf8().
    static QByteArray escaped(const QString& text)
    {
        QString result;
        result.reserve(text.size());
        for (const auto letter : text) {
            const auto code = letter.unicode();
            if (code == '&')
                result += QLatin1String("&amp;");
            else if (code == '<')
                result += QLatin1String("&lt;");
            else if (code == '>')
                result += QLatin1String("&gt;");
            else if (code == '\r')      // as it is, readers make a line feed of it
                result += QLatin1String("&#13;");
            else if ((code >= ' ' || code == '\t' || code == '\n') && code < 0xfffe)
                result += letter;
        }
        return result.toUtf8();
    }

    QByteArray m_data;
};

}  // namespace

// Each call makes a new writer, so nothing is left over from an earlier list. On failure what was
// written so far is lost with it, and `error`, if given, holds the reason.
QByteArray writePropertyList(const QVariant& value, PropertyListFormat format, QString* error)
{
    try {
        return format == PropertyListFormat::Binary ? BinaryWriter().write(value) : XmlWriter().write(value);
    } catch (const ArchiveError& problem) {
        if (error)
            *error = problem.text();
        return {};
    }
}
