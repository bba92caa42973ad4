// The library's browsers with the settings and patches on the disk.
#include "corvina/Source/Controllers/WsPreferences.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserPatchList.h"
#include "corvina/Source/Patchlist/Browser/WsPSTParentItem.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"
#include "corvina/tests/Mixer/ConcertWithEffects.h"
#include "corvina/tests/Patchlist/BrowserForTests.h"

namespace {

struct SettingBrowsers : ConcertWithEffects {
    SettingBrowsers()
    {
        UserSettings::standard().registerDefaults(
            {{"channelStrip_ShowFactory", true}, {"channelStrip_ShowUser", true}});
        browser.resize(700, 200);
        showOnScreen(browser);
    }
    QString supportFile(const std::string& name) const
    {
        return QString::fromStdString(folder.write("Pelion/" + name));
    }

    WsBrowser browser;
};

TEST_F(SettingBrowsers, loadTheSettingsOfAPlugIn)
{
    writeSetting("Loud", -1);
    const auto soft = writeSetting("Soft", -20);
    const auto gainer = addGainer(addSampler(patch), 1);
    WsBrowserMainController settings(browser, &document, std::make_shared<WsPSTParentItem>());
    EXPECT_FALSE(settings.isValidForObject(browserObject(&browser)));
    ASSERT_TRUE(settings.isValidForObject(variantOf(gainer)));
    settings.reload(variantOf(gainer));
    EXPECT_EQ(titlesIn(browser, 0), "Loud Soft");
    clickRow(browser, "Soft", 0);
    EXPECT_TRUE(eventually([&] { return gainer->fullSettingPath() == soft; }));
    settings.reload(variantOf(gainer));
    EXPECT_EQ(selectionIn(browser), "Soft");

    UserSettings::standard().setValue(false, "channelStrip_ShowUser");
    settings.reload(variantOf(gainer));
    EXPECT_EQ(titlesIn(browser, 0), "");
    UserSettings::standard().remove("channelStrip_ShowUser");
}

TEST_F(SettingBrowsers, selectThePatchThatWasLoadedOrItsFolder)
{
    const auto lead = QFileInfo(supportFile("Corvina Patches/Live/Lead.patch/nodes.plist")).path();
    supportFile("Corvina Patches/Studio/Pad.patch/nodes.plist");
    const auto setting = supportFile("Channel Strip Settings/Instrument/Bright.cst");
    ASSERT_EQ(QFileInfo(setting).path(), WsPreferences::userChannelSettingsFolder(WsChannelType::Instrument));
    WsPatchListOutlineView view;
    WsPatchListController list(&document, view);
    WsBrowserMainController patches(browser, &document, std::make_shared<WsBrowserPatchList>());
    const auto selected = [&] {
        patches.reload(browserObject(&list));
        return selectionIn(browser);
    };
    EXPECT_EQ(selected(), "");
    EXPECT_EQ(titlesIn(browser, 0), "Live> Studio> Audio Channel Strips> Instrument Channel Strips>");
    document.setTemplatePatchesPath(QFileInfo(lead).path());
    EXPECT_EQ(selected(), "Live");
    patch->setPatchPath(lead);
    EXPECT_EQ(selected(), "Live/Lead");
    EXPECT_EQ(titlesIn(browser, 1), "Lead") << "a package is no folder";
    patch->setPatchPath(setting);
    EXPECT_EQ(selected(), "Instrument Channel Strips/Bright");
}

}  // namespace
