#include <gtest/gtest.h>

#include <QWidget>

#include "pelionpro/core/tests/Stage.h"
#include "pelionpro/ui/PnLoopBrowser.h"
#include "platform/model/application/UserSettings.h"
#include "platform/testing/Screen.h"

TEST(LoopBrowser, KeepsItsSettingsThoughItGoesWithTheConcertsWindow)
{
    const Stage stage;
    std::map<const char*, QByteArray> places {{"XDG_CONFIG_HOME", {}}, {"XDG_DATA_HOME", {}}, {"XDG_DATA_DIRS", {}}};
    for (auto& [place, before] : places) {
        before = qgetenv(place);
        qputenv(place, stage.folder.path().c_str());
    }
    UserSettings::standard().remove("loopBrowser");
    auto concert = std::make_unique<QWidget>();
    showOnScreen(*concert);
    PnLoopBrowserOpen(concert.get());
    settle();
    concert = nullptr;
    EXPECT_TRUE(UserSettings::standard().value("loopBrowser").toMap().contains("LBSplitterPosition"));
    PnLoopBrowserDelete();
    for (const auto& [place, before] : places)
        qputenv(place, before);
}
