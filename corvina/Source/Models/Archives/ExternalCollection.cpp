/*
 * Rebuilds a collection with every object in it replaced, so that the split archiver can put in
 * references and the split unarchiver the objects. Lists and dictionaries are copied here, an
 * ExternalCollection copies itself, and all three pass their elements through the same recursive
 * step. Failures go through one function, which logs before it throws.
 */
#include "corvina/Source/Models/Archives/ExternalCollection.h"

#include "platform/base/Log.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/values/Key.h"

namespace {

// Compares the exact type, because QVariant would also convert a QStringList, for example.
bool isList(const QVariant& value)
{
    return value.metaType() == QMetaType::fromType<QVariantList>();
}

bool isDictionary(const QVariant& value)
{
    const auto type = value.metaType();
    return type == QMetaType::fromType<Dictionary>() || type == QMetaType::fromType<QVariantMap>();
}

}  // namespace

QVariant convertedExternalCollection(const QVariant& collection, const ObjectConversion& convert)
{
    // A nested collection comes back here; anything else, even an invalid element, goes to
    // `convert`.
    const auto convertElement = [&](const QVariant& element) {
        return isList(element) || isDictionary(element) || objectIn<ExternalCollection>(element)
            ? convertedExternalCollection(element, convert)
            : convert(element);
    };

    if (!collection.isValid())
        return {};
    if (isList(collection)) {
        auto list = collection.toList();
        for (auto& element : list)
            element = convertElement(element);
        return list;
    }
    if (isDictionary(collection)) {
        auto dictionary = collection.value<Dictionary>();
        for (auto& element : dictionary)
            element = convertElement(element);
        return QVariant::fromValue(dictionary);
    }
    if (const auto object = objectIn<ExternalCollection>(collection))
        return variantOf(object->copyConvertingObjects(convertElement));
    const auto object = objectIn(collection);
    // A value without an object is reported by its type name.
    failArchiving(QStringLiteral("External collection class not handled: %1")
                      .arg(object ? ClassRegistry::nameOf(*object) : QLatin1String(collection.typeName())));
}

void failArchiving(const QString& problem)
{
    logText(problem.toStdString());
    setCrashText(problem.toStdString());
    throw ArchiveError(problem);
}
