// Colours in the user's settings.
#pragma once

#include <QColor>

class UserSettings;

// Returns an invalid colour if there is none under the key.
QColor colorForKey(const UserSettings& settings, const QString& key);

// ---- Offered: Corvina does not call these ----

void setColorForKey(UserSettings& settings, const QColor& color, const QString& key);
