/*
 * Translates values between the engine's Setting and Qt's QVariant, in both directions. Lists and
 * dictionaries are converted member by member, by recursion. A round trip keeps the value but not
 * the exact Qt type, as Setting has fewer types: an int returns as a qint64, and a QStringList as
 * a QVariantList.
 */
#include "platform/model/application/SettingVariant.h"

#include <limits>

Setting settingFrom(const QVariant& value)
{
    // Goes by the stored type, not by what QVariant could convert it to, so the text "1" stays
    // text.
    switch (value.typeId()) {
    case QMetaType::Bool:
        return value.toBool();
    case QMetaType::Float:
    case QMetaType::Double:
        return value.toDouble();
    case QMetaType::ULongLong:
        // Numbers above 2^63 - 1 do not fit into the signed integer and would turn negative. As a
        // double they keep their magnitude, but may lose their last digits.
        if (value.toULongLong() > quint64(std::numeric_limits<qint64>::max()))
            return double(value.toULongLong());
        return value.toLongLong();
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::Long:
    case QMetaType::ULong:
    case QMetaType::LongLong:
    case QMetaType::Short:
    case QMetaType::UShort:
    case QMetaType::SChar:
    case QMetaType::UChar:
        return value.toLongLong();
    case QMetaType::QString:
        return value.toString().toStdString();
    case QMetaType::QStringList:
    case QMetaType::QVariantList: {
        Setting::List list;
        for (const auto& member : value.toList())
            list.push_back(settingFrom(member));
        return list;
    }
    case QMetaType::QVariantMap: {
        Setting::Dictionary dictionary;
        for (const auto& [key, member] : value.toMap().asKeyValueRange())
            dictionary.emplace(key.toStdString(), settingFrom(member));
        return dictionary;
    }
    // Also reached by an invalid QVariant, such as that of a missing value.
    default:
        return {};
    }
}

QVariant variantFrom(const Setting& setting)
{
    struct Visitor {
        QVariant operator()(std::monostate) const { return {}; }
        QVariant operator()(bool value) const { return value; }
        // int64_t can be long, for which QVariant has no constructor of its own.
        QVariant operator()(int64_t value) const { return qint64(value); }
        QVariant operator()(double value) const { return value; }
        QVariant operator()(const std::string& value) const { return QString::fromStdString(value); }
        QVariant operator()(const Setting::List& value) const
        {
            QVariantList list;
            for (const auto& member : value)
                list.append(variantFrom(member));
            return list;
        }
        QVariant operator()(const Setting::Dictionary& value) const
        {
            QVariantMap map;
            for (const auto& [key, member] : value)
                map.insert(QString::fromStdString(key), variantFrom(member));
            return map;
        }
    };
    return std::visit(Visitor(), setting.value());
}
