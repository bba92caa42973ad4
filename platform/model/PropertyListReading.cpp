// These readers are our own, and so are the writers. libplist has no limits: nesting overflows its stack, and lists
// that refer to each other twice make gigabytes of a hundred bytes; whoever checks that first has read all values
// already. Its XML has the locale's decimal commas, and loses carriage returns.
#include <QXmlStreamReader>
#include <QtEndian>
#include <algorithm>
#include <cctype>
#include <limits>
#include <vector>

#include "platform/base/Bytes.h"
#include "platform/model/Coder.h"
#include "platform/model/PropertyList.h"
#include "platform/model/ReferenceDate.h"

namespace {

void require(bool condition, const char* problem)
{
    if (!condition)
        throw ArchiveError(QString::fromUtf8(problem));
}

// ArchiveUid holds 32 bits, so a larger index is refused here instead of being cut: 4294967296
// would otherwise turn into a reference to object 0. Both readers make their references here.
QVariant reference(quint64 index)
{
    require(index <= std::numeric_limits<quint32>::max(), "The archive refers to an object that it does not hold.");
    return QVariant::fromValue(ArchiveUid { quint32(index) });
}

// Reads each object once, however often it is referred to; the values share their memory.
class BinaryReader {
public:
    // Keeps a pointer to the bytes and no copy, so `data` has to outlive the reader. The limit is
    // the file's own size plus 64 MiB, so a large but honest file is never refused for its size
    // alone.
    explicit BinaryReader(const QByteArray& data)
        : m_data(reinterpret_cast<const uint8_t*>(data.constData())), m_size(quint64(data.size())),
          m_limit(m_size + (64 << 20))
    {
    }

    // Works from the end of the file: the last 32 bytes give the widths of offsets and references,
    // the number of objects, the root's index and the place of the offset table. Everything else
    // is reached from the root, so objects that nothing refers to are never looked at.
    QVariant read()
    {
        // Eight bytes of header and 32 of trailer. The subtractions below are unsigned and would
        // wrap around in a shorter file.
        require(m_size >= 8 + trailerSize, "The property list is cut off.");
        const auto* trailer = m_data + m_size - trailerSize;
        m_offsetSize = trailer[6];
        m_referenceSize = trailer[7];
        const auto count = bytes::loadBig<quint64>(trailer + 8);
        m_offsets = bytes::loadBig<quint64>(trailer + 24);
        require(isNumberSize(m_offsetSize) && isNumberSize(m_referenceSize), "The property list's trailer is damaged.");
        const auto end = m_size - trailerSize;
        // The division keeps a huge count from overflowing, as a product would. It also bounds the
        // allocation in the next line, because every object needs at least one byte of table in
        // the file.
        require(m_offsets <= end && count <= (end - m_offsets) / m_offsetSize, "The property list's table is cut off.");
        // The one place where the vector gets its size. object() holds references into it while it
        // calls itself, so it must not grow during reading.
        m_objects.resize(count);
        return object(bytes::loadBig<quint64>(trailer + 16), 0).value;
    }

private:
    static constexpr quint64 trailerSize = 32;

    struct Object {
        QVariant value;
        quint64 size = 0;       // of the value written out in full: one for each part, and the bytes of texts and data
        int height = 0;         // how deep lists and dictionaries lie in it
        enum { Unread, Reading, Read } state = Unread;
    };

    static bool isNumberSize(uint8_t size) { return size >= 1 && size <= 8; }

    // Reads the object on the first call and hands out the stored one afterwards. `depth` is how
    // far the current path lies below the root, and bounds the recursion.
    const Object& object(quint64 index, int depth)
    {
        require(index < m_objects.size(), "The property list refers to an object that it does not hold.");
        auto& object = m_objects[index];
        if (object.state == Object::Read)
            return object;
        // Found in the state Reading, the object is one of those that are being filled further up
        // the stack, so it lies within itself.
        require(object.state == Object::Unread, "The property list contains itself.");
        require(depth <= maxPropertyListDepth, "The property list nests too deep.");
        object.state = Object::Reading;
        object.size = 1;
        fill(object, number(m_offsets + index * m_offsetSize, m_offsetSize), depth);
        // Sizes grow with each reference although memory is shared. If an empty list has size 1
        // and each further list names the one before it twice, the sizes are 3, 7, 15 and so on;
        // the 26th such list has 134217727, which is past the limit for a small file.
        require(object.size <= m_limit, "The property list is too large when expanded.");
        // The depth above is only that of the first visit. An object first met near the root may
        // be named again far below, where it is not read anew; its stored height makes that longer
        // path count.
        require(object.height <= maxPropertyListDepth, "The property list nests too deep.");
        object.state = Object::Read;
        return object;
    }

    // The upper four bits of the marker give the kind, the lower four a size, a count or the value
    // itself. Kinds without a count are finished in the first switch; the others go on to the
    // count and the second switch.
    void fill(Object& object, quint64 at, int depth)
    {
        const auto marker = *take(at, 1);
        const int kind = marker >> 4;
        const int low = marker & 15;
        switch (kind) {
        case 0x0:
            require(low == 0 || low == 8 || low == 9, "The property list holds an unknown kind of value.");
            // For 0 the value stays an invalid QVariant, which stands for null.
            if (low != 0)
                object.value = low == 9;
            return;
        case 0x1:
            object.value = integer(at + 1, low);
            return;
        case 0x2:
            require(low == 2 || low == 3, "The property list holds an unknown kind of number.");
            object.value = low == 2 ? double(bytes::loadBig<float>(take(at + 1, 4)))
                                    : bytes::loadBig<double>(take(at + 1, 8));
            return;
        case 0x3:
            object.value = date(at + 1);
            return;
        case 0x8:
            object.value = reference(number(at + 1, low + 1));
            return;
        default:
            break;
        }

        ++at;
        quint64 count = quint64(low);
        // A count of 15 or more follows as an integer of its own. For 5F 10 14, the byte 10
        // announces one byte, 14 makes the count 20, and `at` moves on by two to the first letter.
        if (low == 15) {
            const auto sizeMarker = *take(at, 1);
            require(sizeMarker >> 4 == 1 && (sizeMarker & 15) <= 3, "The property list holds a damaged count.");
            const int size = 1 << (sizeMarker & 15);
            count = number(at + 1, size);
            at += 1 + size;
        }
        switch (kind) {
        case 0x4:
            object.value = QByteArray(text(object, at, count, 1), qsizetype(count));
            return;
        case 0x5:
            object.value = QString::fromLatin1(text(object, at, count, 1), qsizetype(count));
            return;
        case 0x6: {
            // The count is of UTF-16 units and not of letters: one beyond U+FFFF counts twice and
            // takes four bytes.
            const auto* from = text(object, at, count, 2);
            QString string(qsizetype(count), Qt::Uninitialized);
            qFromBigEndian<char16_t>(from, qsizetype(count), string.data());
            object.value = string;
            return;
        }
        case 0x7:
            object.value = QString::fromUtf8(text(object, at, count, 1), qsizetype(count));
            return;
        // Sets, 0xC, are laid out like lists and become lists.
        case 0xA:
        case 0xC:
            object.value = list(object, at, count, depth);
            return;
        case 0xD:
            object.value = map(object, at, count, depth);
            return;
        default:
            throw ArchiveError(QStringLiteral("The property list holds an unknown kind of value."));
        }
    }

    // The size is two to the power of `logarithm`. One, two and four bytes are unsigned, so FF is
    // 255; eight bytes are signed, so -1 needs all eight.
    QVariant integer(quint64 at, int logarithm)
    {
        require(logarithm <= 4, "The property list holds an unknown kind of number.");
        if (logarithm < 3)
            return qint64(number(at, 1 << logarithm));
        if (logarithm == 3)
            return qint64(number(at, 8));
        const auto high = number(at, 8);
        const auto low = number(at + 8, 8);
        // Of 16 bytes only what fits 64 bits is accepted: the upper half must be zero, or all ones
        // above a negative lower half. Zero above 80 00 00 00 00 00 00 00 gives the unsigned
        // 9223372036854775808.
        require(high == 0 || (high == ~0ull && qint64(low) < 0), "The property list holds a number that is too large.");
        return high == 0 && qint64(low) < 0 ? QVariant(low) : QVariant(qint64(low));
    }

    QDateTime date(quint64 at)
    {
        const auto date = dateFromSeconds(bytes::loadBig<double>(take(at, 8)));
        require(date.has_value(), "The property list holds a date that is out of range.");
        return *date;
    }

    QVariantList list(Object& object, quint64 at, quint64 count, int depth)
    {
        // Comes before the reserve, so that a made-up count cannot ask for more memory than the
        // file has references for.
        take(at, count, m_referenceSize);
        QVariantList values;
        values.reserve(qsizetype(count));
        for (quint64 i = 0; i < count; ++i)
            values.append(member(object, at + i * m_referenceSize, depth));
        return values;
    }

    // All keys stand first, then all values in the same order: with three entries and references
    // of one byte, the second key is at `at + 1` and its value at `at + 4`. Of equal keys the last
    // one wins.
    QVariantMap map(Object& object, quint64 at, quint64 count, int depth)
    {
        take(at, count, 2 * m_referenceSize);
        const auto values = at + count * m_referenceSize;
        QVariantMap map;
        for (quint64 i = 0; i < count; ++i) {
            const auto key = member(object, at + i * m_referenceSize, depth);
            require(key.typeId() == QMetaType::QString, "The property list has a dictionary whose key is no text.");
            map.insert(key.toString(), member(object, values + i * m_referenceSize, depth));
        }
        return map;
    }

    // Reads one part and adds its size and height to the owner. Checking after each part stops a
    // long list early and keeps the sum from overflowing.
    QVariant member(Object& owner, quint64 reference, int depth)
    {
        const auto& member = object(number(reference, m_referenceSize), depth + 1);
        owner.size += member.size;
        owner.height = std::max(owner.height, member.height + 1);
        require(owner.size <= m_limit, "The property list is too large when expanded.");
        return member.value;
    }

    // The bytes of a text or of data, which count towards what the reader may allocate.
    const char* text(Object& object, quint64 at, quint64 count, quint64 width)
    {
        const auto* from = take(at, count, width);
        object.size += count * width;
        // Unlike the size, which every owner counts again, this grows once for each object read.
        // It catches many objects whose offsets point at the same long text.
        m_allocated += count * width;
        require(m_allocated <= m_limit, "The property list is too large when expanded.");
        return reinterpret_cast<const char*>(from);
    }

    // `count` elements of `width` bytes, which all lie before the end.
    const uint8_t* take(quint64 at, quint64 count, quint64 width = 1)
    {
        // Dividing what is left avoids `count * width`, which could overflow. Once this has
        // passed, the callers may multiply the two.
        require(at <= m_size && count <= (m_size - at) / width, "The property list is cut off.");
        return m_data + at;
    }

    // Big-endian and unsigned: 01 2C gives 1 * 256 + 44 = 300.
    quint64 number(quint64 at, int size)
    {
        const auto* from = take(at, quint64(size));
        quint64 value = 0;
        for (int i = 0; i < size; ++i)
            value = value << 8 | from[i];
        return value;
    }

    const uint8_t* m_data;
    quint64 m_size;
    quint64 m_limit;
    quint64 m_allocated = 0;
    quint64 m_offsets = 0;
    uint8_t m_offsetSize = 0;
    uint8_t m_referenceSize = 0;
    std::vector<Object> m_objects;
};

class XmlReader {
public:
    explicit XmlReader(const QByteArray& data) : m_xml(data) {}

    QVariant read()
    {
        while (!m_xml.atEnd() && !m_xml.isStartElement()) {
            m_xml.readNext();
            // Asked after every token, because the reader gives the declarations only while it
            // stands on the DOCTYPE. Entities that contain each other could grow a short text
            // without bounds; a DOCTYPE without them is fine.
            require(m_xml.entityDeclarations().isEmpty(), "The property list declares entities.");
        }
        require(m_xml.name() == u"plist" && m_xml.readNextStartElement(), "The file is no property list.");
        const auto result = value(0);
        // Reads on to the end, because an error in the XML also ends the loops in value() and
        // map(). Without the check below, a file cut off within a list would pass for a shorter
        // list.
        while (!m_xml.atEnd())
            m_xml.readNext();
        if (m_xml.hasError())
            throw ArchiveError(QStringLiteral("The property list is damaged in line %1: %2")
                                   .arg(m_xml.lineNumber())
                                   .arg(m_xml.errorString()));
        return result;
    }

private:
    // Called on a start tag and returns on the matching end tag, so that the caller's
    // readNextStartElement() finds the next sibling. Each branch has to keep to this.
    QVariant value(int depth)
    {
        require(depth <= maxPropertyListDepth, "The property list nests too deep.");
        const auto name = m_xml.name();
        if (name == u"dict")
            return map(depth);
        if (name == u"array") {
            QVariantList list;
            while (m_xml.readNextStartElement())
                list.append(value(depth + 1));
            return list;
        }
        if (name == u"true" || name == u"false") {
            const bool truth = name == u"true";
            m_xml.skipCurrentElement();
            return truth;
        }
        return scalar(name.toString(), m_xml.readElementText());
    }

    QVariant map(int depth)
    {
        QVariantMap map;
        while (m_xml.readNextStartElement()) {
            require(m_xml.name() == u"key", "The property list has a value without a key.");
            const auto key = m_xml.readElementText();
            require(m_xml.readNextStartElement(), "The property list has a key without a value.");
            map.insert(key, value(depth + 1));
        }
        // The form that references of archives have in XML.
        if (map.size() == 1 && map.firstKey() == QLatin1String("CF$UID"))
            return reference(map.first().toULongLong());
        return map;
    }

    static QVariant scalar(const QString& name, const QString& text)
    {
        bool valid = true;
        QVariant value;
        if (name == QLatin1String("string")) {
            value = text;
        } else if (name == QLatin1String("integer")) {
            const auto digits = text.trimmed();
            const int base = digits.startsWith(QLatin1String("0x"), Qt::CaseInsensitive) ? 16 : 10;
            // Signed first, then unsigned for what lies above: 18446744073709551615 fails the
            // first and passes the second. 0x1F gives 31.
            value = digits.toLongLong(&valid, base);
            if (!valid)
                value = digits.toULongLong(&valid, base);
        } else if (name == QLatin1String("real")) {
            auto digits = text.trimmed().toLower();
            digits.replace(QLatin1String("infinity"), QLatin1String("inf"));
            value = digits.toDouble(&valid);
        } else if (name == QLatin1String("data")) {
            auto letters = text.toLatin1();
            // Data is often broken into indented lines, and the strict decoding below would stop
            // at the first blank.
            letters.removeIf([](char letter) { return std::isspace(uint8_t(letter)); });
            const auto decoded = QByteArray::fromBase64Encoding(letters, QByteArray::AbortOnBase64DecodingErrors);
            valid = bool(decoded);
            value = *decoded;
        } else if (name == QLatin1String("date")) {
            const auto date = QDateTime::fromString(text.trimmed(), Qt::ISODate);
            valid = date.isValid();
            value = date.toUTC();
        } else {
            // Elements of unknown name end in the same error as damaged values.
            valid = false;
        }
        if (!valid)
            throw ArchiveError(QStringLiteral("The property list holds a damaged value of type \"%1\".").arg(name));
        return value;
    }

    QXmlStreamReader m_xml;
};

}  // namespace

// Seven bytes decide: what does not start with "bplist0" is read as XML. `error` may be null and
// is left alone on success, which tells a failure from a null that was read.
QVariant readPropertyList(const QByteArray& data, QString* error)
{
    try {
        return data.startsWith("bplist0") ? BinaryReader(data).read() : XmlReader(data).read();
    } catch (const ArchiveError& problem) {
        if (error)
            *error = problem.text();
        return {};
    }
}
