// Stepping through a folder of settings.
#pragma once

#include <QStringList>
#include <functional>

// Loads the file before (-1) or after (1) the current one, where the first follows the last. Those that `load` refuses
// are passed over. False when none is loaded.
bool loadNeighbourSetting(
    const QStringList& paths, const QString& current, int step, const std::function<bool(const QString& path)>& load);
