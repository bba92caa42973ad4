/*
 * Turns dictionary keys and whole dictionaries into the QVariant types of Qt and back.
 */
#include "platform/model/values/Key.h"

Key Key::fromVariant(const QVariant& value)
{
    // Objects come first, as toString() would lose their identity.
    if (const auto object = objectIn(value))
        return Key(object);
    return Key(value.toString());
}

bool registerDictionaryConversions()
{
    const auto toMap = [](const Dictionary& dictionary) {
        QVariantMap map;
        // A QVariantMap has only string keys, so entries with an identity object as their key are
        // left out.
        for (auto entry = dictionary.begin(); entry != dictionary.end(); ++entry)
            if (entry.key().isText())
                map.insert(entry.key().text(), entry.value());
        return map;
    };
    const auto toDictionary = [](const QVariantMap& map) {
        Dictionary dictionary;
        dictionary.reserve(map.size());
        for (auto entry = map.begin(); entry != map.end(); ++entry)
            dictionary.insert(entry.key(), entry.value());
        return dictionary;
    };
    // Qt refuses a second converter for the same pair of types, so an earlier registration counts
    // as success.
    return QMetaType::hasRegisteredConverterFunction<Dictionary, QVariantMap>()
        || (QMetaType::registerConverter<Dictionary, QVariantMap>(toMap)
            && QMetaType::registerConverter<QVariantMap, Dictionary>(toDictionary));
}
