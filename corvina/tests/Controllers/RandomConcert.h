// A concert that a test changes at random, as a user might, in the whole program without its audio device. If something
// is wrong afterwards, the test leaves out steps as long as it still fails, and prints the others.
//
// To look for faults, run more than the usual round. Round N begins with the seed CORVINA_SEED + N:
//
//     CORVINA_ROUNDS=100 CORVINA_SEED=7000 corvina_source_tests --file=tests/Controllers/RandomEdits.cpp
#pragma once

#include <QClipboard>
#include <QDialog>
#include <QDir>
#include <functional>
#include <iostream>
#include <random>

#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelStripSetting.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripController.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripEditor.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripView.h"
#include "corvina/Source/Mixer/Views/WsMixerView.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Inspectors/PatchListInspectors.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowWindowController.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Standard/Window/WsInsertView.h"
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ConcertState.h"
#include "corvina/tests/Controllers/Dice.h"
#include "corvina/tests/Controllers/FewestSteps.h"
#include "corvina/tests/Mappings/CenteredControllers.h"
#include "pelionpro/core/PnApplication.h"
#include "platform/audio/AudioDevices.h"
#include "platform/base/Folders.h"
#include "platform/midi/MidiMessage.h"
#include "platform/model/application/EngineServices.h"
#include "platform/model/application/UserSettings.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Screen.h"
#include "platform/testing/TemporaryFolder.h"

// Performs seeded random edits on a live concert window and shrinks a failing series of them to a
// short one. checkRounds() throws Dice for each step, and tryOut() hands the steps to check(),
// which opens a fresh concert, runs each step through perform() and then asks the test's own check
// what is wrong. perform() picks an entry from the table of kinds, sets the window mode it needs
// and runs it inside act(), so that it can be undone as one step. Each trial replays the same
// Dice, so it can be repeated with fewer steps. The log, the open document and the patience are
// shared by all of this, and newConcert() begins the log again.
inline namespace corvina_tests {

using Node = std::shared_ptr<WsAbstractNode>;
using Channel = std::shared_ptr<WsAbstractChannel>;

// Answers each question as the Return key does, but opens no concert in the start window, which comes when the last one
// has been closed for a while.
class Answers : public QObject {
public:
    // The application object must exist before this is constructed, and so before the fixture is.
    Answers() { qApp->installEventFilter(this); }

private:
    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        auto* dialog = qobject_cast<QDialog*>(receiver);
        // The filter sees the event before the dialog does, so the key is queued rather than sent
        // at once. It then arrives while the dialog runs its own event loop, even if the caller is
        // blocked in exec(). As the dialog is the context of the timer, nothing is sent if it has
        // been destroyed by then.
        if (dialog && event->type() == QEvent::Show && !qobject_cast<WsFanshowWindowController*>(dialog))
            QTimer::singleShot(0, dialog, [dialog] { QTest::keyClick(dialog, Qt::Key_Return); });
        // False lets the event go on to the dialog, which would not get its Show event otherwise.
        return false;
    }
};

class RandomConcert : public testing::Test {
protected:
    using Edits = std::vector<Dice>;
    using Check = std::function<std::string()>;  // returns what is wrong, or ""
    static constexpr const char* silenceWarnings[] = {"dontWarnAgain_silentOutputs", "dontWarnAgain_soloed"};

    // The members are constructed before this body runs, so XDG_DATA_HOME already names the
    // temporary folder when the application starts, and dialogs are already answered. The document
    // controller comes last, as it is made only once the application has been initialized.
    RandomConcert()
    {
        registerClasses();
        installEngineServices();
        registerCenteredControllers();
        EXPECT_EQ(PnApplicationInit(PnStartup()), 0);
        for (const char* key : silenceWarnings)
            UserSettings::standard().setValue(true, key);
        documents.emplace();
        const auto stageKeys = resourceFolder() / "Corvina Concerts/Keyboards/Stage Keys.concert";
        documents->setTemplatePath(QString::fromStdString(stageKeys.string()));
    }
    // Takes things down in the reverse order: the concert, then its controller, then the
    // application. The document controller is an optional so that it can be destroyed here, before
    // PnApplicationExit(), and not with the other members afterwards.
    ~RandomConcert() override
    {
        closeConcert();
        documents.reset();
        PnApplicationExit();
        for (const char* key : silenceWarnings)
            UserSettings::standard().remove(key);
    }

    // ---- The concert, and what the user does with it ----

    void closeConcert()
    {
        // The member is null before close() begins, so that nothing that runs during closing finds
        // the old concert through it. With no concert open, this only settles.
        if (auto* closed = std::exchange(document, nullptr))
            closed->close();
        settle();
    }
    void show(WsDocument* opened)
    {
        ASSERT_TRUE(opened);
        document = opened;
        ASSERT_TRUE(becomesActive(*window().window()));
        stage().stopDrawing();  // the test runs the ticks
        wait();
    }
    // Each trial starts here, so whatever could leak from one trial into the next has to be reset
    // here. The clipboard is one example: a "paste" would otherwise depend on the steps of the
    // trial before, and leaving out steps would give misleading results.
    virtual void newConcert()
    {
        closeConcert();
        m_log.clear();
        QGuiApplication::clipboard()->clear();
        show(documents->openUntitledDocumentAndDisplay(true));
        // An output or a bus gets a strip when it is used first, and keeps it.
        const auto instrument = document->concert()->patches().first()->channels().first();
        // Uses buses 0 to 3 and outputs 0 to 3 in one action. The single undo below gives the
        // instrument its first output back, while the strips stay. The random edits keep to these
        // numbers, so they don't create further strips by choosing an output.
        act([&] {
            for (int i = 0; i < 4; ++i)
                for (const bool isBus : {true, false})
                    instrument->setOutputIndexIsBus(i, isBus);
        });
        act([this] { undo().undo(); });
        // Steps of undo from the preparation must not remain, or a test that undoes everything
        // would go back beyond the state that check() stores.
        undo().removeAllActions();
    }

    WsMainWindowController& window() const { return *document->mainWindowController(); }
    WsPatchListController& list() const { return *window().outlineController(); }
    WsMixerViewController& mixer() const { return *window().mixerViewController(); }
    WsStandardWorkspace& stage() const { return *document->workspaceManager()->standardWorkspace(); }
    UndoManager& undo() const { return *document->undoManager(); }
    Node current() const { return document->currentNode(); }
    WsNodes nodes() const { return document->concert()->allNodes(); }

    // One action of the user, which is one step of undo.
    void act(const std::function<void()>& action)
    {
        // The action runs inside an event loop of its own, as it would after a click. The quit is
        // queued only after the action has returned, so events that the action has posted are
        // handled before it. The references in the lambdas stay valid because exec() returns only
        // after both have run.
        QEventLoop loop;
        QTimer::singleShot(0, &loop, [&] {
            action();
            QTimer::singleShot(0, &loop, &QEventLoop::quit);
        });
        loop.exec();
        wait();
    }
    // One turn of the periodic work: the application's idle tasks, then what the engine has for
    // the main thread, then the stage. As show() has stopped the stage's own drawing, the stage is
    // calculated when this is called.
    virtual void tick()
    {
        PnApplicationIdle(document->pelionDocument());
        document->corvinaEngine()->mainThreadDeliverInDocument(document);
        stage().calculate();
    }
    // Until the chosen patch is played. Some patches go on until all keys are released.
    void wait()
    {
        const auto engine = document->corvinaEngine();
        const auto isPlayed = [&] {
            return engine->chosenNode() == engine->currentNode() || engine->partPlayer().isHolding();
        };
        // The condition below is also true while a new choice is still on its way, as the old node
        // is then both chosen and current. These turns let queued work arrive before it is asked
        // for the first time.
        for (int turn = 0; turn < 3; ++turn) {
            QTest::qWait(1);
            tick();
        }
        EXPECT_TRUE(eventually(isPlayed, [this] { tick(); }));
        // Ends the state that enter() sets, so after each wait() the configuration is the ordinary
        // one again.
        engine->corvinaConfiguration().update(WsCorvinaConfiguration::Ordinary);
        deliverEvents();
    }
    void setMode(WsWindowMode mode)
    {
        if (window().windowMode() == mode)
            return;
        window().setWindowMode(mode, WsMainWindowController::ModeChange::IsNeeded);
        wait();
    }
    // Also moves the focus to the patch list. Whoever wants a command to go to the mixer or the
    // stage has to set the focus there after this call, as carry() does.
    void choose(const WsNodes& chosen)
    {
        list().selectItemsByExtendingSelection(chosen, false);
        list().takeFocus();
        wait();
    }
    void go(const Node& node)
    {
        setMode(WsWindowMode::Edit);
        act([&] { document->showNode(node); });
    }
    // Returns when the node has restored its values.
    void enter(const Node& node)
    {
        // The node has to be shown first, since go() ends with a wait() that would set the
        // configuration back to Ordinary before the node was reached.
        go(node);
        document->corvinaEngine()->corvinaConfiguration().update(WsCorvinaConfiguration::PatchChange);
        wait();
    }
    // The MIDI thread's work, on this thread, so that everything has happened when the call returns.
    void receive(WsMIDIPortReference port, const CEv& event)
    {
        // Marks this thread as a reader for as long as the event is played, and ends with the
        // scope.
        const Pass pass(midiThread);
        document->corvinaEngine()->partPlayer().play(port, event);
    }
    // Chooses it from a menu, if it is enabled there.
    void command(const char* name)
    {
        note(name);
        QAction item;
        Commands::connect(&item, name);
        if (Commands::validate(item))
            item.trigger();
    }
    // Takes the strip with the first command, such as "cut", and puts it into the node with the second one.
    void carry(const Channel& strip, const char* take, const Node& node, const char* put)
    {
        mixer().setSelectedChannels({strip});
        mixer().setFocus();
        command(take);
        choose({node});
        // choose() has given the focus to the patch list, so the mixer needs it again, or the
        // second command would go to the list.
        mixer().setFocus();
        command(put);
    }

    // ---- Edits ----

    void beginStep(const QString& name) { m_log += name + ':'; }
    // Needs a line from beginStep(), as last() must not be called on an empty list. A step then
    // reads like "tree: Piano duplicate".
    void note(const QString& text) { m_log.last() += ' ' + text; }
    // Null if the mixer shows no strips, which callers have to expect.
    Channel shownChannel(Dice& dice) const
    {
        const auto strip = dice.anyOf(mixer().stripControllers());
        return strip ? strip->channel() : nullptr;
    }

    // Takes the dice by value, so the caller's dice are not advanced, and editValue() can call it
    // for each property just to see whether its type is supported. An invalid result means that it
    // is not.
    static QVariant newValue(const QMetaProperty& property, const QVariant& old, Dice dice)
    {
        // All others are numbers of items in menus, or have few values.
        static const QRegularExpression hasLargeRange("ote|elocity|ange|xpression|umber|ransposition|Pan|Program|Key");
        const QString name = property.name();
        switch (property.typeId()) {
        case QMetaType::Bool: return !old.toBool();
        case QMetaType::Int:
            // The value stands in the upper byte. The largest is 127 << 24 = 2130706432, which
            // still fits into an int, while 128 << 24 would not.
            if (name == "longVolume")
                return dice.below(128) << 24;
            // Gives 2, 4 or 8.
            if (name.startsWith("timeSignature"))
                return 2 << dice.below(3);
            return dice.below(name.contains(hasLargeRange) ? 128 : 3);
        case QMetaType::Float: return float(60 + dice.below(120));
        case QMetaType::QString: return QString::number(dice.below(100));
        case QMetaType::QColor: return QColor::fromHsv(dice.below(360), 255, 255);
        default: return {};
        }
    }
    // Gives one of the values that inspectors show another value.
    void editValue(Observable& object, Dice& dice, const QStringList& others = {})
    {
        // Files, modes of learning, what has no undo, and what can be edited only together with other values.
        static const QStringList ignored {"imagePath", "presetFilename", "isLearning", "learnKeyboard",
            "learnLowestKey", "expanded", "patchNumber", "userStretchLowerInverted", "tuningMode", "outputDeviceIndex",
            "outputChannelIndex", "showInputValue", "passThroughObject", "channelIndex"};
        std::vector<QMetaProperty> properties;
        for (int i = 0; i < object.keys().propertyCount(); ++i) {
            const auto property = object.keys().property(i);
            if (property.isWritable() && !(ignored + others).contains(property.name())
                && newValue(property, {}, dice).isValid())
                properties.push_back(property);
        }
        const auto property = dice.anyOf(properties);
        const auto value = newValue(property, object.valueForKey(property.name()), dice);
        note(QString("%1 = %2").arg(property.name(), value.toString()));
        object.setValueForKey(value, property.name());
    }

    void editNode(Dice& dice)
    {
        // The inspectors edit what is selected, so the node is chosen before one of them is used.
        // Its name is logged before the edit, which may change it.
        const auto node = dice.anyOf(nodes());
        choose({node});
        note(node->name());
        auto& inspectors = list().patchListInspectors();
        switch (dice.below(4)) {
        case 0: return;  // plays it
        case 1: return editValue(inspectors.attributes(), dice);
        case 2: return editValue(inspectors.tuning(), dice);
        default: return editValue(*node, dice);
        }
    }
    void editTree(Dice& dice)
    {
        WsNodes chosen {dice.anyOf(nodes())};
        // In one case of three a second node is added. It may be the first one again, or one that
        // contains it, so commands also meet such selections.
        if (dice.below(3) == 0)
            chosen += dice.anyOf(nodes());
        choose(chosen);
        for (const auto& node : chosen)
            note(node->name());
        command(dice.anyOf({"addPatch", "addSet", "duplicate", "delete_", "cut", "copy", "paste", pasteAsAlias,
            "newPatchFromSelection", "addSetFromSelection", "disableSelection", "enableSelection", "moveAgain"}));
    }
    void editStrips(Dice& dice)
    {
        // Without a strip, the command is still tried, with whatever is selected.
        if (const auto channel = shownChannel(dice)) {
            note(channel->name());
            mixer().setSelectedChannels({channel});
        }
        mixer().setFocus();
        command(dice.anyOf({"addAudioChannelStrip", "addInstrumentChannelStrip", "addExtInstChannelStrip",
            "addAuxChannelStrip", "delete_", "cut", "copy", "paste", pasteAsAlias, "duplicate", "duplicate",
            "resetChannelStrip", "deleteUnusedChannels"}));
    }
    void editStrip(Dice& dice)
    {
        const auto channel = shownChannel(dice);
        if (!channel)
            return;
        note(channel->name());
        // All numbers are thrown and logged before the switch, whether the edit uses them or not.
        // Separate declarations are evaluated from left to right, while the order of arguments in
        // a call is not fixed, so two throws in one call could differ between compilers. The
        // number is -1 to 2, which keeps below the four outputs and buses that newConcert() has
        // used.
        const int edit = dice.below(8), slot = dice.below(3), number = dice.below(4) - 1;
        note(QString("edit %1, slot %2, number %3").arg(edit).arg(slot).arg(number));
        switch (edit) {
        case 0: return void(channel->setSendOutputIndexForSlot(number, slot));
        case 1: return void(channel->setSendVolumeForSlot(float(dice.below(11)) / 10, slot));
        case 2: return void(channel->setSendMutedForSlot(!channel->sendIsMutedForSlot(slot), slot));
        case 3: return void(channel->setOutputIndexIsBus(number, dice.below(2)));
        case 4: return loadSetting(*channel, dice);
        case 5:
            if (channel->keyboardLayer())
                editValue(*channel->keyboardLayer(), dice, {"name", "color"});  // those of the channel
            return;
        case 6: return ChannelStripSetting::of(*channel).muteForFeedback(*channel);
        default: return editValue(*channel, dice);
        }
    }
    void loadSetting(WsAbstractChannel& channel, Dice& dice)
    {
        // Loads one file from each folder that has any, so with two such folders the second
        // setting replaces the first within the same step. QDir sorts the names, so a throw finds
        // the same file as long as the folder's contents stay the same. An empty name means that
        // there was no file.
        for (const auto& settings : WsPreferences::channelSettingsFolders(channel.type())) {
            const auto name = dice.anyOf(QDir(settings).entryList({"*.cst"}));
            note(name);
            if (channel.hasChannelStripSetting() && !name.isEmpty())
                channel.loadChannelStripWithContentsOfFileRestoreInputMonitoring(settings + '/' + name, true);
        }
    }
    // Uses the parts of a strip while two are selected.
    void useStrip(Dice& dice)
    {
        const auto strip = dice.anyOf(mixer().stripControllers());
        // May be the same strip again. It comes from the same list as the first, so the return
        // below covers an empty mixer for both.
        const auto other = shownChannel(dice);
        if (!strip)
            return;
        const auto channel = strip->channel();
        mixer().setSelectedChannels({channel, other});
        auto& editor = mixer().editorForChannelStripDataSource(*strip);
        // The switch derives its values from this one number. With 6, for example, the pan is 3,
        // setMuted() gets false, setSoloedExclusively() gets false and true, and a move goes to
        // index 0.
        const int edit = dice.below(12), number = dice.below(128);
        note(QString("%1, %2, edit %3, number %4").arg(channel->name(), other->name()).arg(edit).arg(number));
        switch (edit) {
        case 0: return editor.setVolume(number << 24);
        case 1: return editor.setPan(number / 2);
        case 2: return editor.setMuted(number % 2);
        case 3: return editor.setSoloedExclusively(number % 2, number % 4 > 1);
        case 4: return editor.setNumChannels(1 + number % 2);
        // Sets the volume between the start and the end of tracking, as a drag of the fader does,
        // unlike the plain setVolume() above.
        case 5: return editor.startTrackingVolume(), editor.setVolume(number << 24), editor.stopTracking();
        case 6:
            if (const auto node = channel->parent(); node && node->canMoveChannelToIndex(*channel, number % 3))
                node->moveChannelToIndex(channel, number % 3);
            return;
        case 7:
            if (const auto layer = channel->keyboardLayer())
                layer->setVelocityResponseGraph({{0, number / 127.0}, {1, 1}});
            return;
        case 8: return channel->setTransformGraphControlPoints({{0, number / 127.0}, {1, 1}});
        // The pointer that inputMenu() returns lives until the whole expression has been
        // evaluated, so the menu still exists while chooseFrom() triggers its item. The same goes
        // for the two menus below.
        case 9: return chooseFrom(editor.inputMenu().get(), dice);
        case 10: return chooseFrom(editor.outputMenu().get(), dice);
        default: return chooseFrom(editor.sendMenuForSlot(number % 2).get(), dice);
        }
    }
    // Not the inputs, outputs and buses that newConcert() has not used.
    void chooseFrom(const QMenu* menu, Dice& dice)
    {
        // findChildren() also searches submenus that are children of this menu, so their items can
        // be chosen directly. Without a menu, the list is empty and nothing happens.
        auto items = menu ? menu->findChildren<QAction*>() : QList<QAction*>();
        items.removeIf([](const auto* item) {
            // The data counts modulo 1000: an item with 2003 gives 3 and stays, one with 1004
            // gives 4 and is removed. Items without data give 0 and stay.
            return !item->isEnabled() || item->menu() || item->isSeparator() || item->data().toInt() % 1000 >= 4;
        });
        if (auto* item = dice.anyOf(items)) {
            note(item->text());
            item->trigger();
        }
    }
    void editPlugIns(Dice& dice)
    {
        // The second strip may be the first one and the second slot the same slot, so plug-ins are
        // also moved and copied onto themselves.
        const auto channel = shownChannel(dice), other = shownChannel(dice);
        const int slot = dice.below(3), otherSlot = dice.below(3), edit = dice.below(5);
        if (!channel || !channel->numberOfSlots())
            return;
        const auto plugIn = channel->currentPlugInForSlot(slot);
        note(QString("%1 %2, %3 %4, edit %5")
                 .arg(channel->name())
                 .arg(slot)
                 .arg(other->name())
                 .arg(otherSlot)
                 .arg(edit));
        // An empty slot gets a plug-in whatever edit was thrown, as the other edits need one. The
        // log still shows the number thrown: "edit 3" on an empty slot means that a plug-in was
        // set, not copied.
        if (!plugIn || edit == 0)
            channel->setCurrentPlugInForSlot(dice.anyOf(channel->sortedPlugInsFromSlot(slot)), slot);
        else if (edit == 1)
            channel->setCurrentPlugInForSlot(nullptr, slot);
        else if (edit == 2)
            channel->movePlugInToChannelSlotReplacing(plugIn, other, otherSlot, dice.below(2));
        else if (edit == 3)
            channel->copyPlugInToChannelSlotReplacing(plugIn, other, otherSlot, dice.below(2));
        else if (plugIn->isLoaded())
            channel->setPlugInBypassedForSlot(!plugIn->isBypass(), slot);
    }
    // Makes a mapping for the concert in one case of three, otherwise for the current node, which
    // must not be null.
    std::shared_ptr<WsParameterMapping> anyMapping(Dice& dice) const
    {
        using enum WsController::Type;
        const auto node = dice.below(3) == 0 ? Node(document->concert()) : current();
        const auto channel = dice.anyOf(node->channels());
        // A node without strips allows only the first two kinds, which need no channel. Kind 2
        // without a plug-in in slot 0 falls through to a parameter of the strip, as kinds 3 and 4
        // do.
        const int kind = dice.below(channel ? 5 : 2), number = dice.below(29);
        if (kind == 0)
            return WsActionParameterMapping::actionMappingWithIndexReferenceDocument(number, {}, document);
        if (kind == 1)
            return WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(
                0, WsController(WsMIDIPortReference::all(), 0, number, Absolute, 0, 7));
        // The parameter index is 2 to 9: number 28, for example, gives 2 + 4 = 6.
        if (kind == 2 && channel->currentPlugInForSlot(0))
            return WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(channel, 0, 2 + number % 8);
        const std::array parameters {kPnVolume, kPnVolume, kPnPan, kPnMute, kPnExpression, kPnSendVolume};
        return WsBaseplateParameterMapping::mappingWithChannelParameterIndex(channel, dice.anyOf(parameters));
    }
    void editMappings(Dice& dice)
    {
        const auto control = dice.anyOf(stage().viewObjectsInReadingOrder());
        if (!control || !current())
            return;
        // Edits 5 to 8 all set the mapping, so four of nine throws do, and the others find
        // mappings to remove, move or convert. The mapping is made in any case, so the log names
        // it even when the edit does not use it.
        const int slot = dice.below(3), edit = dice.below(9);
        const auto mapping = anyMapping(dice);
        const auto identity = control->identity();
        note(QString("%1, slot %2, edit %3: %4").arg(control->description()).arg(slot).arg(edit).arg(mapping->name()));
        switch (edit) {
        case 0: return current()->removeVirtualMappingAtIndexForPluginIdentity(slot, identity);
        case 1: return current()->newVirtualMappingAtIndexForPluginIdentity(slot, identity);
        case 2: return current()->moveVirtualMappingAtIndexToIndexForPluginIdentity(slot, 0, identity);
        case 3: return current()->convertToVirtualMappingAtIndexForPluginIdentity(slot, identity);
        case 4:
            if (current()->isParentMappingInForceForIdentity(identity))
                current()->takeOverParentMappingsForIdentity(identity);
            return;
        default: return current()->setMappingAtIndexForPluginIdentity(mapping, slot, identity);
        }
    }
    void editControl(Dice& dice, const QStringList& others = {})
    {
        if (const auto control = dice.anyOf(stage().viewObjectsInReadingOrder())) {
            note(control->description());
            stage().setKeyPluginElement(control);
            editValue(*control->controller(), dice, others);
        }
    }
    void editLayout(Dice& dice)
    {
        stage().removeAllKeyPluginElements();
        // Makes one to three picks. The same control may be picked more than once, so fewer may be
        // selected.
        for (int i = dice.below(3); i >= 0; --i)
            if (const auto control = dice.anyOf(stage().selectableViewItems()))
                stage().addKeyPluginElement(control);
        window().standardWorkspaceController()->insertView()->performanceView()->setFocus();
        command(dice.anyOf({"cut", "copy", "paste", "duplicate", "delete_", "setGrouped", "setUngrouped", "lift",
            "stamp", "alignHorizontalLeft", "distributeSpacingVertically"}));
    }

    // What is done at random. A kind that stands here twice is done twice as often.
    struct Kind {
        const char* name;
        std::function<void(Dice&)> run;
        WsWindowMode mode = WsWindowMode::Edit;  // None: in any mode
    };
    // Binds a member function of this class or of a derived test, so that a subclass can add its
    // own edits to the kinds. The cast is valid only if this object really is a Test. The result
    // keeps a plain pointer to the fixture and must not outlive it.
    template <typename Test>
    std::function<void(Dice&)> by(void (Test::*run)(Dice&))
    {
        return std::bind_front(run, static_cast<Test*>(this));
    }
    // "control" needs a lambda, since a pointer to editControl() would not carry its default
    // argument. Which entry a throw finds depends on the whole table, so a seed that once failed
    // may do something else after entries have been added, removed or moved.
    std::vector<Kind> kinds {{"node", by(&RandomConcert::editNode)}, {"tree", by(&RandomConcert::editTree)},
        {"strips", by(&RandomConcert::editStrips)}, {"strip", by(&RandomConcert::editStrip)},
        {"strip", by(&RandomConcert::editStrip)}, {"strip's part", by(&RandomConcert::useStrip)},
        {"strip's part", by(&RandomConcert::useStrip)}, {"plug-ins", by(&RandomConcert::editPlugIns)},
        {"mappings", by(&RandomConcert::editMappings)}, {"control", [this](Dice& dice) { editControl(dice); }},
        {"layout", by(&RandomConcert::editLayout), WsWindowMode::Layout}};

    // Works on a copy of the dice, so the stored step makes the same throws in the next trial. The
    // mode is changed before act(), which keeps that change out of the step's own action.
    void perform(Dice dice)
    {
        const auto kind = dice.anyOf(kinds);
        beginStep(kind.name);
        if (kind.mode != WsWindowMode::None)
            setMode(kind.mode);
        act([&] { kind.run(dice); });
    }

    // ---- Checks ----

    // Waits until there is none, as other threads may be late.
    std::string lasting(const std::function<std::string()>& difference)
    {
        std::string last;
        within(
            m_patience, [&] { return (last = difference()).empty(); }, [this] { wait(); });
        return last;
    }
    std::string differenceTo(const ConcertState& expected)
    {
        // The state is taken anew at each attempt, as a stored one could never catch up with the
        // expected one.
        return lasting([&] { return differences(stateOf(*document), expected); });
    }
    std::string check(const Edits& edits, const Check& check)
    {
        newConcert();
        // Both are taken after newConcert() and before the first edit, so that a check can compare
        // with them or return to them.
        m_start = current();
        m_before = stateOf(*document);
        for (const auto& dice : edits)
            perform(dice);
        setMode(WsWindowMode::Edit);
        PnApplicationWaitForInstruments();  // until then, samplers show them as missing
        return check();
    }
    // `trial` begins with a new concert, and returns what is wrong after these steps, or "".
    template <typename Step>
    void tryOut(unsigned seed, const std::vector<Step>& steps,
        const std::function<std::string(const std::vector<Step>&)>& trial)
    {
        // The first trial has the full patience, so that a slow thread is not taken for a fault.
        // After a failure it is one second, because each trial that still fails uses up its whole
        // patience.
        m_patience = patience;
        const auto difference = trial(steps);
        if (difference.empty())
            return;
        std::cerr << "Seed " << seed << ": " << difference << "\nNow steps are left out, which takes a while.\n";
        m_patience = std::chrono::seconds(1);
        // Any difference counts as a failure here, not just the first one, so the steps that
        // remain may show another fault. They are then run once more, which leaves only them in
        // the log and yields their own message. If this last run finds nothing, the first
        // difference is printed as "Only once".
        const auto again = trial(fewestSteps<Step>(steps, [&](const auto& fewer) { return !trial(fewer).empty(); }));
        ADD_FAILURE() << "seed " << seed << '\n'
                      << m_log.join('\n').toStdString() << '\n'
                      << (again.empty() ? "Only once: " + difference : again);
    }
    // Begins with another seed in each test, so that the usual round tries more.
    void checkRounds(const char* firstSeed, const Check& isWrong)
    {
        // A value that is no number gives 0 and so no rounds at all.
        const int rounds = qEnvironmentVariable("CORVINA_ROUNDS", "1").toInt();
        for (int round = 0; round < rounds; ++round) {
            // With the seed 7000 and three rounds, the seeds are 7000, 7001 and 7002. A failure in
            // the last one can be repeated alone with CORVINA_SEED=7002. The variable replaces the
            // first seed of every test that is run.
            const auto seed = qEnvironmentVariable("CORVINA_SEED", firstSeed).toUInt() + unsigned(round);
            std::mt19937 random(seed);
            Edits edits;
            // With mostSteps at 20 this gives 5 to 24 steps. mostSteps must not be 0, as it is a
            // divisor.
            for (auto count = 5 + random() % mostSteps; count > 0; --count)
                edits.emplace_back(random);
            tryOut<Dice>(seed, edits, [&](const Edits& tried) { return check(tried, isWrong); });
        }
    }

    // Must stand before dataHome, which takes its path, and is therefore also destroyed after it.
    const TemporaryFolder folder;
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
    AudioDevices devices {nullptr};
    std::optional<WsDocumentController> documents;
    // Not owned. It is null whenever no concert is open, and the accessors above, such as window()
    // and undo(), dereference it without asking.
    WsDocument* document = nullptr;
    const char* pasteAsAlias = "pasteAsAlias";
    unsigned mostSteps = 20;
    Reader midiThread {midiGracePeriod()};
    // Where the edits began, and the concert before them.
    Node m_start;
    ConcertState m_before;

private:
    Answers m_answers;
    QStringList m_log;
    std::chrono::milliseconds m_patience {};
};

}  // namespace corvina_tests
