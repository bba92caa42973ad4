// Formats pan positions, from -64 (left) to +63 (right). A text without a number is invalid.
#pragma once

#include "platform/model/values/Formatter.h"

class WsPanFormatter : public Formatter {
public:
    static const WsPanFormatter& sharedFormatter();

    QString stringForObjectValue(const QVariant& pan) const override;
    QString editingStringForObjectValue(const QVariant& pan) const override;
    QVariant getObjectValueForString(const QString& string) const override;
};
