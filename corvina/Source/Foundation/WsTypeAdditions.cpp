/*
 * Stores integers as number objects and reads back both these and plain integers. The encoders
 * widen values of up to 32 bits to qint64. The decoders share decodeNumberObject(), which passes
 * on 64 bits regardless of sign, and turn to decodeIntForKey() when it returns nullopt.
 */
#include "corvina/Source/Foundation/WsTypeAdditions.h"

#include <cmath>
#include <optional>

#include "platform/model/archives/Coder.h"

namespace {

// The number object under the key, or 0. Returns nullopt if the key contains a plain integer.
std::optional<quint64> decodeNumberObject(Coder& coder, const QString& key)
{
    QVariant number;
    try {
        number = coder.decodeObjectForKey(key);
    } catch (const ArchiveError&) {
        return std::nullopt;
    }
    const int type = number.typeId();
    // Values from 2^63 up do not fit into the qint64 used below.
    if (type == QMetaType::ULongLong)
        return number.toULongLong();
    // An invalid QVariant also ends up here and gives 0.
    if (type != QMetaType::Double && type != QMetaType::Float)
        return quint64(number.toLongLong());
    const double value = std::trunc(number.toDouble());
    // Converting a double beyond the range of qint64 is undefined in C++, so such values, infinity
    // and NaN give 0. The step through qint64 keeps negative numbers: -2.7 is cut to -2 and passed
    // on as 2^64 - 2, which decodeLongForKey() turns back into -2.
    return std::abs(value) < 0x1p63 ? quint64(qint64(value)) : 0;
}

template <typename T>
T decodeInteger(Coder& coder, const QString& key)
{
    const auto number = decodeNumberObject(coder, key);
    // The cast keeps the lower bits: 2^64 - 1 becomes -1 as qint32 and 255 as quint8.
    return number ? T(*number) : T(coder.decodeIntForKey(key));
}

}  // namespace

void encodeUnsignedCharForKey(Coder& coder, quint8 value, const QString& key)
{
    coder.encodeObjectForKey(QVariant(qint64(value)), key);
}

void encodeUnsignedIntForKey(Coder& coder, quint32 value, const QString& key)
{
    coder.encodeObjectForKey(QVariant(qint64(value)), key);
}

void encodeLongForKey(Coder& coder, qint32 value, const QString& key)
{
    coder.encodeObjectForKey(QVariant(qint64(value)), key);
}

void encodeLongLongForKey(Coder& coder, qint64 value, const QString& key)
{
    coder.encodeObjectForKey(QVariant(value), key);
}

void encodeUnsignedLongForKey(Coder& coder, quint32 value, const QString& key)
{
    coder.encodeObjectForKey(QVariant(qint64(value)), key);
}

void encodeUnsignedLongLongForKey(Coder& coder, quint64 value, const QString& key)
{
    // Stays unsigned, as values from 2^63 up would turn negative in a qint64.
    coder.encodeObjectForKey(QVariant(value), key);
}

quint8 decodeUnsignedCharForKey(Coder& coder, const QString& key) { return decodeInteger<quint8>(coder, key); }

quint32 decodeUnsignedIntForKey(Coder& coder, const QString& key) { return decodeInteger<quint32>(coder, key); }

qint32 decodeLongForKey(Coder& coder, const QString& key) { return decodeInteger<qint32>(coder, key); }

qint64 decodeLongLongForKey(Coder& coder, const QString& key) { return decodeInteger<qint64>(coder, key); }

quint32 decodeUnsignedLongForKey(Coder& coder, const QString& key) { return decodeInteger<quint32>(coder, key); }

quint64 decodeUnsignedLongLongForKey(Coder& coder, const QString& key)
{
    const auto number = decodeNumberObject(coder, key);
    // decodeInteger() would extend the sign of a plain -1 to 2^64 - 1; quint32 keeps it within 32
    // bits.
    return number ? *number : quint32(coder.decodeIntForKey(key));
}
