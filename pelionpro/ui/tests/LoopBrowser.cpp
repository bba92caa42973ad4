/*
 * Opens the loop browser in a concert's window, destroys that window and opens the browser again
 * in a second one. The volume gets from one to the other through the user settings, which lie in
 * the stage's folder. It is changed back in between, so the second opening has to restore it.
 */
#include <gtest/gtest.h>

#include <QWidget>

#include "pelionpro/core/Audition/PnAudition.h"
#include "pelionpro/core/tests/Stage.h"
#include "pelionpro/ui/PnLoopBrowser.h"
#include "platform/model/application/UserSettings.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Screen.h"

TEST(LoopBrowser, KeepsItsSettingsThoughItGoesWithTheConcertsWindow)
{
    const Stage stage;
    const EnvironmentVariable config("XDG_CONFIG_HOME", stage.folder.path());
    const EnvironmentVariable data("XDG_DATA_HOME", stage.folder.path());
    const EnvironmentVariable dataOfAll("XDG_DATA_DIRS", stage.folder.path());
    // A value left from before would satisfy the check for the splitter position.
    UserSettings::standard().remove("loopBrowser");
    auto concert = std::make_unique<QWidget>();
    showOnScreen(*concert);
    PnLoopBrowserOpen(concert.get());
    settle();
    const float usualVolume = PnAuditionGetVolume();
    PnAuditionSetVolume(0.25F);
    concert = nullptr;
    EXPECT_TRUE(UserSettings::standard().value("loopBrowser").toMap().contains("LBSplitterPosition"));
    PnLoopBrowserDelete();

    PnAuditionSetVolume(usualVolume);  // as when the program starts
    concert = std::make_unique<QWidget>();
    showOnScreen(*concert);
    PnLoopBrowserOpen(concert.get());
    EXPECT_EQ(PnAuditionGetVolume(), 0.25F);
    concert = nullptr;
    PnLoopBrowserDelete();
}
