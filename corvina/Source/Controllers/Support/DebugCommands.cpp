/*
 * Carries out commands for debugging: they write the state of the concert, its current node and
 * the mixer to the log or into tables, play and save MIDI, export files, and switch traces and
 * hidden mixer channels. The object sits in the chain of command owners in front of the document.
 * validate() sets the check marks and tells whether a command can run; many commands rely on it,
 * as node() and twin() need a current node. Commands for files come in two parts: one asks for a
 * path and presents errors, the other does the work and returns the error.
 */
#include "corvina/Source/Controllers/Support/DebugCommands.h"

#include <QAction>
#include <QDir>
#include <QMap>
#include <QOpenGLContext>
#include <QStandardPaths>
#include <QSurfaceFormat>
#include <algorithm>
#include <cmath>
#include <tuple>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/presentError.h"
#include "corvina/Source/Controllers/Support/DebugWindowController.h"
#include "corvina/Source/Controllers/Support/NotificationTracer.h"
#include "corvina/Source/Controllers/Support/PlugInInfo.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "kxaudioengine/Engine/ReWire/ReWireGlue.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "platform/base/Log.h"
#include "platform/base/ReadFile.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/FileDialogs.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/GLContext.h"

namespace {

void log(const QString& text) { logText(text.toStdString()); }

void toggle(NotificationTrace what) { setTracing(what, !isTracing(what)); }

QString descriptionOf(const WsAbstractChannel& channel)
{
    return QStringLiteral("%1 \"%2\"").arg(channel.channelID()->description(), channel.name());
}

QString descriptionOf(const WsKeyboardLayers& layers)
{
    QStringList lines;
    for (const auto& layer : layers)
        lines.append(layer->description());
    return lines.join('\n');
}

QString descriptionOf(const KeySet& keys)
{
    QStringList lines;
    for (const auto& key : keys)
        lines.append(key.description());
    // Sorted by text, so that two dumps of equal sets can be compared line by line.
    lines.sort();
    return lines.join('\n');
}

// `text` turns the layers of one keyboard into text. Its type also selects the right overload
// where descriptionOf is passed.
void logByKeyboard(const QHash<int, WsKeyboardLayers>& layers, QString (*text)(const WsKeyboardLayers&))
{
    // A QHash has no order of its own, so the keys are sorted to list the keyboards by number.
    auto keyboards = layers.keys();
    std::ranges::sort(keyboards);
    for (const int keyboard : keyboards)
        log(QStringLiteral("%1: %2").arg(keyboard).arg(text(layers[keyboard])));
}

std::filesystem::path pathOf(const QString& path) { return path.toStdString(); }
QString documentsFolder() { return QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation); }

// The last folder that was used for such files, or else the user's default folder.
QString folderFor(const QString& type)
{
    const auto folder = WsPreferences::currentOpenPanelDirectoryForType(type);
    return folder.isEmpty() ? documentsFolder() : folder;
}

// Returns true on success. `error` may be null, and is left alone unless writing fails.
bool save(const QString& path, const QByteArray& data, DocumentError* error)
{
    // The size is passed along because the data can contain zero bytes, as MIDI files do.
    const auto cause = replaceChosenFile(pathOf(path), std::string_view(data.constData(), size_t(data.size())));
    if (cause && error)
        *error = {DebugCommands::tr("Error Writing File"), QString::fromStdString(cause.message())};
    return !cause;
}

// The channel of the device input that feeds this channel, or null.
std::shared_ptr<WsAbstractChannel> inputOf(const std::shared_ptr<WsAbstractChannel>& channel)
{
    if (channel->isInput())
        return channel;
    const auto inputs = channel->hasAudioInput() ? channel->inputChannels() : WsChannels();
    // Only the last input channel is considered. A channel that is fed by something other than a
    // device input, such as another channel, gives null. The check for an empty list must come
    // first, as last() needs an element.
    return !inputs.isEmpty() && inputs.last()->isInput() ? inputs.last() : nullptr;
}

}  // namespace

// The controller is the parent and deletes this object, so the reference to it stays valid.
DebugCommands::DebugCommands(WsMainWindowController& controller, QObject& previous)
    : QObject(&controller), m_controller(controller)
{
    // Links the chain from `previous` to this object and from here to the document.
    Commands::setOwner(&previous, this);
    Commands::setOwner(this, controller.document());
}

WsDocument& DebugCommands::document() const { return *WsDocument::of(m_controller.document()); }
// Needs a current node. validate() returns false for the commands that use this while there is
// none.
const WsAbstractNode& DebugCommands::node() const { return *document().currentNode(); }
const WsNodeEngine& DebugCommands::twin() const { return *node().engineNode(); }

bool DebugCommands::validate(const QString& command, QAction& item)
{
    const auto& mixer = *m_controller.mixerViewController();
    // Built anew for each item, so the check marks show the present state even if something else
    // has changed it. The keys are the names of the methods below.
    const QMap<QString, bool> switches {
        {"toggleAllNotifications", isTracing(NotificationTrace::All)},
        {"toggleAllAppKitNotifications", isTracing(NotificationTrace::Platform)},
        {"toggleRegisterNotifications", isTracing(NotificationTrace::Register)},
        {"togglePostNotifications", isTracing(NotificationTrace::Post)},
        {"showTunerChannel", mixer.debugShouldShowTunerChannel()},
        {"showInputChannels", mixer.debugShouldShowInputChannels()},
        {"showBusChannels", mixer.debugShouldShowBusChannels()},
    };
    // Does not return here: a switch gets its check mark, but like most other commands it is
    // enabled only with a current node.
    if (switches.contains(command)) {
        item.setCheckable(true);
        item.setChecked(switches[command]);
    }
    // Devices are counted from 0 up to the first without a name, so if the first has none, there
    // is nothing to go through.
    if (command == "dumpReWireInfo")
        return GetReWireDeviceName(0);
    // Enabled if at least one selected channel has a device input; simulateFeedback() skips the
    // others.
    if (command == "simulateFeedback")
        return std::ranges::any_of(
            mixer.selectedChannels(), [](const auto& channel) { return inputOf(channel) != nullptr; });
    return document().currentNode() != nullptr;
}

void DebugCommands::showTable(const QString& title, const QStringList& cells, const QList<QVariantList>& content)
{
    // As a child of this object, the table is deleted with it at the latest.
    DebugWindowController::debugWindowTitleCellsContent(title, cells, content)->setParent(this);
}

// ---- Notifications -------------------------------------------------------------------------------------------------

void DebugCommands::toggleAllNotifications(QObject*) { toggle(NotificationTrace::All); }
void DebugCommands::toggleAllAppKitNotifications(QObject*) { toggle(NotificationTrace::Platform); }
void DebugCommands::toggleRegisterNotifications(QObject*) { toggle(NotificationTrace::Register); }
void DebugCommands::togglePostNotifications(QObject*) { toggle(NotificationTrace::Post); }

// ---- MIDI ----------------------------------------------------------------------------------------------------------

void DebugCommands::dumpMidiPorts(QObject*)
{
    QList<QVariantList> rows;
    // Goes through all ports twice to list the sources before the destinations. The index is that
    // of the port among all ports: with a source, a destination and another source, the rows have
    // the indices 0, 2 and 1.
    for (const bool isSource : {true, false}) {
        WsMIDIPortReference port;
        // The call fills `port` and returns false after the last one, which ends the loop.
        for (int32_t index = 0; WsMIDIGetPortAtIndex(index, &port); ++index)
            if (WsMIDIPortIsSource(port) == isSource)
                rows.append(
                    {isSource ? "Source" : "Destination", index, WsMIDIPortIsOffline(port), WsMIDIPortIsEmbedded(port),
                        WsMIDIPortUniqueID(port), WsMIDIPortName(port), WsMIDIPortManufacturer(port),
                        WsMIDIPortModel(port), WsMIDIPortDisplayName(port), WsMIDIPortSerialNumber(port)});
    }
    // Titles and values are matched by position, so a new column has to be added at the same place
    // in both lists.
    showTable("MIDI Ports",
        {"Direction", "Index", "Offline|cb", "Embedded|cb", "Port ID|rh", "Name", "Manufacturer", "Model",
            "Display Name", "Serial Number"},
        rows);
}

void DebugCommands::dumpMIDIRouting(QObject*) { WsMIDIDumpRouting(); }

void DebugCommands::dumpReWireInfo(QObject*)
{
    constexpr int busCount = 255;
    constexpr int channelCount = 16;
    // Asks for the names of all buses and channels, and opens the panel of a device that has a
    // named channel, unless the panel is running. Devices and buses end at the first without a
    // name, whereas a channel without one is just skipped.
    for (int device = 0; GetReWireDeviceName(device); ++device)
        for (int bus = 0; bus < busCount && GetReWireMidiBusName(device, bus); ++bus)
            for (int channel = 0; channel < channelCount; ++channel)
                if (GetReWireMidiChaName(device, bus, channel) && !ReWireIsPanelRunning(device))
                    ReWireOpenPanel(device);
}

void DebugCommands::openMIDIFile(QObject*)
{
    const auto panel = fileDialogs::make<QFileDialog>(m_controller.window(), tr("Open Standard MIDI File"),
        fileDialogs::startOf(folderFor("mid")), tr("Standard MIDI Files") + " (*.mid)");
    panel->setFileMode(QFileDialog::ExistingFile);
    panel->setLabelText(QFileDialog::Accept, tr("Play"));
    if (panel->exec() != QDialog::Accepted)
        return;
    const auto path = panel->selectedFiles().value(0);
    // Remembered before playing, so the folder is kept even if the file turns out to be unusable.
    // saveMIDIFile() starts there too.
    WsPreferences::setCurrentOpenPanelDirectoryForType(QFileInfo(path).absolutePath(), "mid");
    DocumentError error;
    if (!playMIDIFile(path, &error))
        presentError(error);
}

bool DebugCommands::playMIDIFile(const QString& path, DocumentError* error)
{
    const auto data = readFile(pathOf(path));
    // Playing is tried only if the file could be read. `data` later tells the two failures apart:
    // without it the file was unreadable, with it the content was rejected.
    if (data && WsMIDIPlayMIDIFile(QByteArray(reinterpret_cast<const char*>(data->data()), qsizetype(data->size()))))
        return true;
    if (error)
        *error = {tr("\"%1\" cannot be played.").arg(fileNameInText(path)),
            data ? tr("It is damaged, or no Standard MIDI File.") : tr("It cannot be read.")};
    return false;
}

void DebugCommands::saveMIDIFile(QObject*)
{
    // The slash at the end suggests a folder without a file name.
    const auto path = askWhereToSaveFile(
        m_controller.window(), tr("Save as MIDI File"), folderFor("mid") + '/', tr("Standard MIDI Files"), "mid");
    DocumentError error;
    // An empty path means that the user has cancelled, which is no error.
    if (!path.isEmpty() && !saveMIDIFileToURL(path, &error))
        presentError(error);
}

bool DebugCommands::saveMIDIFileToURL(const QString& path, DocumentError* error)
{
    return save(path, WsMIDICreateMIDIFileFromRecording(), error);
}

// ---- The concert ---------------------------------------------------------------------------------------------------

void DebugCommands::dumphardwareAssignments(QObject*) { log(document().hardwareSetup()->description()); }
void DebugCommands::dumpHardwareControllers(QObject*) { log(document().hardwareSetup()->controllerDescription()); }
void DebugCommands::dumpConcert(QObject*) { log(document().concert()->description()); }

void DebugCommands::dumpSignalFlowChannels(QObject*)
{
    for (const auto& channel : node().signalFlowChannels())
        log(descriptionOf(*channel));
}

void DebugCommands::dumpKeyboardLayersMap(QObject*) { logByKeyboard(twin().keyboardLayersMap(), descriptionOf); }
void DebugCommands::dumpEffectiveKeyboardLayersMap(QObject*)
{
    logByKeyboard(twin().effectiveKeyboardLayersMap(), descriptionOf);
}
void DebugCommands::dumpUnusedKeyboardRanges(QObject*)
{
    // Uses the same layers as dumpKeyboardLayersMap(), but prints the ranges of keys that they
    // leave free.
    logByKeyboard(twin().keyboardLayersMap(), &WsNodeEngine::unusedKeyboardRangesFromLayers);
}
void DebugCommands::dumpEffectiveUnusedKeyboardRanges(QObject*)
{
    logByKeyboard(twin().effectiveKeyboardLayersMap(), &WsNodeEngine::unusedKeyboardRangesFromLayers);
}

void DebugCommands::dumpParameterMap(QObject*) { log(twin().parameterMappingMap()->description()); }
void DebugCommands::dumpEffectiveParameterMap(QObject*)
{
    // Returns a set of keys, so this is the overload that sorts its lines.
    log(descriptionOf(node().effectiveMappedPluginIdentities()));
}
// Prints the same map as dumpParameterMap(), but in the reverse direction.
void DebugCommands::dumpPluginMap(QObject*) { log(twin().parameterMappingMap()->reverseMapDescription()); }

void DebugCommands::exportPelionSong(QObject*)
{
    const QFileInfo file(document().filePath());
    // A saved concert suggests its own folder and name: "/a/Tour.concert" becomes "/a/Tour.pnx".
    // An unsaved one has no path, so its displayed name and the last folder for concerts are used.
    const bool isSaved = !document().filePath().isEmpty();
    const auto folder = isSaved ? file.path() : folderFor("concert");
    const auto name = isSaved ? file.completeBaseName() : document().displayName();
    const auto path = askWhereToSaveFile(
        m_controller.window(), tr("Export Pelion Song"), folder + '/' + name + ".pnx", tr("Pelion Songs"), "pnx");
    DocumentError error;
    if (!path.isEmpty() && !savePelionSongToURL(path, &error))
        presentError(error);
}

bool DebugCommands::savePelionSongToURL(const QString& path, DocumentError* error)
{
    QString problem;
    // Nothing is written if the data cannot be created, so a file that already exists at the path
    // stays as it is. `problem` then holds the reason.
    if (const auto data = document().pelionSongData(&problem))
        return save(path, *data, error);
    if (error)
        *error = {tr("Error Writing File"), problem};
    return false;
}

// ---- The mixer -----------------------------------------------------------------------------------------------------

void DebugCommands::dumpMixerModel(QObject*) { log(document().mixerModel()->description()); }

void DebugCommands::dumpChannelsAndPlugins(QObject*)
{
    log("Channels and Plug-ins:");
    for (const auto& channel : document().mixerModel()->channels()) {
        log(descriptionOf(*channel));
        // Empty slots are left out, but the others keep their numbers, so the numbers in the log
        // can have gaps.
        for (int slot = 0; slot < channel->numberOfSlots(); ++slot)
            if (const auto plugIn = channel->currentPlugInForSlot(slot))
                log(QStringLiteral("Slot %1 : %2").arg(slot).arg(plugIn->menuName()));
    }
}

void DebugCommands::dumpPlugins(QObject*)
{
    // Counts plug-ins by their name in the menu, over all channels: one that is in two slots of
    // one channel and in one slot of another gets 3. The map is sorted by name, and so is the
    // table.
    QMap<QString, uint> usage;
    for (const auto& channel : document().mixerModel()->channels())
        for (int slot = 0; slot < channel->numberOfSlots(); ++slot)
            if (const auto plugIn = channel->currentPlugInForSlot(slot))
                ++usage[plugIn->menuName()];
    QList<QVariantList> rows;
    for (const auto& [name, count] : usage.asKeyValueRange())
        rows.append({count, name});
    showTable("Plug-in Usage", {"Usage|r", "Plug-in Name"}, rows);
}

void DebugCommands::showTunerChannel(QObject*)
{
    auto& mixer = *m_controller.mixerViewController();
    // validate() reads the same value for the check mark, so nothing else has to be updated here.
    mixer.debugSetShowTunerChannel(!mixer.debugShouldShowTunerChannel());
}

void DebugCommands::showInputChannels(QObject*)
{
    auto& mixer = *m_controller.mixerViewController();
    mixer.setDebugShouldShowInputChannels(!mixer.debugShouldShowInputChannels());
}

void DebugCommands::showBusChannels(QObject*)
{
    auto& mixer = *m_controller.mixerViewController();
    mixer.setDebugShouldShowBusChannels(!mixer.debugShouldShowBusChannels());
}

void DebugCommands::auditSignalFlow(QObject*) { document().mixerModel()->debugAuditSignalFlow(); }

void DebugCommands::simulateFeedback(QObject*)
{
    // The feedback is simulated on the device input, not on the selected channel that it feeds.
    // Channels without such an input are skipped.
    for (const auto& channel : m_controller.mixerViewController()->selectedChannels())
        if (const auto input = inputOf(channel))
            input->debugSimulateFeedback();
}

void DebugCommands::exportPlugInInfo(QObject*)
{
    const auto path = askWhereToSaveFile(m_controller.window(), tr("Export Plug-in Info"),
        documentsFolder() + "/Corvina Plug-in Info.txt", tr("Texts"), "txt");
    DocumentError error;
    if (!path.isEmpty() && !savePlugInInfoToURL(path, &error))
        presentError(error);
}

bool DebugCommands::savePlugInInfoToURL(const QString& path, DocumentError* error)
{
    QString problem;
    // As with the song, the file is written only after the whole text could be created.
    if (const auto info = plugInInfo(document(), &problem))
        return save(path, info->toUtf8(), error);
    if (error)
        *error = {tr("Could not create software instrument"), problem};
    return false;
}

// ---- The layout ----------------------------------------------------------------------------------------------------

void DebugCommands::dumpViewItems(QObject*) { m_controller.standardWorkspaceController()->dumpViewItems(); }

void DebugCommands::dumpObjectPositions(QObject*)
{
    auto objects = m_controller.standardWorkspaceController()->objectsTypesAndPositions();
    // Sorted from back to front, then from left to right.
    std::ranges::stable_sort(objects, {}, [](const WsTypeAndPosition& object) {
        // Only the whole part of y counts, so objects whose height differs slightly form one row
        // and are sorted by x. With the positions (5, 2.0), (1, 2.7) and (4, 3.1), the keys are
        // (-2, 5), (-2, 1) and (-3, 4), which gives the order (4, 3.1), (1, 2.7), (5, 2.0). The
        // minus sign puts larger values of y first.
        return std::tuple(-std::trunc(object.position.y()), object.position.x());
    });
    QList<QVariantList> rows;
    // The table shows the exact positions, so y need not look sorted within a row.
    for (const auto& [position, type] : objects)
        rows.append({position.x(), position.y(), type[WsPluginObjectNameKey]});
    showTable("Object positions in the workspace", {"X|r", "Y|r", "Object Name"}, rows);
}

void DebugCommands::dumpKeyboardIdentities(QObject*)
{
    QStringList identities;
    // A keyboard without an identity still gets a line, so that the place of a line tells which
    // keyboard it is.
    for (const auto& identity : document().keyboardIdentities())
        identities.append(identity.isValid() ? Key::fromVariant(identity).description() : "(none)");
    log(identities.join('\n'));
}

void DebugCommands::dumpOpenGLExtensions(QObject*)
{
    // The new context replaces the current one of this thread. Whoever was drawing needs the old
    // one back, together with its surface, so both are noted before.
    auto* before = QOpenGLContext::currentContext();
    auto* surface = before ? before->surface() : nullptr;
    // Stays in place, and is logged, if no context can be created.
    QString extensions = "Error initializing OGL";
    if (const auto gl = GLContext::create(QSurfaceFormat())) {
        // OpenGL answers only while a context is current. The text is copied into the QString at
        // once, as it belongs to the context, which is gone after this block.
        extensions = reinterpret_cast<const char*>(gl->glGetString(GL_EXTENSIONS));
        gl->doneCurrent();
    }
    // Comes after doneCurrent(), so that the last step leaves the former context current. If there
    // was none, none is current afterwards.
    if (before)
        before->makeCurrent(surface);
    log(extensions);
}
