// Colours in the user's settings.
#pragma once

#include <QColor>

class UserSettings;

void setColorForKey(UserSettings& settings, const QColor& color, const QString& key);
// Returns an invalid colour if there is none under the key.
QColor colorForKey(const UserSettings& settings, const QString& key);
