/*
 * Supplies the behaviour that a coder has until a subclass overrides it. The basic functions for
 * writing and reading throw, so a subclass overrides just those for its own direction. The typed
 * getters all go through decodePlainForKey() and convert its result, while the functions for split
 * archives fall back on plain object coding under the same key.
 */
#include "platform/model/archives/Coder.h"

#include <cmath>
#include <limits>

namespace {

template <typename Integer>
Integer integerIn(const QVariant& value)
{
    using Limits = std::numeric_limits<Integer>;
    // Limits are checked before the cast, because casting a double that is out of range is
    // undefined. As qint32, 3e9 becomes 2147483647, 2.9 becomes 2 and NaN becomes 0.
    if (value.typeId() == QMetaType::Double || value.typeId() == QMetaType::Float) {
        const double number = value.toDouble();
        if (std::isnan(number))
            return 0;
        // The largest qint64 rounds up to 2^63 as a double, which no longer fits; the >= below
        // catches that value too.
        if (number <= double(Limits::min()))
            return Limits::min();
        return number >= double(Limits::max()) ? Limits::max() : Integer(number);
    }
    // Compared as unsigned, since toLongLong() would turn values above 2^63 - 1 negative and they
    // would end up at the wrong limit.
    if (value.typeId() == QMetaType::ULongLong)
        return Integer(std::min<quint64>(value.toULongLong(), quint64(Limits::max())));
    return Integer(std::clamp<qint64>(value.toLongLong(), Limits::min(), Limits::max()));
}

// Being noreturn lets functions with a result end in this call.
[[noreturn]] void refuse(const char* operation, const QString& key)
{
    throw ArchiveError(QStringLiteral("This archive is not open for %1 \"%2\".").arg(QLatin1String(operation), key));
}

}  // namespace

CoderDelegate::~CoderDelegate() = default;

QVariant CoderDelegate::identityForExternalObject(const QVariant&)
{
    return {};
}

QVariant CoderDelegate::externalObjectForIdentityClassName(const QVariant&, const QString&)
{
    return {};
}

Coder::~Coder() = default;

void Coder::encodeObjectForKey(const QVariant&, const QString& key)
{
    refuse("writing", key);
}

void Coder::encodeConditionalObjectForKey(const QVariant&, const QString& key)
{
    refuse("writing", key);
}

void Coder::encodePlainForKey(const QVariant&, const QString& key)
{
    refuse("writing", key);
}

bool Coder::containsValueForKey(const QString& key)
{
    refuse("reading", key);
}

QVariant Coder::decodeObjectForKey(const QString& key)
{
    refuse("reading", key);
}

QVariant Coder::decodePlainForKey(const QString& key)
{
    refuse("reading", key);
}

bool Coder::decodeBoolForKey(const QString& key)
{
    return decodePlainForKey(key).toBool();
}

qint32 Coder::decodeIntForKey(const QString& key)
{
    return integerIn<qint32>(decodePlainForKey(key));
}

qint64 Coder::decodeInt64ForKey(const QString& key)
{
    return integerIn<qint64>(decodePlainForKey(key));
}

float Coder::decodeFloatForKey(const QString& key)
{
    return decodePlainForKey(key).toFloat();
}

double Coder::decodeDoubleForKey(const QString& key)
{
    return decodePlainForKey(key).toDouble();
}

QByteArray Coder::decodeBytesForKey(const QString& key)
{
    return decodePlainForKey(key).toByteArray();
}

int Coder::versionForClassName(const QString&)
{
    return 0;
}

void Coder::setClassForClassName(const ClassInfo*, const QString&) {}

void Coder::encodeExternalObjectForKey(const QVariant& object, const QString& key)
{
    encodeObjectForKey(object, key);
}

QVariant Coder::decodeExternalObjectForKey(const QString& key)
{
    return decodeObjectForKey(key);
}

void Coder::encodeExternalCollectionForKey(const QVariant& collection, const QString& key)
{
    encodeObjectForKey(collection, key);
}

QVariant Coder::decodeExternalCollectionForKey(const QString& key)
{
    return decodeObjectForKey(key);
}

// The type is dropped here. The bytes are stored as an object, not as a plain field, so the
// decoding function below must read an object as well; override both together.
void Coder::encodeAuxiliaryDataOfTypeForKey(const QByteArray& data, const QString&, const QString& key)
{
    encodeObjectForKey(QVariant(data), key);
}

QByteArray Coder::decodeAuxiliaryDataForKeyOfType(const QString& key, const QString&)
{
    return decodeObjectForKey(key).toByteArray();
}
