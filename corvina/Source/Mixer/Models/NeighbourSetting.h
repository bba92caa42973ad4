// Stepping through a folder of settings.
#pragma once

#include <QStringList>
#include <functional>

// Loads the file before (-1) or after (1) the current one, wrapping around. Files that `load` rejects are skipped.
// False if none could be loaded.
bool loadNeighbourSetting(
    const QStringList& paths, const QString& current, int step, const std::function<bool(const QString& path)>& load);
