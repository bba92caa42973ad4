#include "platform/model/files/FileNameLength.h"

QString shortened(QString name, qsizetype length)
{
    name.truncate(length);  // each character has at least one byte
    if (!name.isEmpty() && name.back().isHighSurrogate())
        name.chop(1);
    while (name.toUtf8().size() > length)
        name.chop(name.back().isLowSurrogate() ? 2 : 1);
    return name;
}
