/*
 * Checks the shared keyword dictionary in two ways: a list of words that other code names
 * literally must be found by exact spelling, and a lookup that ignores case must lead to the full
 * entry.
 */
#include "kxloopmanagement/loop/KeywordDictionary.h"

#include <gtest/gtest.h>

using loop::KeywordCategory;

// Searches, icons and pictures name these very words.
TEST(KeywordDictionary, HasEveryWordThatTheSearchNames)
{
    const auto& dictionary = loop::KeywordDictionary::shared();
    for (const char* word : {"Trumpet", "Trombone", "French Horn", "Tuba", "Harmonica", "Saxophone", "Flute", "Oboe",
             "Recorder", "Clarinet", "Pan Flute", "Bassoon", "Bagpipe", "Ambience", "People", "Transportation",
             "Weapons", "Explosions", "Impacts & Crashes", "Animals", "Sports & Leisure", "Mech/Tech", "Work/Home",
             "Misc.", "Foley", "Sci-Fi", "Mixed", "Motions & Transitions", "Texture/Atmosphere", "Vocals", "Acoustic",
             "Ensemble", "Organ", "Violin", "Female", "Male"})
        EXPECT_TRUE(dictionary.find(word)) << word;
}

TEST(KeywordDictionary, FindsASubtypeWithItsInstrumentWhateverTheCase)
{
    const auto* kick = loop::KeywordDictionary::shared().findIgnoringCase("kICK");
    ASSERT_TRUE(kick);
    // The entry has the dictionary's own spelling, not that of the question, so its key can be
    // passed on to exact lookups.
    EXPECT_EQ(kick->key.view(), "Kick");
    EXPECT_EQ(kick->category, KeywordCategory::InstrumentSubType);
    EXPECT_EQ(kick->parent.view(), "Drums");
    EXPECT_FALSE(loop::KeywordDictionary::shared().find("kICK"));
    // Ignoring case does not loosen the rest: the start of a word finds nothing.
    EXPECT_FALSE(loop::KeywordDictionary::shared().findIgnoringCase("Kic"));
}
