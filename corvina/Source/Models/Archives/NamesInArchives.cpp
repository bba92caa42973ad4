/*
 * Reads strings through a coder and limits what comes back.
 */
#include "corvina/Source/Models/Archives/NamesInArchives.h"

#include <climits>

#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "platform/model/archives/Coder.h"

QString decodeName(Coder& coder, const QString& key)
{
    const auto name = coder.decodeObjectForKey(key).toString();
    return name.isNull() ? name : nameInOneLine(name);
}

QString decodePath(Coder& coder, const QString& key)
{
    const auto path = coder.decodeObjectForKey(key).toString();
    // PATH_MAX includes the terminating null, so a path of exactly that size is already too long.
    return path.size() < PATH_MAX ? path : QString();
}
