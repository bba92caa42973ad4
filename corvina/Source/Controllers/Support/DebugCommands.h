// The commands of the Debug menu: they show what the concert in the window is made of, in the log or in a table, play
// and save MIDI files, and export what support staff ask for. They work wherever in the main window the focus is. Main
// thread only.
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
    // Receives the commands that `previous` and its owners do not have.
    DebugCommands(WsMainWindowController& controller, QObject& previous);
    bool validate(const QString& command, QAction& item) override;

    // Plays a Standard MIDI File as though it came in.
    bool playMIDIFile(const QString& path, DocumentError* error = nullptr);
    // Saves what has come in.
    bool saveMIDIFileToURL(const QString& path, DocumentError* error = nullptr);
    bool savePlugInInfoToURL(const QString& path, DocumentError* error = nullptr);
    // What the engine framework holds of the concert.
    bool savePelionSongToURL(const QString& path, DocumentError* error = nullptr);

public slots:
    void toggleAllNotifications(QObject* sender = nullptr);
    void toggleAllAppKitNotifications(QObject* sender = nullptr);
    void toggleRegisterNotifications(QObject* sender = nullptr);
    void togglePostNotifications(QObject* sender = nullptr);

    void dumpMidiPorts(QObject* sender = nullptr);
    void dumpMIDIRouting(QObject* sender = nullptr);
    // Opens the panels of the ReWire devices that take MIDI.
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
    // On the inputs of the selected channels.
    void simulateFeedback(QObject* sender = nullptr);
    void exportPlugInInfo(QObject* sender = nullptr);
    void exportPelionSong(QObject* sender = nullptr);

    // Of the current node.
    void dumpSignalFlowChannels(QObject* sender = nullptr);
    void dumpKeyboardLayersMap(QObject* sender = nullptr);
    void dumpEffectiveKeyboardLayersMap(QObject* sender = nullptr);
    void dumpUnusedKeyboardRanges(QObject* sender = nullptr);
    void dumpEffectiveUnusedKeyboardRanges(QObject* sender = nullptr);
    void dumpParameterMap(QObject* sender = nullptr);
    void dumpEffectiveParameterMap(QObject* sender = nullptr);
    void dumpPluginMap(QObject* sender = nullptr);

    // Of the layout: the selected controls, and where each one stands.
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
