// A keyword in the user's language and as stored in loops. A value type.
#pragma once

#include <string>
#include <utility>

class DfLocalizedKeyword {
public:
    static constexpr int kNone = -1;

    DfLocalizedKeyword() = default;
    DfLocalizedKeyword(std::string localizedKeyword, std::string realKeyword, int indexNumber)
        : m_localizedKeyword(std::move(localizedKeyword)),
          m_realKeyword(std::move(realKeyword)),
          m_searchKeyIndexNumber(indexNumber)
    {
    }

    const std::string& keyword() const { return m_realKeyword; }  // as stored in loops
    const std::string& localizedKeyword() const { return m_localizedKeyword; }
    void setKeyword(std::string keyword) { m_realKeyword = std::move(keyword); }

    // A number for menus and buttons: the keyword's index among those that loops have; 1000 or more for keywords that
    // stand for several, such as "Brass"; kNone if no loop has it. Use keyword() for searches.
    int searchKeyIndexNumber() const { return m_searchKeyIndexNumber; }

    // By the text that the user sees.
    bool lessIgnoringCase(const DfLocalizedKeyword& other) const;
    std::string description() const;  // for the log

    friend bool operator==(const DfLocalizedKeyword& a, const DfLocalizedKeyword& b)
    {
        return a.m_realKeyword == b.m_realKeyword;
    }

    // ---- Offered: Corvina does not call these ----

    void setLocalizedKeyword(std::string keyword) { m_localizedKeyword = std::move(keyword); }

private:
    std::string m_localizedKeyword;
    std::string m_realKeyword;
    int m_searchKeyIndexNumber = kNone;
};

template <>
struct std::hash<DfLocalizedKeyword> {
    size_t operator()(const DfLocalizedKeyword& keyword) const { return hash<string>()(keyword.keyword()); }
};
