// A keyword as the user sees it, and as loops carry it. A value.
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
    void setLocalizedKeyword(std::string keyword) { m_localizedKeyword = std::move(keyword); }

    // A number for menus and buttons: the keyword's place among those that loops have, from 1000 on for a keyword that
    // stands for several, such as "Brass"; kNone when no loop has it. Searches go by keyword().
    int searchKeyIndexNumber() const { return m_searchKeyIndexNumber; }

    // By the text that the user sees.
    bool lessIgnoringCase(const DfLocalizedKeyword& other) const;
    std::string description() const;  // for the log

    friend bool operator==(const DfLocalizedKeyword& a, const DfLocalizedKeyword& b)
    {
        return a.m_realKeyword == b.m_realKeyword;
    }

private:
    std::string m_localizedKeyword;
    std::string m_realKeyword;
    int m_searchKeyIndexNumber = kNone;
};

template <>
struct std::hash<DfLocalizedKeyword> {
    size_t operator()(const DfLocalizedKeyword& keyword) const { return hash<string>()(keyword.keyword()); }
};
