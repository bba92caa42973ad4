/*
 * A fixed table of group keywords and their members. All of it is constant data with static
 * lifetime, so the spans and pointers handed out stay valid for the whole run of the program.
 */
#include "kxloopmanagement/loop/SpecialKeywords.h"

namespace loop {
namespace {

constexpr std::string_view brass[] = {"Trumpet", "Trombone", "French Horn", "Tuba", "Harmonica"};
constexpr std::string_view woodwind[] = {
    "Saxophone", "Flute", "Oboe", "Recorder", "Clarinet", "Pan Flute", "Bassoon", "Bagpipe"};
constexpr std::string_view allEffects[] = {"Ambience", "People", "Transportation", "Weapons", "Explosions",
    "Impacts & Crashes", "Animals", "Sports & Leisure", "Mech/Tech", "Work/Home", "Misc.", "Foley", "Sci-Fi",
    "Texture/Atmosphere", "Vocals", "Mixed", "Motions & Transitions"};
// Leaves out the last two entries, "Mixed" and "Motions & Transitions", which must therefore stay
// at the end of allEffects.
constexpr auto effects = std::span(allEffects).first(std::size(allEffects) - 2);
constexpr std::string_view boom[] = {"Impacts & Crashes", "Explosions"};

constexpr SpecialKeyword keywords[] = {
    {"Brass", 1000, brass},
    {"Woodwind", 1001, woodwind},
    {"All Effects", 1002, allEffects},
    {"Boom", 1003, boom},
    {"Effects", 1004, effects},
};

}  // namespace

std::span<const SpecialKeyword> specialKeywords() { return keywords; }

const SpecialKeyword* findSpecialKeyword(std::string_view name)
{
    // The comparison is exact, including case: "brass" is not found.
    const auto* found = std::ranges::find(keywords, name, &SpecialKeyword::name);
    return found == std::end(keywords) ? nullptr : found;
}

}  // namespace loop
