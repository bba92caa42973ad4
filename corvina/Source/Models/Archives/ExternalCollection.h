// Collections whose members a split archive stores as references to objects that live elsewhere.
#pragma once

#include <QVariant>
#include <functional>
#include <memory>

#include "platform/model/values/Object.h"

using ObjectConversion = std::function<QVariant(const QVariant& object)>;

// Implemented by model classes that are such collections, in addition to lists and dictionaries.
class ExternalCollection {
public:
    virtual ~ExternalCollection() = default;

    // Returns a copy with the same keys, in which every value is replaced by the result of `convert`.
    virtual std::shared_ptr<Object> copyConvertingObjects(const ObjectConversion& convert) const = 0;
};

// Returns a copy of a list, a dictionary or an ExternalCollection in which `convert` has replaced every object. Nested
// collections are converted, too; keys stay as they are. Throws ArchiveError for any other valid value.
QVariant convertedExternalCollection(const QVariant& collection, const ObjectConversion& convert);

// For errors that valid input cannot cause. Logs the text, makes it the crash text and throws ArchiveError, so that
// only the save or the opening fails, not the program.
[[noreturn]] void failArchiving(const QString& problem);
