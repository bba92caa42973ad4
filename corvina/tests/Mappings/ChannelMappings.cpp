/*
 * Runs mappings, which tie a control on screen to a parameter of a channel strip, against a real
 * concert and compares their names, ranges, values and texts with those of the strip or plug-in. A
 * mapping is made asleep. It begins to follow its target once it is awakened directly or stored in
 * a patch under the identity of a control, and most plug-in tests read it back from the patch for
 * that reason. Old archives are imitated by a small coder with chosen versions and fields. Later
 * tests save and reopen whole documents, or compare the saved value with the one that sounds.
 */
#include <QDir>
#include <future>

#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsBypassParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsDirectToChannelMIDIParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsLevelParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNameMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNumberMapping.h"
#include "corvina/Source/Mappings/Lists/WsConcertListMapping.h"
#include "corvina/Source/Mappings/Lists/WsLoopRegionListMapping.h"
#include "corvina/Source/Mappings/Lists/WsLooperDataMapping.h"
#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/tests/Mixer/ConcertWithEffects.h"
#include "corvina/tests/Mixer/SavedConcert.h"
#include "frameworks/KxDSP/Loops/Loopback.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "platform/base/Log.h"
#include "platform/midi/MidiMessage.h"

namespace {

using Baseplate = WsBaseplateParameterMapping;
using Direct = WsDirectToChannelMIDIParameterMapping;

// One object of an archive that an earlier version wrote.
struct OldArchive : Coder {
    // A class that is missing from the versions counts as version 0, because toInt() of an empty
    // variant is 0. Empty braces therefore stand for the oldest form of an archive.
    OldArchive(QVariantMap versions, QVariantMap fields) : versions(std::move(versions)), fields(std::move(fields)) {}
    bool containsValueForKey(const QString& key) override { return fields.contains(key); }
    QVariant decodeObjectForKey(const QString& key) override { return fields.value(key); }
    QVariant decodePlainForKey(const QString& key) override { return fields.value(key); }
    int versionForClassName(const QString& name) override { return versions.value(name).toInt(); }

    // Stored is the class that gets constructed, Result the one that the caller expects. They can
    // differ because initWithCoder may hand back another object than the one it was called on. The
    // result is null if reading is refused or if the object is no Result.
    template <typename Stored, typename Result = Stored>
    std::shared_ptr<Result> read()
    {
        return std::dynamic_pointer_cast<Result>(construct<Stored>()->initWithCoder(*this));
    }
    QVariantMap versions, fields;
};

// OpenConcert is a base and so is constructed before the members, which piano relies on: its
// initializer already adds a strip to the patch.
class StripMappings : public testing::Test, protected OpenConcert {
protected:
    std::shared_ptr<Baseplate> mapping(int index) { return Baseplate::mappingWithChannelParameterIndex(piano, index); }
    QVariant pianoID() const { return variantOf(piano->channelID()); }

    std::shared_ptr<WsAbstractChannel> piano = add(WsChannelType::Instrument, patch);
    LogCapture log;
};

TEST_F(StripMappings, eachControlHasItsRangeValueAndText)
{
    // The values are set so that the table below can tell them from the defaults. Pan is stored
    // around 64, so -20 becomes 44. A send volume has its 0 to 127 in the top byte: 0.5 gives
    // 63.5, which is 0x3F800000, and 90/127 gives 0x5A000000.
    piano->setSoloed(true);
    piano->setLongVolume(0x5A000000);
    piano->setIntPan(-20);
    piano->setExpression(100);
    piano->setSendVolumeForSlot(0.5, 2);
    piano->setSendVolumeForSlot(90.0F / 127, 3);
    piano->setSendMutedForSlot(true, 7);
    const struct {
        int index;
        const char* name;
        int max, defaultValue, value, status;
        const char* text;
    } cases[] = {
        {3, "Solo", 1, 1, 1, 80, "Soloed"},
        {7, "Volume", 0x7F000000, 0x5A000000, 0x5A000000, 176, "0.0 dB"},
        {9, "Mute", 1, 0, 0, 80, "---"},
        {10, "Pan", 127, 64, 44, 176, "-20"},
        {11, "Expression", 127, 127, 100, 176, "100"},
        {30, "Send 3", 0x7F000000, 0x5A000000, 0x3F800000, 80, "-6.1 dB"},
        {31, "Send 4", 0x7F000000, 0x5A000000, 0x5A000000, 80, "0.0 dB"},
        {79, "Send 8 Mute", 1, 1, 1, 80, "Muted"},
        {36, "None", 127, -1, -1, 80, ""},
    };
    // The indexes follow from the slot, counted from 0: a send's volume is 28 + slot and its mute
    // 72 + slot, so 30 is "Send 3" and 79 is "Send 8 Mute". Index 36 lies just behind the eight
    // sends and gives a nameless "None" with the value -1.
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        const auto made = mapping(one.index);
        EXPECT_EQ(made->name(), one.name);
        EXPECT_EQ(made->maxLongValue(), one.max);
        EXPECT_EQ(made->defaultLongValue(), one.defaultValue);
        EXPECT_EQ(made->longValue(), one.value);
        EXPECT_EQ(made->midiStatus(), one.status);
        EXPECT_EQ(made->stringValue(), one.text);
    }
    // Text that can't be read gives no value instead of a 0, which would turn the pan hard left.
    // "+12" is counted from the middle: 64 + 12 = 76.
    EXPECT_EQ(mapping(10)->longValueForString("left"), std::nullopt);
    EXPECT_EQ(mapping(10)->longValueForString("+12"), 76);
    EXPECT_EQ(mapping(30)->longValueForString("0 dB"), 0x5A000000);
}

TEST_F(StripMappings, followsItsChannelOnlyWhileAwake)
{
    const auto volume = mapping(7);
    int changes = 0;
    const auto observation = volume->observe("targetName", [&](const auto&) { ++changes; });
    // The second awakening must not add a second observation of the channel, or else the one
    // change of name would be counted twice.
    volume->awakeInChannel(piano);
    volume->awakeInChannel(piano);
    piano->setName("Grand");
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(volume->destination(), piano->instID());

    // Asleep, the mapping has no destination and passes on no changes, but it still equals a fresh
    // one: being awake is no part of its identity.
    volume->sleepInChannel();
    piano->setName("Upright");
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(volume->destination(), -1);
    EXPECT_TRUE(volume->isEqual(*mapping(7)));

    // Nothing holds this mapping, so it is destroyed at the end of the statement while it is still
    // awake. The two changes that follow would reach a dead object if it had not ended its
    // observations. The log has to mention the case.
    mapping(30)->awakeInChannel(piano);
    piano->setName("Gone");
    piano->setSendOutputIndexForSlot(1, 2);
    EXPECT_TRUE(log.take().ends_with("Deallocated channel mapping while awake in channel.\n"));
}

// The mappings are looked up in the patch for each question, so the names are those that the
// control would show. The first argument of setSendOutputIndexForSlot is the output and the second
// the slot. With output -1 the send feeds nothing and falls back to its number, where slot 2 is
// "Send 3".
TEST_F(StripMappings, aSendIsNamedAfterWhatItFeeds)
{
    const auto send = mapping(30), mute = mapping(74);
    patch->setParameterMappingsForPluginIdentity({send, mute}, "knob");
    const auto name = [&](int index) {
        return patch->mappingForPluginIdentityAtIndex("knob", index)->parameterMapping()->name();
    };
    piano->setShouldCreateSignalFlowAuxes(true);
    piano->setSendOutputIndexForSlot(4, 2);
    mixer()->auxChannels().first()->setName("Hall");
    EXPECT_EQ(name(0), "Hall");
    EXPECT_EQ(name(1), "Mute Hall");
    piano->setSendOutputIndexForSlot(-1, 2);
    EXPECT_EQ(name(0), "Send 3");
}

// Before anything is saved the value is -1. The fraction is the saved value divided by the
// maximum: 0x5A000000 / 0x7F000000 = 90 / 127, about 0.7087. The second mapping points to a slot
// without a plug-in, so its range is empty and the fraction has to be 0 instead of a division by
// zero. The raw 40 is kept nevertheless.
TEST_F(StripMappings, aSavedValueIsAFractionOfTheRangeAndZeroForAnEmptyOne)
{
    const auto volume = mapping(7);
    EXPECT_EQ(volume->savedValue(), -1);
    volume->setSavedValue(0x5A000000);
    EXPECT_NEAR(volume->savedInputValue()->objectValue(), 0.7087, 0.001);
    const auto missing = WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(piano, 3, 1);
    missing->setSavedValue(40);
    EXPECT_EQ(missing->savedInputValue()->objectValue(), 0);
    EXPECT_EQ(missing->savedValue(), 40);
}

TEST_F(StripMappings, aPedalDoesNotChangeTheSavedExpression)
{
    // setExpression gives the strip the value that belongs to the patch, while the event moves
    // what the mapping reads at present. The assertion makes sure that the two really differ
    // before saving, since otherwise the last line would prove nothing.
    const auto expression = mapping(kPnExpression);
    piano->setExpression(100);
    PnSendCorvinaEvent(
        document.pelionDocument(), piano->instID(), eventFromMessage(midi::ControlChange, midi::Expression, 0));
    ASSERT_EQ(expression->longValue(), 0);
    savedValues::save(*expression);
    EXPECT_EQ(expression->savedValue(), 100) << "or else the patch would be silent when it is opened without the pedal";
}

TEST_F(StripMappings, readsFourGenerationsOfArchives)
{
    // The two index fields hold different numbers, so the result shows which one was read: 7 comes
    // from "parameterIndex_1" and 10 from the older "parameterIndex". The channel's ID is present
    // in each case, but the two oldest forms must ignore it.
    const QVariantMap fields {{"channelID", pianoID()}, {"parameterIndex_1", 7}, {"parameterIndex", 10}};
    const struct {
        int own, former, index;
        bool hasID;
    } cases[] = {{1, 0, 7, true}, {0, 2, 7, true}, {0, 1, 7, false}, {0, 0, 10, false}};
    for (const auto& one : cases) {
        const QVariantMap versions {
            {"WsAbstractChannelParameterMapping", one.own}, {"WsChannelParameterMapping", one.former}};
        const auto read = OldArchive(versions, fields).read<Baseplate>();
        EXPECT_EQ(read->index(), one.index);
        EXPECT_EQ(read->channelID() != nullptr, one.hasID);
    }
    // A version that should have a channel ID is refused without one, so reading gives null. The
    // old class name must stay registered for the same class, or old documents could not be
    // opened.
    EXPECT_FALSE(OldArchive({{"WsChannelParameterMapping", 2}}, {}).read<Baseplate>());
    EXPECT_EQ(ClassRegistry::find("WsChannelParameterMapping"), ClassRegistry::infoOf<Baseplate>());

    // Old ranges were written in steps of 0 to 127. Volumes and sends now keep that number in the
    // top byte, so 90 becomes 90 << 24 = 0x5A000000, while pan still counts to 127 and is left as
    // it is. The mapping has no channel until convertToV2MappingWithChannel gives it one, and the
    // comparison with a fresh mapping needs that.
    for (const auto& [index, shift] : {std::pair(7, 24), {28, 24}, {10, 0}}) {
        const auto read =
            OldArchive({}, {{"parameterIndex", index}, {"rangeLow", 10}, {"rangeHigh", 90}}).read<Baseplate>();
        read->convertToV2MappingWithChannel(*piano);
        EXPECT_EQ(read->rangeLow(), 10 << shift);
        EXPECT_EQ(read->rangeHigh(), 90 << shift);
        EXPECT_TRUE(read->isEqual(*mapping(index)));
    }
}

// Here the result is asked for as the general WsParameterMapping, because what comes back sends
// MIDI and is no longer bound to one parameter of a strip. The old index lives on as the number of
// the controller, and the mapping's own index is -1.
TEST_F(StripMappings, anOldMappingToAllChannelsBecomesAMIDIMapping)
{
    const auto read =
        OldArchive({}, {{"parameterIndex", 7}, {"sendsToAllChannels", true}}).read<Baseplate, WsParameterMapping>();
    EXPECT_EQ(read->kind(), WsMapping::Kind::TranslatingMIDI);
    EXPECT_EQ(read->index(), -1);
    EXPECT_EQ(read->controller()->controllerID(), 7);
    EXPECT_TRUE(read->controller()->isBaseplate());
}

// Index 66 has two meanings: the bypass of slot 10, since 56 + 10 = 66, or in old documents the
// mute of send slot 2, since 64 + 2 = 66. An output on that send decides for the mute, which now
// has the index 72 + 2 = 74. The question is settled at the first awakening, so early stays at 66
// even after the send has got its output, and late does not move a second time.
TEST_F(StripMappings, anOldSendMuteMovesAtItsFirstAwakeningIfTheSendHasAnOutput)
{
    const auto early = OldArchive({}, {{"parameterIndex", 66}}).read<Baseplate>();
    const auto late = OldArchive({}, {{"parameterIndex", 66}}).read<Baseplate>();
    const auto wake = [&](const auto& old) {
        old->convertToV2MappingWithChannel(*piano);
        // The index may change during the awakening, but the hash must not, or a hashed collection
        // that holds the mapping could no longer find it.
        const auto hash = old->hash();
        old->awakeInChannel(piano);
        old->sleepInChannel();
        EXPECT_EQ(old->hash(), hash);
        return old->index();
    };
    EXPECT_EQ(wake(early), 66);
    piano->setSendOutputIndexForSlot(0, 2);
    EXPECT_EQ(wake(early), 66);
    EXPECT_EQ(wake(late), 74);
    EXPECT_EQ(wake(late), 74);
    EXPECT_EQ(log.take(), "Fixing parameter mapping index for bypass 11 -> send mute 3\n");
}

// A bypass has the index 56 + slot. If both are stored and disagree, the slot wins: 5 gives 61
// although 59 was written. With slot -1 the index decides: 60 - 56 = 4. Slot 16 would lead to 72,
// which is the mute of the first send, so the archive is refused.
TEST_F(StripMappings, aBypassRepairsASlotAndAnIndexThatDisagree)
{
    const auto read = [&](int slot, int index) {
        return OldArchive({{"WsAbstractChannelParameterMapping", 1}},
            {{"channelID", pianoID()}, {"slot", slot}, {"parameterIndex_1", index}})
            .read<WsBypassParameterMapping>();
    };
    EXPECT_EQ(read(5, 59)->index(), 61);
    EXPECT_EQ(read(-1, 60)->bypassSlot(), 4);
    // The slot is found in bypassSlot(), while slot() stays -1. A bypass therefore equals neither
    // the plug-in parameter with the same slot and number nor the plain strip mapping with the
    // same index, in whichever direction the two are compared.
    EXPECT_EQ(read(3, 59)->slot(), -1);
    EXPECT_FALSE(read(16, 72)) << "it would mute a send";
    EXPECT_TRUE(read(3, 59)->isEqual(*WsBypassParameterMapping::mappingWithChannelSlot(piano, 3)));
    EXPECT_FALSE(
        read(3, 59)->isEqual(*WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(piano, 3, 59)));
    EXPECT_FALSE(mapping(59)->isEqual(*read(3, 59)));
}

TEST_F(StripMappings, anEditableCopyChangesPlaceAndLeavesTheOriginal)
{
    const auto organ = add(WsChannelType::Instrument, patch);
    const auto bypass = WsBypassParameterMapping::mappingWithChannelSlot(piano, 3);
    // The copy has to keep the class through mutableCopy() and copy(), because the bypass slot
    // exists only there. The original still has 56 + 3 = 59 at the end, so the two share no state
    // that the setters change.
    const auto editable = bypass->mutableCopy();
    editable->setChannel(organ);
    editable->setBypassSlot(5);
    EXPECT_TRUE(editable->copy()->isEqual(*WsBypassParameterMapping::mappingWithChannelSlot(organ, 5)));
    EXPECT_EQ(ClassRegistry::nameOf(*editable->copy()), "WsBypassParameterMapping");
    EXPECT_EQ(bypass->index(), 59);
}

// Notes get negative numbers, the key minus 256, so 60 becomes -196 and can't be mistaken for
// controller 60. Pitch bend, program change and channel pressure have -1, -2 and -3 and ignore the
// data byte.
TEST_F(StripMappings, aDirectMappingKnowsItsMessage)
{
    const struct {
        int status, data, number, type;
    } cases[] = {{0xE0, 9, -1, 5}, {0xE1, 9, 9, 5}, {0xD0, 0, -3, 5}, {0xC0, 0, -2, 5}, {0x93, 60, -196, 4},
        {0x50, 9, 9, -2}, {0xB0, 7, 7, 5}};
    for (const auto& one : cases) {
        const auto controller = WsController::controllerFromStatusData(one.status, one.data);
        EXPECT_EQ(controller.controllerID(), one.number);
        EXPECT_EQ(controller.type(), one.type);
    }
    const auto note = Direct::midiMappingWithChannelStatusData(piano, 0x90, 60);
    EXPECT_EQ(note->index(), 60);
    EXPECT_EQ(note->longValue(), 60);
    EXPECT_FALSE(note->supportsMappingRelation());
    // The mapping's message is settled when it is made. Another controller does not change it, so
    // the description still says 0x3c, which is 60.
    note->setController(WsController::controllerFromStatusData(0x90, 61));
    EXPECT_EQ(note->description(), "MIDI 0x90 0x3c");

    const auto bend = Direct::midiMappingWithChannelStatusData(piano, 0xE0, 0);
    bend->setInputController(WsController::controllerFromStatusData(0xB0, 1));
    // This is a copy, so the new value has no effect before setController hands it back. 8192 of
    // 16383 is a little over one half. With equal ends the range is empty and the fraction is 0.
    // The last line shows that range, value and input controller don't count for equality.
    auto centred = *bend->controller();
    centred.setValue(8192);
    bend->setController(centred);
    EXPECT_NEAR(bend->floatValue(), 0.5, 0.001);
    bend->setRangeLow(100);
    bend->setRangeHigh(100);
    EXPECT_EQ(bend->floatValue(), 0);
    EXPECT_TRUE(bend->isEqual(*Direct::midiMappingWithChannelStatusData(piano, 0xE0, 0)));
}

TEST_F(StripMappings, aDirectMappingToAnExternalInstrumentHasItsPortAndChannel)
{
    const auto synth = add(WsChannelType::ExternalInstrument, patch);
    // The mapping is made before the strip has its port and channel, so it must ask for them later
    // instead of keeping those of the beginning. Channels count from 1 but are sent from 0:
    // channel 5 makes 0xB0 into 0xB4.
    const auto direct = Direct::midiMappingWithChannelStatusData(synth, 0xB0, 74);
    synth->channelEngine()->MIDIOutputPort = WsMIDIPortReference {1, 2};
    synth->setMIDIOutputChannel(5);
    EXPECT_EQ(direct->controller()->port(), (WsMIDIPortReference {1, 2}));
    EXPECT_EQ(direct->controller()->midiByte0(), 0xB4);
}

class PlugInMappings : public ConcertWithEffects {
protected:
    // Storing the mapping in the patch is what awakens it. Each call uses a new identity, so that
    // an earlier mapping of the same test is not replaced. The caller must go on with the returned
    // object, which is the one that the patch holds.
    template <typename Mapping>
    std::shared_ptr<Mapping> awake(const std::shared_ptr<Mapping>& mapping)
    {
        const Key identity = QString::number(++m_controls);
        patch->setMappingAtIndexForPluginIdentity(mapping, 0, identity);
        return std::dynamic_pointer_cast<Mapping>(patch->mappingForPluginIdentityAtIndex(identity, 0));
    }

    // The order of these two members matters, since the gainer is put into slot 2 of the piano.
    std::shared_ptr<WsAbstractChannel> piano = addSampler(patch);
    std::shared_ptr<DfPlugIn> gainer = addGainer(piano, 2);

private:
    int m_controls = 0;
};

TEST_F(PlugInMappings, showTheParameterOnAnyThreadWhileAwake)
{
    const auto asleep = WsPlugInParameterMapping::parameterMappingWithChannelPlugInParameterIndex(piano, gainer, gain);
    EXPECT_EQ(asleep->name(), "Missing");
    EXPECT_EQ(asleep->accessibilityDescription(), "Missing");
    EXPECT_FALSE(asleep->generateController());
    const auto mapping = awake(asleep);
    const auto bypass = awake(WsBypassParameterMapping::mappingWithChannelSlot(piano, 2));
    setGain(*gainer, -6);
    gainer->setBypass(true);

    const auto shown = [&] {
        return QStringList {mapping->targetName(), mapping->name(), mapping->stringValue(), bypass->stringValue(),
            QString::number(mapping->longValue()), QString::number(mapping->maxLongValue())};
    };
    // The launch policy forces a real second thread, and get() waits for it, so nothing is changed
    // while the texts are read. The expected values are then taken from the plug-in on the test's
    // own thread.
    const auto elsewhere = std::async(std::launch::async, shown).get();
    EXPECT_EQ(elsewhere,
        (QStringList {gainer->shortName(), gainer->paramName(gain), gainer->stringValueOfParam(gain), "Bypassed",
            QString::number(gainer->longValueOfParam(gain)), QString::number(gainer->valueLimitOfParam(gain))}));
    EXPECT_TRUE(elsewhere[2].startsWith("-6"));

    // A range with a single value shows the text of that value, 5, and not that of the plug-in's
    // present one.
    mapping->setRangeLow(5);
    mapping->setRangeHigh(5);
    EXPECT_EQ(mapping->stringValue(), gainer->stringValueOfParamWithValue(gain, 5));
    mapping->setMomentaryType(true);
    EXPECT_EQ(mapping->longValue(), 0);
}

TEST_F(PlugInMappings, aPresetNumberLoadsOnlyFilesOfItsList)
{
    // This mapping is awakened before any setting is written, so its list is empty: the maximum is
    // 0, and loading must do no harm.
    const auto none = awake(WsPlugInPresetNumberMapping::mappingWithChannelSlot(piano, 2));
    none->loadPreset();
    EXPECT_EQ(none->maxLongValue(), 0);
    EXPECT_EQ(none->floatValue(), 0);

    writeSetting("Loud", 3);
    writeSetting("Soft", -12);
    const auto number = awake(WsPlugInPresetNumberMapping::mappingWithChannelSlot(piano, 2));
    const auto name = awake(WsPlugInPresetNameMapping::mappingWithChannelPlugIn(piano, gainer));
    EXPECT_EQ(number->maxLongValue(), 1);
    // 0x7FFFFFFF means that no file of the list has been chosen yet. It lies far outside the range
    // of 0 to 1, so the fraction and the text have to treat it as nothing instead of computing
    // with it.
    EXPECT_EQ(number->longValue(), 0x7FFFFFFF);
    EXPECT_EQ(number->floatValue(), 0);
    EXPECT_EQ(number->stringForLongValue(number->longValue()), "");

    // Index 1 chooses the second of the two files. 2 and -1 lie just outside the list and must
    // leave that choice alone, so "Soft" with its -12 is still loaded after the loop.
    for (const int index : {1, 2, -1}) {
        number->loadPlugInSettingFromControllerWithIndex({}, index);
        number->loadPreset();
        EXPECT_EQ(number->longValue(), 1);
    }
    EXPECT_EQ(number->stringForLongValue(0), "Loud.pst");
    EXPECT_EQ(name->stringValue(), "Soft");
    EXPECT_TRUE(gainer->stringValueOfParam(gain).startsWith("-12"));
}

TEST_F(PlugInMappings, aLevelMappingShowsTheMetersThatItHasCounted)
{
    const auto level = awake(WsLevelParameterMapping::levelMappingWithChannelParameterIndex(piano, 1));
    // Hard left leaves the right meter almost silent, so the mean of the two is half of the left
    // one. The order of the checks matters: the peak is read first and is still 0 although half a
    // second has played, because the mapping has not yet counted its meters. The last mapping was
    // never awakened and gives -1.
    piano->setIntPan(-64);
    press(piano);
    play(0.5);
    EXPECT_EQ(level->peakValue(), 0);
    EXPECT_EQ(level->numLevels(), 2);
    EXPECT_GT(level->floatValueAtIndex(0), 0.01);
    EXPECT_NEAR(level->floatValue(), level->floatValueAtIndex(0) / 2, 0.001);
    EXPECT_EQ(level->peakValue(), piano->peakLevelAtIndex(0));
    EXPECT_EQ(WsLevelParameterMapping::levelMappingWithChannelParameterIndex(piano, 2)->floatValueAtIndex(0), -1);
}

TEST_F(PlugInMappings, allKindsAreAwakeAgainAfterSavingAndOpeningAlsoInAnAlias)
{
    // The patch with the alias is moved to the front, so a reader of the saved concert meets the
    // alias before the strip that it stands for. The original patch thereby becomes child 1.
    document.concert()->moveChildToFolderAtIndex(addPatch("Organ"), *document.concert(), 0);
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    document.concert()->childAtIndex(0)->addChannelInteractively(alias, false);
    setGain(*gainer, -6);
    for (const auto& channel : WsChannels {piano, alias}) {
        const WsMappings mappings {Baseplate::mappingWithChannelParameterIndex(channel, 7),
            Baseplate::mappingWithChannelParameterIndex(channel, 72),
            WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(channel, 2, gain),
            WsBypassParameterMapping::mappingWithChannelSlot(channel, 2),
            WsPlugInPresetNameMapping::mappingWithChannelSlot(channel, 2),
            WsPlugInPresetNumberMapping::mappingWithChannelSlot(channel, 0),
            WsLevelParameterMapping::levelMappingWithChannelParameterIndex(channel, 1),
            Direct::midiMappingWithChannelStatusData(channel, 0xB0, 74),
            Direct::midiMappingWithChannelStatusData(channel, 0xB0, 75),
            WsLoopRegionListMapping::mappingWithChannelSlot(channel, 2),
            WsLooperDataMapping::mappingWithChannelSlot(channel, 2),
            WsConcertListMapping::mappingWithEngine(document.corvinaEngine())};
        for (qsizetype i = 0; i < mappings.size(); ++i)
            channel->parent()->setMappingAtIndexForPluginIdentity(mappings[i], i, "knob");
        // Number 8 is the second of the two direct mappings, counted from 0, so a mapping inserted
        // before it in the list would shift it. Setting its own controller again makes it differ
        // from number 7, which has had none set, and both cases go through the archive.
        const auto sent = channel->parent()->parameterMappingsForPluginIdentity("knob")[8]->parameterMapping();
        sent->setController(sent->controller());
    }
    const auto described = [](const WsDocument& concert) {
        QStringList lines;
        for (int node = 0; node < 2; ++node) {
            for (const auto& mapping :
                concert.concert()->childAtIndex(node)->parameterMappingsForPluginIdentity("knob")) {
                lines << ClassRegistry::nameOf(*mapping);
                // Some of the mappings have no parameter mapping and are described by their class
                // alone. Two patches with twelve mappings each give the 24 lines expected below,
                // which also guards against comparing two empty lists.
                if (const auto one = mapping->parameterMapping())
                    lines.last() += QString(" %1 %2 %3 %4 %5 %6 %7")
                                        .arg(one->targetName(), one->name(), one->stringValue())
                                        .arg(one->destination())
                                        .arg(one->index())
                                        .arg(one->savedValue())
                                        .arg(one->currentValueToSave());
            }
        }
        return lines;
    };
    WsDocument reopened;
    open(save(document), reopened);
    EXPECT_EQ(described(document).size(), 24);
    EXPECT_EQ(described(reopened).join('\n').toStdString(), described(document).join('\n').toStdString());
}

TEST_F(PlugInMappings, ofAPatchToAStripOfTheConcertLastAsLongAsWhatTheyDrive)
{
    constexpr int slot = 2;
    const auto reverb = add(WsChannelType::Aux, document.concert());
    addGainer(reverb, slot);
    patch->setParameterMappingsForPluginIdentity(
        {Baseplate::mappingWithChannelParameterIndex(reverb, kPnVolume),
            WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(reverb, slot, gain)},
        "knob");
    WsDocument reopened;
    open(save(document), reopened);
    const auto& concert = reopened.concert();
    // reverb belongs to the first document, so its counterpart in the reopened one is found by the
    // channel's ID. Removing the plug-in must take away just the mapping to its gain, and removing
    // the strip the one to its volume. A mapping that stayed would point to something that is
    // gone.
    const auto strip = concert->channelForChannelID(*reverb->channelID());
    const auto driven = [&] {
        QStringList names;
        for (const auto& mapping : concert->childAtIndex(0)->parameterMappingsForPluginIdentity("knob"))
            names << mapping->parameterMapping()->targetName() + " " + mapping->parameterMapping()->name();
        return names.join(", ").toStdString();
    };
    EXPECT_EQ(driven(), (strip->name() + " Volume, Gainer Gain").toStdString());
    EXPECT_TRUE(strip->setCurrentPlugInIndexForSlot(-1, slot));
    EXPECT_EQ(driven(), (strip->name() + " Volume").toStdString());
    concert->removeChannelInteractively(strip, false);
    EXPECT_EQ(driven(), "");
}

using SavedValues = ConcertWithEffects;

TEST_F(SavedValues, ofACopyDoNotBeginTheSongThatPlays)
{
    const auto track = add(WsChannelType::Instrument, patch);
    ASSERT_TRUE(track->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
    const auto song = track->currentPlugInForSlot(0);
    ASSERT_TRUE(song);
    int play = 0;
    // This looks for the first parameter that is marked as not saved. The assertion inside the
    // loop ends the test if there is none, instead of asking for parameters beyond the last.
    while (!(song->controlFlags(play) & ControlFlag::NotSaved))
        ASSERT_LT(++play, song->numberOfParams());
    const Key button("Button");
    patch->setParameterMappingsForPluginIdentity(
        {WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(track, 0, play)}, button);
    select(patch);
    const auto parameter = patch->mappingForPluginIdentityAtIndex(button, 0)->parameterMapping();
    const auto saved = parameter->savedValue();
    PnStripSetParam(document.pelionDocument(), track->instID(), 0, play, 1);
    // If the sounding value equalled the saved one, the check at the end would pass without
    // proving anything. The object below needs a name, since a temporary would be gone before the
    // saved value is read.
    ASSERT_NE(parameter->longValue(), saved);
    const savedValues::SavedForNow asItSounds({patch});
    EXPECT_EQ(parameter->savedValue(), saved);
}

TEST_F(SavedValues, beginASongAgainButNoRecordingOfALoop)
{
    const auto strip = add(WsChannelType::Instrument, patch);
    ASSERT_TRUE(strip->setCurrentPlugInIndexForSlot(plugInWithID(kPnLoopback), 1));
    const Key button("Button");
    // Both controls are switched on before they are mapped, and mapping alone must not save that
    // state. saveAll then stores the 1 of Play but leaves Record at 0, so that opening the patch
    // starts no recording. Each round replaces the mapping at index 0 of the same button.
    for (const auto& [control, saved] : {std::pair<int32_t, int32_t> {Loopback::Play, 1}, {Loopback::Record, 0}}) {
        PnStripSetParam(document.pelionDocument(), strip->instID(), 1, control, 1);
        patch->setMappingAtIndexForPluginIdentity(
            WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(strip, 1, control), 0, button);
        const auto parameter = patch->mappingForPluginIdentityAtIndex(button, 0)->parameterMapping();
        ASSERT_EQ(parameter->longValue(), 1);
        EXPECT_EQ(parameter->savedValue(), 0) << "it was only clicked to teach a button: " << control;
        savedValues::saveAll(*patch);
        EXPECT_EQ(parameter->savedValue(), saved) << control;
    }
}

}  // namespace
