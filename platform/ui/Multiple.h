// What stands in a form for the value of several objects that do not share it. A form shows "Multiple Selected".
#pragma once

#include <QVariant>

// The value of a key in which the objects differ.
struct Multiple {
    QVariant first;  // that of the first object
    friend bool operator==(const Multiple&, const Multiple&) = default;
};
Q_DECLARE_METATYPE(Multiple)

inline bool isMultiple(const QVariant& value)
{
    return value.metaType() == QMetaType::fromType<Multiple>();
}
