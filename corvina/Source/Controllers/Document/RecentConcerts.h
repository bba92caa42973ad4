// The concerts that were open lately, newest first. Main thread only.
#pragma once

#include <QStringList>

// Those that still exist, outside the trash.
QStringList recentConcerts();
// Puts a concert at the front; an empty path changes nothing.
void noteRecentConcert(const QString& path);
void clearRecentConcerts();
