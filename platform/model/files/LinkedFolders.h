// Links in folders that the program goes through.
#pragma once

#include <QFileInfo>

#include "platform/base/HangingDisks.h"
#include "platform/base/Links.h"

// Where a file or folder lies that is to be read, without links. Empty if there is none, if its disk does not answer,
// or if a link must not be followed (platform/base/Links.h). What is opened by its canonical path escapes that rule.
inline QString placeToRead(const QString& path)
{
    const auto place = isThere(path.toStdString()) ? realPathToRead(path.toStdString()) : std::nullopt;
    return QString::fromStdString(place.value_or(std::filesystem::path()));
}

// Whether the item is a link to a folder that contains it. Whoever follows it comes back again and again.
inline bool leadsBack(const QFileInfo& item)
{
    if (!item.isSymLink())
        return false;
    const auto target = item.canonicalFilePath(), place = QFileInfo(item.path()).canonicalFilePath();
    return !target.isEmpty() && (place + '/').startsWith(target.endsWith('/') ? target : target + '/');
}
