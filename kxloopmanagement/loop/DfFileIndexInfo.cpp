/*
 * Derives values from an index record: the tempo as an integer, the list of keywords and the name
 * of an icon. They are computed anew on each call, and the keywords are views of the record's
 * text, not copies. iconName() joins instrument and subtype, and uses allKeywords() to decide
 * whether a section icon replaces the result.
 */
#include "kxloopmanagement/loop/DfFileIndexInfo.h"

#include <algorithm>
#include <cmath>

namespace loop {
namespace {

// Sections have icons of their own.
struct SectionIcon {
    std::string_view icon;
    std::string_view descriptor;
    std::string_view sectionIcon;
};
// Compared with the finished icon name, in which "/" has already become "|"; the first row that
// fits is used.
constexpr SectionIcon sectionIcons[] = {
    {"Keyboards-Organ", "Acoustic", "Keyboards-ChurchOrgan"},
    {"Horn|Wind-Flute", "Ensemble", "Horn|Wind-Flute-Section"},
    {"Horn-Flute", "Ensemble", "Horn|Wind-Flute-Section"},
    {"Horn|Wind-Trumpet", "Ensemble", "Horn|Wind-Trumpet-Section"},
    {"Strings-Violin", "Ensemble", "Strings-Violin-Section"},
    {"Horn|Wind-French Horn", "Ensemble", "Horn|Wind-French Horn-Section"},
    {"Vocals-Female", "Ensemble", "Vocals-Choir"},
    {"Vocals-Male", "Ensemble", "Vocals-Choir"},
};

std::string withBars(const SearchKey& keyword)
{
    std::string text(keyword.view());
    std::ranges::replace(text, '/', '|');
    return text;
}

}  // namespace

int DfFileIndexInfo::wholeTempo() const
{
    const float tempo = m_record->additionalFileInfo.tempo;
    // 120.9 gives 120. NaN fails the comparison and gives 0, which matters because converting it
    // to int is undefined.
    return std::abs(tempo) < AdditionalFileInfo::kMaxTempo ? int(tempo) : 0;
}

std::vector<std::string_view> DfFileIndexInfo::allKeywords() const
{
    std::vector<std::string_view> keywords;
    for (const auto* key : {&m_record->instrumentKeyword, &m_record->instrumentSubTypeKeyword, &m_record->genreKeyword})
        if (key->isSet())
            keywords.push_back(key->view());
    for (const auto& descriptor : m_record->descriptors())
        if (descriptor.isSet())
            keywords.push_back(descriptor.view());
    return keywords;
}

std::string DfFileIndexInfo::iconName() const
{
    auto name = withBars(m_record->instrumentKeyword);
    // A subtype without an instrument is ignored, so the name stays empty.
    if (!name.empty() && !m_record->instrumentSubTypeKeyword.isEmpty())
        name += "-" + withBars(m_record->instrumentSubTypeKeyword);
    for (const auto& section : sectionIcons)
        if (section.icon == name && std::ranges::count(allKeywords(), section.descriptor))
            return std::string(section.sectionIcon);
    return name;
}

// Without a slash, rfind() returns npos, and npos + 1 wraps to 0: the whole path is the name.
std::string_view nameOfPath(std::string_view path) { return path.substr(path.rfind('/') + 1); }

std::string_view nameWithoutExtension(std::string_view path)
{
    const auto name = nameOfPath(path);
    const auto dot = name.rfind('.');
    // A name that only starts with a dot, such as ".caf", is kept whole. Without a dot, npos makes
    // substr() take everything. "Beat.01.caf" gives "Beat.01".
    return dot == 0 ? name : name.substr(0, dot);
}

}  // namespace loop
