// Turns values into the texts that the user sees, and typed texts back into values. Numbers are written and read with a
// point, whatever the desktop's language.
#pragma once

#include <QString>
#include <QVariant>

class Formatter {
public:
    virtual ~Formatter() = default;

    virtual QString stringForObjectValue(const QVariant& value) const = 0;
    // What an editor of the value starts with.
    virtual QString editingStringForObjectValue(const QVariant& value) const { return stringForObjectValue(value); }
    // The value that a typed text means; none when it means nothing.
    virtual QVariant getObjectValueForString(const QString& /*string*/) const { return {}; }
};

// The number that a typed text begins with, after any blanks: -3.5 for " -3.5 dB". 0 when there is none.
double leadingNumber(const QString& text);
// The same without fraction; a number too large for the type gives the type's nearest.
int leadingInteger(const QString& text);
bool hasLeadingNumber(const QString& text);
