// Turns a value into the form in which a view shows it, and back. Transformers are registered under a name when the
// program starts, and can then be used from any thread.
//
//     const auto hertz = ValueTransformer::forName("WsCentToHertzTransformer")->transformedValue(cents);
#pragma once

#include <QString>
#include <QVariant>
#include <memory>

class ValueTransformer {
public:
    virtual ~ValueTransformer() = default;

    // No value gives no value.
    virtual QVariant transformedValue(const QVariant& value) const = 0;
    virtual QVariant reverseTransformedValue(const QVariant& value) const = 0;

    static void setForName(std::shared_ptr<const ValueTransformer> transformer, const QString& name);
    // Null for a name that is not registered.
    static std::shared_ptr<const ValueTransformer> forName(const QString& name);
};
