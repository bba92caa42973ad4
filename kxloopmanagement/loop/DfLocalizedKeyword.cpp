/*
 * Orders keywords by their localized text, and describes them for the log with their index number,
 * which alone decides whether the text appears.
 */
#include "kxloopmanagement/loop/DfLocalizedKeyword.h"

#include "kxloopmanagement/ztcore/Text.h"

bool DfLocalizedKeyword::lessIgnoringCase(const DfLocalizedKeyword& other) const
{
    return ztcore::lessIgnoringCase(m_localizedKeyword, other.m_localizedKeyword);
}

std::string DfLocalizedKeyword::description() const
{
    if (m_searchKeyIndexNumber == kNone)
        return "<none>";
    return m_localizedKeyword + " [index = " + std::to_string(m_searchKeyIndexNumber) + "]";
}
