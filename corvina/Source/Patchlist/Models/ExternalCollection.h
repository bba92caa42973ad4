// Collections whose members a split archive stores as references to objects that live elsewhere.
#pragma once

#include <QVariant>
#include <functional>
#include <memory>

#include "platform/model/values/Object.h"

using ObjectConversion = std::function<QVariant(const QVariant& object)>;

// Implemented by classes of the model that are such collections themselves, beside lists and dictionaries.
class ExternalCollection {
public:
    virtual ~ExternalCollection() = default;

    // A copy with the same keys, in which every value is what `convert` answers for it.
    virtual std::shared_ptr<Object> copyConvertingObjects(const ObjectConversion& convert) const = 0;
};

// A copy of a list, a dictionary or an ExternalCollection in which `convert` has replaced every object; collections in
// it are converted likewise, and keys stay as they are. Throws ArchiveError for any other value but none.
QVariant convertedExternalCollection(const QVariant& collection, const ObjectConversion& convert);

// A failure that ordinary input does not lead to: logs the text, makes it the crash text and throws ArchiveError, so
// that it costs the save or the opening, not the program.
[[noreturn]] void failArchiving(const QString& problem);
