/*
 * Starts and ends the program, opens files, runs the regular idle work and warns of trouble with
 * MIDI inputs, controller scripts and preferences. launch() sets up audio before MIDI, queues the
 * files from the command line and opens them once graphics are ready; m_isLoaded then lets later
 * files be opened directly. Notifications are observed from then on, and most warnings they cause
 * are delayed through m_delayed, so that they run from the event loop and not inside the sender.
 * applicationWillTerminate() first silences all these sources of calls and then takes down the
 * engine, MIDI and the sound server connection, in this order.
 */
#include "corvina/Source/Controllers/WsAppDelegate.h"

#include <QDir>
#include <QEventLoopLocker>
#include <QFileInfo>
#include <QMimeDatabase>
#include <QPointer>
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "corvina/Source/Controllers/Document/MissingThings.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Document/presentError.h"
#include "corvina/Source/Controllers/Exchange/ExchangeCommands.h"
#include "corvina/Source/Controllers/Help/WsSplashPanel.h"
#include "corvina/Source/Controllers/Scripts/KorvanScript.h"
#include "corvina/Source/Controllers/Window/StageMessage.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsLoadInfo.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/Activity.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/Performance.h"
#include "corvina/Source/Engine/Scripts/ControllerInfo.h"
#include "corvina/Source/Engine/Scripts/ControllerScripts.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsStageResources.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "frameworks/Tessel/theme.h"
#include "pelionloopbrowser/Library/LibraryJobs.h"
#include "pelionloopbrowser/Packs/DfVelvoManager.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "pelionpro/ui/PnAlertCollector.h"
#include "pelionpro/ui/PnLoopBrowser.h"
#include "platform/audio/AudioDevices.h"
#include "platform/base/Clock.h"
#include "platform/base/Folders.h"
#include "platform/base/Log.h"
#include "platform/jack/JackClient.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/values/InOneLine.h"

namespace {

// In lower case, so that "Song.CONCERT" is a concert too. Only what follows the last dot counts.
QString typeOf(const QString& path) { return QFileInfo(path).suffix().toLower(); }

// Decides by the file's extension, as desktops do.
bool isOfKnownType(const QString& path)
{
    const auto extension = typeOf(path);
    // The made-up name keeps patterns for whole file names from matching, so that only the
    // extension decides.
    return extension == "concert"
        || (!extension.isEmpty() && !QMimeDatabase().mimeTypesForFileName("file." + extension).isEmpty());
}

constexpr double oldestTessel = 883;
// A tenth of a second. Smaller differences between two readings do not count as sleep.
constexpr uint64_t shortestSleep = 100'000;  // microseconds

WsAppDelegate* g_shared = nullptr;

UserSettings& settings() { return UserSettings::standard(); }

void showStatus(const QString& text)
{
    logText(text.toStdString());
    WsSplashPanel::sharedInstance().setStatusString(text);
}

std::string driverName(const QString& preference)
{
    const auto name = settings().stringForKey(preference);
    return name.isEmpty() ? "System Default" : name.toStdString();
}

// Whether a menu is open or a mouse button is down.
bool isTracking() { return QApplication::activePopupWidget() || QGuiApplication::mouseButtons() != Qt::NoButton; }

Alert missingInputAlert(const QList<WsMIDIPortReference>& ports)
{
    QStringList names;
    for (const auto port : ports)
        names << '"' + nameInText(WsMIDIPortName(port)) + '"';
    // Several ports can have the same name, which the message then gives once.
    names.removeDuplicates();
    Alert alert(Alert::Warning, WsAppDelegate::tr("MIDI Input no longer available"),
        WsAppDelegate::tr("A MIDI Input used by this concert is no longer available: %1. If this is not intended, "
                          "please check all USB and MIDI devices and cables to make sure they are connected and "
                          "working.")
            .arg(names.join(", ")));
    alert.setDontWarnDefaultsKey("dontWarnAgain_MIDIInputLost", Alert::Default);
    return alert;
}

// After a message that had ended full screen. With a loose contact, the performer has no hand free to do it.
void fillScreenAgain(WsMainWindowController* controller)
{
    // Another question or an open menu must not be disturbed by the change of mode. The window
    // also stays as it is if it is no longer in the Perform mode, as somebody has changed it
    // since.
    const bool isInUse = QApplication::activeModalWidget() || QApplication::activePopupWidget();
    if (controller && controller->windowMode() == WsWindowMode::Perform && !isInUse)
        controller->setWindowMode(WsWindowMode::FullScreen);
}

// Ends the program without waiting for a sound server that hangs. Pending work would also keep it from quitting.
// Everything is saved by now.
[[noreturn]] void quitAtOnce()
{
    // quick_exit() runs no destructors, so the settings have to be written explicitly before.
    settings().synchronize();
    std::quick_exit(0);
}

// True if the program is not in use, nothing is audible, and nothing moves by itself.
bool isAtRest()
{
    const auto* document = WsApplication::currentDocument();
    return !activity::isRecent() && PnAudioIsSilent() && !WsLoadInfo::sharedInstance().documentIsLoading()
        && !PnTransportIsPlaying(document ? document->pelionDocument() : nullptr);
}

}  // namespace

// Starts with the present total, so that sleep before the launch is not taken for a new one. The
// alert for no ports is a placeholder, which is replaced before anything is shown.
WsAppDelegate::WsAppDelegate(WsDocumentController& documents)
    : m_documents(documents), m_timeAsleep(microsecondsAsleep()), m_missingInputAlert(missingInputAlert({}))
{
    g_shared = this;
}

WsAppDelegate::~WsAppDelegate()
{
    // Comes before g_shared is cleared, so that code which runs during the shutdown, such as the
    // closing of documents, still finds the delegate.
    applicationWillTerminate();
    g_shared = nullptr;
}

WsAppDelegate* WsAppDelegate::sharedDelegate() { return g_shared; }

// ---- Start ---------------------------------------------------------------------------------------------------------

void WsAppDelegate::launch(const QStringList& files)
{
    if (!applicationWillFinishLaunching())
        return;
    // Nothing is opened here yet: while m_isLoaded is false, the files are only queued. The next
    // call opens them.
    applicationOpenFiles(files);
    applicationDidFinishLaunching();
}

bool WsAppDelegate::applicationWillFinishLaunching()
{
    WsSplashPanel::sharedInstance().showStartUpWindow();
    showStatus(tr("Initializing..."));
    PnApplicationRegisterAlertCallback(
        [](const std::string& key) { return QCoreApplication::translate("PelionPro", key.c_str()).toStdString(); });
    PnAlertCollector::sharedInstance().show = [](Alert alert, const auto& end) {
        // The window can be closed while the message waits for its answer; the pointer is then
        // null and fillScreenAgain() does nothing.
        const QPointer controller = WsApplication::mainWindowController();
        const bool wasFullScreen = controller && controller->windowMode() == WsWindowMode::FullScreen;
        alert.setEscapeAnswer(Alert::Escape);  // also when what was missing is there again
        const auto close = [=](Alert::Answer answer) {
            end();
            // Any other answer leaves the window in the mode that the message has brought about.
            if (wasFullScreen && answer == Alert::Escape)
                fillScreenAgain(controller);
        };
        showStageMessage(alert, close, InFullScreen::EndsIt);
    };
    // From the start: a modal message about the first concert holds up the rest of the launch.
    m_connectionWatch.emplace([this] { return m_jack && m_jack->isOnline() && !m_jack->isServerNew(); });
    PnAlertCollector::sharedInstance().patchesThatUse = [](const std::string& subject) {
        const auto* document = WsApplication::currentDocument();
        return document && document->concert() ? missingThings::patchesThatUse(*document, subject) : QString();
    };
    LibraryJobs::showMessage = [](const Alert& message, const auto& end) { showStageMessage(message, end); };
    constexpr int formerSwitch = 8;  // nothing reads it any more
    // Clears this one bit and keeps the others: 13 becomes 5. Nothing is written if the bit is not
    // set.
    if (const int switches = settings().intForKey("XSTREAM"); switches & formerSwitch)
        settings().setValue(switches & ~formerSwitch, "XSTREAM");

    if (const auto damaged = WsDamagedStageResource(); !damaged.isEmpty())
        logMessage("The file \"%s\" is missing or damaged. Please install Corvina again.", qUtf8Printable(damaged));
    // The order matters: with a runtime that is too old, audio is not even started.
    if (!checkTesselVersion(TesselVersionNumber) || !startAudio()) {
        QCoreApplication::exit(EXIT_FAILURE);
        return false;
    }
    showStatus(tr("Initializing MIDI..."));
    // Needs the client that startAudio() has created, so it cannot move further up.
    WsMIDIStartup(*m_jack);
    if (settings().boolForKey("channelStrip_ShowVelvos")) {
        showStatus(tr("Initializing Velvo Manager..."));
        DfVelvoManager::sharedVelvoManager();
    } else {
        forgetVelvoManager();
    }
    return true;
}

bool WsAppDelegate::checkTesselVersion(double version)
{
    if (version >= oldestTessel)
        return true;
    const auto needed = tr("This version of Corvina requires Tessel Runtime 5.0 (%1) or newer.");
    const auto installed = tr("Currently installed Tessel Runtime version:");
    Alert alert(Alert::Critical, tr("Wrong Tessel Runtime version installed."),
        needed.arg(oldestTessel, 0, 'f', 1) + "\n\n" + installed + "\n" + QString::number(version, 'f', 1));
    alert.setButtons(tr("Quit"));
    alert.runModal();
    return false;
}

bool WsAppDelegate::startAudio()
{
    showStatus(tr("Initializing Audio..."));
    m_jack = std::make_unique<JackClient>();
    // The search by prefix also finds longer keys, so contains() looks for this exact one. A
    // negative value becomes 0, as the conversion to an unsigned number would make it huge.
    if (settings().keysWithPrefix("AudioLatency").contains("AudioLatency"))  // not by default, as all programs get it
        m_jack->restorePeriod(uint32_t(std::max(settings().intForKey("AudioLatency"), 0)));
    // Keeps working with the client, so it is created after it and released before it.
    m_devices = std::make_unique<AudioDevices>(m_jack.get());

    PnStartup startup;
    startup.programName = "Corvina";
    startup.outputDriver = driverName("OutputAudioDriverName");
    startup.inputDriver = driverName("InputAudioDriverName");
    startup.latencyStep = WsPreferences::audioLatencyEnum();
    startup.hasSafetyBuffer = settings().boolForKey("AudioSafetyBuffer");
    WsPreferences::setAudioSafetyBuffer(startup.hasSafetyBuffer);
    if (const int32_t error = PnApplicationInit(startup)) {
        logMessage("The audio engine does not start (%d).", error);
        // The start-up window would otherwise stay on the screen although the launch has failed.
        WsSplashPanel::releaseSharedInstance();
        return false;
    }
    // The engine may settle on another rate than the one asked for. If 96000 is wanted and 48000
    // accepted, 48000 is stored and requested at the next start.
    const double wanted = settings().doubleForKey("sampleRate");
    if (const double accepted = PnAudioSetSampleRate(wanted); accepted != wanted)
        settings().setValue(accepted, "sampleRate");
    PnLv2PlugInsScan();
    return true;
}

void WsAppDelegate::forgetVelvoManager()
{
    for (const char* prefix : {"QVDDatabase", "QVDNumKnownReceipts", "QVDKnownReceipts", "QVDVersion"}) {
        // Goes through keys that exist, so it does nothing when they were removed at an earlier
        // start.
        for (const auto& key : settings().keysWithPrefix(prefix))
            settings().remove(key);
    }
}

void WsAppDelegate::applicationDidFinishLaunching()
{
    showStatus(tr("Initializing Graphics..."));
    WsWorkspaceManager::preloadGLData();
    runCallbackScript("launch.scpt", [] { showStatus(tr("Execute launch script...")); });
    // The first pass opens documents and keeps layouts and patches back, as these need a concert.
    // The second pass, after the document controller has finished its own launch, hands them over.
    // Those that still find no concert stay queued until a document becomes the main one.
    openDeferredFiles(true);
    m_documents.applicationDidFinishLaunching();
    openDeferredFiles(false);
    // Set only after both passes: files that arrive during them join the queue instead of starting
    // a second run.
    m_isLoaded = true;
    registerObservers();
    WsSplashPanel::releaseSharedInstance();
}

void WsAppDelegate::registerObservers()
{
    auto& center = NotificationCenter::defaultCenter();
    // Patches and layouts that were opened without a concert wait for the next one.
    m_observations.push_back(center.addObserver(WsDocument::didBecomeMainNotification, [this](const auto&) {
        // The empty list adds nothing and just works through the queue. It is delayed so that the
        // document has finished becoming the main one.
        if (!m_deferredFiles.isEmpty())
            m_delayed.perform("openDeferredFiles", 0, [this] { applicationOpenFiles({}); });
    }));
    const auto rememberMissingPorts = [this] {
        // Ports that are offline when a concert opens were not lost during the performance, so
        // midiObjectRemovedWarning() leaves them out.
        m_portsMissingAtOpening.clear();
        WsMIDIPortReference port;
        for (int32_t slot = 0; WsMIDIGetPortAtIndex(slot, &port); ++slot)
            if (WsMIDIPortIsOffline(port))
                m_portsMissingAtOpening.append(port);
    };
    m_observations.push_back(center.addObserver(WsDocument::didLoadNotification, rememberMissingPorts));
    m_observations.push_back(center.addObserver(
        MIDIObjectRemovedNotification, [this](const MIDIInputsRemoved& removed) { midiObjectRemoved(removed.ports); }));
    m_observations.push_back(
        center.addObserver(MIDIConfChangedNotification, [this] { closeWarningOfReturnedInputs(); }));
    rememberMissingPorts();  // the first concert is open already
    m_observations.push_back(center.addObserver(MIDILoopDetectedNotification, [this](const MIDILoop& loop) {
        // Copied, because the notification's data need not exist any more when the delayed warning
        // runs.
        const auto port = loop.port;
        m_delayed.perform("midiLoopDetectedWarning", 0, [this, port] { midiLoopDetectedWarning(port); });
    }));
    m_observations.push_back(
        center.addObserver(controllerScriptFailedNotification, [this](const ControllerScriptFailure& failure) {
            m_delayed.perform("controllerScriptWarning " + failure.controller, 0, [failure] {
                showStageMessage(Alert(Alert::Warning,
                                     tr("\"%1\" is played without its script.").arg(nameInText(failure.controller)),
                                     inOneLine(failure.reason) + "\n\n"
                                         + tr("To start the script again, plug the controller in again.")),
                    nullptr);
            });
        }));
    m_observations.push_back(center.addObserver(controllerScriptStartedNotification,
        [this](const ControllerScriptStart& start) { tellOfNewControllerScript(start); }));
    m_observations.push_back(center.addObserver(
        UserSettings::notSavedNotification, &settings(), [this] { settingsNotSavedWarning(); }));
    // A failure during the launch came before anybody observed it, so the present state is checked
    // once.
    if (!settings().problem().isEmpty())
        m_delayed.perform("settingsNotSavedWarning", 0, [this] { settingsNotSavedWarning(); });
}

// ---- End -----------------------------------------------------------------------------------------------------------

void WsAppDelegate::applicationWillTerminate()
{
    for (auto* document : m_documents.documents())
        document->close();
    // The script for quitting runs only if the launch was completed, which is also when the one
    // for launching has had its turn.
    if (m_isLoaded)
        runCallbackScript("quit.scpt");
    // From here on nothing may call back: the timer, the observers, the watch and the delayed
    // calls all use this object or the engine, which is about to go.
    stopIdleTimer();
    m_observations.clear();
    m_connectionWatch.reset();
    m_delayed.cancelAll();
    PnLoopBrowserDelete();
    // If the engine does not end, quitAtOnce() does not return, and the steps below are left out.
    if (!PnApplicationExit())
        quitAtOnce();
    PnAlertCollector::releaseSharedInstance();
    WsMIDIShutdown();
    m_isLoaded = false;
    m_devices.reset();
    // There is no client if the launch stopped at the version check.
    if (m_jack && !m_jack->end())
        quitAtOnce();
    m_jack.reset();
}

// ---- Files ---------------------------------------------------------------------------------------------------------

void WsAppDelegate::applicationOpenFiles(const QStringList& files, const std::shared_ptr<void>& waiting)
{
    QStringList paths;
    for (const auto& file : files)
        paths.append(QDir::cleanPath(file));  // shells append a slash to a folder's name
    // The handle is kept together with the paths and let go when the queue has been worked
    // through, so whoever holds the other end can tell that the files were dealt with.
    const auto defer = [&] {
        m_deferredFiles += paths;
        m_waitingForFiles.push_back(waiting);
    };
    if (!m_isLoaded)
        return defer();
    // Tries again every half second until the documents are free. The handle travels along and so
    // stays alive meanwhile.
    if (m_documents.isBusy())
        return m_delayed.perform("retryOpenFiles", 0.5, [=, this] { applicationOpenFiles(paths, waiting); });
    auto concerts = paths;
    concerts.removeIf([](const QString& path) { return typeOf(path) != "concert"; });
    // Without a window, the program would quit. This lock must not end while it launches: it would quit then.
    const QEventLoopLocker keepsRunning;
    if (!concerts.isEmpty()) {
        m_documents.hideTemplates();
        // If the current document is to stay open, the whole request is dropped, including layouts
        // and patches that came with the concerts.
        if (!m_documents.checkToCloseCurrentDocument(concerts))
            return;
    }
    defer();
    // This call came from inside openFile(), for example while a question was open. The loop that
    // is already running picks up the new files.
    if (m_isOpeningFiles)
        return;
    openDeferredFiles(false);
    // Opening may have failed, or only patches that need a concert were given. An empty document
    // then keeps the program usable.
    if (m_documents.documents().empty())
        m_documents.newDocument();
}

void WsAppDelegate::openDeferredFiles(bool defersLayoutsAndPatches)
{
    m_isOpeningFiles = true;
    QStringList kept;
    // More files can be added while one is opened.
    while (!m_deferredFiles.isEmpty()) {
        // Taken out before it is opened, so a file that fails is not tried again.
        const auto path = m_deferredFiles.takeFirst();
        const auto type = typeOf(path);
        const auto kind = type == "layout" ? FileKind::Layout : type == "patch" ? FileKind::Patch : FileKind::Document;
        // Layouts and patches go into an open concert and cannot be opened on their own.
        const bool needsConcert = kind != FileKind::Document;
        if (needsConcert && (defersLayoutsAndPatches || !ExchangeCommands::current()))
            kept.append(path);
        else
            openFile(path, kind != FileKind::Document || isOfKnownType(path) ? kind : FileKind::Unknown);
    }
    // The queue is empty at this point, so nothing that was added meanwhile is overwritten.
    m_deferredFiles = kept;
    // Also lets go of those whose layouts or patches are still kept, as the next concert may be a
    // long time away.
    m_waitingForFiles.clear();
    m_isOpeningFiles = false;
}

void WsAppDelegate::openFile(const QString& path, FileKind kind)
{
    DocumentError error {tr("The document \"%1\" could not be opened.").arg(fileNameInText(path)), {}};
    // Qt replaces bytes that are not UTF-8 by this character.
    if (path.contains(QChar::ReplacementCharacter) && !QFileInfo::exists(path)) {
        error.suggestion = tr("Its name or that of a folder above it is not UTF-8. Please rename it.");
        return presentError(error);
    }
    auto* exchange = ExchangeCommands::current();
    if (kind == FileKind::Patch && exchange)
        return exchange->addPatchSetWithURL(path);
    if (kind == FileKind::Layout && exchange)
        return exchange->openLayoutWithURL(path);
    if (kind == FileKind::Unknown)
        error.suggestion = QFileInfo::exists(path) ? tr("Corvina cannot open files of this type.") : tr("It does not exist.");
    // Files of an unknown type skip the attempt and go straight to the message. Otherwise
    // openChosen() gets the error so that it can add the reason.
    if (kind != FileKind::Document || !m_documents.openChosen(path, &error))
        presentError(error);
}

void WsAppDelegate::applicationWasStartedAgain(const QStringList& paths, const std::shared_ptr<void>& waiting)
{
    if (auto* question = QApplication::activeModalWidget())
        question->activateWindow();  // this question has to be answered first
    applicationOpenFiles(paths, waiting);
    // Starting the program again without files just asks for its window. With files, the call
    // above has done all that is needed.
    if (!m_isLoaded || !paths.isEmpty() || m_documents.isLoading())
        return;
    if (auto* controller = WsApplication::mainWindowController())
        controller->showWindow();
    else if (!QApplication::activeModalWidget())
        m_documents.newDocument();
}

// ---- Idle ----------------------------------------------------------------------------------------------------------

void WsAppDelegate::startIdleTimer() { m_pelionIdleTimer.start(); }
void WsAppDelegate::stopIdleTimer() { m_pelionIdleTimer.stop(); }

// A timer does not fire again until its callback has returned, which can take as long as a dialog is open. So the
// callback only queues the actual work.
void WsAppDelegate::queueIdle()
{
    QMetaObject::invokeMethod(this, &WsAppDelegate::timerIdle, Qt::QueuedConnection);
}

void WsAppDelegate::timerIdle()
{
    // A call that was queued before stopIdleTimer() can still arrive afterwards, when the engine
    // may be gone.
    if (!m_pelionIdleTimer.isActive())
        return;
    const uint64_t timeAsleep = microsecondsAsleep();
    // Both are running totals. From 5,000,000 to 65,000,000 the machine has slept for a minute;
    // from 5,000,000 to 5,040,000 is below the limit. The stored total is renewed each time, so
    // small differences do not add up to a false wake-up.
    if (timeAsleep > std::exchange(m_timeAsleep, timeAsleep) + shortestSleep)
        didAwakeFromSleep();

    // The framework may ask the user something, and the concert may be closed before the answer.
    const QPointer<WsDocument> document = WsApplication::currentDocument();
    const bool hasNews = PnApplicationIdle(document ? document->pelionDocument() : nullptr);
    activity::setAtRest(isAtRest());  // meters then show the levels that were just read, before these fall
    if (!hasNews || !document || !document->isActive())
        return;
    // Ordinary actions could change what the user is just dragging or choosing from, so they wait
    // for a later call, when the button is up and the menu closed.
    if (isTracking()) {
        document->corvinaEngine()->mainThreadDeliverUrgentActions(document);
        return;
    }
    NotificationCenter::defaultCenter().post(WsDocument::idleCallNotification, document.data());
    // Checked again, because an observer of the notification may have closed the document.
    if (const auto engine = document ? document->corvinaEngine() : nullptr)
        engine->mainThreadDeliverInDocument(document);
}

void WsAppDelegate::didAwakeFromSleep()
{
    NotificationCenter::defaultCenter().post(didWakeNotification);
    if (auto* document = WsApplication::currentDocument())
        document->panicWithExternalInstrumentsAllNotesOff(false, false);
}

// ---- Warnings ------------------------------------------------------------------------------------------------------

namespace {

// How the concert uses an input: not at all, like any other one that somebody plays, or because it was chosen.
enum class InputUse { None, OneOfAll, Chosen };

InputUse useOfInput(const WsDocument& document, WsMIDIPortReference port)
{
    // A controller's port can stand for several inputs. This asks whether the given one is among
    // them, while isChosenFor wants exactly this port.
    const auto includes = [=](WsMIDIPortReference ports) { return MIDIInput {ports}.includes({port}); };
    // Pedals and wheels are often assigned to all ports, so that does not count.
    const auto isChosenFor = [=](const WsController& controller) { return controller.port() == port; };
    const auto isHeardBy = [=](const WsController& controller) {
        return controller.type() == WsController::KeyboardRange && includes(controller.port());
    };
    const auto& setup = document.hardwareSetup();
    const auto& concert = document.concert();
    // An input also counts as chosen if it sends the program changes, or the clock whose tempo the
    // concert follows. The clock's port does not matter while the concert keeps its own tempo.
    if ((setup && std::ranges::any_of(setup->controllers(), isChosenFor))
        || (concert
            && (concert->programChangePort() == port
                || (concert->followMIDITempo() && includes(concert->midiClockPort())))))
        return InputUse::Chosen;
    // Without a hardware setup, every input is heard. An input that has not been used so far is
    // not missed, even if it could have been heard.
    const bool isHeard = !setup || setup->playsFromAllInputs() || std::ranges::any_of(setup->controllers(), isHeardBy);
    return isHeard && WsMIDIUseOfInput(port) != MIDIInputUse::None ? InputUse::OneOfAll : InputUse::None;
}

// Whether the performer has to know at once. A guest's keyboard may go when its keys are released, as long as there is
// another one whose keys have played.
bool isMissedOnStage(const WsDocument& document, WsMIDIPortReference port)
{
    // Keys that are held at the moment of the loss would be cut off or hang, so this cannot wait.
    if (useOfInput(document, port) == InputUse::Chosen || WsMIDIUseOfInput(port) == MIDIInputUse::Held)
        return true;
    WsMIDIPortReference other;
    // The comparison relies on the order of the MIDIInputUse values: Keys and all that follow it
    // count as played. Offline inputs are no replacement.
    for (int32_t slot = 1; WsMIDIGetPortAtIndex(slot, &other); ++slot)
        if (!WsMIDIPortIsOffline(other) && WsMIDIUseOfInput(other) >= MIDIInputUse::Keys)
            return false;
    return true;
}

}  // namespace

// Unplugging a device can remove several ports.
void WsAppDelegate::midiObjectRemoved(const QList<WsMIDIPortReference>& ports)
{
    m_removedPorts += ports;
    // Each removal restarts the wait. Ports that go at 0 and 0.1 seconds lead to one warning at
    // 0.3 seconds that covers both.
    m_delayed.cancel("midiObjectRemovedWarning");
    m_delayed.perform("midiObjectRemovedWarning", 0.2, [this] { midiObjectRemovedWarning(); });
}

void WsAppDelegate::midiObjectRemovedWarning()
{
    const auto* document = WsApplication::currentDocument();
    auto missing = std::exchange(m_removedPorts, {});
    // After a loose contact, ports may be back already.
    missing.removeIf([&](auto port) {
        // What remains is still offline, matters to the concert, was there when the concert opened
        // and is not yet named in the open message.
        return !document || !WsMIDIPortIsOffline(port) || useOfInput(*document, port) == InputUse::None
            || m_portsMissingAtOpening.contains(port) || m_missingPorts.contains(port);
    });
    if (missing.isEmpty() || !WsApplication::mainWindowController())
        return;
    // One message names all of them.
    const auto ports = m_missingPorts + missing;
    // Closing can run the end of the former message, which clears m_missingPorts. So the joined
    // list was copied before and is stored only afterwards.
    m_missingInputAlert.close();
    m_missingPorts = ports;
    m_missingInputAlert = missingInputAlert(ports);
    const bool isUrgent = std::ranges::any_of(ports, [=](auto port) { return isMissedOnStage(*document, port); });
    // The number tells messages apart: if an older one ends late, it must not clear the ports that
    // a newer one has announced.
    const auto end = [self = QPointer<WsAppDelegate>(this), number = ++m_missingInputAlerts](auto) {
        if (!self || self->m_missingInputAlerts != number)
            return;
        self->m_missingPorts.clear();
        self->m_leftFullScreen = nullptr;
    };
    if (m_connectionWatch)
        m_connectionWatch->remember();
    // The message may be modal, and the window can be gone when showStageMessage() returns.
    const QPointer controller = WsApplication::mainWindowController();
    const bool wasFullScreen = controller->windowMode() == WsWindowMode::FullScreen;
    showStageMessage(m_missingInputAlert, end, isUrgent ? InFullScreen::EndsIt : InFullScreen::Waits);
    // Remembers the window only if this message has ended full screen, so that
    // closeWarningOfReturnedInputs() can restore it without the user's help.
    if (wasFullScreen && controller && controller->windowMode() == WsWindowMode::Perform)
        m_leftFullScreen = controller;
}

void WsAppDelegate::closeWarningOfReturnedInputs()
{
    // An input that has come back leaves this list too, so that losing it again does lead to a
    // warning.
    m_portsMissingAtOpening.removeIf([](auto port) { return !WsMIDIPortIsOffline(port); });
    // Without a returned port among the announced ones, the open message is still right.
    if (m_missingPorts.removeIf([](auto port) { return !WsMIDIPortIsOffline(port); }) == 0)
        return;
    // Some inputs are still missing: the open message stays and now names only these.
    if (!m_missingPorts.isEmpty())
        return m_missingInputAlert.setTextsFrom(missingInputAlert(m_missingPorts));
    // Taken out before the message is closed, as its end can reset m_leftFullScreen.
    const auto controller = std::exchange(m_leftFullScreen, nullptr);
    m_missingInputAlert.close();
    fillScreenAgain(controller);
}

// Once for each script. It may have come with a library of sounds that somebody has sent, and can silence the
// controller in all concerts. It writes to devices only when the user has closed the message.
void WsAppDelegate::tellOfNewControllerScript(const ControllerScriptStart& start)
{
    if (ControllerScripts::isKnown(start.script))
        return;
    m_delayed.perform("newControllerScript " + start.script, 0, [start] {
        showStageMessage(
            Alert(Alert::Informational,
                tr("\"%1\" is played through the script \"%2\".")
                    .arg(nameInText(start.controller), fileNameInText(start.script)),
                tr("The script decides what is heard of it. When you close this message, it can also change settings "
                   "of your controllers and synthesizers. If it is not yours, first delete it from this folder:")
                    + '\n' + inOneLine(QFileInfo(start.script).path())),
            [start](auto) {
                // Noted only when the message has been closed, and before the search for scripts,
                // which then finds this one known.
                ControllerScripts::userWasToldOf(start.script);
                WsMIDILookForScripts();
            });
    });
}

void WsAppDelegate::settingsNotSavedWarning()
{
    constexpr double pause = 5;
    if (settings().problem().isEmpty())
        return;  // they have been saved while this warning waited
    const auto* document = WsApplication::currentDocument();
    // Does not interrupt a performance or a document that is being worked on; it asks again every
    // five seconds. If the settings have been saved by then, the check above ends this.
    if ((document && document->liveMode()) || m_documents.isBusy())
        return m_delayed.perform("settingsNotSavedWarning", pause, [this] { settingsNotSavedWarning(); });
    showStageMessage(Alert(Alert::Warning, tr("Your preferences cannot be saved."),
                         tr("What you change in them is lost when you quit.") + "\n\n" + settings().problem()),
        nullptr);
}

void WsAppDelegate::midiLoopDetectedWarning(WsMIDIPortReference port)
{
    if (!WsApplication::mainWindowController())
        return;
    Alert alert(Alert::Critical, tr("MIDI Loop detected"),
        tr("A MIDI Loop while receiving MIDI events on Port \"%1\" was detected.").arg(WsMIDIPortDisplayName(port)));
    alert.setButtons(tr("Take online"), tr("Trigger Panic"), tr("Keep offline"));
    // Dismissing the message counts as "Keep offline", so the loop does not start again by
    // accident.
    alert.setEscapeAnswer(Alert::Other);
    alert.setIsWaitedFor();
    const auto end = [port](Alert::Answer answer) {
        // Looked up when the answer comes, as another concert may be open by then. The Alt key is
        // read at that time too and makes the panic thorough.
        auto* document = WsApplication::currentDocument();
        const bool isThorough = WsModifierKeysAreDown(Qt::AltModifier);
        if (answer == Alert::Default)
            WsMIDISetPortInputSuspended(port, true);  // despite its name, true ends the suspension
        else if (answer == Alert::Alternate && document)
            document->panicWithExternalInstrumentsAllNotesOff(isThorough, isThorough);
    };
    showStageMessage(alert, end, InFullScreen::EndsIt);
}
