/*
 * Tries each path at most once, the current one last, wrapping around at both ends.
 */
#include "corvina/Source/Mixer/Models/NeighbourSetting.h"

bool loadNeighbourSetting(
    const QStringList& paths, const QString& current, int step, const std::function<bool(const QString& path)>& load)
{
    auto index = paths.indexOf(current);
    // Without a current path, -1 then starts at the last one and 1 at the first.
    if (index < 0 && step < 0)
        index = 0;
    for (qsizetype tried = 0; tried < paths.size(); ++tried) {
        index = (index + step + paths.size()) % paths.size();
        if (load(paths[index]))
            return true;
    }
    return false;
}
