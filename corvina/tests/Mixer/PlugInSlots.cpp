// Plug-ins that are chosen, moved and copied, with their mappings, and stepped through their settings.
#include <QApplication>
#include <QFile>
#include <QTimer>

#include "corvina/Offered/Mixer/ChannelMenus.h"
#include "corvina/Source/Mappings/Channel/WsBypassParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNameMapping.h"
#include "corvina/Source/Mixer/Views/PlugInMenu.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "corvina/tests/Mixer/ConcertWithEffects.h"
#include "pelionpro/core/Files/ProjectFile.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/testing/Benchmark.h"

namespace {

// Puts Gainers into the slots of mixer strips, then moves, copies, replaces, compares, undoes and
// saves them, and checks both the model and the sound. Two samplers, piano and organ, sit in one
// patch, so their mappings are kept by the same node. A test normally adds a Gainer with its knob,
// changes it through its channel, calls endAction() to close that step for undo, and reads the
// strip back as a short text from effectsOf(). That text works only as long as a Gainer's gain
// equals the name its knob was mapped under. The last tests leave the strips alone and look at the
// plug-in menu.
class PlugInSlots : public ConcertWithEffects {
protected:
    using Channel = std::shared_ptr<WsAbstractChannel>;

    // A Gainer that is known by its gain, with a knob of that name that is mapped to it and to its bypass.
    std::shared_ptr<DfPlugIn> addMapped(const Channel& channel, int slot, int dB)
    {
        const auto gainer = addGainer(channel, slot);
        // The gain must be the same dB that mapKnob() gets, because effectsOf() reads the gain and
        // looks for a knob of that name.
        setGain(*gainer, dB);
        mapKnob(channel, slot, dB);
        // Closes the set-up as a step of its own, so that a later undo in the test does not take
        // the Gainer away too.
        endAction();
        return gainer;
    }
    static void mapKnob(const Channel& channel, int slot, int dB)
    {
        // The name is the gain as text, "-6" for -6 dB, and belongs to the channel's parent. Two
        // Gainers of equal gain under one parent would therefore share a name. The order counts as
        // well: effectsOf() expects the gain mapping first and the bypass mapping second.
        channel->parent()->setParameterMappingsForPluginIdentity(
            {WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(channel, slot, gain),
                WsBypassParameterMapping::mappingWithChannelSlot(channel, slot)},
            QString::number(dB));
    }
    // "2:-6" for a Gainer of -6 dB in slot 2, with "m" if its knob drives it and nothing else, and "b" if it is
    // bypassed.
    static std::string effectsOf(const Channel& channel)
    {
        QStringList effects;
        // Starts at the first slot for effects, which is 1 on a strip with an instrument in slot 0
        // and 0 on an Aux.
        for (int slot = channel->plugInSlotBase(); slot < plugInSlotCount; ++slot) {
            const auto gainer = channel->currentPlugInForSlot(slot);
            if (!gainer)
                continue;
            // The parameter counts from 96 at 0 dB, so a raw value of 90 gives "-6".
            const auto dB = QString::number(gainer->longValueOfParam(gain) - 96);
            const auto mappings = channel->parent()->parameterMappingsForPluginIdentity(dB);
            const auto drives = [&](int at, int index) {
                // The cast is to a reference, so a mapping of a kind that is no parameter mapping
                // throws and fails the test instead of being passed over.
                const auto& mapping = dynamic_cast<WsPlugInParameterMapping&>(*mappings[at]);
                return mapping.plugIn() == gainer && mapping.index() == index
                    && mapping.destination() == channel->instID();
            };
            // The size is checked first, which keeps drives() from reaching past the end of the
            // list. The bypass mapping has the index 56 plus the slot, 58 for slot 2, so it has to
            // be rewritten whenever the plug-in changes its slot.
            const bool isMapped = mappings.size() == 2 && drives(0, gain) && drives(1, 56 + slot);
            effects << QString("%1:%2%3%4").arg(slot).arg(dB, isMapped ? "m" : "", gainer->isBypass() ? "b" : "");
        }
        return effects.join(' ').toStdString();
    }
    // The address of the engine's own plug-in, good only for comparing. It is looked up through
    // the channel and slot the plug-in has now, so an equal address after a move shows that the
    // engine carried the plug-in over and did not build another.
    const void* nodeOf(const DfPlugIn& plugIn) const
    {
        return document.pelionDocument()->find(plugIn.channel()->instID())->plugIn(size_t(plugIn.slot()));
    }

    Channel piano = addSampler(patch);
    Channel organ = addSampler(patch);
};

TEST_F(PlugInSlots, mappingsFollowEveryMoveAndOneUndoBringsAllBack)
{
    // The index is one less than the slot: gainers[1] is the one of -2 dB in slot 2.
    const std::array gainers {addMapped(piano, 1, -1), addMapped(piano, 2, -2), addMapped(piano, 3, -3)};
    addMapped(organ, 1, -4);
    gainers[1]->setBypass(true);
    const auto node = nodeOf(*gainers[1]);
    const auto both = [&] { return effectsOf(piano) + " | " + effectsOf(organ); };
    const auto before = both();
    ASSERT_EQ(before, "1:-1m 2:-2mb 3:-3m | 1:-4m");
    // Without replacing, a plug-in that lands on a taken slot pushes the others down as far as the
    // next free one: -3 from slot 3 to slot 1 gives "1:-3m 2:-1m 3:-2mb", with -1 and -2 filling
    // the gap it left. With replacing, the one in the target slot is gone. A copy takes the bypass
    // along but not the knob. It has the same gain and so finds the original's mappings, but these
    // drive another plug-in, which is why its "m" is missing.
    const struct {
        bool copies;
        size_t which;
        Channel channel;
        int slot;
        bool replacing;
        const char* result;
    } cases[] = {
        {false, 0, piano, 5, false, "2:-2mb 3:-3m 5:-1m | 1:-4m"},
        {false, 2, piano, 1, false, "1:-3m 2:-1m 3:-2mb | 1:-4m"},
        {false, 0, piano, 2, false, "2:-1m 3:-2mb 4:-3m | 1:-4m"},
        {false, 0, piano, 3, true, "2:-2mb 3:-1m | 1:-4m"},
        {false, 1, organ, 1, false, "1:-1m 3:-3m | 1:-2mb 2:-4m"},
        {false, 1, organ, 1, true, "1:-1m 3:-3m | 1:-2mb"},
        {true, 1, organ, 1, false, "1:-1m 2:-2mb 3:-3m | 1:-2b 2:-4m"},
        {true, 0, piano, 1, false, "1:-1 2:-1m 3:-2mb 4:-3m | 1:-4m"},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.result);
        // Both operations have the same signature, so one pointer to a member serves every row;
        // the source is the piano's plug-in in each of them.
        const auto operation = one.copies ? &WsAbstractChannel::copyPlugInToChannelSlotReplacing
                                          : &WsAbstractChannel::movePlugInToChannelSlotReplacing;
        EXPECT_TRUE(
            (*piano.*operation)(piano->currentPlugInForSlot(int(one.which) + 1), one.channel, one.slot, one.replacing));
        endAction();
        EXPECT_EQ(both(), one.result);
        EXPECT_EQ(undo.undoActionName(), one.copies ? "Copy Plug-in" : "Move Plug-in");
        undo.undo();
        EXPECT_EQ(both(), before);
        undo.redo();
        EXPECT_EQ(both(), one.result);
        // Leaves the strips as they were before the row, which the next row relies on.
        undo.undo();
    }
    // After all the moves, undos and redos, it is still the object from the beginning in the
    // model.
    EXPECT_EQ(piano->currentPlugInForSlot(2), gainers[1]);
    EXPECT_EQ(nodeOf(*gainers[1]), node) << "it was never made anew";
}

TEST_F(PlugInSlots, aMoveToTheConcertLeavesTheKnobsOfOtherPatchesAlone)
{
    const auto& concert = document.concert();
    const auto aux = add(WsChannelType::Aux, concert);
    const auto strings = addSampler(addPatch("Strings"));
    addMapped(strings, 1, -2);
    // The name "-1" is used by the piano alone, so its mappings go to the concert with the
    // plug-in. The name "-2" is also that of the strings' knob in another patch, and the concert
    // must not take it over, or it would stand for two different plug-ins.
    for (const auto& [knob, isMoved] : {std::pair {-1, true}, {-2, false}}) {
        const auto gainer = addMapped(piano, 1, knob);
        EXPECT_TRUE(piano->movePlugInToChannelSlotReplacing(gainer, aux, 0, true));
        endAction();
        EXPECT_EQ(!concert->parameterMappingsForPluginIdentity(QString::number(knob)).isEmpty(), isMoved) << knob;
    }
    EXPECT_EQ(effectsOf(strings), "1:-2m");
}

TEST_F(PlugInSlots, haveTheSameBypassButtonWithAnotherPlugIn)
{
    addMapped(piano, 1, -1);
    // Lists what is mapped under the name "-1", whatever plug-in the slot holds by then;
    // effectsOf() could not do this, since it needs a Gainer.
    const auto kinds = [&] {
        QStringList names;
        for (const auto& mapping : piano->parent()->parameterMappingsForPluginIdentity("-1"))
            names.append(mapping->parameterMapping()->targetName() + ' ' + mapping->parameterMapping()->name());
        return names.join(", ").toStdString();
    };
    EXPECT_EQ(kinds(), "Gainer Gain, Gainer Bypass");
    // Another plug-in has no use for the gain mapping, which goes, while the bypass belongs to the
    // slot and stays with a new target name.
    ASSERT_TRUE(piano->setCurrentPlugInIndexForSlot(plugInWithID(kPnLoopback), 1));
    endAction();
    EXPECT_EQ(kinds(), "Loopback Bypass");
    undo.undo();
    EXPECT_EQ(kinds(), "Gainer Gain, Gainer Bypass");
    undo.redo();
    // An index of -1 empties the slot, and then the bypass mapping has nothing left to act on.
    ASSERT_TRUE(piano->setCurrentPlugInIndexForSlot(-1, 1));
    EXPECT_EQ(kinds(), "");
}

TEST_F(PlugInSlots, thatAreThereOnlyWhileAStripIsComparedGetIntoTheEditedOneWhenTheyAreUsed)
{
    setGain(*addGainer(piano, 1), -1);
    // Makes the strip with the -1 dB Gainer the saved one, which is what comparing brings back
    // below.
    document.mixerModel()->concertWasSaved();
    // Eight words, slots 1 to 4 of the piano and then those of the organ, so "- - - - - - -1 -"
    // means slot 3 of the organ.
    const auto effects = [&] {
        QStringList found;
        for (const auto& channel : {piano, organ}) {
            for (int slot = 1; slot < 5; ++slot) {
                const auto plugIn = channel->currentPlugInForSlot(slot);
                const bool isGainer = plugIn && plugIn->plugInID() != kPnLoopback;
                found.append(!plugIn ? "-" : isGainer ? QString::number(plugIn->longValueOfParam(gain) - 96) : "Loop");
                if (plugIn && plugIn->isBypass())
                    found.back() += 'b';
            }
        }
        return found.join(' ').toStdString();
    };
    // Looks the plug-in up only when the work is run, because the Gainer is in slot 1 only while
    // the saved strip is shown.
    const auto moveTo = [&](const Channel& target) {
        return [this, target] {
            EXPECT_TRUE(piano->movePlugInToChannelSlotReplacing(piano->currentPlugInForSlot(1), target, 3, false));
        };
    };
    const struct {
        const char* name;
        std::function<void()> work;
        const char* result;  // where the edited strip has nothing in that slot
        // A move takes the Gainer to slot 3 and leaves the Loopback of the edited strip in slot 1.
        // Loading a setting or bypassing happens in slot 1 itself, so there the Gainer takes the
        // Loopback's place.
        const char* resultWithLoopback;
    } cases[] = {
        {"moved to another strip", moveTo(organ), "- - - - - - -1 -", "Loop - - - - - -1 -"},
        {"moved within the strip", moveTo(piano), "- - -1 - - - - -", "Loop - -1 - - - - -"},
        {"setting", [&] { piano->loadSettingFromFileForSlot(writeSetting("Low", -9), 1); }, "-9 - - - - - - -",
            "-9 - - - - - - -"},
        {"bypassed", [&] { piano->setPlugInBypassedForSlot(true, 1); }, "-1b - - - - - - -", "-1b - - - - - - -"},
        {"removed", [&] { piano->setCurrentPlugInIndexForSlot(-1, 1); }, "- - - - - - - -", "Loop - - - - - - -"},
    };
    for (const bool isReplaced : {false, true}) {
        // The edited strip now differs from the saved one in slot 1, by nothing in the first round
        // and by a Loopback in the second.
        piano->setCurrentPlugInIndexForSlot(isReplaced ? plugInWithID(kPnLoopback) : -1, 1);
        endAction();
        const auto edited = effects();
        for (const auto& one : cases) {
            SCOPED_TRACE(one.name);
            // Each work begins in the saved strip and has to end the comparison by itself, as the
            // checks after it expect.
            piano->setCompareActive(true);
            ASSERT_EQ(effects(), "-1 - - - - - - -");
            one.work();
            endAction();
            EXPECT_FALSE(piano->compareActive());
            EXPECT_EQ(effects(), isReplaced ? one.resultWithLoopback : one.result);
            // Removing the compared plug-in leaves the edited strip as it was. An undo in that
            // case could reach back to the change of slot 1 above and spoil the remaining rows.
            if (effects() != edited)
                undo.undo();
            EXPECT_EQ(effects(), edited);
        }
    }
}

TEST_F(PlugInSlots, theEQIsMadeOnceAndItsCurveFollowsItsControlsAlsoAfterAMove)
{
    constexpr int outputGain = 25;
    int changes = 0;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        WsAbstractChannel::EQChangedNotification, piano, [&] { ++changes; });
    addMapped(piano, 1, -6);
    EXPECT_EQ(piano->slotForEQCreateIfMissing(false), WsAbstractChannel::noSlot);

    // The EQ goes into the slot after the Gainer. Asking again returns the same slot, and the
    // count of notifications stays at one.
    ASSERT_EQ(piano->slotForEQCreateIfMissing(true), 2);
    endAction();
    EXPECT_EQ(piano->slotForEQCreateIfMissing(true), 2);
    EXPECT_EQ(changes, 1);
    ASSERT_EQ(piano->EQPathPointsForSlot(2).size(), 128);
    // The middle one of 128 points; a height of 0.5 is a flat curve, neither louder nor softer.
    EXPECT_NEAR(piano->EQPathPointsForSlot(2)[64].y(), 0.5, 0.001);

    const auto EQ = piano->currentPlugInForSlot(2);
    // Written straight into the engine, past the model. A quarter of the range lowers the whole
    // curve from 0.5 to 0.25.
    PnStripSetParam(document.pelionDocument(), piano->instID(), 2, outputGain, EQ->valueLimitOfParam(outputGain) / 4);
    ASSERT_TRUE(piano->movePlugInToChannelSlotReplacing(EQ, organ, 1, false));
    // The new gain and the move together add a single notification for the piano.
    EXPECT_EQ(changes, 2);
    EXPECT_EQ(piano->slotForEQCreateIfMissing(false), WsAbstractChannel::noSlot);
    ASSERT_EQ(organ->slotForEQCreateIfMissing(false), 1);
    EXPECT_NEAR(organ->EQPathPointsForSlot(1)[64].y(), 0.25, 0.001) << "12 dB down";
}

TEST_F(PlugInSlots, theGainLeavesOneStripAndArrivesInTheOther)
{
    // Hard left and hard right, so that side 1 of the recording has only the piano and side 2 only
    // the organ.
    piano->setIntPan(-64);
    organ->setIntPan(63);
    press(piano);
    press(organ);
    const auto plain = peakAfter([] {});
    const auto gainer = addMapped(piano, 1, -12);
    // -12 dB is a factor of 10^(-12/20), about 0.251.
    EXPECT_NEAR(peakAfter([] {}) / plain, 0.251, 0.01);

    // Both strips must hold back updates from outside while the move is announced, since slots and
    // mappings are only partly rearranged at that moment.
    const auto observation =
        NotificationCenter::defaultCenter().addObserver(WsAbstractChannel::insertChangedNotification,
            [&] { EXPECT_TRUE(piano->shouldInhibitExternalUpdates() && organ->shouldInhibitExternalUpdates()); });
    const auto move = [&] { piano->movePlugInToChannelSlotReplacing(gainer, organ, 3, false); };
    // The move happens while both notes sound, so that a gap or a jump in the signal would show up
    // as a click.
    play(1, [&] { reportTime("Moving a plug-in", timeOf(move), std::chrono::milliseconds(20)); });
    EXPECT_LT(click(), 0.005);
    EXPECT_NEAR(peakAfter([] {}) / plain, 1, 0.01);
    // Measures the other side of the second that peakAfter() has just played, without playing
    // again.
    EXPECT_NEAR(measure(0.5, 0.4, 2).peak / plain, 0.251, 0.01);
}

TEST_F(PlugInSlots, anInstrumentMovesWithoutBeingMadeAgainAndKeepsItsKindsOfMapping)
{
    const auto sampler = piano->currentPlugInForSlot(0);
    const auto node = nodeOf(*sampler);
    patch->setMappingAtIndexForPluginIdentity(WsPlugInPresetNameMapping::mappingWithChannelSlot(piano, 0), 0, "text");
    // Slot 0 holds the organ's own sampler, and instruments cannot be pushed into the next slot,
    // so only replacing works.
    EXPECT_FALSE(piano->movePlugInToChannelSlotReplacing(sampler, organ, 0, false));
    ASSERT_TRUE(piano->movePlugInToChannelSlotReplacing(sampler, organ, 0, true));
    EXPECT_EQ(organ->currentPlugInForSlot(0), sampler);
    EXPECT_EQ(nodeOf(*sampler), node);
    EXPECT_TRUE(organ->hasTuning() && !piano->hasTuning());
    const auto mapping = patch->mappingForPluginIdentityAtIndex("text", 0)->parameterMapping();
    // The mapping is rewritten for the organ but stays one for the preset's name and does not turn
    // into a parameter mapping.
    EXPECT_EQ(mapping->kind(), WsMapping::Kind::PlugInPresetName);
    EXPECT_EQ(mapping->destination(), organ->instID());
    EXPECT_LT(peakAfter([&] { press(piano); }), 0.0001);
    EXPECT_GT(peakAfter([&] { press(organ); }), 0.01);
}

TEST_F(PlugInSlots, mappingsOfAliasesFollowAndThoseOfAPlugInThatGoesGoWithIt)
{
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    addPatch("Other")->addChannelInteractively(alias, false);
    const auto gainer = addMapped(piano, 1, -6);
    // Stored in the other patch, because mapKnob() goes by the parent of the channel it is given,
    // here the alias.
    mapKnob(alias, 1, -6);
    piano->movePlugInToChannelSlotReplacing(gainer, piano, 4, false);
    EXPECT_EQ(effectsOf(alias), "4:-6m");
    endAction();

    piano->setCurrentPlugInIndexForSlot(-1, 4);
    EXPECT_TRUE(patch->parameterMappingsForChannel(*piano).isEmpty());
    EXPECT_TRUE(alias->parent()->parameterMappingsForChannel(*alias).isEmpty());
    endAction();
    undo.undo();
    // Two texts without a space between them, "4:-6m" of the piano and "4:-6m" of its alias.
    EXPECT_EQ(effectsOf(piano) + effectsOf(alias), "4:-6m4:-6m");

    // The alias's patch has a knob called "-6" too, but it drives this same plug-in, so the
    // mapping may go to the concert, unlike that of the strings in the earlier test.
    const auto hall = add(WsChannelType::Aux, document.concert());
    piano->movePlugInToChannelSlotReplacing(piano->currentPlugInForSlot(4), hall, 0, false);
    EXPECT_EQ(effectsOf(hall), "0:-6m");
    EXPECT_TRUE(patch->parameterMappingsForChannel(*piano).isEmpty());
}

TEST_F(PlugInSlots, aMoveThatCannotBeMadeChangesNothingAndAnUnknownPlugInKeepsItsBytes)
{
    const auto full = add(WsChannelType::Audio, patch);
    // With every slot taken there is none to push the others into.
    for (int slot = 0; slot < full->numberOfSlots(); ++slot)
        addGainer(full, slot);
    const auto gainer = addMapped(piano, 1, -6);
    const auto state = undo.state();
    EXPECT_FALSE(piano->movePlugInToChannelSlotReplacing(gainer, full, 3, false));
    EXPECT_FALSE(piano->copyPlugInToChannelSlotReplacing(gainer, full, 3, false));
    EXPECT_FALSE(piano->movePlugInToChannelSlotReplacing(gainer, full, 15, true));
    // Slot 0 of the organ is for its instrument and takes no effect; the next call tries the
    // reverse, an instrument in a slot for effects.
    EXPECT_FALSE(piano->movePlugInToChannelSlotReplacing(gainer, organ, 0, true));
    EXPECT_FALSE(piano->movePlugInToChannelSlotReplacing(piano->currentPlugInForSlot(0), full, 0, true));
    endAction();
    // Refused moves must not leave an empty step behind that the user would have to undo.
    EXPECT_EQ(undo.state(), state);
    EXPECT_EQ(effectsOf(piano), "1:-6m");

    pelion::PlugInData unknown;
    unknown.typeCode = 1;
    unknown.name = "Rare";
    unknown.settings = {1, 2, 3};
    const auto bytes = pelion::writePlugInSetting(unknown);
    // Goes into the engine directly, since no plug-in of this type can be chosen through the
    // model.
    PnInsertSetData(document.pelionDocument(), piano->instID(), 2, bytes);
    piano->configureFromChannel(*piano); // finds what the strip holds
    EXPECT_TRUE(piano->movePlugInToChannelSlotReplacing(piano->currentPlugInForSlot(2), organ, 5, false));
    EXPECT_EQ(PnInsertGetData(document.pelionDocument(), organ->instID(), 5), bytes);
}

TEST_F(PlugInSlots, anEffectFromMonoToStereoMakesTheNextSlotStereo)
{
    const auto guitar = add(WsChannelType::Aux, patch);
    guitar->setNumChannels(1);
    // The piano feeds the guitar strip through bus 0, so pressing the piano's key sends sound
    // through the effects under test.
    guitar->setInputIndexIsBus(0, true);
    piano->setOutputIndexIsBus(0, true);
    const auto last = addGainer(guitar, 3);
    // The last parameter tells which form of the Gainer is in use: "Phase" on a mono strip,
    // "Options" once its input is stereo.
    EXPECT_EQ(last->paramName(last->numberOfParams() - 1), "Phase");
    const auto widener = [&](int slot) {
        for (const auto& offered : guitar->sortedPlugInsFromSlot(slot)) {
            if (offered->menuName() == "Gainer (Mono to Stereo)")
                return offered;
        }
        return std::shared_ptr<DfPlugIn>();
    };
    ASSERT_TRUE(widener(1));
    guitar->setCurrentPlugInForSlot(widener(1), 1);
    // Slot 2 gets stereo from slot 1 now, so an effect that starts from mono is no longer offered
    // there.
    EXPECT_FALSE(widener(2));
    EXPECT_EQ(guitar->currentPlugInForSlot(3), last);
    EXPECT_EQ(last->paramName(last->numberOfParams() - 1), "Options");

    // Counted after the change, because the widened Gainer has other parameters; a value of 200
    // for its last one moves the sound to side 2.
    const int pan = guitar->currentPlugInForSlot(1)->numberOfParams() - 1;
    PnStripSetParam(document.pelionDocument(), guitar->instID(), 1, pan, 200);
    EXPECT_LT(peakAfter([&] { press(piano); }), 0.0001);
    EXPECT_GT(measure(0.5, 0.4, 2).peak, 0.01);
}

TEST_F(PlugInSlots, thePlugInWithOtherOutputsKeepsItsSettingsAndMappings)
{
    const auto guitar = add(WsChannelType::Aux, patch);
    guitar->setNumChannels(1);
    addMapped(guitar, 1, -6);
    for (const auto& offered : guitar->sortedPlugInsFromSlot(1)) {
        if (offered->menuName() == "Gainer (Mono to Stereo)")
            EXPECT_TRUE(guitar->setCurrentPlugInForSlot(offered, 1));
    }
    // Slot 2 is empty but already reports the two channels it gets from slot 1, and one again
    // after the undo.
    EXPECT_EQ(PnInsertInputChannels(document.pelionDocument(), guitar->instID(), 2), 2);
    EXPECT_EQ(effectsOf(guitar), "1:-6m");
    endAction();
    undo.undo();
    EXPECT_EQ(PnInsertInputChannels(document.pelionDocument(), guitar->instID(), 2), 1);
    EXPECT_EQ(effectsOf(guitar), "1:-6m");
}

TEST_F(PlugInSlots, nextAndPreviousGoRoundTheFilesThatCanBeLoaded)
{
    writeSetting("A", -1);
    const auto cutOff = writeSetting("B", -2);
    // Three bytes short, so the file is there but cannot be read to its end.
    QFile::resize(cutOff, QFileInfo(cutOff).size() - 3);
    writeSetting("D", -4);
    QDir().mkpath(settingsFolder() + "/C.pst");
    // The sampler's setting, which a Gainer must refuse.
    PnPlugInSaveFile(document.pelionDocument(), piano->instID(), 0, settingsFolder().toStdString() + "/E.pst");
    const auto gainer = addMapped(piano, 1, -6);
    EXPECT_EQ(gainer->userSettingPath(), settingsFolder());
    // Five entries are in the folder and four are listed, so some that cannot be loaded are among
    // them, and stepping has to pass over them.
    EXPECT_EQ(gainer->settingPaths().size(), 4);
    for (const char* refused : {"/B.pst", "/C.pst", "/E.pst", "/F.pst"})
        EXPECT_NE(gainer->loadSettingFromFile(settingsFolder() + refused), 0) << refused;
    EXPECT_EQ(effectsOf(piano), "1:-6m");

    QString names;
    // Three steps forwards give A, D and A again, and two backwards give D and A: both ends lead
    // round to the other.
    for (const bool forwards : {true, true, true, false, false}) {
        forwards ? gainer->loadNextSetting() : gainer->loadPreviousSetting();
        names += gainer->settingName().left(1);
        endAction();
    }
    EXPECT_EQ(names, "ADADA");
    undo.undo();
    EXPECT_EQ(piano->currentPlugInForSlot(1), gainer);
    EXPECT_EQ(gainer->settingName(), "D.pst");
    // The undo goes back one step to D with its -4 dB. There is no "m", because the knob is still
    // called "-6".
    EXPECT_EQ(effectsOf(piano), "1:-4");
}

TEST_F(PlugInSlots, mappingsAreAwakeAgainWhenTheEngineHasMadeItsPlugInsAnew)
{
    addMapped(piano, 1, -6);
    auto* project = document.pelionDocument();
    project->engineWillStop();
    const auto mapping = patch->mappingForPluginIdentityAtIndex("-6", 0);
    // Puts the mapping to sleep, as it is without its engine, so that the check after the start
    // proves it was woken again.
    mapping->resetInputController();
    EXPECT_FALSE(mapping->inputController());
    int reloads = 0;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        WsMixerModel::plugInsReloadedNotification, mixer(), [&] { ++reloads; });
    project->engineDidStart();
    EXPECT_EQ(reloads, 1);
    EXPECT_TRUE(mapping->inputController());
    EXPECT_EQ(effectsOf(piano), "1:-6m");
}

TEST_F(PlugInSlots, theMenuReturnsTheChoiceAndChangesNothing)
{
    const auto choose = [&](std::optional<int> tag) {
        // The menu runs an event loop of its own and returns only when it closes, so the choice
        // has to be queued before it opens. For the same reason the references to the local
        // variables stay valid.
        QTimer::singleShot(0, [&] {
            auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            if (tag)
                menuItemWithTag(*menu, *tag)->trigger();
            menu->close();
        });
        return showPlugInMenuForSlotAtPointInView(*piano, 1, {}, nullptr).plugIn;
    };
    EXPECT_EQ(choose(plugIn("GAIN")), plugIn("GAIN"));
    EXPECT_EQ(choose(-1), -1);
    // A menu closed without a choice gives -2, distinct from -1, which asks for an empty slot.
    EXPECT_EQ(choose(std::nullopt), -2);
    EXPECT_FALSE(piano->currentPlugInForSlot(1));
}

struct Listed : DfPlugIn {
    // The array of five takes a four-letter type and its closing zero, so a literal of another
    // length does not compile.
    explicit Listed(const QStringList& path, const QString& maker = {}, const char (&type)[5] = "GAIN")
        : DfPlugIn(plugIn(type)), path(path), made(maker)
    {
    }
    QStringList category() const override { return path; }
    QString maker() const override { return made; }
    QStringList path;
    QString made;
};

TEST_F(PlugInSlots, theMenuIsGroupedByCategory)
{
    QList<std::shared_ptr<DfPlugIn>> plugIns;
    // Even numbers are delays with the subgroups 0, 2, 4, 6 and 8, odd ones reverbs with 1, 3, 5,
    // 7 and 9. That makes 250 delays in five submenus of 50.
    for (int i = 0; i < 500; ++i)
        plugIns.append(std::make_shared<Listed>(QStringList {i % 2 ? "Reverb" : "delay", QString::number(i % 10)}));
    const auto start = std::chrono::steady_clock::now();
    const auto menu = newPlugInMenu(plugIns, nullptr, [](const auto&) {});
    menu->popup({});
    reportTime("A menu of 500 plug-ins", std::chrono::steady_clock::now() - start, std::chrono::milliseconds(50));
    ASSERT_EQ(menu->items().size(), 4);
    // The first two items are "No Plug-in" and a separator. "delay" comes before "Reverb" although
    // its small letter would sort it last, so the order ignores case.
    EXPECT_EQ(menu->items()[2]->text(), "delay");
    const auto* delays = qobject_cast<WsRadioMenu*>(menu->items()[2]->menu());
    ASSERT_EQ(delays->items().size(), 5);
    EXPECT_EQ(qobject_cast<WsRadioMenu*>(delays->items()[0]->menu())->items().size(), 50);
}

TEST_F(PlugInSlots, theMenuHasNoSubmenuForASinglePlugInAndNamesTheMakersOfThoseCalledAlike)
{
    QList<std::shared_ptr<DfPlugIn>> plugIns;
    const auto list = [&](const char(&type)[5], const char* category, const char* maker) {
        plugIns.append(std::make_shared<Listed>(QStringList(category), maker, type));
    };
    list("GAIN", "Other", "");
    list("GAIN", "Delay", "Ann");
    list("GAIN", "Delay", "Bob");
    list("_IO_", "Reverb", "Ann");
    const auto menu = newPlugInMenu(plugIns, nullptr, [](const auto&) {});
    const auto titlesIn = [](const QMenu* shown) {
        QStringList titles;
        for (const auto* item : qobject_cast<const WsRadioMenu*>(shown)->items())
            titles.append(item->text());
        return titles;
    };
    // Two delays make a submenu, a lone reverb is written into one line with its category, and the
    // one in "Other" stands at the end without any category. The empty title is the separator.
    EXPECT_EQ(titlesIn(menu.get()), QStringList({"No Plug-in", "", "Delay", "Reverb: I/O", "Gainer"}));
    EXPECT_EQ(titlesIn(menu->items()[2]->menu()), QStringList({"Gainer – Ann", "Gainer – Bob"}));
}

}  // namespace
