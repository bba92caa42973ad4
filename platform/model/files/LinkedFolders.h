// Links in folders that the program goes through.
#pragma once

#include <QFileInfo>

// Whether the item is a link to a folder that contains it. Whoever follows it comes back again and again.
inline bool leadsBack(const QFileInfo& item)
{
    if (!item.isSymLink())
        return false;
    const auto target = item.canonicalFilePath(), place = QFileInfo(item.path()).canonicalFilePath();
    return !target.isEmpty() && (place + '/').startsWith(target.endsWith('/') ? target : target + '/');
}
