/*
 * Checks that the pictures in an open concert's folder come before the usual icons, and are gone
 * once the concert is closed.
 */
#include <gtest/gtest.h>

#include "corvina/Source/Models/WsPreferences.h"
#include "platform/model/application/UserSettings.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

TEST(ConcertIcons, areOfferedWhileTheConcertIsOpen)
{
    UserSettings::standard().setValue(true, "scanConcerts");  // read once
    const TemporaryFolder folder;
    folder.write("Images/900.png");
    const auto concert = QString::fromStdString(folder.path());
    // Taken without a concert, as the list to compare with.
    const auto before = WsPreferences::iconPaths();
    WsPreferences::setConcertFolder([&] { return concert; });
    EXPECT_EQ(WsPreferences::iconPaths(), QStringList(concert + "/Images/900.png") + before);
    WsPreferences::setConcertFolder({});
    EXPECT_EQ(WsPreferences::iconPaths(), before);
    // This index is one past the end, and yields no icon.
    EXPECT_FALSE(WsPreferences::iconAtIndex(before.size()));
}

}  // namespace
