// What buttons show, for screen readers. Qt's own buttons only have a name.
#pragma once

#include <QString>

class QAbstractButton;
class QColor;

// Sets the value that screen readers announce after the button's name. Call it in the button's constructor, too.
void setAccessibleValue(QAbstractButton& button, const QString& value);

// For example "dark blue". Different colours can have the same name.
QString colorName(const QColor& color);
