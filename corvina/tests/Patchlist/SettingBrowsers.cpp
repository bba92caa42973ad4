// The library's browsers with the settings and patches on the disk.
#include <QAction>
#include <QDrag>
#include <QInputDialog>
#include <QLabel>
#include <QMimeData>
#include <QTimer>
#include <QUrl>
#include <fstream>

#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripController.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserPatchList.h"
#include "corvina/Source/Patchlist/Browser/WsCSTParentItem.h"
#include "corvina/Source/Patchlist/Browser/WsPSTParentItem.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "corvina/tests/Mixer/ConcertWithEffects.h"
#include "corvina/tests/Patchlist/BrowserForTests.h"
#include "pelionloopbrowser/Packs/DfVelvoManager.h"
#include "platform/testing/AlertAnswer.h"

namespace {

// Each test writes settings or patches below a folder of its own and lets a browser show them.
// Some drive the fixture's browser with a controller made for the test, others use the library in
// the main window. Clicks take effect later, so the results are mostly awaited and not read at
// once.
struct SettingBrowsers : ConcertWithEffects {
    SettingBrowsers()
    {
        // These are defaults and not set values. A test that sets one of them removes it at its
        // end, and what is registered here counts again.
        UserSettings::standard().registerDefaults(
            {{"channelStrip_ShowFactory", false}, {"channelStrip_ShowUser", true}});  // not what comes with the program
        browser.resize(700, 200);
        showOnScreen(browser);
    }
    WsMainWindowController& showWindow()
    {
        // Uses EXPECT, as an ASSERT cannot stand in a function that returns a value. The workspace
        // is loaded before the windows are shown, and the patch is selected last, when the window
        // is there to follow it.
        EXPECT_TRUE(document.workspaceManager()->loadData());
        document.showWindows();
        auto& window = *document.mainWindowController();
        EXPECT_TRUE(becomesActive(*window.window()));
        window.setWindowMode(WsWindowMode::Edit);
        select(patch);
        settle();
        return window;
    }
    // Writes a file that has the right name and place but is no setting that can be loaded. That
    // is enough for the browser's lists. A test that loads it has to save a real strip over it
    // first, or it counts on the error.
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
    // The controller says which objects it can show: a plug-in, but not the browser itself. The
    // tests ask before they call reload().
    EXPECT_FALSE(settings.isValidForObject(browserObject(&browser)));
    ASSERT_TRUE(settings.isValidForObject(variantOf(gainer)));
    settings.reload(variantOf(gainer));
    EXPECT_EQ(titlesIn(browser, 0), "Loud Soft");
    clickRow(browser, "Soft", 0);
    EXPECT_TRUE(eventually([&] { return gainer->fullSettingPath() == soft; }));
    settings.reload(variantOf(gainer));
    EXPECT_EQ(selectionIn(browser), "Soft");
    EXPECT_EQ(undo.undoActionName(), "Load Setting");
    // No setting was loaded before Soft, so undo leads to an empty path.
    undo.undo();
    EXPECT_EQ(gainer->fullSettingPath(), "");

    // The factory settings are hidden by the fixture, so without the user's own nothing is left in
    // the list.
    UserSettings::standard().setValue(false, "channelStrip_ShowUser");
    settings.reload(variantOf(gainer));
    EXPECT_EQ(titlesIn(browser, 0), "");
    UserSettings::standard().remove("channelStrip_ShowUser");

    // The temporary stream is closed at the end of the statement, so the damaged text is on the
    // disk before the browser reads the folder.
    std::ofstream(soft.toStdString()) << "damaged";
    settings.reload(variantOf(gainer));
    // Has to exist before the click, as it answers the alert that the failed loading brings up.
    // The click itself has marked the row, and the mark must go again because the setting does not
    // play.
    const AlertAnswer answer("OK");
    clickRow(browser, "Soft", 0);
    EXPECT_TRUE(eventually([&] { return answer.messages() == QStringList("“Soft.pst” could not be loaded."); }));
    EXPECT_TRUE(eventually([&] { return selectionIn(browser).isEmpty(); })) << "it is not what plays";
}

TEST_F(SettingBrowsers, markTheSettingThatUndoAndRedoBringBack)
{
    writeSetting("Loud", -1);
    writeSetting("Soft", -20);
    const auto piano = addSampler(patch);
    const auto gainer = addGainer(piano, 1);
    auto& window = showWindow();
    auto& mixerView = *window.mixerViewController();
    mixerView.setSelectedChannels({piano});
    // Marks slot 1 of the strip, where the Gainer is. The library in the window then lists the
    // settings of that plug-in.
    mixerView.selectedStripController()->setLibraryIndicator({LibraryIndicator::PlugIn, 1});
    const auto& library = *window.browserController().browser();
    ASSERT_TRUE(eventually([&] { return titlesIn(library, 0) == "Loud Soft"; }));
    for (const char* name : {"Loud", "Soft"}) {
        clickRow(library, name, 0);
        ASSERT_TRUE(eventually([&] { return gainer->settingName() == QString(name) + ".pst"; }));
        // Closes the action after each loading. Otherwise both could become one step, and the
        // first undo would not stop at Loud.
        undo.endAction();
    }
    const auto marks = [&](const char* name) { return eventually([&] { return selectionIn(library) == name; }); };
    EXPECT_TRUE(marks("Soft"));
    undo.undo();
    EXPECT_TRUE(marks("Loud"));
    undo.redo();
    EXPECT_TRUE(marks("Soft"));
    // Soft is loaded again at this point. Two steps back pass Loud and reach the state before any
    // setting, where no row is marked.
    undo.undo();
    undo.undo();
    EXPECT_TRUE(marks(""));
}

TEST_F(SettingBrowsers, followTheMarkedSlotToAnotherPlugIn)
{
    const auto piano = addSampler(patch);
    addGainer(piano, 1);
    auto& window = showWindow();
    auto& mixerView = *window.mixerViewController();
    mixerView.setSelectedChannels({piano});
    ASSERT_EQ(mixerView.selectedChannel(), piano);
    mixerView.selectedStripController()->setLibraryIndicator({LibraryIndicator::PlugIn, 1});
    const auto* text = window.browserController().browser()->findChild<QLabel*>();
    ASSERT_TRUE(text);
    EXPECT_TRUE(eventually([&] { return text->text() == "There are no settings for “Gainer” yet."; }));

    const auto effects = piano->sortedPlugInsFromSlot(1);
    // Any other effect for this slot will do. Its name is read from the strip after the change, so
    // the test does not depend on which effects there are or on their order.
    const auto other = std::ranges::find_if(effects, [](const auto& effect) { return effect->menuName() != "Gainer"; });
    ASSERT_NE(other, effects.end());
    ASSERT_TRUE(piano->setCurrentPlugInForSlot(*other, 1));
    const auto name = piano->currentPlugInForSlot(1)->menuName();
    // Nobody has clicked or reloaded: the library follows the slot by itself when another plug-in
    // takes it.
    EXPECT_TRUE(eventually([&] { return text->text() == "There are no settings for “" + name + "” yet."; }))
        << text->text().toStdString();
}

TEST_F(SettingBrowsers, keepTheOpenFolderWhenFactorySettingsAreHiddenAndShown)
{
    supportFile("Channel Strip Settings/Instrument/Mine.cst");
    auto& window = showWindow();
    // With the keyboard in the patch list, the library shows patches and the folders of channel
    // strips instead of the settings of one strip.
    window.outlineController()->takeFocus();
    const auto& library = *window.browserController().browser();
    ASSERT_TRUE(eventually([&] { return titlesIn(library, 0).contains("Instrument"); }));
    clickRow(library, "Instrument Channel Strips", 0);
    EXPECT_EQ(titlesIn(library, 1), "Mine");
    // Shows, hides and shows the factory settings again. The second column has to stay open each
    // time, with Mine in it, while Electric Piano comes and goes.
    for (const bool isShown : {true, false, true}) {
        UserSettings::standard().setValue(isShown, "channelStrip_ShowFactory");
        settle();
        // An ASSERT, since the next line reads the second column, which is gone if the folder has
        // closed.
        ASSERT_EQ(library.columnCount(), 2);
        EXPECT_EQ(titlesIn(library, 1).contains("Electric Piano"), isShown) << titlesIn(library, 1).toStdString();
    }
    UserSettings::standard().remove("channelStrip_ShowFactory");
}

TEST_F(SettingBrowsers, keepTheFolderOpenInWhichASettingIsLookedForWhileTheStripIsPlayed)
{
    const auto piano = addSampler(patch);
    supportFile("Channel Strip Settings/Instrument/Keys/Soft.cst");
    auto& window = showWindow();
    window.mixerViewController()->setSelectedChannels({piano});
    const auto& library = *window.browserController().browser();
    ASSERT_TRUE(eventually([&] { return titlesIn(library, 0) == "Recent> Keys>"; }));
    clickRow(library, "Keys", 0);
    ASSERT_EQ(titlesIn(library, 1), "Soft");
    for (const int volume : {0x20000000, 0x40000000}) {  // the first edit of a strip marks its setting as changed
        piano->setLongVolume(volume);
        settle();
        EXPECT_EQ(selectionIn(library), "Keys");
    }
    // The new row comes between Recent and Keys and moves Keys from row 1 to row 2. The selection
    // has to go with the folder and not stay at its old row.
    UserSettings::standard().setValue(true, "channelStrip_displayResetOption");
    settle();
    EXPECT_EQ(selectionIn(library), "Keys");
    EXPECT_EQ(titlesIn(library, 0), "Recent> Reset Channel Strip Keys>");
    UserSettings::standard().remove("channelStrip_displayResetOption");
}

TEST_F(SettingBrowsers, markWhatWasFoundAlsoIfThePatchListHadTheKeyboard)
{
    supportFile("Channel Strip Settings/Instrument/Silk Pad.cst");
    // The patch names Bright as its origin, so a reload would mark that one. What was found must
    // stay marked even though the window becomes active again after the dialog and the patch list
    // had the keyboard.
    patch->setPatchPath(supportFile("Channel Strip Settings/Instrument/Bright.cst"));
    auto& window = showWindow();
    window.outlineController()->takeFocus();
    auto& library = window.browserController();
    ASSERT_TRUE(eventually([&] { return titlesIn(*library.browser(), 0).contains("Instrument"); }));
    library.find(nullptr);
    auto* dialog = window.window()->findChild<QInputDialog*>();
    ASSERT_TRUE(dialog);
    ASSERT_TRUE(becomesActive(*dialog));
    // The text stands in the middle of "Silk Pad" and in other case, so the search is not bound to
    // the beginning of a name.
    dialog->setTextValue("pad");
    dialog->accept();
    window.window()->activateWindow();  // as window managers do
    ASSERT_TRUE(becomesActive(*window.window()));
    settle();
    EXPECT_EQ(selectionIn(*library.browser()), "Instrument Channel Strips/Silk Pad");
}

// A window with thousands of strips must not stand still when a keyboard is plugged in.
TEST_F(SettingBrowsers, followANewKeyboardOnceHoweverManyAliasesThereAre)
{
    // Counts how often the browser is renewed. It is set after the window is shown, so the updates
    // of the start do not count, and it is taken away right after the notification, before it goes
    // out of scope.
    struct : WsBrowserControllerDelegate {
        void browserControllerDidUpdate(WsBrowserController&) override { ++numUpdates; }
        int numUpdates = 0;
    } delegate;
    const auto piano = addSampler(patch);
    // Five aliases of one strip are five more that could each ask the library for an update. One
    // notification must still lead to a single one.
    for (int i = 0; i < 5; ++i)
        patch->addChannelInteractively(WsChannelAlias::aliasOfChannel(piano), false);
    auto& browsers = showWindow().browserController();
    browsers.setDelegate(&delegate);
    NotificationCenter::defaultCenter().post(MIDIConfChangedNotification);
    browsers.setDelegate(nullptr);
    EXPECT_EQ(delegate.numUpdates, 1);
}

TEST_F(SettingBrowsers, duplicateThePatchThatTheyBelongTo)
{
    // The folder Lead.patch with its nodes.plist is one patch to the browser and not a folder to
    // open.
    supportFile("Corvina Patches/Live/Lead.patch/nodes.plist");
    auto& window = showWindow();
    const int count = document.concert()->patchCount();
    window.outlineController()->takeFocus();
    auto& library = *window.browserController().browser();
    ASSERT_TRUE(eventually([&] { return titlesIn(library, 0).contains("Live"); }));
    clickRow(library, "Live", 0);
    // The library has the keyboard when the command comes. It has to reach the patch of the
    // concert all the same, and a second time as well, so the count grows by one in each round.
    library.takeFocus();
    const auto actions = window.window()->actions();
    const auto duplicate = std::ranges::find(actions, "Duplicate", &QAction::text);
    ASSERT_NE(duplicate, actions.end());
    for (const int copies : {1, 2}) {
        (*duplicate)->trigger();
        settle();
        EXPECT_EQ(document.concert()->patchCount(), count + copies);
    }
}

TEST_F(SettingBrowsers, showTheInstrumentsThatComeWithTheProgram)
{
    const auto sampler = addSampler(patch)->currentPlugInForSlot(0);
    const auto* text = browser.findChild<QLabel*>();
    ASSERT_TRUE(text);
    WsBrowserMainController settings(browser, &document, std::make_shared<WsPSTParentItem>());
    settings.reload(variantOf(sampler));
    // The instrument has settings, but they come with the program and are hidden by the fixture.
    // The text therefore says that there are none, and it is empty as soon as the list has rows.
    EXPECT_EQ(titlesIn(browser, 0), "");
    EXPECT_EQ(text->text(), "There are no settings for “OVT24” yet.");

    UserSettings::standard().setValue(true, "channelStrip_ShowFactory");
    settings.reload(variantOf(sampler));
    EXPECT_EQ(text->text(), "");
    clickRow(browser, "Finger Bass", 0);
    EXPECT_TRUE(eventually([&] { return sampler->settingName() == "Finger Bass.ovt"; }, [&] { play(0.05); }));
    UserSettings::standard().remove("channelStrip_ShowFactory");
}

TEST_F(SettingBrowsers, selectThePatchThatWasLoadedOrItsFolder)
{
    // Takes the path of the folder around nodes.plist, because the folder is what a patch names as
    // its origin.
    const auto lead = QFileInfo(supportFile("Corvina Patches/Live/Lead.patch/nodes.plist")).path();
    supportFile("Corvina Patches/Studio/Pad.patch/nodes.plist");
    const auto setting = supportFile("Channel Strip Settings/Instrument/Bright.cst");
    // Makes sure that the test writes to the folder the program reads, or the selections below
    // would fail for another reason.
    ASSERT_EQ(QFileInfo(setting).path(), WsPreferences::userChannelSettingsFolder(WsChannelType::Instrument));
    WsPatchListOutlineView view;
    WsPatchListController list(&document, view);
    WsBrowserMainController patches(browser, &document, std::make_shared<WsBrowserPatchList>());
    const auto selected = [&] {
        patches.reload(browserObject(&list));
        return selectionIn(browser);
    };
    // Neither the patch nor the concert names an origin yet, so the folder for the patch's type of
    // strip is selected.
    EXPECT_EQ(selected(), "Instrument Channel Strips");
    EXPECT_EQ(titlesIn(browser, 0), "Live> Studio> Audio Channel Strips> Instrument Channel Strips>");
    // The origin of the concert's patches is a folder, so Live is selected as a whole. Once the
    // patch has an origin of its own, that one goes first, down to Lead.
    document.setTemplatePatchesPath(QFileInfo(lead).path());
    EXPECT_EQ(selected(), "Live");
    patch->setPatchPath(lead);
    EXPECT_EQ(selected(), "Live/Lead");
    EXPECT_EQ(titlesIn(browser, 1), "Lead") << "a package is no folder";
    {
        // Pad holds no patch that can be loaded, and the answer closes the alert. The mark then
        // returns to Lead, which still is the origin of what plays.
        const AlertAnswer answer("OK");
        clickRow(browser, "Studio", 0);
        clickRow(browser, "Pad", 1);
        EXPECT_TRUE(eventually([&] { return !answer.messages().isEmpty(); }));
        EXPECT_TRUE(eventually([&] { return selectionIn(browser) == "Live/Lead"; })) << "the other one was not loaded";
    }
    patch->setPatchPath(setting);
    EXPECT_EQ(selected(), "Instrument Channel Strips/Bright");
    document.updateCurrentPatchPath(patch);
    // The patch loses its origin, and what the document noted a line before must not be taken for
    // it. So just the folder is selected and Bright is not.
    patch->setPatchPath({});
    patches.reloadMaintainSelectionNeedsFullReload(browserObject(&list), false, false);
    EXPECT_EQ(selectionIn(browser), "Instrument Channel Strips") << "this patch is not made from the setting";
    // The click leaves Studio open. The next reload goes by the patch that plays and leads back to
    // its folder.
    clickRow(browser, "Studio", 0);
    EXPECT_EQ(selected(), "Instrument Channel Strips");
}

TEST_F(SettingBrowsers, loadTheSettingsOfAChannelStrip)
{
    const auto channel = addSampler(patch);
    const auto soft = supportFile("Channel Strip Settings/Instrument/Keys/Soft.cst");
    constexpr int quiet = 0x20000000;
    channel->setLongVolume(quiet);
    // The call returns something that is true on failure, hence ASSERT_FALSE. Saving also makes
    // the file the strip's own setting: Loud is saved after Soft and is therefore the one selected
    // at first.
    ASSERT_FALSE(channel->saveChannelStripToFile(soft));
    const auto loud = supportFile("Channel Strip Settings/Instrument/Loud.cst");
    channel->setLongVolume(0x40000000);
    ASSERT_FALSE(channel->saveChannelStripToFile(loud));

    WsMixerViewController mixerView(&document);
    mixerView.setSelectedChannels({channel});
    ASSERT_EQ(mixerView.selectedChannel(), channel);
    WsBrowserMainController settings(browser, &document, std::make_shared<WsCSTParentItem>());
    settings.reload(browserObject(&mixerView));
    EXPECT_EQ(titlesIn(browser, 0), "Recent> Keys> Loud");
    EXPECT_EQ(selectionIn(browser), "Loud");
    clickRow(browser, "Keys", 0);
    clickRow(browser, "Soft", 1);
    EXPECT_TRUE(eventually([&] { return channel->channelStripPath() == soft; }));
    // The strip was at 0x40000000 when Loud was saved. The volume of Soft shows that the contents
    // were loaded and not just the path.
    EXPECT_EQ(channel->longVolume(), quiet);
    clickRow(browser, "Recent", 0);
    // The setting that was loaded last stands first in Recent. The rest is left open, so only the
    // first word is compared.
    EXPECT_EQ(titlesIn(browser, 1).section(' ', 0, 0), "Soft");

    const auto violins =
        QString::fromStdString(folder.write("Brimble/Instrument Library/Track Settings/Software/Strings/Violins.cst"));
    UserSettings::standard().setValue(true, "channelStrip_ShowVelvos");
    settings.reload(browserObject(&mixerView));
    EXPECT_EQ(titlesIn(browser, 0), "Recent> Keys> Loud My Brimble Settings>");
    EXPECT_EQ(selectionIn(browser), "Keys/Soft");
    // Finding marks the setting in its folder but does not make it the strip's. Saving the strip
    // to that file does, and the reload then has to find it in this other library too.
    EXPECT_TRUE(settings.findInBrowser("violin"));
    EXPECT_EQ(selectionIn(browser), "My Brimble Settings/Strings/Violins");
    ASSERT_FALSE(channel->saveChannelStripToFile(violins));
    settings.reload(browserObject(&mixerView));
    EXPECT_EQ(selectionIn(browser), "My Brimble Settings/Strings/Violins") << "as the channel has it now";
    // The manager is shared beyond this test, so it is dropped together with the setting that has
    // brought it in.
    DfVelvoManager::deleteSharedVelvoManager();
    UserSettings::standard().remove("channelStrip_ShowVelvos");

    // Writes over the good file from above. After the failed loading, the mark must not stay at
    // Loud.
    supportFile("Channel Strip Settings/Instrument/Loud.cst");  // damaged
    const AlertAnswer answer("OK");
    clickRow(browser, "Loud", 0);
    EXPECT_TRUE(eventually([&] { return answer.messages() == QStringList("“Loud.cst” could not be loaded."); }));
    EXPECT_TRUE(eventually([&] { return selectionIn(browser) != "Loud"; }));
}

TEST_F(SettingBrowsers, aSettingIsDraggedAwayAsAFileAndNotLoaded)
{
    const auto channel = addSampler(patch);
    // Soft is saved last, so it is the strip's setting and the selected row when the dragging
    // begins.
    for (const char* name : {"Keys/Bright", "Keys/Dark", "Loud", "Soft"})
        ASSERT_FALSE(channel->saveChannelStripToFile(
            supportFile("Channel Strip Settings/Instrument/" + std::string(name) + ".cst")));
    WsMixerViewController mixerView(&document);
    mixerView.setSelectedChannels({channel});
    WsBrowserMainController settings(browser, &document, std::make_shared<WsCSTParentItem>());
    settings.reload(browserObject(&mixerView));
    ASSERT_EQ(titlesIn(browser, 0), "Recent> Keys> Loud Soft");
    ASSERT_EQ(selectionIn(browser), "Soft");

    QStringList dragged;
    QTimer observer;
    // A drag runs an event loop of its own, and the move of the mouse returns only when it is
    // over. The timer goes on in that loop, notes the first file and cancels the drag. It has to
    // be started before the press.
    observer.callOnTimeout([&] {
        if (const auto* drag = browser.findChild<QDrag*>()) {
            dragged.append(drag->mimeData()->urls().value(0).fileName());
            observer.stop();
            QDrag::cancel();
        }
    });
    const auto dragRow = [&](int row, int column) {
        observer.start(10);
        auto* list = browser.matrixInColumn(column);
        const auto place = list->visualRect(list->model()->index(row, 0)).center();
        Mouse mouse {*list->viewport()};
        mouse.press(place);
        // Sixty pixels each way are more than a hand's tremble, so the move counts as a drag and
        // not as a click.
        mouse.move(place + QPoint(60, 60));
        mouse.release(place + QPoint(60, 60));
        settle();
    };
    // Row 0 is Recent and row 1 is Keys, so this is Loud. Its file is dragged, while Soft stays
    // marked and stays the strip's setting.
    dragRow(2, 0);
    EXPECT_EQ(dragged, QStringList("Loud.cst"));
    EXPECT_EQ(selectionIn(browser), "Soft");
    EXPECT_TRUE(channel->channelStripPath().endsWith("Soft.cst"));

    clickRow(browser, "Keys", 0);
    dragRow(1, 1);
    EXPECT_EQ(dragged.last(), "Dark.cst");
    // Dark was pressed in the second column but not chosen. The selection ends at the folder, as
    // it did before the drag.
    EXPECT_EQ(selectionIn(browser), "Keys") << "its folder stays open";
    EXPECT_EQ(titlesIn(browser, 1), "Bright Dark");

    clickRow(browser, "Bright", 1);
    ASSERT_TRUE(eventually([&] { return channel->channelStripPath().endsWith("Bright.cst"); }));
    // Drags Dark once more, this time with Bright loaded beside it. The mark has to return to
    // Bright instead of falling back to the folder.
    dragRow(1, 1);
    EXPECT_EQ(selectionIn(browser), "Keys/Bright");
}

}  // namespace
