// Colours in the user's settings.
#pragma once

#include <QColor>

class UserSettings;

void setColorForKey(UserSettings& settings, const QColor& color, const QString& key);
// An invalid colour when there is none under the key.
QColor colorForKey(const UserSettings& settings, const QString& key);
