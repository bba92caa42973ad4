// The sound of a strip as a file, and compared with what was saved.
#include <QFile>
#include <QMenu>
#include <random>

#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Mixer/Models/SettingFiles.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/Source/Mixer/Views/ChannelStripMenu.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/tests/Mixer/ConcertWithEffects.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/tests/SquareInstrument.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"
#include "platform/base/Notices.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/ContentsOf.h"
#include "platform/testing/Eventually.h"

namespace {

// Follows the sound of a channel strip as it is saved to a file, loaded into other channels,
// stepped through in a folder and compared with the last saved state of the concert. The fixture
// writes the files through spare channels and sums up a strip as one short text, so that title,
// gain and fader are checked together. load() ends the action, which makes a load one step of
// undo. The later tests check that the mappings from knobs to parameters go along: they move with
// their plug-in, vanish when it is replaced and return when it does.
class StripSettings : public ConcertWithEffects {
protected:
    using Channel = std::shared_ptr<WsAbstractChannel>;

    static QString pathOf(const QString& name)
    {
        const auto path = WsPreferences::userChannelSettingPath(name, WsChannelType::Audio);
        // Makes the folder but not the file, so a test can also ask for the path of a file that
        // does not exist.
        QDir().mkpath(QFileInfo(path).path());
        return path;
    }
    Channel addVoice() { return add(WsChannelType::Audio, patch); }
    // A file with a Gainer of so many dB.
    QString writeStrip(const QString& name, int dB)
    {
        // A new patch and channel for each file, so nothing that the test did to its own strips
        // gets into it. The fader is where a new channel has it, at 90.
        const auto spare = add(WsChannelType::Audio, addPatch("Spare"));
        setGain(*addGainer(spare, 0), dB);
        EXPECT_EQ(spare->saveChannelStripToFile(pathOf(name)), std::nullopt);
        // Otherwise making the file would be part of the same undo step as whatever the test does
        // next.
        endAction();
        return pathOf(name);
    }
    static bool load(const Channel& channel, const QString& path, bool restoresInputMonitoring = false)
    {
        const bool isLoaded =
            channel->loadChannelStripWithContentsOfFileRestoreInputMonitoring(path, restoresInputMonitoring);
        endAction();
        return isLoaded;
    }
    // "Warm -6 dB at 64": the title, the gain of the first Gainer, and the fader's position.
    static std::string soundOf(const Channel& channel)
    {
        const auto gainer = channel->currentPlugInForSlot(0);
        // The parameter is 96 at 0 dB, so a stored 90 reads as -6. The text brings its own space,
        // and nothing is left over when the slot is empty.
        const auto effect = gainer ? QString("%1 dB ").arg(gainer->longValueOfParam(gain) - 96) : QString();
        // The fader's position is in the top byte: 64 << 24 is shown as 64. A strip without a
        // title gives a text that begins with a space, such as " at 90".
        return QString("%1 %2at %3")
            .arg(channel->channelStripTitle(), effect)
            .arg(channel->longVolume() >> 24)
            .toStdString();
    }
};

TEST_F(StripSettings, areSavedAndLoadedIntoOtherChannels)
{
    const auto voice = addVoice();
    setGain(*addGainer(voice, 0), -6);
    voice->setLongVolume(64 << 24);
    // The value comes first and the slot second: slot 2 sends to output 5.
    voice->setSendOutputIndexForSlot(5, 2);
    voice->setSendVolumeForSlot(1, 2);
    const auto path = pathOf("Warm 2.5");
    ASSERT_EQ(voice->saveChannelStripToFile(path), std::nullopt);
    // Saving also gives the strip the name of the file as its title.
    EXPECT_EQ(soundOf(voice), "Warm 2.5 -6 dB at 64");

    const auto other = add(WsChannelType::Audio, addPatch("Other"));
    // An output and a mute that differ from the saved strip, to show that a load leaves both
    // alone.
    other->setOutputIndexIsBus(1, false);
    other->setMuted(true);
    // Closes this step, so that undoing the load later does not take the output and the mute back
    // as well.
    endAction();
    int numAnnounced = 0;
    const auto observation = other->observe("isChannelStripDirty", [&](const auto&) { ++numAnnounced; });
    ASSERT_TRUE(load(other, path));
    EXPECT_EQ(soundOf(other), "Warm 2.5 -6 dB at 64");
    EXPECT_EQ(other->name(), "Warm 2.5");
    EXPECT_EQ(other->channelStripPath(), path);
    EXPECT_EQ(other->sendOutputIndexForSlot(2), 5);
    EXPECT_EQ(other->getOutputIndex()->index, 1) << "the routing is the channel's";
    EXPECT_TRUE(other->isMuted());
    EXPECT_GT(numAnnounced, 0);

    // Marks this state as the saved one; undoing the pan has to lead back to exactly here.
    document.updateChangeCount(Document::ChangeKind::Cleared);
    // The pan is not part of the compared text, but moving it turns the title into "Manual".
    other->setIntPan(3);
    endAction();
    EXPECT_EQ(soundOf(other), "Manual -6 dB at 64");
    undo.undo();
    EXPECT_EQ(soundOf(other), "Warm 2.5 -6 dB at 64");
    EXPECT_FALSE(document.isDirty());
    // This takes back the load itself, with the title, the name, the fader and the sends.
    undo.undo();
    EXPECT_EQ(soundOf(other), " at 90");
    EXPECT_EQ(other->name(), "Audio 2");
    EXPECT_EQ(other->sendOutputIndexForSlot(2), -1);
    undo.redo();
    EXPECT_EQ(soundOf(other), "Warm 2.5 -6 dB at 64");

    ASSERT_TRUE(other->resetChannelStrip());
    endAction();
    EXPECT_EQ(soundOf(other), " at 90");
    undo.undo();
    EXPECT_EQ(soundOf(other), "Warm 2.5 -6 dB at 64");
    EXPECT_TRUE(mixer()->debugAuditSignalFlow());
}

TEST_F(StripSettings, becomeManualWhenAControllerMovesTheStrip)
{
    const auto voice = addVoice();
    const auto path = writeStrip("Warm", -6);
    // Loads the file anew each time, so every case begins with the title "Warm" and the fader at
    // 90.
    const auto titleAfter = [&](int controller, int value) {
        load(voice, path);
        // 0xB0 is the status byte of a MIDI control change on the first channel.
        send(voice->instID(), 0xB0, controller, value);
        play(0.1);
        return voice->channelStripTitle();
    };
    EXPECT_EQ(titleAfter(midi::Volume, 50), "Manual");
    // The controller sends the position that the fader already has, so nothing has been moved.
    EXPECT_EQ(titleAfter(midi::Volume, 90), "Warm") << "where it was";
    EXPECT_EQ(titleAfter(midi::Expression, 50), "Warm") << "a pedal belongs to playing";
    EXPECT_EQ(voice->expression(), 50) << "and stays where the foot has it";
}

TEST_F(StripSettings, keepTheirTitleWhenSamplesArriveAfterSaving)
{
    const auto piano = addSampler(patch);
    const auto sampler = piano->currentPlugInForSlot(0);
    // The document hears of a sampler's new instrument in this way.
    int numAnnounced = 0;
    const notices::Listener listener([&](const Notice& notice) {
        // The increment sits in the condition just to count. Its result is at least 1, so the
        // sampler is told each time.
        if (notice.name == OVTInstrumentChangedNotification && ++numAnnounced)
            sampler->OVTInstrumentChanged();
    });
    ASSERT_TRUE(piano->loadSettingFromFileForSlot(QString::fromStdString(writeSquareInstrument(folder.path())), 0));
    // Without this, the document would be dirty from loading the instrument, and the check after
    // saving would prove nothing.
    document.updateChangeCount(WsDocument::ChangeKind::Cleared);
    ASSERT_EQ(piano->saveChannelStripToFile(pathOf("Warm")), std::nullopt);
    EXPECT_TRUE(document.isDirty()) << "the concert is to remember the title";
    ASSERT_EQ(numAnnounced, 0) << "the samples are on their way";
    // The samples arrive while the engine runs. Their arrival belongs to the sound that was saved,
    // so the title has to survive it.
    while (numAnnounced == 0)
        play(0.05);
    EXPECT_EQ(piano->channelStripTitle(), "Warm");
    // Goes straight to the engine, past the channel, so the strip can learn of it only through the
    // second announcement.
    PnStripSetParam(document.pelionDocument(), piano->instID(), 0, 1, 0);
    EXPECT_EQ(numAnnounced, 2);
    EXPECT_EQ(piano->channelStripTitle(), "Manual") << "another instrument";
}

TEST_F(StripSettings, areOfferedOnlyToStripsThatCanTakeThem)
{
    // All three files go into the folder for instruments, whatever kind of strip they come from.
    // What is offered therefore has to depend on their contents.
    const auto pathInFolder = [](const QString& name) {
        const auto path = WsPreferences::userChannelSettingPath(name, WsChannelType::Instrument);
        QDir().mkpath(QFileInfo(path).path());
        return path;
    };
    const auto inside = pathInFolder("Inside"), outside = pathInFolder("Outside"), damaged = pathInFolder("Damaged");
    const auto piano = addSampler(patch);
    const auto synthesizer = add(WsChannelType::ExternalInstrument, patch);
    ASSERT_EQ(piano->saveChannelStripToFile(inside), std::nullopt);
    ASSERT_EQ(synthesizer->saveChannelStripToFile(outside), std::nullopt);
    QFile file(damaged);
    // Three bytes are no complete setting.
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write("cst") == 3);
    file.close();
    const auto offered = [](const Channel& channel) {
        const auto menu = newChannelStripMenu(channel, {});
        QStringList titles;
        for (const auto* item : menu->actions())
            titles.append(item->text());
        return std::tuple(titles.contains("Inside"), titles.contains("Outside"), titles.contains("Damaged"));
    };
    // The damaged file is offered to both strips, and the problem is told on choosing it. A sound
    // file of the other kind is left out.
    EXPECT_EQ(offered(piano), std::tuple(true, false, true));
    EXPECT_EQ(offered(synthesizer), std::tuple(false, true, true)) << "who chooses that is told what is wrong";
    EXPECT_TRUE(load(piano, inside) && load(synthesizer, outside));
    // Loading refuses the same files that the menu leaves out.
    EXPECT_FALSE(load(piano, outside) || load(synthesizer, inside));
    EXPECT_TRUE(channelStripFileProblem(outside, piano->type()).contains("Ext. Inst"));
    EXPECT_TRUE(channelStripFileProblem(damaged, piano->type()).contains("damaged"));
    // An empty text means that the file can be loaded.
    EXPECT_EQ(channelStripFileProblem(inside, piano->type()), "");
}

TEST_F(StripSettings, areOfferedOnceThoughTheirFolderHasLinksToItself)
{
    const auto folder = QFileInfo(pathOf("Warm")).path() + "/Choir";
    ASSERT_TRUE(QDir().mkpath(folder));
    ASSERT_EQ(addVoice()->saveChannelStripToFile(folder + "/Warm.cst"), std::nullopt);
    // Each link leads back to the folder it is in. Following them would list ten folders, then a
    // hundred, then a thousand.
    for (int i = 0; i < 10; ++i)
        ASSERT_TRUE(QFile::link(folder, folder + QString("/Link %1").arg(i)));
    // These two lead out of the settings folder and into the whole disk.
    ASSERT_TRUE(QFile::link("/", folder + "/Disk") && QFile::link("/usr", folder + "/System"));
    const auto menu = newChannelStripMenu(addVoice(), {});
    const auto items = menu->actions();
    const auto choir = std::ranges::find(items, "Choir", &QAction::text);
    ASSERT_TRUE(choir != items.end() && (*choir)->menu());
    // No link may show up as a submenu, neither those to the folder itself nor those that lead out
    // of it.
    for (const auto* item : (*choir)->menu()->actions())
        EXPECT_FALSE(item->menu()) << qUtf8Printable(item->text());
    EXPECT_EQ((*choir)->menu()->actions().last()->text(), "Warm");
}

TEST_F(StripSettings, ofAnySizeAreOfferedAtOnce)
{
    const auto path = WsPreferences::userChannelSettingPath("Large", WsChannelType::Instrument);
    QDir().mkpath(QFileInfo(path).path());
    ASSERT_EQ(add(WsChannelType::ExternalInstrument, patch)->saveChannelStripToFile(path), std::nullopt);
    // One byte above the limit. Whether it suits a type of channel still has to be told, though
    // the file as a whole is too large to load.
    ASSERT_TRUE(QFile::resize(path, largest::setting + 1)) << "more than can be loaded";
    EXPECT_FALSE(channelStripFileFits(path, WsChannelType::Instrument));
    EXPECT_TRUE(channelStripFileFits(path, WsChannelType::ExternalInstrument));
}

TEST_F(StripSettings, thatCannotBeReadLeaveTheStripAlone)
{
    const auto voice = addVoice();
    load(voice, writeStrip("Warm", -6));
    // The strip's complete data, so that a refused load can be checked to have changed nothing at
    // all.
    const auto before = PnStripGetData(document.pelionDocument(), voice->instID());
    QFile file(pathOf("Warm"));
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    const auto whole = file.readAll();

    // These files are intact but come from other kinds of channels. pathOf() puts them among the
    // audio settings all the same.
    const auto piano = addSampler(patch);
    ASSERT_EQ(piano->saveChannelStripToFile(pathOf("Piano")), std::nullopt);
    const auto aux = add(WsChannelType::Aux, patch);
    ASSERT_EQ(aux->saveChannelStripToFile(pathOf("Aux")), std::nullopt);
    LogCapture log;
    // A missing file, a folder, two files of the wrong kind and no path at all: each is refused
    // with the same line in the log.
    for (const auto& path :
        {pathOf("None"), QFileInfo(pathOf("Warm")).path(), pathOf("Piano"), pathOf("Aux"), QString()}) {
        EXPECT_FALSE(load(voice, path)) << qUtf8Printable(path);
        EXPECT_EQ(log.take(), "Channel strip loading failed!\n");
    }
    // The fixed seed gives the same 300 damaged files in every run, so a failure can be repeated.
    std::mt19937 random(1);
    for (int i = 0; i < 300; ++i) {
        auto damaged = whole;
        for (int flips = 0; flips < 3; ++flips)
            damaged[qsizetype(random() % size_t(damaged.size()))] ^= char(1 << random() % 8);
        // Every second file is cut short as well, possibly down to nothing.
        if (i % 2)
            damaged.truncate(qsizetype(random() % size_t(damaged.size())));
        // A few flipped bits can still leave a file that loads. A refused one must leave the strip
        // as it was, byte for byte. After an accepted one the good file is loaded again, including
        // its input monitoring, so that the next round starts from the same data.
        if (!voice->setChannelStripFromDataWithNameCategoryPathInteractively(damaged, "Damaged", {}, {}, true))
            ASSERT_EQ(PnStripGetData(document.pelionDocument(), voice->instID()), before);
        else
            load(voice, pathOf("Warm"), true);
    }
    // No folder can be made under /proc, so the save fails. The strip has to go on naming the file
    // it came from.
    EXPECT_TRUE(voice->saveChannelStripToFile("/proc/none/Warm.cst").has_value());
    EXPECT_EQ(voice->channelStripPath(), pathOf("Warm"));
}

TEST_F(StripSettings, areSteppedThroughInTheirFolder)
{
    const auto voice = addVoice();
    writeStrip("A", -1);
    writeStrip("C", -3);
    QFile damaged(pathOf("B"));
    // Opened for writing and never filled, B stays an empty file between A and C, and stepping has
    // to pass over it.
    ASSERT_TRUE(damaged.open(QFile::WriteOnly));
    const auto step = [&](bool isForward) {
        isForward ? voice->channelStripNextAction(nullptr) : voice->channelStripPreviousAction(nullptr);
        endAction();
        return soundOf(voice);
    };
    // A strip without a setting begins with the first file. After the last one it goes on with the
    // first, and backwards from the first to the last.
    EXPECT_EQ(step(true), "A -1 dB at 90");
    EXPECT_EQ(step(true), "C -3 dB at 90");
    EXPECT_EQ(step(true), "A -1 dB at 90");
    EXPECT_EQ(step(false), "C -3 dB at 90");
    // Each step through the folder is one step of undo, so this returns to the A before the last
    // C.
    undo.undo();
    EXPECT_EQ(soundOf(voice), "A -1 dB at 90");
}

// In a shared folder, somebody else can put any number of files that take no room on the disk.
TEST_F(StripSettings, areSteppedThroughWithoutReadingLargeFilesThatAreNone)
{
    const auto voice = addVoice();
    writeStrip("A", -1);
    writeStrip("C", -3);
    const auto addLargeFiles = [&](const QByteArray& start) {
        for (int i = 0; i < 60; ++i) {
            QFile file(pathOf("B" + QString::number(i)));
            ASSERT_TRUE(file.open(QFile::WriteOnly));
            file.write(start);
            // Exactly the largest size that may still be loaded, so the size alone does not rule
            // these files out. The unwritten rest reads as zeros.
            ASSERT_TRUE(file.resize(largest::setting));
        }
    };
    const auto step = [&] {
        voice->channelStripNextAction(nullptr);
        endAction();
        return soundOf(voice);
    };
    // Without a start, the files hold nothing but zeros, and stepping has to get past all sixty of
    // them between A and C.
    addLargeFiles({});
    EXPECT_EQ(step(), "A -1 dB at 90");
    EXPECT_EQ(step(), "C -3 dB at 90");
    EXPECT_EQ(step(), "A -1 dB at 90");
    // Now the files begin like a real setting, so their start does not give them away. Stepping
    // ends without a result, and the strip keeps A.
    addLargeFiles(QByteArray::fromStdString(contentsOf(pathOf("A").toStdString())));
    EXPECT_EQ(step(), "A -1 dB at 90") << "gives up";
}

TEST_F(StripSettings, areOfferedAndNamedAlsoIfTheirNameBeginsWithANumberSign)
{
    const auto voice = addVoice();
    const auto path = writeStrip("#1 Warm", -6);
    // In a URL a number sign begins the fragment, so a path that was taken for one would end
    // before the name.
    EXPECT_EQ(channelStripFilesIn({QFileInfo(path).path()}), QStringList(path));
    EXPECT_TRUE(load(voice, path));
    EXPECT_EQ(soundOf(voice), "#1 Warm -6 dB at 90");
}

TEST_F(StripSettings, areSteppedThroughInTheOrderOfTheMenu)
{
    const auto piano = addSampler(patch);
    const auto own = WsPreferences::userChannelSettingPath("Old One", WsChannelType::Instrument);
    QDir().mkpath(QFileInfo(own).path());
    ASSERT_EQ(piano->saveChannelStripToFile(own), std::nullopt);
    const auto menu = newChannelStripMenu(piano, {});
    // The settings are the last items of the menu. The one saved here is sorted in among the five
    // that were there already.
    QStringList listed;
    for (const auto* item : menu->actions().last(6))
        listed.append(item->text());
    EXPECT_EQ(listed, QStringList({"Drum Kit", "Electric Piano", "Finger Bass", "Old One", "Organ", "Warm Pad"}));

    // A strip without a setting of its own, so stepping begins at the top of the list.
    const auto strings = addSampler(addPatch("Strings"));
    // The list is gone through twice, which also covers the way from the last entry back to the
    // first.
    for (const auto& name : listed + listed) {
        strings->channelStripNextAction(nullptr);
        EXPECT_EQ(strings->channelStripTitle(), name);
    }
}

TEST_F(StripSettings, nameTheStripUntilItGetsAnotherInstrument)
{
    const auto piano = addSampler(patch);
    const auto own = WsPreferences::userChannelSettingPath("Sunday", WsChannelType::Instrument);
    QDir().mkpath(QFileInfo(own).path());
    ASSERT_EQ(piano->saveChannelStripToFile(own), std::nullopt);
    ASSERT_TRUE(load(piano, own));
    ASSERT_EQ(piano->name(), "Sunday");
    addGainer(piano, 1);
    endAction();
    EXPECT_EQ(piano->name(), "Sunday") << "an effect changes no name";
    // Takes the effect away again, so that "Sunday" is the starting point of the loop below.
    undo.undo();

    const auto square = QString::fromStdString(writeSquareInstrument(folder.path()));
    for (const bool isLoaded : {false, true}) {  // the first time, it arrives later
        ASSERT_TRUE(piano->loadSettingFromFileForSlot(square, 0));
        endAction();
        // The second function runs between the attempts: the engine has to play for the samples to
        // arrive.
        EXPECT_TRUE(eventually([&] { return piano->currentPlugInForSlot(0)->settingName() == "Square.ovt"; },
            [&] { play(0.05); }));
        if (!isLoaded)
            piano->currentPlugInForSlot(0)->OVTInstrumentChanged();  // as the document does
        EXPECT_EQ(piano->name(), "Square");
        // The name that came with the instrument belongs to the same step, so one undo takes back
        // both.
        undo.undo();
        EXPECT_EQ(piano->name(), "Sunday");
        undo.redo();
        EXPECT_EQ(piano->name(), "Square");
        // Leaves "Sunday" again for the second round, in which the samples are in memory already.
        undo.undo();
    }
    // An index of -1 empties the slot. Without an instrument the strip falls back to its numbered
    // name.
    ASSERT_TRUE(piano->setCurrentPlugInIndexForSlot(-1, 0));
    endAction();
    EXPECT_EQ(piano->name(), "Inst 1");
    undo.undo();
    EXPECT_EQ(piano->name(), "Sunday");

    // A name given by hand stays, even when another instrument is loaded.
    piano->setName("Left Hand");
    endAction();
    ASSERT_TRUE(piano->loadSettingFromFileForSlot(square, 0));
    EXPECT_EQ(piano->name(), "Left Hand");
}

TEST_F(StripSettings, openAMicrophoneOnlyWhenAskedTo)
{
    const auto voice = addVoice();
    voice->setInputIndexIsBus(0, false);
    // Written from a spare channel, whose input is not bypassed.
    const auto open = writeStrip("Open", 0);
    voice->setBypassingInput(true);
    // Without the last argument, the channel's own bypass stays, whatever the file says.
    ASSERT_TRUE(load(voice, open));
    EXPECT_TRUE(voice->isBypassingInput());
    ASSERT_EQ(voice->saveChannelStripToFile(pathOf("Closed")), std::nullopt);
    // When asked to restore it, the load takes the bypass from the file, in either direction.
    ASSERT_TRUE(load(voice, open, true));
    EXPECT_FALSE(voice->isBypassingInput());
    ASSERT_TRUE(load(voice, pathOf("Closed"), true));
    EXPECT_TRUE(voice->isBypassingInput());

    // The program itself mutes the inputs of inactive patches; this must not change the strip's setting.
    voice->setBypassingInput(false);
    // With another patch selected, this strip becomes inactive while its own setting says that the
    // input is open.
    select(addPatch("Next"));
    document.mixerModelController()->updateActiveChannels();
    ASSERT_FALSE(voice->isActive());
    ASSERT_EQ(voice->saveChannelStripToFile(pathOf("Closed")), std::nullopt);
    // Set to the opposite first, so that the result can come only from the file.
    voice->setBypassingInput(true);
    ASSERT_TRUE(load(voice, pathOf("Closed"), true));
    EXPECT_FALSE(voice->isBypassingInput());

    // Nor is what the tuner mutes: neither saved settings nor undo have it.
    voice->setBypassingInput(true, WsAbstractChannel::InputBypass::Tuner);
    ASSERT_EQ(voice->saveChannelStripToFile(pathOf("Tuned")), std::nullopt);
    // The reset puts a state on the undo stack while the tuner mutes the input. The undo below
    // must not bring that mute back once the tuner is off.
    EXPECT_TRUE(voice->resetChannelStrip());
    endAction();
    voice->setBypassingInput(false, WsAbstractChannel::InputBypass::Tuner);
    undo.undo();
    EXPECT_FALSE(voice->isBypassingInput());
    ASSERT_TRUE(load(voice, pathOf("Tuned"), true));
    EXPECT_FALSE(voice->isBypassingInput());
}

TEST_F(StripSettings, areComparedWithWhatWasSaved)
{
    const auto voice = addVoice();
    // The same strip in a second patch, to check that both share the state of the comparison.
    const auto alias = WsChannelAlias::aliasOfChannel(voice);
    addPatch("Other")->addChannelInteractively(alias, false);
    setGain(*addGainer(voice, 0), -6);
    EXPECT_FALSE(voice->compareEnabled()) << "there is nothing saved yet";
    // The state at this moment is what later comparisons go back to. Nothing differs from it yet,
    // so comparing stays disabled.
    mixer()->concertWasSaved();
    EXPECT_FALSE(voice->compareEnabled());
    endAction();

    const auto gainer = voice->currentPlugInForSlot(0);
    setGain(*gainer, -20);
    voice->plugInParameterDidChange(0);
    voice->setLongVolume(50 << 24);
    endAction();
    // Lets the check further down show that comparing by itself does not make the document dirty.
    document.updateChangeCount(Document::ChangeKind::Cleared);
    EXPECT_TRUE(voice->compareEnabled());
    // The second call reaches the same strip through its alias. Comparing is on by then and must
    // not be switched a second time.
    for (const auto& channel : {voice, std::shared_ptr<WsAbstractChannel>(alias)})
        channel->setCompareActive(true);
    endAction();
    EXPECT_EQ(soundOf(voice), " -6 dB at 90");
    EXPECT_TRUE(voice->compareActive() && alias->compareActive());
    // The plug-in object is the same one, so it was given other values instead of being made anew.
    EXPECT_EQ(voice->currentPlugInForSlot(0), gainer) << "it plays on";
    EXPECT_FALSE(document.isDirty());

    // What is saved meanwhile is the edited sound.
    const auto project = PnDocumentCreate();
    // The data is opened as a second document to see what a save would contain: the fader at 50,
    // although 90 is heard.
    ASSERT_EQ(PnDocumentOpen(PnDocumentGetData(document.pelionDocument()), "", project), 0);
    EXPECT_EQ(PnStripGetParam(project, voice->instID(), -1, kPnVolume), 50 << 24);
    PnDocumentDelete(project);

    // Switched on through both channels, but one call through the alias ends it for both.
    alias->setCompareActive(false);
    endAction();
    EXPECT_EQ(soundOf(voice), " -20 dB at 50");
    // Comparing leaves no step of its own, so the last one is still the change of the volume.
    EXPECT_EQ(undo.undoActionName(), "Change Volume");

    voice->setCompareActive(true);
    const auto isShownAsActive = [&] { return document.corvinaEngine()->corvinaConfiguration().resetCompareActive(); };
    EXPECT_TRUE(eventually(isShownAsActive));
    // An edit ends the comparison first and is then applied to the edited sound, not to the one
    // that was heard.
    voice->setIntPan(5);
    endAction();
    EXPECT_EQ(soundOf(voice), " -20 dB at 50") << "an edit goes on from the edited sound";
    EXPECT_TRUE(eventually([&] { return !isShownAsActive(); }));
    undo.undo();
    voice->setCompareActive(true);
    // Takes back the volume change in the edited sound: the fader returns from 50 to 90 while the
    // gain stays at -20.
    undo.undo();
    EXPECT_EQ(soundOf(voice), " -20 dB at 90") << "undo goes on from there, too";
    undo.redo();
    EXPECT_EQ(soundOf(voice), " -20 dB at 50");
}

TEST_F(StripSettings, haveWhatWasMovedWhileTheyWereCompared)
{
    const auto voice = addVoice();
    const auto gainer = addGainer(voice, 0);
    setGain(*gainer, -6);
    mixer()->concertWasSaved();
    // Sends events to the engine as a controller would. The slot is -1 for the strip itself, and 0
    // for the Gainer.
    const auto send = [&](const CEv& event, int slot = -1) {
        PnSendCorvinaEvent(document.pelionDocument(), voice->instID(), event, slot);
    };
    const auto controller = [](int number, int value) {
        return eventFromMessage(midi::ControlChange, uint8_t(number), uint8_t(value));
    };
    // The saved sound is -6 dB at 90, the edited one -20 dB at 50. What is moved while comparing
    // is heard at once and is kept in the edited sound; what was not touched returns to its edited
    // value. A value of 87 is 87 - 96 = -9 dB. Moving something to the value it already has in the
    // saved sound counts too: the edited fader then stands at 90, not at 50.
    const struct {
        const char* name;
        std::function<void()> move;
        const char* heard;
        const char* edited;
    } cases[] = {
        {"nothing", [] {}, " -6 dB at 90", " -20 dB at 50"},
        {"fader", [&] { send(controller(midi::Volume, 70)); }, " -6 dB at 70", " -20 dB at 70"},
        {"knob", [&] { send({.status = midi::SetParameter, .data1 = gain, .value = 87}, 0); }, " -9 dB at 90",
            " -9 dB at 50"},
        {"fader, to what is heard", [&] { send(controller(midi::Volume, 90)); }, " -6 dB at 90", " -20 dB at 90"},
        {"knob, to what is heard", [&] { send({.status = midi::SetParameter, .data1 = gain, .value = 90}, 0); },
            " -6 dB at 90", " -6 dB at 50"},
        {"pedal", [&] { send(controller(midi::Expression, 40)); }, " -6 dB at 90", " -20 dB at 50"},
    };
    // Each case runs twice, as comparing can be ended by switching it off or through the mixer,
    // and both have to keep the moved value.
    for (const auto& one : cases) {
        for (const bool isSaved : {false, true}) {
            SCOPED_TRACE(one.name);
            setGain(*gainer, -20);
            voice->setLongVolume(50 << 24);
            voice->setCompareActive(true);
            one.move();
            // The events take effect only while the engine runs.
            play(0.1);
            EXPECT_TRUE(voice->compareActive()) << "the sound does not jump under the hand";
            EXPECT_EQ(soundOf(voice), one.heard);
            isSaved ? mixer()->endComparing() : voice->setCompareActive(false);
            EXPECT_EQ(soundOf(voice), one.edited);
        }
    }
}

TEST_F(StripSettings, areSavedAsTheyAreHeard)
{
    const auto voice = addVoice();
    load(voice, writeStrip("Warm", -6));
    voice->setLongVolume(50 << 24);
    voice->setCompareActive(true);
    // The file gets the fader at 90 that is heard, not the 50 of the edit.
    ASSERT_EQ(voice->saveChannelStripToFile(pathOf("Old")), std::nullopt);
    voice->setCompareActive(false);
    // Saving while comparing must not give the edited sound the title of the new file, so this is
    // still "Manual".
    EXPECT_EQ(soundOf(voice), "Manual -6 dB at 50");
    load(voice, pathOf("Old"));
    EXPECT_EQ(soundOf(voice), "Old -6 dB at 90");
}

TEST_F(StripSettings, areComparedWithTheLevelThatReturnsWithThePatch)
{
    const auto voice = addVoice();
    const auto saved = voice->longVolume();
    // Sets the volume in the engine directly, so that it is not taken for an edit of the strip.
    const auto play = [&](int32_t volume) {
        PnStripSetParam(document.pelionDocument(), voice->instID(), -1, kPnVolume, volume);
    };
    voice->setIntPan(10);
    play(30 << 24);
    // Tells the engine that 30 is only for now, and which level comes back. That level has to go
    // into the saved state, not the 30.
    PnStripReturnLater(document.pelionDocument(), voice->instID(), kPnVolume, saved);
    mixer()->concertWasSaved();  // while another patch is played
    play(saved);

    voice->setIntPan(20);
    voice->setCompareActive(true);
    // The saved sound has the pan of 10 and the level that was due to return.
    EXPECT_EQ(std::pair(voice->longVolume(), voice->intPan()), std::pair(saved, 10));
    voice->setCompareActive(false);
    EXPECT_EQ(std::pair(voice->longVolume(), voice->intPan()), std::pair(saved, 20));

    voice->setCompareActive(true);
    play(30 << 24);
    PnStripReturnLater(document.pelionDocument(), voice->instID(), kPnVolume, saved);
    // The 30 that is playing is not something the user moved, so the edited sound gets back its
    // own level.
    voice->setCompareActive(false);  // as when the concert is saved while another patch is played
    EXPECT_EQ(voice->longVolume(), saved);
}

TEST_F(StripSettings, areComparedWithoutLoadingASampleAgain)
{
    const auto piano = addSampler(patch);
    const auto sampler = piano->currentPlugInForSlot(0);
    const auto choose = [&](const char* name) {
        // Each name is a folder with the same instrument in it, so only the path tells the two
        // apart.
        const auto path = QString::fromStdString(writeSquareInstrument(folder.path() / name));
        EXPECT_TRUE(piano->loadSettingFromFileForSlot(path, 0));
        EXPECT_TRUE(eventually([&] { return sampler->fullSettingPath() == path; }, [&] { play(0.05); }));
        return path;
    };
    const auto saved = choose("Saved");
    mixer()->concertWasSaved();
    const auto edited = choose("Edited");
    play(0.5);  // long enough for an unused strip to be put to sleep
    for (const bool isSaved : {true, false, true, false}) {
        piano->setCompareActive(isSaved);
        EXPECT_EQ(sampler->fullSettingPath(), isSaved ? saved : edited);
        // Asked right after the switch, before anything is played: the engine has to have the
        // other file at once.
        EXPECT_EQ(PnPlugInUsedFiles(document.pelionDocument(), piano->instID(), 0).at(0),
            (isSaved ? saved : edited).toStdString());
        // Nothing may wait to be loaded, which means that the samples of both sounds stayed in
        // memory.
        EXPECT_EQ(PnRuntime::shared().instruments.progress().numWaiting, 0U);
        play(0.2);
    }
}

TEST_F(StripSettings, takeTheMappedValueAlong)
{
    // Else the knob would bring the old volume back with the patch.
    const auto voice = addVoice();
    patch->setMappingAtIndexForPluginIdentity(
        WsBaseplateParameterMapping::mappingWithChannelParameterIndex(voice, kPnVolume), 0, "Knob");
    const auto other = add(WsChannelType::Audio, addPatch("Other"));
    other->setLongVolume(40 << 24);
    ASSERT_EQ(other->saveChannelStripToFile(pathOf("Soft")), std::nullopt);
    ASSERT_TRUE(load(voice, pathOf("Soft")));
    // The knob remembers a value for its parameter, and that has to become the loaded 40.
    EXPECT_EQ(patch->mappingForPluginIdentityAtIndex("Knob", 0)->parameterMapping()->savedValue(), 40 << 24);
}

TEST_F(StripSettings, removeMappingsToPlugInsThatTheyReplace)
{
    // The same parameter of another plug-in would move something else.
    const auto voice = addVoice();
    addGainer(voice, 0);
    patch->setMappingAtIndexForPluginIdentity(
        WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(voice, 0, gain), 0, "Knob");
    endAction();
    const auto isMapped = [&] { return patch->mappingForPluginIdentityAtIndex("Knob", 0) != nullptr; };
    const auto other = add(WsChannelType::Audio, addPatch("Other"));
    // The other strip has a different plug-in in the slot where this one has its Gainer.
    ASSERT_TRUE(other->setCurrentPlugInIndexForSlot(plugIn("_IO_"), 0));
    ASSERT_EQ(other->saveChannelStripToFile(pathOf("Other")), std::nullopt);
    endAction();

    // The file has a Gainer in slot 0 as well, so the knob goes on moving the gain.
    ASSERT_TRUE(load(voice, writeStrip("Loud", 6)));
    EXPECT_TRUE(isMapped()) << "the same plug-in";
    ASSERT_TRUE(load(voice, pathOf("Other")));
    EXPECT_FALSE(isMapped());
    // Done twice, because the mapping has to survive being taken away and given back repeatedly.
    // Sound and mapping belong to one step.
    for (int i = 0; i < 2; ++i) {
        document.undoManager()->undo();
        EXPECT_TRUE(isMapped());
        EXPECT_EQ(soundOf(voice), "Loud 6 dB at 90");
        document.undoManager()->redo();
        EXPECT_FALSE(isMapped());
    }
}

TEST_F(StripSettings, giveBackTheMappingsOfAPlugInThatComesBack)
{
    const auto voice = addVoice();
    addGainer(voice, 0);
    // Ends the action each time, so that a mapping is a step of its own and is not undone together
    // with a load.
    const auto map = [&](const char* knob, const std::shared_ptr<WsMapping>& mapping, int index = 0) {
        patch->setMappingAtIndexForPluginIdentity(mapping, index, knob);
        endAction();
    };
    const auto ofPlugIn = [&](int parameter) {
        return WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(voice, 0, parameter);
    };
    const auto pan = WsBaseplateParameterMapping::mappingWithChannelParameterIndex(voice, kPnPan);
    // What the knobs do, such as "1, 10 | 1 | -".
    const auto knobs = [&] {
        // Mappings of one knob are joined by a plus, the knobs by spaces, and a knob without any
        // is a dash. "pan - -" means that only the first knob still does something.
        QStringList texts;
        for (const auto* knob : {"Both", "Alone", "Changed"}) {
            QStringList numbers;
            for (const auto& mapping : patch->parameterMappingsForPluginIdentity(knob))
                numbers.append(
                    mapping->kind() == WsMapping::Kind::Baseplate ? "pan" : QString::number(mapping->index()));
            texts.append(numbers.isEmpty() ? "-" : numbers.join("+"));
        }
        return texts.join(' ').toStdString();
    };
    const auto other = add(WsChannelType::Audio, addPatch("Other"));
    ASSERT_TRUE(other->setCurrentPlugInIndexForSlot(plugIn("_IO_"), 0));
    ASSERT_EQ(other->saveChannelStripToFile(pathOf("Other")), std::nullopt);
    const auto loud = writeStrip("Loud", 6), soft = writeStrip("Soft", -6);
    map("Both", ofPlugIn(gain));
    map("Both", pan, 1);
    map("Alone", ofPlugIn(gain));
    map("Changed", ofPlugIn(gain));
    const auto number = std::to_string(gain), all = number + "+pan " + number + " " + number;
    ASSERT_EQ(knobs(), all);
    const auto chorus = addPatch("Chorus");
    const auto alias = WsChannelAlias::aliasOfChannel(voice);
    // The alias puts the same strip into a second patch, whose knobs have mappings of their own.
    chorus->addChannelInteractively(alias, false);
    chorus->setMappingAtIndexForPluginIdentity(
        WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(alias, 0, gain), 0, "Alone");
    endAction();
    const auto isMappedInChorus = [&] { return chorus->mappingForPluginIdentityAtIndex("Alone", 0) != nullptr; };

    // The Gainer goes, and with it its mappings in both patches. The pan belongs to the strip
    // itself and stays.
    ASSERT_TRUE(load(voice, pathOf("Other")));
    EXPECT_EQ(knobs(), "pan - -");
    EXPECT_FALSE(isMappedInChorus());
    map("Alone", ofPlugIn(2));  // of the other plug-in
    // Loaded through the alias this time. The Gainer is back and so are its mappings in both
    // patches, while the mapping to parameter 2 leaves with the other plug-in.
    ASSERT_TRUE(load(alias, loud));
    EXPECT_EQ(knobs(), all);
    EXPECT_TRUE(isMappedInChorus());
    // It works for the other plug-in too: its parameter 2 returns to the knob "Alone".
    ASSERT_TRUE(load(voice, pathOf("Other")));
    EXPECT_EQ(knobs(), "pan 2 -");
    // This knob gets a new task while the Gainer is away, and keeps it when the Gainer returns.
    map("Changed", pan);
    ASSERT_TRUE(load(voice, soft));
    const auto last = number + "+pan " + number + " pan";
    EXPECT_EQ(knobs(), last);
    for (int i = 0; i < 2; ++i) {
        undo.undo();
        EXPECT_EQ(knobs(), "pan 2 pan");
        undo.redo();
        EXPECT_EQ(knobs(), last);
    }
    // Undo has brought back the other plug-in. What was remembered for the Gainer has to be
    // available again for a new load, not just for redo.
    undo.undo();
    ASSERT_TRUE(load(voice, loud));
    EXPECT_EQ(knobs(), last) << "also after undo";
    EXPECT_EQ(soundOf(voice), "Loud 6 dB at 90");
}

TEST_F(StripSettings, moveTheMappingsOfPlugInsToTheirNewSlots)
{
    const auto voice = addVoice();
    addGainer(voice, 0);
    ASSERT_TRUE(voice->setCurrentPlugInIndexForSlot(plugIn("_IO_"), 1));
    // The slot also serves as the index within the knob, so the first mapping belongs to the
    // Gainer and the second to the other plug-in.
    for (const int slot : {0, 1})
        patch->setMappingAtIndexForPluginIdentity(
            WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(voice, slot, gain), slot, "Knob");
    endAction();
    const auto where = [&] {
        QStringList texts;
        for (const auto& mapping : patch->parameterMappingsForPluginIdentity("Knob"))
            texts.append(QString::number(mapping->parameterMapping()->slot()));
        return texts.join('+').toStdString();
    };
    const auto other = add(WsChannelType::Audio, addPatch("Other"));
    ASSERT_EQ(other->saveChannelStripToFile(pathOf("Without")), std::nullopt);
    // Here the Gainer is in slot 2 and the other plug-in in slot 0.
    addGainer(other, 2);
    ASSERT_TRUE(other->setCurrentPlugInIndexForSlot(plugIn("_IO_"), 0));
    ASSERT_EQ(other->saveChannelStripToFile(pathOf("Other")), std::nullopt);
    endAction();

    ASSERT_TRUE(load(voice, pathOf("Other")));
    // The mappings keep their order in the knob, but each follows its plug-in: the Gainer's from 0
    // to 2, the other one from 1 to 0.
    EXPECT_EQ(where(), "2+0");
    undo.undo();
    EXPECT_EQ(where(), "0+1");
    undo.redo();
    EXPECT_EQ(where(), "2+0");
    ASSERT_TRUE(load(voice, pathOf("Without")));
    EXPECT_EQ(where(), "");
    // Only the Gainer comes back, in slot 0, so only its mapping returns.
    ASSERT_TRUE(load(voice, writeStrip("First", 6)));
    EXPECT_EQ(where(), "0");
}

TEST_F(StripSettings, giveBackTheMappingsOfEqualPlugInsInTheirOrder)
{
    const auto voice = addVoice();
    // Two plug-ins of the same kind, mapped to the same parameter, differ only in their slots.
    // Each has a knob of its own.
    for (const int slot : {0, 1}) {
        addGainer(voice, slot);
        patch->setMappingAtIndexForPluginIdentity(
            WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(voice, slot, gain), 0,
            slot == 0 ? "First" : "Second");
    }
    ASSERT_EQ(voice->saveChannelStripToFile(pathOf("Both")), std::nullopt);
    const auto other = add(WsChannelType::Audio, addPatch("Other"));
    addGainer(other, 2);
    ASSERT_EQ(other->saveChannelStripToFile(pathOf("One")), std::nullopt);
    endAction();

    // There is just one Gainer for two mappings now.
    ASSERT_TRUE(load(voice, pathOf("One")));
    // Both are back, and each knob has to find its own one again instead of the two being swapped.
    ASSERT_TRUE(load(voice, pathOf("Both")));
    EXPECT_EQ(patch->mappingForPluginIdentityAtIndex("First", 0)->parameterMapping()->slot(), 0);
    EXPECT_EQ(patch->mappingForPluginIdentityAtIndex("Second", 0)->parameterMapping()->slot(), 1);
}

TEST_F(StripSettings, areQuick)
{
    const auto voice = addVoice();
    load(voice, writeStrip("Warm", -6));
    // With the Gainer from the file in slot 0, these seven make eight effects.
    for (int slot = 1; slot < 8; ++slot)
        addGainer(voice, slot);
    ASSERT_EQ(voice->saveChannelStripToFile(pathOf("Eight")), std::nullopt);
    // Emptied first, so that the measured load has to bring in all eight effects.
    voice->resetChannelStrip();
    reportTime("Loading a strip's setting with eight effects", timeOf([&] { load(voice, pathOf("Eight")); }),
        Milliseconds(100));
    // Something has to differ from the saved sound, or there would be nothing to compare.
    voice->setLongVolume(0);
    reportTime("Comparing with the saved sound", timeOf([&] { voice->setCompareActive(true); }), Milliseconds(50));
    EXPECT_TRUE(voice->compareActive());
    // Every strip keeps one such block to be compared with.
    const auto size = PnStripGetData(document.pelionDocument(), voice->instID()).size();
    // Ten megabytes for 300 strips leave about 33,000 bytes for each.
    reportFigure("What 300 strips keep to be compared with", double(300 * size) / 1e6, "MB", 10);
    EXPECT_LT(300 * size, 10'000'000U);
}

}  // namespace
