/*
 * Checks how a name is shortened to a maximum number of characters.
 */
#include <gtest/gtest.h>

#include "pelionpro/core/PnMakeShortName.h"

TEST(ShortNames, areCutAtTheirEnd)
{
    // At 7, "Grand " and the ellipsis would fit, but the space is dropped. Accented letters count
    // once.
    const struct {
        const char* text;
        size_t maximum;
        const char* expected;
    } cases[] = {{"Grand Piano", 11, "Grand Piano"}, {"Grand Piano", 10, "Grand Pia\u2026"},
        {"Grand Piano", 7, "Grand\u2026"}, {"\u00C4nne \u00D6l", 4, "\u00C4nn\u2026"}, {"Organ", 1, "O"},
        {"Organ", 0, ""}, {"", 3, ""}};
    for (const auto& [text, maximum, expected] : cases)
        EXPECT_EQ(PnMakeShortName(text, maximum), expected);
}
