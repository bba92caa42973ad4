/*
 * Shortens a list of names for use in a message.
 */
#include "corvina/Source/Foundation/ShortList.h"

#include <QCoreApplication>
#include <algorithm>

#include "platform/model/values/InOneLine.h"

QString shortListOf(QStringList names)
{
    constexpr qsizetype most = 3;
    names.removeDuplicates();
    std::ranges::transform(names, names.begin(), nameInText);
    // Four names give 1 and are all listed; five give 2, so three are followed by "and 2 more".
    const auto rest = names.size() - most;
    return rest > 1 ? QCoreApplication::translate("ShortList", "%1 and %2 more")
                          .arg(names.first(most).join(", "), QString::number(rest))
                    : names.join(", ");
}
