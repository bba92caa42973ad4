// The program's log.
#include "platform/base/Log.h"

#include <gtest/gtest.h>

namespace {

TEST(Log, ShowsControlCharactersInsteadOfSendingThemToTheTerminal)
{
    LogCapture log;
    // U+009B takes two bytes in UTF-8 but is shown as one code, \x9B. The tab, the line feed and
    // the ë stay.
    logText("Zoë\t\x1B]0;title\x07 \u009B2J\r\x7F\nnext");
    EXPECT_EQ(log.take(), "Zoë\t\\x1B]0;title\\x07 \\x9B2J\\x0D\\x7F\nnext\n");
}

}  // namespace
