/*
 * Puts a set's place in its parent, counted from 1, before its export name.
 */
#include "corvina/Source/Patchlist/Models/WsSet.h"

QString WsSet::exportNameWithNumDigits(int digits) const
{
    const auto name = WsAbstractFolder::exportNameWithNumDigits(digits);
    if (digits == 0)
        return name;
    const auto folder = parent();
    // The second child with three digits gives "S002"; without a parent it is "S000".
    const auto number = folder ? folder->indexOfChild(*this) + 1 : 0;
    return QStringLiteral("S%1 %2").arg(number, digits, 10, QLatin1Char('0')).arg(name);
}
