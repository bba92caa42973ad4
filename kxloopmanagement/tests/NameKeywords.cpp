/*
 * Checks which keywords are drawn from the folders and the name of a loop, and how a name is cut
 * down to its stem by dropping its number.
 */
#include "kxloopmanagement/loop/NameKeywords.h"

#include <gtest/gtest.h>

using loop::NameKeywords;

TEST(NameKeywords, AreThoseOfEachFolderAndOfTheName)
{
    const struct {
        const char* path;
        std::string keywords;
    } cases[] = {
        {"/x/Drums/Funky Beat 03.wav", "Drums Urban"},
        {"/x/kick-dry 01.wav", "Drums Dry Kick"},
        {"/x/Pedal Steel Guitar 2.wav", "Guitars Pedal Steel Guitar"},
        {"/x/ELECTRIC BASS.wav", "Bass Electric Electric Bass"},
        {"/x/Jazz/a.wav", "Jazz"},
        {"/x/Unheard.of/042.wav", ""},
        {"/x/.wav", ""},
        {"", ""},
    };
    for (const auto& [path, expected] : cases) {
        loop::KeywordSet keywords;
        NameKeywords::shared().addKeywordsOfPath(path, keywords);
        std::string found;
        // The keywords come in the order of the set, not of the path: "kick-dry 01" gives Dry
        // before Kick. Drums is there too, as the instrument that Kick belongs to.
        for (const auto& keyword : keywords)
            found += (found.empty() ? "" : " ") + std::string(keyword.key.view());
        EXPECT_EQ(found, expected) << path;
    }
}

TEST(NameKeywords, LeaveOutTheNumberAtTheEndOfAName)
{
    // The number goes only if a space and some text stand before it, so "Beat03", "07" and " 07"
    // stay whole. What follows the number goes with it: "Drums 2 Mix" becomes "Drums".
    const std::pair<const char*, const char*> cases[] = {{"Funky Beat 03", "Funky Beat"}, {"Beat03", "Beat03"},
        {"Drums 2 Mix", "Drums"}, {"Drums  12", "Drums"}, {"07", "07"}, {" 07", " 07"}, {"Beat", "Beat"}, {"", ""}};
    for (const auto& [name, stem] : cases)
        EXPECT_EQ(NameKeywords::stemOf(name), stem) << name;
}
