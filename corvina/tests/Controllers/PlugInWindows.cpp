/*
 * Opens plug-in windows in a concert and checks which insert they show, when they are visible,
 * what their titles say and which window has the keyboard. The tests add channel strips, open a
 * slot with openPlugIn() and take the window from the document's plug-in manager. They then act
 * through the main window, the mixer or the window's own buttons, and read the result from the
 * window, the strip or the undo manager. The document's windows are shown before a plug-in is
 * opened. Activation and titles may change later than the call that causes them, so these are
 * awaited with eventually() or becomesActive().
 */
#include <gtest/gtest.h>

#include <QPushButton>
#include <QTest>

#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Views/PlugInWindows.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripController.h"
#include "corvina/Source/Mixer/Views/WsMixerView.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/tests/Mixer/ConcertWithEffects.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/ui/CPnPluginManager.h"
#include "pelionpro/ui/CPnPluginWindow.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Screen.h"
#include "platform/testing/WindowManager.h"
#include "platform/ui/Commands.h"
#include "platform/ui/TextField.h"

namespace {

using PlugInWindowsOfAConcert = ConcertWithEffects;

TEST_F(PlugInWindowsOfAConcert, giveTheKeysBackToNameOrFindAPatch)
{
    const WindowManager desktop;
    document.showWindows();
    auto* controller = document.mainWindowController();
    auto& mixer = *controller->mixerViewController();
    mixer.addInstrumentChannelStrip();
    // Adding a strip also selects it, which is how the tests get hold of the new one.
    const auto channels = mixer.selectedChannels();
    ASSERT_EQ(channels.size(), 1);
    // The plug-in's window is made active again for each command. Otherwise the main window would
    // still be active from the first round and the second would prove nothing.
    for (const char* command : {"allFindPatch", "addPatch"}) {
        ASSERT_TRUE(openPlugIn(*channels.first(), 0));
        ASSERT_TRUE(becomesActive(*document.pluginManager()->pluginControllers().first()));
        EXPECT_TRUE(Commands::send(command));
        EXPECT_TRUE(eventually([&] { return QApplication::activeWindow() == controller->window(); })) << command;
    }
}

TEST_F(PlugInWindowsOfAConcert, followTheSelectionAndHideInLayoutMode)
{
    document.showWindows();
    auto* controller = document.mainWindowController();
    auto& manager = *document.pluginManager();
    auto& mixer = *controller->mixerViewController();
    WsChannels channels;
    for (int count = 0; count < 2; ++count) {
        mixer.addInstrumentChannelStrip();
        // Each new strip replaces the selection, so the two are gathered one at a time. The
        // plug-in is then opened on the second, which is the selected one.
        channels += mixer.selectedChannels();
    }
    ASSERT_EQ(channels.size(), 2);
    ASSERT_TRUE(openPlugIn(*channels.last(), 0));
    auto& window = *manager.pluginControllers().first();
    // Clicks the buttons with this accessible name. If there is none, nothing happens here and the
    // expectation after the call has to notice it.
    const auto press = [&](const QString& name) {
        for (auto* button : window.findChildren<QPushButton*>()) {
            if (button->accessibleName() == name)
                button->click();
        }
    };
    press("Link");
    mixer.setSelectedChannels({channels.first()});
    EXPECT_EQ(window.channelStripIndex(), channels.first()->instID());
    // The window shows the first strip by now, so going to the last and back makes it change in
    // both rounds. The selection changes while the windows are hidden, and the index is read when
    // they are back. The loop ends on the first strip, whose plug-in the steps below use.
    for (const auto& selected : {channels.last(), channels.first()}) {
        controller->togglePlugins(nullptr);
        mixer.setSelectedChannels({selected});
        EXPECT_FALSE(window.isVisible());
        controller->togglePlugins(nullptr);
        EXPECT_EQ(window.channelStripIndex(), selected->instID()) << "also while it is hidden";
    }

    settle();
    press("Bypass");
    const auto sampler = channels.first()->currentPlugInForSlot(0);
    EXPECT_TRUE(sampler->isBypass());
    EXPECT_EQ(document.undoManager()->undoActionName(), "Bypass Plug-in");
    document.undoManager()->undo();
    EXPECT_FALSE(sampler->isBypass());

    PnApplicationWaitForInstruments();
    window.saveSettingAs("Soft");
    const auto path = sampler->settingPaths().value(0);
    const int resonance = 27;
    // Waits for the instruments before it reads. It asks the strip for its plug-in each time
    // instead of using sampler, so it also holds if loading a setting has put another object into
    // the slot.
    const auto value = [&] {
        PnApplicationWaitForInstruments();
        return channels.first()->currentPlugInForSlot(0)->longValueOfParam(resonance);
    };
    // Set after "Soft" was saved, so 300 is the value that loading must replace and that undoing
    // must bring back.
    PnStripSetParam(document.pelionDocument(), channels.first()->instID(), 0, resonance, 300);
    window.loadSetting(path);
    EXPECT_NE(value(), 300);
    EXPECT_EQ(document.undoManager()->undoActionName(), "Load Setting");
    document.undoManager()->undo();
    EXPECT_EQ(value(), 300);

    // The stage stays clear: they come back with the mode that they were hidden for.
    controller->setWindowMode(WsWindowMode::Layout);
    // Full screen follows layout here, and the windows must stay hidden although the mode that hid
    // them has ended.
    controller->setWindowMode(WsWindowMode::FullScreen);
    // With unsaved changes, closing the window asks a question. The answer "Cancel" keeps it open,
    // and that refused attempt must not bring the plug-in's window back either.
    document.setDirty(true);
    {
        const AlertAnswer answer("Cancel");
        EXPECT_FALSE(controller->window()->close());
        EXPECT_EQ(answer.messages().size(), 1);
    }
    EXPECT_FALSE(window.isVisible());
    controller->setWindowMode(WsWindowMode::Edit);
    EXPECT_TRUE(window.isVisible());
    // Starts from edit mode, where the window is visible. Full screen is entered once from there
    // and once from layout, and hides the window both times, until perform mode shows it again.
    for (const auto& [mode, isVisible] : {std::pair {WsWindowMode::FullScreen, false}, {WsWindowMode::Layout, false},
             {WsWindowMode::FullScreen, false}, {WsWindowMode::Perform, true}}) {
        controller->setWindowMode(mode);
        EXPECT_EQ(window.isVisible(), isVisible) << int(mode);
    }

    // Leaving layout mode restores what was there before, not simply visible windows. In the
    // second round the user has hidden them, so they stay hidden. The round with visible windows
    // has to come first, because togglePlugins() switches from the present state.
    for (const bool wasHidden : {false, true}) {
        if (wasHidden)
            controller->togglePlugins(nullptr);
        controller->setWindowMode(WsWindowMode::Layout);
        EXPECT_FALSE(window.isVisible());
        controller->setWindowMode(WsWindowMode::Edit);
        EXPECT_EQ(window.isVisible(), !wasHidden);
    }
}

// Or a Clear in a loop's window would meet the former song.
TEST_F(PlugInWindowsOfAConcert, nameTheirPatchWhileACopyOfItIsPlayed)
{
    patch->setName({});  // it is called after its first channel strip
    const auto strip = add(WsChannelType::Audio, patch);
    strip->setName("Voice");
    addGainer(strip, 0);
    const auto copy = addPatch("Copy");
    // The strip in the copy has the same type and name as the one whose window is open, so the
    // strip's name alone could not tell the two patches apart.
    add(WsChannelType::Audio, copy)->setName("Voice");
    const auto sharing = addPatch("Sharing");
    sharing->addChannelInteractively(WsChannelAlias::aliasOfChannel(strip), false);
    document.showWindows();
    document.setCurrentNode(patch);
    ASSERT_TRUE(openPlugIn(*strip, 0));
    const auto* window = document.pluginManager()->pluginControllers().first();
    // While the copy is current, the window's strip belongs to another patch, and the title begins
    // with that patch's name. "Sharing" holds the same strip through an alias, so the title needs
    // no patch there.
    for (const auto& [node, title] :
        {std::pair {copy, "Voice: Audio [Voice]: Gainer"}, {sharing, "Audio [Voice]: Gainer"}}) {
        document.setCurrentNode(node);
        EXPECT_TRUE(eventually([&] { return window->windowTitle() == title; })) << qPrintable(window->windowTitle());
    }

    const auto opera = make<WsSet>(&document);
    opera->setName("Opera");
    document.concert()->addSet(opera);
    const auto aria = WsPatch::patchWithNameAndDocument("Aria", &document);
    opera->addPatch(aria);
    // This strip belongs to the set and is heard in its patches. The title therefore names "Opera"
    // while a patch outside the set is current, and nothing while "Aria" is.
    const auto ofSet = add(WsChannelType::Audio, opera);
    ofSet->setName("Voice");
    addGainer(ofSet, 0);
    document.setCurrentNode(aria);
    ASSERT_TRUE(openPlugIn(*ofSet, 0));
    // The window opened earlier may still be in the list, so the new one is taken from its end.
    window = document.pluginManager()->pluginControllers().last();
    for (const auto& [node, title] :
        {std::pair {copy, "Opera: Audio [Voice]: Gainer"}, {aria, "Audio [Voice]: Gainer"}}) {
        document.setCurrentNode(node);
        EXPECT_TRUE(eventually([&] { return window->windowTitle() == title; })) << qPrintable(window->windowTitle());
    }
}

TEST_F(PlugInWindowsOfAConcert, selectTheStripWhenLinkedInAPatchThatOnlySharesIt)
{
    const auto original = add(WsChannelType::Audio, addPatch("Organ"));
    const auto alias = WsChannelAlias::aliasOfChannel(original);
    patch->addChannelInteractively(alias, false);
    addGainer(original, 0);
    const auto second = addGainer(original, 1);
    document.showWindows();
    auto& mixer = *document.mainWindowController()->mixerViewController();
    // Points the mixer at slot 0 while the window will show slot 1. Linking must move the mixer to
    // the window's plug-in, not the window to the mixer's.
    mixer.stripControllerForChannelCreateIfNotExists(alias, true)->setLibraryIndicator({LibraryIndicator::PlugIn, 0});
    ASSERT_TRUE(openPlugIn(*alias, 1));
    const auto* window = document.pluginManager()->pluginControllers().first();
    for (auto* button : window->findChildren<QPushButton*>())
        if (button->accessibleName() == "Link")
            button->click();
    // The strip belongs to "Organ", but the current patch has only the alias. The alias is
    // therefore what has to be selected.
    EXPECT_EQ(mixer.selectedChannels(), WsChannels({alias}));
    EXPECT_EQ(window->insert(), 1) << "it keeps its plug-in";
    EXPECT_EQ(mixer.selectedPlugIn()->slot(), second->slot());
}

TEST_F(PlugInWindowsOfAConcert, leaveTheKeysToTheStageWhenAPerformanceBegins)
{
    document.showWindows();
    auto* controller = document.mainWindowController();
    auto& mixer = *controller->mixerViewController();
    mixer.addInstrumentChannelStrip();
    ASSERT_TRUE(openPlugIn(*mixer.selectedChannels().first(), 0));
    auto& window = *document.pluginManager()->pluginControllers().first();
    ASSERT_TRUE(becomesActive(window));
    controller->setWindowMode(WsWindowMode::Perform);
    EXPECT_TRUE(eventually([&] { return controller->window()->isActiveWindow(); }));
    // Hiding the window would also give the keys to the stage, so it is checked that it is still
    // there.
    EXPECT_TRUE(window.isVisible());
}

TEST_F(PlugInWindowsOfAConcert, keepWhatIsTypedWhenTheUserGoesToAnotherConcert)
{
    // Plays the part of another concert's window. The document resigns as soon as this window is
    // activated, before QWidget handles the event.
    struct OtherConcert : QWidget {
        explicit OtherConcert(WsDocument& former) : former(former) {}
        bool event(QEvent* event) override
        {
            if (event->type() == QEvent::WindowActivate)
                former.documentDidResignMain();
            return QWidget::event(event);
        }
        WsDocument& former;
    } other(document);
    showOnScreen(other);
    document.showWindows();
    // Showing the other window may have activated it and so made the document resign. It is made
    // the main one again before anything is typed.
    document.documentDidBecomeMain();
    auto& mixer = *document.mainWindowController()->mixerViewController();
    mixer.addInstrumentChannelStrip();
    const auto channel = mixer.selectedChannels().first();
    ASSERT_TRUE(openPlugIn(*channel, 0));
    auto& window = *document.pluginManager()->pluginControllers().first();
    ASSERT_TRUE(becomesActive(window));
    auto* field = window.findChild<TextField*>();
    ASSERT_TRUE(field);
    field->setFocus();
    const auto settings = [&] { return PnInsertGetData(document.pelionDocument(), channel->instID(), 0); };
    const auto before = settings();
    // From here on, only the typed value can make the document dirty.
    document.updateChangeCount(Document::ChangeKind::Cleared);
    field->selectAll();
    // No Return follows, so the number is merely text in the field until the other window is
    // activated.
    QTest::keyClicks(field, "-15");
    other.activateWindow();
    EXPECT_TRUE(eventually([&] { return !document.isActive(); }));
    // Not awaited: the value must have reached the plug-in by the time the document has resigned.
    EXPECT_NE(settings(), before);
    EXPECT_TRUE(document.isDirty());
}

}  // namespace
