// Placeholder for a value in which several edited objects differ. Forms show "Multiple Selected".
#pragma once

#include <QVariant>

// Returned for keys in which the objects differ.
struct Multiple {
    QVariant first;  // the first object's value
    friend bool operator==(const Multiple&, const Multiple&) = default;
};
Q_DECLARE_METATYPE(Multiple)

inline bool isMultiple(const QVariant& value)
{
    return value.metaType() == QMetaType::fromType<Multiple>();
}
