// Starts and ends the program in the right order: audio before MIDI, and both before concerts. Also opens the files
// that the desktop passes to the program. Main thread only.
//
//     WsAppDelegate delegate(documents);
//     QMetaObject::invokeMethod(&delegate, [&] { delegate.launch(files); }, Qt::QueuedConnection);
//     return application.exec();
#pragma once

#include <QObject>
#include <QPointer>
#include <QStringList>
#include <memory>
#include <optional>
#include <vector>

#include "corvina/Source/Controllers/ConnectionWatch.h"
#include "corvina/Source/Engine/PollTimer.h"
#include "platform/midi/WsMIDIPortReference.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/Alert.h"

class AudioDevices;
class JackClient;
class WsDocumentController;
class WsMainWindowController;
struct ControllerScriptStart;

class WsAppDelegate : public QObject {
    Q_OBJECT
public:
    static constexpr NotificationName<> didWakeNotification {"Did Wake Notification"};

    explicit WsAppDelegate(WsDocumentController& documents);
    ~WsAppDelegate() override;

    // Global instance; null in tests.
    static WsAppDelegate* sharedDelegate();

    // Runs the complete start-up and opens these files. Call it from the event loop, so that a failed start can quit
    // the program.
    void launch(const QStringList& files);
    // The two stages of start-up. The first returns false when the program is quitting.
    bool applicationWillFinishLaunching();
    void applicationDidFinishLaunching();

    // Closes the concerts and releases audio and MIDI. Also works after a failed start, or without one.
    void applicationWillTerminate();

    // ---- Files that the desktop passes to the program ----

    // Opens concerts at once or, during start-up, as soon as the program can play. Layouts and patches are opened in
    // the current concert, and wait until there is one. The user gets a message about files that cannot be opened.
    // Holds `waiting` until then.
    void applicationOpenFiles(const QStringList& paths, const std::shared_ptr<void>& waiting = nullptr);
    // Opens the waiting files; with `defersLayoutsAndPatches` only concerts.
    void openDeferredFiles(bool defersLayoutsAndPatches);
    // Called when the user has started the program again while it runs: opens the files, or shows the current concert.
    // If there is none, offers templates. For `waiting` see SingleProgram::Take.
    void applicationWasStartedAgain(const QStringList& paths, const std::shared_ptr<void>& waiting = nullptr);

    // ---- The idle timer ----
    //
    // Calls the engine framework and the performance engine on the main thread, 25 times a second, also while a dialog
    // is open. Runs from the first concert on; stopped while a concert is being read.

    void startIdleTimer();
    void stopIdleTimer();
    // Called when the timer detects that the machine was suspended: releases held notes, as their keys may have been
    // released meanwhile.
    void didAwakeFromSleep();

    // False, with a message for the user, if the widget library is too old for the program.
    static bool checkTesselVersion(double version);
    // Deletes what an earlier run has cached about content packs.
    static void forgetVelvoManager();

    // ---- Offered: Corvina does not call these ----

    bool applicationLoaded() const { return m_isLoaded; }

protected:
    enum class FileKind { Document, Layout, Patch, Unknown };
    virtual void openFile(const QString& path, FileKind kind);

private:
    bool startAudio();
    void registerObservers();
    void queueIdle();
    void timerIdle();
    void midiObjectRemoved(const QList<WsMIDIPortReference>& ports);
    void midiObjectRemovedWarning();
    void closeWarningOfReturnedInputs();
    void midiLoopDetectedWarning(WsMIDIPortReference port);
    void tellOfNewControllerScript(const ControllerScriptStart& start);
    void settingsNotSavedWarning();

    WsDocumentController& m_documents;
    std::unique_ptr<JackClient> m_jack;
    std::unique_ptr<AudioDevices> m_devices;

    QStringList m_deferredFiles;
    std::vector<std::shared_ptr<void>> m_waitingForFiles;
    bool m_isLoaded = false;
    bool m_isOpeningFiles = false;

    PollTimer m_pelionIdleTimer {[this] { queueIdle(); }};
    uint64_t m_timeAsleep;  // as of the last check
    std::vector<Observation> m_observations;
    std::optional<ConnectionWatch> m_connectionWatch;
    DelayedCalls m_delayed;
    QList<WsMIDIPortReference> m_removedPorts;  // the user still has to be warned about these
    QList<WsMIDIPortReference> m_missingPorts;  // the warning on the screen is about these
    Alert m_missingInputAlert;
    int m_missingInputAlerts = 0;  // shown so far; one may end after the next was shown
    QPointer<WsMainWindowController> m_leftFullScreen;  // its full screen has made way for the warning
    // Missing since the concert was opened, which has told the user so.
    QList<WsMIDIPortReference> m_portsMissingAtOpening;
};
