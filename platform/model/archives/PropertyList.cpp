/*
 * Converts between QVariant trees and plist::Value trees, while the plist functions parse and
 * serialise the bytes. Reading passes the parsed tree to VariantMaker, which visits it recursively
 * and reuses the variant of a part that it meets again. Writing goes through valueOf(), which
 * recurses by way of listOf() and dictionaryOf() and throws ArchiveError for what it cannot
 * express. writePropertyList() catches that, so its callers get empty data and a text instead of
 * an exception.
 */
#include "platform/model/archives/PropertyList.h"

#include <QHash>
#include <QStringDecoder>

#include "platform/base/LargestSizes.h"
#include "platform/base/plist/PropertyList.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/values/Key.h"
#include "platform/model/values/ReferenceDate.h"

namespace {

// Converts each part once, even if the file refers to it several times. The variants share memory like the original
// values.
class VariantMaker {
public:
    QVariant variantOf(const plist::Value& value) { return value.visit(*this); }

    QVariant operator()(std::monostate) const { return {}; }
    QVariant operator()(bool truth) const { return truth; }
    QVariant operator()(int64_t number) const { return qint64(number); }
    QVariant operator()(uint64_t number) const { return quint64(number); }
    QVariant operator()(double number) const { return number; }
    // A date that cannot be represented becomes an invalid QDateTime, and the rest of the file is
    // still read.
    QVariant operator()(plist::Date date) const { return dateFromSeconds(date.seconds).value_or(QDateTime()); }
    QVariant operator()(plist::Uid uid) const { return QVariant::fromValue(ArchiveUid {uid.index}); }

    // Takes the parts that have a size: texts, data, lists and dictionaries. A part is recognised
    // by its address, so the plist::Value must stay alive and unchanged as long as this maker is
    // used.
    template <typename Part>
        requires requires(Part part) { part.size(); }
    QVariant operator()(const Part& part)
    {
        // A copy, not a reference into the hash: make() recurses and inserts further parts, which
        // can move the hash's contents. The part itself is inserted only once it is complete.
        auto variant = m_made.value(&part);
        if (!variant.isValid())
            m_made.insert(&part, variant = make(part));
        return variant;
    }

private:
    QString make(const std::string& text) { return m_utf8.decode(QByteArrayView(text.data(), qsizetype(text.size()))); }

    // Copies the bytes, so the result does not depend on the parsed tree.
    static QByteArray make(const plist::Data& data)
    {
        return {reinterpret_cast<const char*>(data.data()), qsizetype(data.size())};
    }

    QVariantList make(const plist::List& members)
    {
        QVariantList list;
        list.reserve(qsizetype(members.size()));
        for (const auto& member : members)
            list.append(variantOf(member));
        return list;
    }

    QVariantMap make(const plist::Dictionary& members)
    {
        QVariantMap map;
        for (const auto& [key, member] : members)
            map.insert(make(key), variantOf(member));
        return map;
    }

    // Without the flag, the decoder could drop a byte order mark at the start of a text, which
    // would then differ from the stored one.
    QStringDecoder m_utf8 {QStringDecoder::Utf8, QStringDecoder::Flag::ConvertInitialBom};
    QHash<const void*, QVariant> m_made;
};

plist::Value valueOf(const QVariant& value, int depth);

plist::List listOf(const QVariantList& members, int depth)
{
    plist::List list;
    list.reserve(size_t(members.size()));
    for (const auto& member : members)
        list.push_back(valueOf(member, depth + 1));
    return list;
}

plist::Dictionary dictionaryOf(const QVariantMap& members, int depth)
{
    plist::Dictionary dictionary;
    // The end is only a hint that saves searching. QString sorts by UTF-16 units and std::string
    // by UTF-8 bytes, so the orders can differ for rare characters; such an entry still gets its
    // proper place.
    for (auto member = members.begin(); member != members.end(); ++member)
        dictionary.emplace_hint(dictionary.end(), member.key().toStdString(), valueOf(member.value(), depth + 1));
    return dictionary;
}

// Throws ArchiveError for types that property lists do not support.
plist::Value valueOf(const QVariant& value, int depth)
{
    // The root has depth 0, and a member of a list in the root map has depth 2. The limit keeps
    // the recursion from exhausting the call stack.
    if (depth > largest::nestedValues)
        throw ArchiveError(QStringLiteral("The property list nests too deep."));
    switch (value.typeId()) {
    case QMetaType::QVariantMap: return dictionaryOf(value.toMap(), depth);
    case QMetaType::QVariantList:
    case QMetaType::QStringList: return listOf(value.toList(), depth);
    case QMetaType::QChar:  // of a text that was read in place of a list: QVariant::toList() splits it
    case QMetaType::QString: return value.toString().toStdString();
    case QMetaType::QByteArray: {
        const auto bytes = value.toByteArray();
        return plist::Data(bytes.begin(), bytes.end());
    }
    case QMetaType::Bool: return value.toBool();
    case QMetaType::Char:
    case QMetaType::SChar:
    case QMetaType::UChar:
    case QMetaType::Short:
    case QMetaType::UShort:
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::Long:
    case QMetaType::LongLong: return value.toLongLong();
    // Kept unsigned, since values from 9223372036854775808 upwards do not fit into the signed type
    // used for the other integers.
    case QMetaType::ULong:
    case QMetaType::ULongLong: return value.toULongLong();
    case QMetaType::Float: return value.toFloat();
    case QMetaType::Double: return value.toDouble();
    case QMetaType::QDateTime: return plist::Date {secondsOfDate(value.toDateTime())};
    default: break;
    }
    // This type and Dictionary are no built-in Qt types and have no constant for the switch, so
    // their meta types are compared here.
    if (value.metaType() == QMetaType::fromType<ArchiveUid>())
        return plist::Uid {value.value<ArchiveUid>().index};
    if (value.metaType() == QMetaType::fromType<Dictionary>()) {
        // Comparing the sizes reveals entries that the conversion did not keep: if three entries
        // become a map of two, the dictionary is refused rather than written incomplete.
        const auto members = value.toMap();
        if (members.size() != value.value<Dictionary>().size())
            throw ArchiveError(QStringLiteral("A property list cannot hold a dictionary whose keys are not texts."));
        return dictionaryOf(members, depth);
    }
    // An invalid variant ends here as well, so a single null inside a list or map makes the whole
    // property list fail.
    throw ArchiveError(QStringLiteral("A property list cannot hold a value of type \"%1\".")
                           .arg(QLatin1String(value.isValid() ? value.typeName() : "none")));
}

}  // namespace

QByteArray writePropertyList(const QVariant& value, PropertyListFormat format, QString* error)
{
    std::string problem;
    plist::Data bytes;
    try {
        bytes = plist::write(valueOf(value, 0),
            format == PropertyListFormat::Xml ? plist::Format::Xml : plist::Format::Binary, &problem);
    } catch (const ArchiveError& refusal) {
        // From here on, a refused type looks like a failure of plist::write(): no bytes, and a
        // reason in `problem`.
        problem = refusal.text().toStdString();
    }
    // `error` is left untouched on success, so callers should judge by the returned data and not
    // by an old text in it.
    if (error && bytes.empty())
        *error = QString::fromStdString(problem);
    return {reinterpret_cast<const char*>(bytes.data()), qsizetype(bytes.size())};
}

QVariant readPropertyList(const QByteArray& data, QString* error)
{
    std::string problem;
    const auto value = plist::read({reinterpret_cast<const uint8_t*>(data.constData()), size_t(data.size())}, &problem);
    if (error && !value)
        *error = QString::fromStdString(problem);
    // `value` outlives the temporary maker, whose hash relies on the addresses in it.
    return VariantMaker().variantOf(value);
}
