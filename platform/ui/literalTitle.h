// A title for the list of a pop-up menu in a Form that may begin like one of the list's marks, such as "-2", "---" or
// what the user has typed.
#pragma once

#include <QString>

inline constexpr char literalTitleMark = '\\';

inline QString literalTitle(const QString& title)
{
    const bool looksMarked = title.startsWith('-') || title.startsWith('!') || title.startsWith(literalTitleMark);
    return looksMarked ? literalTitleMark + title : title;
}
