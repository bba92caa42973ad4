// Plays a concert on stage that was edited at random: hardware and mouse move its screen controls while patches change.
// Then checks in each patch what a musician relies on. RandomConcert.h tells how to run many rounds.
#include "corvina/Source/Controllers/Exchange/ExchangeCommands.h"
#include "corvina/Source/Engine/HeldControls.h"
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Mappings/Channel/WsAbstractChannelParameterMapping.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/tests/Controllers/RandomConcert.h"
#include "kxaudioengine/Sampler/Controls/SamplerControls.h"

namespace {

class RandomShow : public RandomConcert {
protected:
    RandomShow()
    {
        mostSteps = 40;
        WsPreferences::setAudioRecordingsFolder(QString::fromStdString(folder.path().string()));
        kinds.insert(kinds.end(), 4, {"mappings", by(&RandomShow::editMappings)});
        kinds.insert(kinds.end(), 3, {"share", by(&RandomShow::shareStrip)});
        kinds.insert(kinds.end(), 20, {"stage", by(&RandomShow::playNowOrLater), WsWindowMode::None});
    }

    // Another patch plays the strip, too.
    void shareStrip(Dice& dice)
    {
        const auto channel = shownChannel(dice);
        const auto node = dice.anyOf(nodes());
        if (!channel)
            return;
        note(channel->name() + " with " + node->name());
        carry(channel, "copy", node, "pasteAsAlias");
    }

    // ---- On stage ----

    void playNowOrLater(Dice& dice)
    {
        if (m_playsLater)
            m_show.push_back(dice);
        else
            playOnStage(dice);
    }
    void playOnStage(Dice& dice)
    {
        switch (dice.below(14)) {
        case 0: return setMode(dice.below(2) ? WsWindowMode::Perform : WsWindowMode::Edit);
        case 1: return playKey(dice);
        case 2:
        case 3: return changePatch(dice);
        case 4: return moveOnScreen(dice);
        default: return moveHardware(dice);
        }
    }
    void playShow()
    {
        for (auto& dice : std::exchange(m_show, {})) {
            note("\nstage:");
            act([&] { playOnStage(dice); });
        }
        letGo();
    }

    void send(const CEv& event)
    {
        const WsMIDIPortReference port {WsMIDIPortReference::Hardware, 1};
        m_held.note(port, event);
        receive(port, event);
    }
    void letGo()
    {
        m_held.letGo([this](auto port, const CEv& event) { receive(port, event); });
        wait();
    }
    void playKey(Dice& dice)
    {
        const int key = 40 + dice.below(40), velocity = dice.below(2) * 100;
        note(QString("key %1, %2").arg(key).arg(velocity));
        send(eventFromMessage(velocity ? midi::NoteOn : midi::NoteOff, uint8_t(key), uint8_t(velocity)));
    }
    void changePatch(Dice& dice)
    {
        const auto node = dice.anyOf(nodes());
        note("to " + node->name());
        document->setCurrentNode(node);
    }
    void moveOnScreen(Dice& dice)
    {
        if (const auto control = dice.anyOf(stage().viewObjectsInReadingOrder())) {
            const int value = dice.below(128);
            note(QString("%1 on the screen to %2").arg(control->description()).arg(value));
            noteMoved(control->identity());
            document->workspaceManager()->setParameterMappingFromPluginIdentityToValue(
                control->identity(), float(value) / 127);
        }
    }
    void moveHardware(Dice& dice)
    {
        const auto control = dice.anyOf(stage().viewObjectsInReadingOrder());
        const auto controller = control ? controllerOf(*control) : std::nullopt;
        if (!controller)
            return;
        const auto value = uint8_t(dice.below(2) ? dice.below(128) : dice.below(2) * 127);
        note(QString("%1 by hardware to %2").arg(control->description()).arg(value));
        for (const auto& each : stage().viewObjectsInReadingOrder())  // a duplicate has the same controller
            if (const auto own = controllerOf(*each); own && own->key() == controller->key())
                noteMoved(each->identity());
        const auto sendValue = [&](uint8_t value) {
            const auto event = eventFromMessage(controller->midiStatus(), controller->midiByte1(), value);
            send(event.onChannel(std::max(controller->channelID(), 1)));
        };
        sendValue(value);
        if (controller->isMomentaryType() && dice.below(4))
            sendValue(0);
    }
    // Empty for keyboards, too.
    std::optional<WsController> controllerOf(const WsPluginFactory& control) const
    {
        const auto assigned =
            document->workspaceManager()->hardwareSetup()->controllerForPluginIdentity(control.identity());
        return assigned && assigned->type() != WsController::KeyboardRange ? assigned : std::nullopt;
    }

    // Each screen control gets a controller.
    void newConcert() override
    {
        RandomConcert::newConcert();
        m_show.clear();
        m_held = {};
        int number = 20;
        for (const auto& each : stage().viewObjectsInReadingOrder()) {
            const auto control = std::dynamic_pointer_cast<WsPMixerPlugin>(each);
            if (!control || number >= midi::Sustain || controllerOf(*control))
                continue;
            const auto type = control->isButtonType() ? WsController::ButtonMomentary : WsController::Absolute;
            document->workspaceManager()->hardwareSetup()->setPluginIdentityForController(
                control->identity(), WsController(WsMIDIPortReference::all(), 0, number++, type));
        }
        wait();
        undo().removeAllActions();
        m_driven.clear();
        m_kept.clear();
    }
    void tick() override
    {
        RandomConcert::tick();
        const Pass pass(midiThread);
        document->corvinaEngine()->partPlayer().runRequests();
    }

    // ---- What is heard ----

    struct Patch {
        ConcertState sound;
        QSet<QString> restored;  // the values that this patch restores when it is entered
    };
    using Patches = std::vector<Patch>;

    // As describeStrip() names it; the whole strip for a message, which can change anything in it.
    static QString placeOf(const mapping::Target& target)
    {
        const auto strip = QString("strip %1").arg(target.destination.strip);
        if (target.kind != mapping::Target::Kind::Parameter)
            return strip;
        if (target.slot >= 0)
            return strip + QString(" plug-in %1 parameter %2").arg(target.slot).arg(target.index);
        if (target.index >= kPnBypass && target.index < kPnBypass + kPnNumSlots)
            return strip + QString(" plug-in %1").arg(target.index - kPnBypass);
        for (const auto first : {kPnSendVolume, kPnSendMute})
            if (target.index >= first && target.index < first + kPnNumSends)
                return strip + QString(" send %1").arg(target.index - first);
        return strip + QString(" value %1").arg(target.index);
    }
    // In the sampler, such a value can push another one up, which stays there.
    static QSet<QString> placesMovedBy(mapping::Target target)
    {
        const auto place = placeOf(target);
        target.index = gSamplerControl[size_t(std::clamp(target.index, 0, kNumSamplerControls - 1))].pairedControl();
        return {place, placeOf(target)};
    }
    // For edits that delete a mapping later: what it has moved stays there.
    void noteMoved(const Key& identity)
    {
        const auto control = document->corvinaEngine()->mappingEngine().controlOnScreen(identity);
        if (!control || m_playsLater)
            return;
        for (const auto& record : control->records) {
            m_driven += placesMovedBy(record.target);
            m_kept += placesMovedBy(record.target);
        }
    }
    static ConcertState soundOf(const WsAbstractNode& node)
    {
        ConcertState sound;
        for (const auto& channel : node.effectiveChannels())
            if (!channel->isUnused())  // such an output may be deleted, and is there again when the concert is opened
                describeStrip(*channel, QString("strip %1").arg(channel->instID()), sound);
        return sound;
    }
    // Also notes what the patch's screen controls drive. Call it while the patch is played.
    QSet<QString> placesRestoredBy(const WsAbstractNode& node)
    {
        QSet<QString> places;
        const auto table = document->corvinaEngine()->mappingEngine().table();
        const auto concert = document->concert()->engineNode();
        for (const auto& channel : node.effectiveChannels()) {
            // Its Transform makes expression of another wheel, which stays where it was moved.
            if (channel->controllerTransformIn() == midi::Expression
                || channel->controllerTransformOut() != midi::Expression)
                continue;
            const auto place = QString("strip %1 value %2").arg(channel->instID()).arg(kPnExpression);
            m_driven += place;
            m_kept += place;
        }
        for (const auto& control : table->controls()) {
            const auto settings = node.engineNode()->dictForIdentity(control->identity);
            const bool keeps = settings->effectiveObjectForKey("patchChangeBehavior").toInt()
                == int(mapping::PatchChangeBehavior::Keep);
            const auto ofConcert =
                objectsIn<WsMapping>(concert->parameterMappingMap()->effectiveObjectsForKey(control->identity));
            for (const auto& record : control->records) {
                const auto* saved = dynamic_cast<const WsAbstractChannelParameterMapping*>(record.parameter.get());
                if (!saved || record.target.destination.strip < 0)
                    continue;
                const auto place = placeOf(record.target);
                m_driven += placesMovedBy(record.target);
                const bool isOfConcert = control->owner == concert
                    || std::ranges::any_of(ofConcert, [&](const auto& one) { return one->isEqual(*record.parameter); });
                if (!keeps && !isOfConcert && saved->hasSavedValue())
                    places += place;
                else
                    m_kept += place;
            }
        }
        return places;
    }
    Patches patches()
    {
        Patches patches;
        for (const auto& node : nodes()) {
            enter(node);
            ConcertState sound;
            lasting([&] {
                const auto before = std::exchange(sound, soundOf(*node));
                return differences(sound, before);
            });
            patches.push_back({sound, placesRestoredBy(*node)});
        }
        return patches;
    }
    // What a musician relies on when the patch comes back: the values that it restores, and all that no screen control
    // moves. The others go on as they are, but no strip may be silent by that, unless its fader keeps its value.
    ConcertState reliablePart(const Patch& patch) const
    {
        const auto isIn = [](const QSet<QString>& places, const QString& place) {
            return places.contains(place) || places.contains(place.section(' ', 0, 1));  // or the whole strip
        };
        const auto volume = QString(" value %1").arg(kPnVolume);
        ConcertState reliable;
        for (const auto& [place, value] : patch.sound.asKeyValueRange()) {
            if (patch.restored.contains(place) || !isIn(m_driven, place))
                reliable[place] = value;
            else if (place.endsWith(volume) && !isIn(m_kept, place))
                reliable[place] = value == "0" ? "silent" : "heard";
        }
        return reliable;
    }
    std::string changeSince(const Patches& before)
    {
        auto patch = before.begin();
        for (const auto& node : nodes()) {
            enter(node);
            const auto change = lasting([&] {
                return differences(reliablePart({soundOf(*node), patch->restored}), reliablePart(*patch));
            });
            if (!change.empty())
                return node->name().toStdString() + ":\n" + change;
            ++patch;
        }
        return {};
    }

    bool m_playsLater = false;  // after all edits, when playShow() is called
    // Places that a screen control drives in any patch, and those of them that stay where they were moved.
    QSet<QString> m_driven, m_kept;

private:
    std::vector<Dice> m_show;
    HeldControls m_held;
};

// Playing is no edit: it registers no undo and changes nothing that is saved. Each patch comes back as reliablePart()
// says.
TEST_F(RandomShow, leavesThePatchesAsTheyWere)
{
    m_playsLater = true;
    checkRounds("1", [this]() -> std::string {
        const auto end = current();
        const auto before = patches();
        go(end);
        const auto edited = [this] {
            // Not what sounds now, where controls stand, and a tempo that was tapped.
            static const QRegularExpression live(
                R"(^strip |\.cst$|ontroller\.value|soundControllers|controlEvent\.value|wasSent)"
                R"(|\.(tempo|muted|soloed|isChannelStripDirty)$)");
            auto state = stateOf(*document);
            state.removeIf([](const auto& entry) { return entry.key().contains(live); });
            return state;
        };
        const auto saved = edited();
        const auto step = undo().state();
        playShow();
        go(end);
        if (undo().state() != step)
            return "A step of undo: " + undo().undoActionName().toStdString();
        const auto difference = lasting([&] { return differences(edited(), saved); });
        return difference.empty() ? changeSince(before) : "Edited: " + difference;
    });
}

TEST_F(RandomShow, goesOnAfterUndoAndWhenTheLayoutAndTheConcertAreOpenedAgain)
{
    const auto layout = QString::fromStdString((folder.path() / "Live.layout").string());
    const auto concert = QString::fromStdString((folder.path() / "Live.concert").string());
    const auto undoAndRedo = [this] {
        while (undo().canUndo())
            act([this] { undo().undo(); });
        while (undo().canRedo())
            act([this] { undo().redo(); });
    };
    const auto reopenLayout = [&] {
        setMode(WsWindowMode::Layout);
        act([&] {
            EXPECT_TRUE(ExchangeCommands::current()->saveLayoutToURL(layout));
            ExchangeCommands::current()->openLayoutWithURL(layout);
        });
    };
    const std::pair<const char*, std::function<void()>> steps[] = {{"Undo", undoAndRedo}, {"Layout", reopenLayout}};
    checkRounds("2", [&]() -> std::string {
        letGo();
        const auto before = patches();
        for (const auto& [name, run] : steps) {
            run();
            if (const auto change = changeSince(before); !change.empty())
                return std::string(name) + ": " + change;
        }
        act([&] { EXPECT_TRUE(document->saveToURLForSaveOperation(concert, WsDocument::SaveOperation::SaveAs)); });
        const auto saved = patches();  // momentary buttons are saved as released
        closeConcert();
        show(documents->openDocumentWithContentsOfURLDisplay(concert, true));
        const auto change = changeSince(saved);
        return change.empty() ? "" : "Concert: " + change;
    });
}

}  // namespace
