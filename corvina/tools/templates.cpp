// Writes the concerts and the channel strip settings that come with the program into its folder of resources. The build
// runs it, so that they are always of the form that the program itself writes.
#include <QApplication>
#include <QDir>
#include <QtMath>
#include <cstdio>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsDocumentController.h"
#include "corvina/Source/Controllers/WsPreferences.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "corvina/Source/registerClasses.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnPlugIn.h"
#include "platform/audio/AudioDevices.h"
#include "platform/base/Bytes.h"
#include "platform/base/Clock.h"
#include "platform/base/Folders.h"
#include "platform/model/EngineServices.h"
#include "platform/model/PropertyList.h"

namespace {

constexpr uint32_t sampler = bytes::fourCC("SAM1");

// The first record with the code wins, so the order of the catalogue matters if two share one. No
// match gives -1, which is not a valid index.
int catalogueIndexOf(uint32_t typeCode)
{
    for (int index = 0; index < PnPlugInCount(); ++index)
        if (PnPlugInRecordAt(index)->typeCode == typeCode)
            return index;
    return -1;
}

// A piano's keys, on all ports and channels.
void addKeyboard(WsWorkspaceManager& manager)
{
    manager.loadData();
    auto& stage = *manager.standardWorkspace();
    // The factory takes the shelf's tilt in radians, hence the conversion. The keyboard has to be
    // given this shelf, so the shelf is made first.
    const auto shelf = stage.shelfManager()->createShelfAtRowWithRotation(14, qDegreesToRadians(36.F));
    // The frame is x, y, width and height: it runs from 14.8 to 125.2, so its middle is at 70.
    const auto keyboard =
        WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPKBPlugin>({14.8, 1, 110.4, 18}, shelf, stage);
    // Starting at MIDI note 21, 88 keys reach note 108 (21 + 88 - 1), the range of a full piano.
    keyboard->setStartKey(21);
    keyboard->setKeyboardSize(88);
    stage.addViewItems({keyboard});
    const WsController anything(WsMIDIPortReference::all(), 0, 0, WsController::KeyboardRange);
    manager.hardwareSetup()->setPluginIdentityForController(keyboard->identity(), anything);
}

// The sampler takes the instrument, and is saved with it, once it has been read.
void loadInstrument(WsDocument& document, WsAbstractChannel& channel, const QString& name)
{
    // For "Warm Pad" the path ends in "Sampler/Sampler Instruments/Warm Pad.ovt". It is kept as
    // plain text because the loop below compares it with the path that the sampler reports, so
    // both have to be spelled alike.
    const auto path = (resourceFolder() / "Sampler/Sampler Instruments" / (name.toStdString() + ".ovt")).string();
    const auto project = document.pelionDocument();
    // A true result means only that loading has been accepted. Whether the instrument has arrived
    // shows in the setting path of slot 0, which the loop below watches.
    if (!channel.loadSettingFromFileForSlot(QString::fromStdString(path), 0))
        qFatal("There is no instrument %s.", path.c_str());
    // Each of the 3000 rounds sleeps for 10 ms, so an instrument has at least 30 seconds to appear
    // before qFatal ends the program.
    for (int i = 0; PnPlugInSettingPath(project, channel.instID(), 0) != path; ++i) {
        if (i == 3000)
            qFatal("The instrument %s cannot be read.", path.c_str());
        sleepMicroseconds(10'000);
        // The program never enters Qt's event loop, so the project gets its idle time from here,
        // between the sleeps.
        PnApplicationIdle(project);
    }
}

// Slot 0 is where the sampler goes, and it has to be there before loadInstrument can give it a
// file. Both steps end the program through qFatal when they fail, so callers have no result to
// check.
void putInstrumentInto(WsAbstractChannel& channel, WsDocument& document, const QString& name)
{
    if (!channel.setCurrentPlugInIndexForSlot(catalogueIndexOf(sampler), 0))
        qFatal("There is no sampler.");
    loadInstrument(document, channel, name);
}

// With a sampler that plays the instrument of that name.
std::shared_ptr<WsPatch> addPatch(WsDocument& document, const QString& name)
{
    // The objects are joined from the outside in: the patch enters the concert, the channel enters
    // the patch, and only then does the sampler go into the channel. The name serves three times,
    // for the patch, the instrument file and the channel, so it must be that of an existing
    // instrument.
    const auto patch = WsPatch::patchWithNameAndDocument(name, &document);
    document.concert()->addPatch(patch);
    const auto channel = document.mixerModel()->createChannelWithType(WsChannelType::Instrument);
    patch->addChannelInteractively(channel, false);
    putInstrumentInto(*channel, document, name);
    channel->setNameIsCustom(name, false);
    return patch;
}

// What the template chooser says of a concert.
struct Description {
    QString category;
    QString name;
    QString text;
};

// Saves the concert first and adds the texts afterwards, because template.plist goes inside the
// saved concert, which is a folder. False means that one of the two steps failed; the concert may
// then exist without its texts.
bool write(WsDocument& document, const QString& folder, const Description& description)
{
    // Both calls change the numbers held by the concert, so they have to come before the save to
    // have an effect on the file.
    document.concert()->resetCurrentPatchNumbers();
    document.concert()->reorderPatchChangeNumbers();
    const QString path = folder + '/' + description.category + '/' + description.name + ".concert";
    // This makes the folder of the category, the parent of the concert, along with missing folders
    // above it. For "Keyboards" and "Keyboard" that is "Keyboards" inside the given folder.
    QDir().mkpath(QFileInfo(path).path());
    DocumentError error;
    if (!document.saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveTo, &error)) {
        std::fprintf(stderr, "%s %s\n", qUtf8Printable(error.message), qUtf8Printable(error.suggestion));
        return false;
    }
    const QVariantMap texts {{"Name", description.name}, {"Description", description.text}};
    QFile file(path + "/template.plist");
    // The file is written only if it could be opened. QFile::write gives -1 on an error, and
    // comparing with 0 also counts an empty list as a failure.
    return file.open(QIODevice::WriteOnly)
        && file.write(writePropertyList(QVariantMap {{"_LOCALIZABLE_", texts}}, PropertyListFormat::Xml)) > 0;
}

// The document is opened and made the main one before anything is put into it. The first patch is
// kept because adding the second must not decide which one is current when the concert is saved.
bool writeKeyboard(const QString& folder)
{
    WsDocument document;
    document.openEmptyPelionDocument();
    document.documentDidBecomeMain();
    addKeyboard(*document.workspaceManager());
    const auto first = addPatch(document, "Electric Piano");
    addPatch(document, "Warm Pad");
    document.setCurrentNode(first);
    return write(document, folder, {"Keyboards", "Keyboard", "Two sounds and a keyboard, to begin with."});
}

// What new channels begin with: the preferences "FactoryDefaultCST_..." name these files.
bool writeDefaultStrips(const QString& folder)
{
    // The name becomes that of the file. On a software channel it is also the name of the
    // sampler's instrument, so there it has to match an existing .ovt file.
    const std::pair<WsChannelType, const char*> names[] {
        {WsChannelType::Audio, "#Default Audio"},
        {WsChannelType::Instrument, "Electric Piano"},
        {WsChannelType::Input, "#Default Input"},
        {WsChannelType::Bus, "#Default Bus"},
        {WsChannelType::Output, "#Default Output"},
        {WsChannelType::Aux, "#Default Aux"},
        {WsChannelType::ExternalInstrument, "#Default External Instrument"},
    };
    // One document serves all seven types; each round takes or makes a channel in it and saves
    // that channel alone.
    WsDocument document;
    document.openEmptyPelionDocument();
    document.documentDidBecomeMain();
    for (const auto& [type, name] : names) {
        // Index 0 is the first channel of its type. One that the new document already has is used
        // as it is, and otherwise one is made.
        const auto channel = document.mixerModel()->getChannelWithTypeIndexCreateIfMissing(type, 0, true);
        if (channel->isSoftware())
            putInstrumentInto(*channel, document, name);
        const QDir typeFolder(folder + '/' + WsPreferences::channelSettingsFolderName(type));
        typeFolder.mkpath(".");
        // The result holds a message only if something went wrong, so a value here means failure.
        // The first failure stops the remaining types.
        if (const auto problem = channel->saveChannelStripToFile(typeFolder.filePath(QString(name) + ".cst"))) {
            std::fprintf(stderr, "%s: %s\n", name, qUtf8Printable(*problem));
            return false;
        }
    }
    return true;
}

}  // namespace

int main(int argc, char** argv)
{
    // Qt reads this variable while the application object is constructed, so it must be set before
    // that. The offscreen platform lets the build run without a display.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    // The check follows the construction on purpose: QApplication removes the options it knows
    // from argc, so "templates -style fusion FOLDER" still counts as 2.
    if (argc != 2) {
        std::fprintf(stderr, "usage: templates FOLDER\n");
        return EXIT_FAILURE;
    }
    registerClasses();
    installEngineServices();
    AudioDevices devices(nullptr);  // plug-ins exist only while the engine plays, if for nobody
    PnApplicationInit({.programName = "templates"});
    const auto folder = QString::fromLocal8Bit(argv[1]);
    // The strips are not attempted once the concert has failed. The build sees the outcome in the
    // exit status.
    const bool isWritten =
        writeKeyboard(folder + "/Corvina Concerts") && writeDefaultStrips(folder + "/Channel Strip Settings");
    // The documents are local to the two functions above, so they are gone before the engine is
    // shut down, while the audio devices live on until main returns.
    PnApplicationExit();
    return isWritten ? EXIT_SUCCESS : EXIT_FAILURE;
}
