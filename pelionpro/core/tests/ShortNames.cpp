#include <gtest/gtest.h>

#include "pelionpro/core/PnMakeShortName.h"

TEST(ShortNames, loseBlanksThenVowelsThenTheirEndButKeepNumbers)
{
    const struct {
        const char* text;
        size_t maximum;
        const char* expected;
    } cases[] = {{"Grand Piano", 20, "Grand Piano"}, {"Grand Piano", 10, "GrandPiano"}, {"My Big Amp", 9, "My BigAmp"},
        {"Electric Piano", 9, "ElectrcPn"}, {"Grand Piano", 3, "Grn"}, {"Piano 12", 3, "P12"},
        {"Transpose -12", 8, "Trnsp-12"}, {"Synth DX-7", 4, "Syn7"}, {"Änne Öl", 4, "ÄnnÖ"}, {"Organ", 0, ""},
        {"", 3, ""}};
    for (const auto& [text, maximum, expected] : cases)
        EXPECT_EQ(PnMakeShortName(text, maximum), expected);
}
