// Brings the program up, keeps it going and ends it, each in order: sound before MIDI, and both before concerts. Opens
// the files that the desktop hands to the program. Main thread only.
//
//     WsAppDelegate delegate(documents);
//     QMetaObject::invokeMethod(&delegate, [&] { delegate.launch(files); }, Qt::QueuedConnection);
//     return application.exec();
#pragma once

#include <QObject>
#include <QStringList>
#include <memory>
#include <vector>

#include "frameworks/KxCore/ui/JxTimer.h"
#include "platform/midi/WsMIDIPortReference.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/NotificationCenter.h"

class AudioDevices;
class JackClient;
class WsDocumentController;

class WsAppDelegate : public QObject {
    Q_OBJECT
public:
    static constexpr NotificationName<> didWakeNotification {"Did Wake Notification"};

    explicit WsAppDelegate(WsDocumentController& documents);
    ~WsAppDelegate() override;

    // Global instance; null in tests.
    static WsAppDelegate* sharedDelegate();

    // Does all that stands between the start and the first concert, and opens these files. Called from the event loop,
    // so that a start that fails can end the program.
    void launch(const QStringList& files);
    // The two stages of start-up. The first returns false when the program is quitting.
    bool applicationWillFinishLaunching();
    void applicationDidFinishLaunching();
    bool applicationLoaded() const { return m_isLoaded; }

    // Closes the concerts and gives sound and MIDI back. Also after a start that failed, and without one.
    void applicationWillTerminate();

    // ---- Files that are handed to the program ----

    // Concerts open at once or, while the program starts, as soon as it can play. Layouts and patches are opened into
    // the current concert, and wait for it. Whatever is not opened gets a message.
    void applicationOpenFiles(const QStringList& paths);
    // Opens what waits; with `defersLayoutsAndPatches` only the concerts.
    void openDeferredFiles(bool defersLayoutsAndPatches);
    // The user has started the program again while it runs: opens the files, or shows the current concert. Without one,
    // offers templates.
    void applicationWasStartedAgain(const QStringList& paths);

    // ---- The idle timer ----
    //
    // Gives the engine framework and the performance engine their time on the main thread, 25 times a second, also
    // while a dialog is open. It runs from the first concert on; reading a concert stops it meanwhile.

    void startIdleTimer();
    void stopIdleTimer();
    // The timer has found that the machine has slept: ends what is held, as it may have been let go meanwhile.
    void didAwakeFromSleep();

    // False, with a message for the user, when this version of the widgets is too old for the program.
    static bool checkTesselVersion(double version);
    // Drops what an earlier run remembered of content packs.
    static void forgetVelvoManager();

protected:
    enum class FileKind { Document, Layout, Patch, Unknown };
    virtual void openFile(const QString& path, FileKind kind);

private:
    bool startAudio();
    void registerObservers();
    void timerIdle();
    void midiObjectRemoved(const QList<WsMIDIPortReference>& ports);
    void midiObjectRemovedWarning();
    void midiLoopDetectedWarning(WsMIDIPortReference port);
    void settingsNotSavedWarning();

    WsDocumentController& m_documents;
    std::unique_ptr<JackClient> m_jack;
    std::unique_ptr<AudioDevices> m_devices;

    QStringList m_deferredFiles;
    bool m_isLoaded = false;
    bool m_isOpeningFiles = false;

    // A timer does not fire again before its call has returned, which can take as long as a dialog is open. So the call
    // comes after it.
    JxTimer m_pelionIdleTimer {std::chrono::milliseconds(40),
        [this] { QMetaObject::invokeMethod(this, &WsAppDelegate::timerIdle, Qt::QueuedConnection); }};
    int m_callsAtRest = 0;
    uint64_t m_timeAsleep;  // when last looked at
    std::vector<Observation> m_observations;
    DelayedCalls m_delayed;
    QList<WsMIDIPortReference> m_removedPorts;  // the user has not been warned of them yet
    bool m_isWarningOfMIDIInput = false;
    QList<WsMIDIPortReference> m_loopsAskedAbout;
};
