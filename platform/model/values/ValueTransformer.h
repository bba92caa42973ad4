// Converts a model value to the one that a view shows, and back. Transformers are registered by name at start-up and
// are then thread-safe.
//
//     const auto hertz = ValueTransformer::forName("WsCentToHertzTransformer")->transformedValue(cents);
#pragma once

#include <QString>
#include <QVariant>
#include <memory>

class ValueTransformer {
public:
    virtual ~ValueTransformer() = default;

    // An invalid QVariant gives an invalid QVariant.
    virtual QVariant transformedValue(const QVariant& value) const = 0;
    virtual QVariant reverseTransformedValue(const QVariant& value) const = 0;

    static void setForName(std::shared_ptr<const ValueTransformer> transformer, const QString& name);
    // Returns null if the name is not registered.
    static std::shared_ptr<const ValueTransformer> forName(const QString& name);
};
