/*
 * Saves concerts, reads them into a second document and compares the two, mostly by looking up a
 * channel's twin through its UUID. The strips live in the audio project and the channels in the
 * archive, so a test has to show that both halves find each other again. Several tests change the
 * surroundings between saving and opening: a plug-in disappears or gets a new version, a strip is
 * deleted, the mixer is empty or full. Others use the archives for copies and patch files, where
 * channels get new strips within the same document.
 */
#include <QFile>

#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Models/Archives/WsArchiverDelegate.h"
#include "corvina/Source/Models/Archives/WsKeyedArchiver.h"
#include "corvina/Source/Models/Archives/WsKeyedUnarchiver.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedArchiver.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedUnarchiver.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "corvina/tests/Mixer/SavedConcert.h"
#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"
#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/midi/MidiMessage.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

class ChannelArchives : public testing::Test, protected OpenConcert {
protected:
    // Made once the base class has opened the concert and its patch, since bases are constructed
    // before members. Every test thus begins with one instrument channel in the patch.
    std::shared_ptr<WsAbstractChannel> piano = add(WsChannelType::Instrument, patch);
};

TEST_F(ChannelArchives, aConcertComesBackWithItsMixer)
{
    // The alias stands before its channel, and a bus and an input belong to no node.
    document.concert()->moveChildToFolderAtIndex(addPatch("Organ"), *document.concert(), 0);
    // The new patch was moved to the front, so this is the one at index 0 and the piano's patch
    // comes second.
    const auto organ = document.concert()->childAtIndex(0);
    organ->addChannelInteractively(WsChannelAlias::aliasOfChannel(piano), false);
    piano->setName("Grand / Soft");
    piano->setLongVolume(0x41000000);
    piano->setSoloed(true);
    piano->setActiveState(false);
    piano->setOutputIndexIsBus(7, true);
    // Bus 7 has a channel because the piano was sent there in the line before. Without that the
    // lookup would have nothing to name.
    mixer()->channelForChannelID(WsChannelID(WsChannelType::Bus, 7))->setName("To the stage");
    add(WsChannelType::Audio, organ)->setInputIndexIsBus(0, false);
    mixer()->masterChannel()->setLongVolume(0x11000000);

    const TemporaryFolder folder;
    const auto setting = QString::fromStdString((folder.path() / "Soft.cst").string());
    EXPECT_EQ(piano->saveChannelStripToFile(setting), std::nullopt);
    // Switched on after the strip's file was written, so the state found in the copy must come
    // from the concert and not from that file.
    piano->setFeedbackProtectionEnabled(true);

    document.concert()->resetCurrentPatchNumbers();
    const auto saved = save(document);
    // The folder carries the patch number, 2 as the other patch stands first. A slash cannot be
    // part of a file name and becomes an underscore there, while the channel keeps its real name.
    EXPECT_TRUE(saved.files.member("2 Piano")->member("000 Grand _ Soft.cst"));
    WsDocument copy;
    open(saved, copy);
    const auto& mixerOfCopy = *copy.mixerModel();
    ASSERT_EQ(mixerOfCopy.channels().size(), mixer()->channels().size());
    for (const auto& channel : mixer()->channels()) {
        const auto twin = mixerOfCopy.channelForUUID(channel->UUID());
        ASSERT_TRUE(twin) << qUtf8Printable(channel->name());
        EXPECT_EQ(twin->name(), channel->name());
        EXPECT_EQ(twin->longVolume(), channel->longVolume());
        EXPECT_EQ(twin->instID(), channel->instID());
    }
    const auto grand = mixerOfCopy.channelForUUID(piano->UUID());
    EXPECT_TRUE(grand->isSoloed());
    EXPECT_TRUE(grand->isFeedbackProtectionEnabled());
    EXPECT_EQ(grand->channelStripTitle(), "Soft");
    EXPECT_EQ(grand->channelStripPath(), setting);
    // Freshly opened, the strip equals what was saved. Any change to it, here the pan, makes a
    // comparison possible.
    EXPECT_FALSE(grand->compareEnabled());
    grand->setIntPan(1);
    EXPECT_TRUE(grand->compareEnabled()) << "with what was saved";
    EXPECT_EQ(grand->getOutputIndex()->index, 7);
    const auto alias = copy.concert()->childAtIndex(0)->channels().first();
    // The alias is read before the channel it stands for, so the connection has to be made later.
    // It must lead to the channel of the copy, not to that of the first document.
    EXPECT_EQ(alias->originalChannel(), grand);
    EXPECT_EQ(alias->keyboardLayer(), grand->keyboardLayer());
    EXPECT_EQ(alias->name(), "Grand / Soft");
}

// Pedals and wheels may stand elsewhere when the concert is opened.
TEST_F(ChannelArchives, anOrganComesBackWithItsRegistration)
{
    // Sends a controller message straight to the piano's strip on the given channel, without going
    // through mappings.
    const auto send = [&](int channel, int controller, int value) {
        PnSendCorvinaEvent(document.pelionDocument(), piano->instID(),
            eventFromMessage(midi::ControlChange, uint8_t(controller), uint8_t(value)).onChannel(channel));
    };
    // Two sound controllers, then sustain and modulation, which must not be saved. The 0 for
    // controller 80 is sent on purpose: a stop that is off belongs to the registration as well.
    for (const auto& [controller, value] : {std::pair {71, 100}, {80, 0}, {int(midi::Sustain), 127}, {1, 50}})
        send(1, controller, value);
    for (const int controller : {71, 72})  // the lower manual
        send(2, controller, 30);
    const auto saved = save(document);
    WsDocument copy;
    open(saved, copy);
    std::vector<std::array<int, 3>> registration;
    for (const auto& event : PnStripSoundControllers(copy.pelionDocument(), piano->instID()))
        registration.push_back({event.channel(), event.data1, event.value7()});
    // Compared in order: by channel and within it by controller. Controller 71 appears once for
    // each channel, so the manuals do not overwrite each other.
    EXPECT_EQ(registration, (std::vector<std::array<int, 3>> {{1, 71, 100}, {1, 80, 0}, {2, 71, 30}, {2, 72, 30}}));
}

struct ArchivedOrgan : Stage, ChannelArchives {
    using ChannelArchives::document;

    // Returns once the plug-in is there or, after it was removed, no longer.
    void scanFor(const std::string& plugIn, bool isThere = true)
    {
        // The scan runs in the background. Waiting for its end alone would not do, as the result
        // also has to match what the caller expects; meanwhile pass() lets the stage go on.
        PnLv2PlugInsScan();
        ASSERT_TRUE(eventually([&] {
            pass(0.05);
            return !PnLv2PlugInsAreScanning() && PnPlugInIsOffered(plugInNamed(plugIn)) == isThere;
        }));
    }
};
using ArchivedPlugIn = ArchivedOrgan;

// An LV2 organ may store its own swell. Others begin as if there were no pedal, or a strip could stay silent, unless
// the same keyboard plays an organ in the same patch, too.
TEST_F(ArchivedOrgan, comesBackAtThePositionOfItsSwellPedal)
{
    const TestBundles bundles;
    bundles.addInstalled("mda.lv2");
    scanFor("MDA ePiano");
    const auto sampler = add(WsChannelType::Instrument, patch);
    const auto together = add(WsChannelType::Instrument, patch);
    // Puts this sampler on a keyboard without an organ. The other strips stay on the keyboard of
    // the piano.
    sampler->keyboardLayer()->setKeyboardIndex(1);
    const auto next = make<WsPatch>(&document);
    document.concert()->addPatch(next);
    const auto later = add(WsChannelType::Instrument, next);
    const auto open = add(WsChannelType::Instrument, patch);
    // Five cases: an organ with a pedal, an organ that got no pedal message, a sampler on another
    // keyboard, a sampler on the organ's keyboard, and a sampler in another patch.
    for (const auto& [strip, instrument] :
        {std::pair {piano, plugInNamed("MDA ePiano")}, {open, plugInNamed("MDA ePiano")}, {sampler, plugIn("SAM1")},
            {together, plugIn("SAM1")}, {later, plugIn("SAM1")}})
        ASSERT_TRUE(PnInsertSet(document.pelionDocument(), strip->instID(), 0, instrument));
    // The strip named open is left out, so it shows the expression of an organ whose pedal was
    // never moved.
    for (const auto& strip : {piano, sampler, together, later})
        PnSendCorvinaEvent(
            document.pelionDocument(), strip->instID(), eventFromMessage(midi::ControlChange, midi::Expression, 3));
    const auto saved = save(document);
    WsDocument copy;
    // Qualified because the local variable open hides the function of that name.
    corvina_tests::open(saved, copy);
    // The organ that received 3 keeps it, and so does the sampler that shares its keyboard and
    // patch. The sampler on keyboard 1 and the one in the next patch received 3 as well but begin
    // at 127.
    for (const auto& [strip, expression] :
        {std::pair {piano, 3}, {open, 127}, {sampler, 127}, {together, 3}, {later, 127}}) {
        EXPECT_EQ(copy.mixerModel()->channelForUUID(strip->UUID())->expression(), expression);
        EXPECT_EQ(PnOwnExpression(copy.pelionDocument(), strip->instID()), 127) << "as without a pedal";
    }
}

// The patch is saved with the expression that it has without the pedal.
TEST_F(ArchivedOrgan, comesBackAtThePositionOfAPedalThatIsMappedToIt)
{
    const TestBundles bundles;
    bundles.addInstalled("mda.lv2");
    scanFor("MDA ePiano");
    ASSERT_TRUE(PnInsertSet(document.pelionDocument(), piano->instID(), 0, plugInNamed("MDA ePiano")));
    // The same key is used in both concerts, so the mapping saved under it is found when the
    // second concert gets its pedal.
    const Key swell = std::make_shared<WsPluginIdentity>();
    // Gives a concert a fresh hardware setup with the expression pedal tied to the identity. It is
    // called for the copy again, after opening and before its engine starts.
    const auto connectPedal = [&](WsDocument& concert) {
        concert.setHardwareSetup(make<WsHardwareSetup>(&concert));
        concert.hardwareSetup()->addPluginIdentity(swell);
        concert.hardwareSetup()->setPluginIdentityForController(
            swell, WsController(WsMIDIPortReference::all(), 0, midi::Expression, WsController::Absolute));
    };
    connectPedal(document);
    addMapping(*patch, swell, valueOf(piano, kPnExpression));
    EngineOnThisThread atHome(document);
    atHome.changeTo(patch);
    // Saves at both positions. The second save has to replace the first, so the concert must come
    // back at 12 and not at 127.
    for (const int position : {127, 12}) {
        atHome.turn(midi::Expression, position);
        savedValues::saveAll(*patch);
    }
    WsDocument copy;
    open(save(document), copy);
    connectPedal(copy);
    EngineOnThisThread onStage(copy);
    const auto opened = copy.concert()->childAtIndex(0);
    onStage.changeTo(opened);
    const auto organ = copy.mixerModel()->channelForUUID(piano->UUID());
    EXPECT_EQ(organ->expression(), 12);
    // The mapping has to agree with the strip: 12 of 127 is about 0.094.
    EXPECT_NEAR(opened->parameterMappingsForPluginIdentity(swell).last()->parameterMapping()->inputFloatValue(),
        12 / 127.0, 0.001);
    EXPECT_EQ(PnOwnExpression(copy.pelionDocument(), organ->instID()), 127) << "as without a pedal";
}

// As on a friend's computer, which lacks it, and then at home, where it was updated.
TEST_F(ArchivedPlugIn, isDrivenByTheSameKnobAfterItWasMissingAndInItsNextVersion)
{
    const TestBundles bundles;
    bundles.add("busy", TestBundles::Sound | TestBundles::ManyControls);
    const std::string plugIn = "Test busy: 1/2";
    constexpr int slot = 1;
    constexpr int level = 3;
    scanFor(plugIn);
    ASSERT_TRUE(piano->setCurrentPlugInIndexForSlot(plugInNamed(plugIn), slot));
    // A value unlikely to be a default, so finding 1234 later means that it was kept.
    PnStripSetParam(document.pelionDocument(), piano->instID(), slot, level, 1234);
    patch->setMappingAtIndexForPluginIdentity(
        WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(piano, slot, level), 0, "Knob");
    // Looks the mapping up in the given concert each time, since every opened document has a
    // mapping object of its own.
    const auto knobIn = [](const WsDocument& concert) {
        return concert.concert()->childAtIndex(0)->mappingForPluginIdentityAtIndex("Knob", 0)->parameterMapping();
    };
    // Takes the present values into the mappings. Without it the saved value would not yet be
    // 1234.
    savedValues::saveAll(*patch);
    ASSERT_EQ(knobIn(document)->savedValue(), 1234);
    const auto atHome = save(document);

    QFile manifest(QString::fromStdString(bundles.path("busy.lv2") / "manifest.ttl"));
    ASSERT_TRUE(manifest.open(QIODevice::ReadOnly));
    // The text is kept in memory, as the file is removed next and both later versions are made
    // from it.
    const auto text = manifest.readAll();
    manifest.close();
    ASSERT_TRUE(manifest.remove());
    scanFor(plugIn, false);
    // Answers every alert with false while the plug-in is missing, so the test does not wait for a
    // person. The handler applies to the whole application and is taken away again below.
    PnApplicationSetAlertHandler([](const PnAlert&) { return false; });
    WsDocument away;
    open(atHome, away);
    // With the plug-in missing there is no value to read. Saving must leave the 1234 alone and not
    // replace it with an empty reading.
    savedValues::saveAll(*away.concert()->childAtIndex(0));
    EXPECT_EQ(knobIn(away)->savedValue(), 1234);
    // Both later documents open this archive, so the mapping has passed through a concert in which
    // the plug-in was missing.
    const auto there = save(away);
    PnApplicationSetAlertHandler(nullptr);

    ASSERT_TRUE(manifest.open(QIODevice::WriteOnly));
    // Moves the name level to the place of more9, so the parameter has another index and the
    // mapping must go by the name. The order of the replacements matters: the other way round,
    // both would end up as new.
    manifest.write(QByteArray(text).replace("\"level\"", "\"new\"").replace("\"more9\"", "\"level\""));
    manifest.close();
    scanFor(plugIn);
    WsDocument updated;
    open(there, updated);
    EXPECT_EQ(knobIn(updated)->name(), "level");
    EXPECT_EQ(knobIn(updated)->savedValue(), 1234);

    // The plug-in has to be gone for one scan. Otherwise the wait in the next one could be
    // satisfied by the version already known.
    ASSERT_TRUE(manifest.remove());
    scanFor(plugIn, false);
    ASSERT_TRUE(manifest.open(QIODevice::WriteOnly));
    // Starts again from the first text, so level is back in its old place and the wider range is
    // the one difference.
    manifest.write(QByteArray(text).replace("lv2:maximum 1.0", "lv2:maximum 9.0"));
    manifest.close();
    scanFor(plugIn);
    WsDocument widened;
    open(there, widened);
    // The same number means something else in a range up to 9.0, so the saved value is dropped,
    // and -1 says that there is none.
    EXPECT_EQ(knobIn(widened)->savedValue(), -1) << "it would be another level";
}

TEST_F(ChannelArchives, aMissingStripBecomesAnEmptyOne)
{
    piano->setName("Grand");
    // Differs from the volume of a new strip, so the check at the end can tell a new one from the
    // old one.
    piano->setLongVolume(0);
    // Removes the strip but leaves the channel, so the archive is saved with a channel whose strip
    // is not in the project.
    PnStripDelete(document.pelionDocument(), piano->instID());
    const auto saved = save(document);
    WsDocument copy;
    open(saved, copy);
    const auto grand = copy.mixerModel()->channelForUUID(piano->UUID());
    ASSERT_TRUE(grand);
    // The name is kept by the channel and survives. The volume belonged to the strip and starts
    // again at unity.
    EXPECT_EQ(grand->name(), "Grand");
    EXPECT_EQ(grand->longVolume(), kPnVolumeUnity);
}

// As in a damaged concert, whose patches still have theirs.
TEST_F(ChannelArchives, aMixerThatLacksItsChannelsTakesThemFromTheNodes)
{
    add(WsChannelType::Instrument, document.concert());  // it leads to an output that comes after it
    WsDocument opened;
    open(save(document), opened);
    const auto stored = opened.concert()->channels();
    ASSERT_FALSE(stored.isEmpty());
    // The new model has no channels of its own and must take over the very objects that the
    // concert's nodes hold.
    opened.setMixerModel(make<WsMixerModel>());
    EXPECT_EQ(opened.concert()->channels(), stored) << "none is made a second time";
    // Compares pointers, not contents: an equal channel made anew would leave the node and the
    // mixer with different objects.
    for (const auto& channel : stored)
        EXPECT_EQ(opened.mixerModel()->channelForChannelID(*channel->channelID()), channel);
}

TEST_F(ChannelArchives, copiesGetStripsOfTheirOwn)
{
    piano->setName("Grand");
    piano->setLongVolume(0x22000000);
    piano->setMuted(true);
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    patch->addChannelInteractively(alias, false);

    // Both directions need a delegate for copying: the writer to take the strips along and the
    // reader to make new channels in the same document.
    WsArchiverDelegate writing(&document, WsArchiverDelegate::CopyChannels);
    const auto data =
        WsKeyedArchiver::archivedData(listOf(WsChannels {piano, alias}), PropertyListFormat::Binary, &writing);
    WsUnarchiverDelegate reading(&document, WsUnarchiverDelegate::CopyChannels);
    const auto copies = objectsIn<WsAbstractChannel>(WsKeyedUnarchiver::unarchivedObject(data, &reading));
    ASSERT_EQ(copies.size(), 2);
    // The piano is index 0, so its copy takes the next free one. The UUID must be new as well,
    // since both channels live in one document.
    EXPECT_EQ(copies[0]->index(), 1);
    EXPECT_NE(copies[0]->UUID(), piano->UUID());
    EXPECT_EQ(copies[0]->name(), "Grand");
    EXPECT_EQ(copies[0]->longVolume(), 0x22000000);
    // Asks the strip itself and not the channel, so the copied mute is known to have reached the
    // audio side. The -1 stands where a slot would.
    EXPECT_TRUE(PnStripGetParam(document.pelionDocument(), copies[0]->instID(), -1, kPnMute));
    EXPECT_EQ(copies[1]->originalChannel(), copies[0]) << "the alias was copied with its channel";
    EXPECT_EQ(copies[1]->channelID()->aliasIndex(), 1);
    // After reading, the delegate can be asked for a channel by its ID and returns the copy.
    EXPECT_EQ(reading.externalObjectForIdentityClassName(variantOf(copies[0]->channelID()), "WsConcreteChannel"),
        variantOf(copies[0]));

    // Uses up all instrument channels until none can be made. Reading the same data must then fail
    // with an exception instead of returning channels without strips.
    while (mixer()->createChannelWithType(WsChannelType::Instrument))
        ;
    EXPECT_THROW(WsKeyedUnarchiver::unarchivedObject(data, &reading), WsConcreteChannelCreateException);
}

TEST_F(ChannelArchives, importedPatchesBringTheirStripsAlong)
{
    // The slash tests the name of the strip's file within the patch file.
    piano->setName("Grand/1");
    piano->setLongVolume(0x22000000);
    add(WsChannelType::Aux, patch)->setLongVolume(0x33000000);
    FileWrapper file;
    WsArchiverDelegate writing(&document, WsArchiverDelegate::PatchFile);
    WsSplitKeyedArchiver archiver(file);
    archiver.setDelegate(&writing);
    // Nodes are written inside an archive of this name. The reader below has to open the same
    // name, and both must close it when done.
    archiver.openArchiveNamed("nodes");
    WsAbstractNode::encodeNodesWithCoder({patch}, archiver);
    archiver.closeArchive();

    const auto uuid = piano->UUID();
    // The same file is read twice: first while the original channels are in the concert, then
    // after they were deleted. The patch from the first round stays, so its channels must not hold
    // the old UUID.
    for (const bool isHereStill : {true, false}) {
        if (!isHereStill)
            patch->deleteAllChannelsInteractively(false);
        WsUnarchiverDelegate reading(&document, WsUnarchiverDelegate::PatchFile);
        WsSplitKeyedUnarchiver unarchiver(file);
        unarchiver.setDelegate(&reading);
        unarchiver.openArchiveNamed("nodes");
        const auto node = WsAbstractNode::decodeNodesWithCoder(unarchiver).value(0);
        unarchiver.closeArchive();
        document.concert()->addPatch(node);
        ASSERT_EQ(node->countOfChannels(), 2);
        EXPECT_EQ(node->channels()[0]->longVolume(), 0x22000000);
        EXPECT_EQ(node->channels()[1]->longVolume(), 0x33000000);
        EXPECT_NE(node->channels()[0]->instID(), piano->instID());
        // While the piano exists its UUID is taken and the import gets a new one. Once it is gone,
        // the import keeps the UUID from the file.
        EXPECT_EQ(node->channels()[0]->UUID() == uuid, !isHereStill) << "aliases of other files look for it";
    }
}

TEST_F(ChannelArchives, aConcertWithoutItsProjectIsNotSaved)
{
    QString error;
    // No project was opened in this document, so there is no song data to save. The caller gets a
    // failure and a text to show instead of an empty file.
    WsDocument closed;
    EXPECT_FALSE(closed.pelionSongData(&error));
    EXPECT_FALSE(error.isEmpty());
    // Data that is not a project is refused, and the document must not be left with a half-opened
    // one.
    EXPECT_FALSE(closed.openPelionDocument("nonsense", {}));
    EXPECT_EQ(closed.pelionDocument(), nullptr);
}

}  // namespace
