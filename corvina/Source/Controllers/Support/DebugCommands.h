// The commands of the Debug menu. They show the contents of the current concert in the log or in a table, play and save
// MIDI files, and export data for support staff. They work regardless of the focus in the main window. Main thread
// only.
#pragma once

#include <QObject>

#include "corvina/Source/Models/DocumentError.h"
#include "platform/ui/Commands.h"

class WsAbstractNode;
class WsDocument;
class WsMainWindowController;
class WsNodeEngine;

class DebugCommands : public QObject, public CommandValidator {
    Q_OBJECT
public:
    // Inserts itself into the chain of command targets: receives the commands that `previous` and its owners do not
    // handle.
    DebugCommands(WsMainWindowController& controller, QObject& previous);
    bool validate(const QString& command, QAction& item) override;

    // Plays a Standard MIDI File as if it came in live.
    bool playMIDIFile(const QString& path, DocumentError* error = nullptr);
    // Saves the recorded MIDI input of the last hour.
    bool saveMIDIFileToURL(const QString& path, DocumentError* error = nullptr);
    bool savePlugInInfoToURL(const QString& path, DocumentError* error = nullptr);
    // The engine framework's data of the concert.
    bool savePelionSongToURL(const QString& path, DocumentError* error = nullptr);

public slots:
    void toggleAllNotifications(QObject* sender = nullptr);
    void toggleAllAppKitNotifications(QObject* sender = nullptr);
    void toggleRegisterNotifications(QObject* sender = nullptr);
    void togglePostNotifications(QObject* sender = nullptr);

    void dumpMidiPorts(QObject* sender = nullptr);
    void dumpMIDIRouting(QObject* sender = nullptr);
    // Opens the panels of ReWire devices that receive MIDI.
    void dumpReWireInfo(QObject* sender = nullptr);
    void openMIDIFile(QObject* sender = nullptr);
    void saveMIDIFile(QObject* sender = nullptr);

    void dumphardwareAssignments(QObject* sender = nullptr);
    void dumpHardwareControllers(QObject* sender = nullptr);
    void dumpConcert(QObject* sender = nullptr);

    void dumpMixerModel(QObject* sender = nullptr);
    void dumpChannelsAndPlugins(QObject* sender = nullptr);
    void dumpPlugins(QObject* sender = nullptr);
    void showTunerChannel(QObject* sender = nullptr);
    void showInputChannels(QObject* sender = nullptr);
    void showBusChannels(QObject* sender = nullptr);
    void auditSignalFlow(QObject* sender = nullptr);
    // For the inputs of the selected channels.
    void simulateFeedback(QObject* sender = nullptr);
    void exportPlugInInfo(QObject* sender = nullptr);
    void exportPelionSong(QObject* sender = nullptr);

    // For the current node.
    void dumpSignalFlowChannels(QObject* sender = nullptr);
    void dumpKeyboardLayersMap(QObject* sender = nullptr);
    void dumpEffectiveKeyboardLayersMap(QObject* sender = nullptr);
    void dumpUnusedKeyboardRanges(QObject* sender = nullptr);
    void dumpEffectiveUnusedKeyboardRanges(QObject* sender = nullptr);
    void dumpParameterMap(QObject* sender = nullptr);
    void dumpEffectiveParameterMap(QObject* sender = nullptr);
    void dumpPluginMap(QObject* sender = nullptr);

    // For the layout: the selected screen controls, and the positions of all.
    void dumpViewItems(QObject* sender = nullptr);
    void dumpObjectPositions(QObject* sender = nullptr);
    void dumpKeyboardIdentities(QObject* sender = nullptr);
    void dumpOpenGLExtensions(QObject* sender = nullptr);

private:
    WsDocument& document() const;
    const WsAbstractNode& node() const;
    const WsNodeEngine& twin() const;
    void showTable(const QString& title, const QStringList& cells, const QList<QVariantList>& content);

    WsMainWindowController& m_controller;
};
