// Commands of the main window for live performance.
#include <QAction>
#include <QDeadlineTimer>
#include <QToolTip>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/MainMenu.h"
#include "corvina/Source/Controllers/Preferences/WsPreferencesAudio.h"
#include "corvina/Source/Controllers/Scripts/KorvanScript.h"
#include "corvina/Source/Controllers/Window/StageMessage.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsLoadInfo.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNumberMapping.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/Alert.h"

namespace {

constexpr qsizetype longestShownValue = 100;  // of a script, at its screen control

// Anything that is not a QAction, including a null sender, gives -1, which matches neither 0 nor 1
// in the callers' switches. An action whose data is unset or not a number gives 0, so it counts as
// "previous".
int tagOf(const QObject* sender)
{
    const auto* action = qobject_cast<const QAction*>(sender);
    return action ? action->data().toInt() : -1;
}

}  // namespace

// While the user learns in edit mode, the command is assigned to the selected screen control.
void WsMainWindowController::learnActionMappingWithIndex(WsAction action)
{
    // The callers run their command whether or not this does anything, so while learning, a click
    // both performs the command and assigns it. Without a current node or a selected screen
    // control there is nothing to assign to, and the call returns silently.
    auto* document = concertDocument();
    if (!m_learnController->learnModeEnabled() || m_windowMode == WsWindowMode::Layout || !document->currentNode()
        || m_standardWorkspaceController->activePluginIdentity() == Key())
        return;
    m_learnController->learnMapping(
        WsActionParameterMapping::actionMappingWithIndexReferenceDocument(int32_t(action), {}, document));
}

bool WsMainWindowController::isCurrentDocument() const
{
    // Without a document controller there is no other concert to compare with, so this one counts
    // as current.
    const auto* documents = WsDocumentController::sharedDocumentController();
    return !documents || documents->currentDocument() == concertDocument();
}

void WsMainWindowController::switchPatch(QObject* sender)
{
    // The command is learned before the patch changes, while the current node and the selected
    // screen control are still those the user sees. A tag other than 0 or 1 does nothing.
    m_learnController->goOnAfter([&] {
        switch (tagOf(sender)) {
        case 0: learnActionMappingWithIndex(WsAction::PreviousPatch); return concertDocument()->previousPatch(this);
        case 1: learnActionMappingWithIndex(WsAction::NextPatch); return concertDocument()->nextPatch(this);
        }
    });
}

void WsMainWindowController::switchSet(QObject* sender)
{
    m_learnController->goOnAfter([&] {
        switch (tagOf(sender)) {
        case 0: learnActionMappingWithIndex(WsAction::PreviousSet); return concertDocument()->previousSet(this);
        case 1: learnActionMappingWithIndex(WsAction::NextSet); return concertDocument()->nextSet(this);
        }
    });
}

void WsMainWindowController::resetMIDI(QObject* sender)
{
    // Shift is an alternative, as many window managers use Alt-clicks themselves.
    const bool isThorough = tagOf(sender) == fullPanicTag || WsModifierKeysAreDown(Qt::AltModifier)
        || WsModifierKeysAreDown(Qt::ShiftModifier);
    // Unlike the commands for playing, this one does not ask isCurrentDocument(), so hanging notes
    // can also be ended in a concert that is not the current one.
    learnActionMappingWithIndex(WsAction::Panic);
    concertDocument()->panicWithExternalInstrumentsAllNotesOff(isThorough, isThorough);
    NotificationCenter::defaultCenter().post(userTriggeredPanicNotification, this);
}

void WsMainWindowController::toggleMetronome(QObject*)
{
    // Layout mode is refused only here. setMetronome(), which mappings call directly, checks just
    // for the current document.
    if (!isCurrentDocument() || m_windowMode == WsWindowMode::Layout)
        return;
    // The state to invert is read from the preference and not from the mixer. A metronome that
    // sounds only because of retainMetronome() therefore counts as off here.
    setMetronome(!UserSettings::standard().boolForKey("metronomeEnabled"));
}

void WsMainWindowController::setMetronome(bool isOn)
{
    if (!isCurrentDocument())
        return;
    // The preference is the lasting state of the metronome, and releaseMetronome() falls back on
    // it.
    UserSettings::standard().setValue(isOn, "metronomeEnabled");
    // Turning the metronome on starts a stopped transport where it stands, without rewinding.
    // Turning it off leaves the transport running, since loops or a song may depend on it.
    if (isOn && !concertDocument()->sequencerIsPlaying())
        concertDocument()->sequencerStartWithRewind(false);
    learnActionMappingWithIndex(WsAction::Metronome);
    Commands::validateToolBars();
}

void WsMainWindowController::togglePlayStop(QObject*)
{
    if (!isCurrentDocument())
        return;
    learnActionMappingWithIndex(WsAction::PlayStop);
    // This must be asked before the toggle, which changes the answer.
    const bool starts = !concertDocument()->canStopPlaying();
    concertDocument()->sequencerToggleStartStop();
    // A newcomer expects the song. On stage, nothing covers the screen.
    if (const auto way = starts && m_windowMode == WsWindowMode::Edit ? wayToPlaySong() : QString(); !way.isEmpty())
        QToolTip::showText(
            QCursor::pos(), tr("This starts the beat, for the metronome, loops and plug-ins.") + '\n' + way, window());
}

// Tells where the button Play Song is. Empty if the current patch has no song.
QString WsMainWindowController::wayToPlaySong() const
{
    const auto node = concertDocument()->currentNode();
    const auto channels = node ? node->effectiveChannels() : WsChannels();
    // Only the first channel that ignores MIDI input is taken as the song, even if the patch has
    // several.
    const auto song = std::ranges::find_if(channels, &WsAbstractChannel::ignoresMIDIInput);
    if (song == channels.end())
        return {};
    // The short hint needs the song to be the only selected channel. If others are selected with
    // it, the longer hints below apply.
    if (m_mixerViewController->selectedChannels() == WsChannels {*song})
        return tr("To play the song, click Play Song, below the stage.");
    // The effective channels can belong to another node than the current one. If the song “Intro”
    // belongs to “Act 1” while a patch inside it is selected, the user has to click “Act 1” first,
    // so the last text names both.
    const auto owner = (*song)->parent();
    if (!owner || owner == node)
        return tr("To play “%1”, click its channel strip, and then Play Song, below the stage.").arg((*song)->name());
    // Both names go into one call of arg(), so a name that itself contains “%2” is not taken for a
    // placeholder.
    return tr("To play “%1”, click “%2” in the Patch List, the song's channel strip, and then Play Song.")
        .arg((*song)->name(), owner->name());
}

void WsMainWindowController::toggleRecording(QObject*)
{
    if (isCurrentDocument())
        setRecordingToStateFromMapping(!concertDocument()->mixerModelController()->isRecording(), nullptr);
}

void WsMainWindowController::setRecordingToStateFromMapping(
    bool isOn, const std::shared_ptr<WsParameterMapping>& mapping)
{
    // Both callers pass a state that differs from the mixer's present one, so this starts or stops
    // and is not asked to repeat itself. The mapping is null if the command came from the button.
    learnActionMappingWithIndex(WsAction::Record);
    auto& mixer = *concertDocument()->mixerModelController();
    DocumentError error;
    const bool isDone = isOn ? mixer.startRecordingOutErrorFromMapping(&error, mapping)
                             : mixer.stopRecordingOutErrorFromMapping(&error, mapping);
    // A failure without an error text stays silent.
    if (!isDone && error)
        mixer.showProblem(error);
}

void WsMainWindowController::tapTempo(QObject*)
{
    constexpr std::chrono::milliseconds flash(120);
    // The tap is counted before anything else, so that learning and redrawing do not delay it.
    concertDocument()->corvinaEngine()->corvinaConfiguration().tapTempo();
    learnActionMappingWithIndex(WsAction::TapTempo);
    m_isTempoLit = true;
    Commands::validateToolBars();
    // At 120 beats per minute the taps are 500 ms apart, so the button is lit for 120 ms and dark
    // for 380 ms. With this window as context, the timer does not fire once the window is gone.
    QTimer::singleShot(flash, this, [this] {
        m_isTempoLit = false;
        Commands::validateToolBars();
    });
}

void WsMainWindowController::toggleMasterMute(QObject*)
{
    learnActionMappingWithIndex(WsAction::MasterMute);
    auto& configuration = concertDocument()->corvinaEngine()->corvinaConfiguration();
    configuration.setIsMasterMutedFromMapping(!configuration.isMasterMuted(), nullptr);
}

void WsMainWindowController::resetPatch(QObject*)
{
    const auto node = concertDocument()->currentNode();
    if (!isCurrentDocument() || !node)
        return;
    learnActionMappingWithIndex(WsAction::ResetCompare);
    // The wanted state is worked out once, before the node changes, and then used for both the
    // node and the configuration.
    const bool isActive = !node->compareActive();
    auto& configuration = concertDocument()->corvinaEngine()->corvinaConfiguration();
    // The flag encloses just the node's change. It is cleared again before the new state is passed
    // on.
    configuration.setResetCompareInProgress(true);
    node->setCompareActive(isActive);
    configuration.setResetCompareInProgress(false);
    configuration.setResetCompareActiveFromMapping(isActive, nullptr);
}

void WsMainWindowController::retainMetronome()
{
    ++m_metronomeRetainCount;
    concertDocument()->mixerModelController()->enableMetronome(true);
}

void WsMainWindowController::releaseMetronome()
{
    // After two retains, the first release leaves 1 and the metronome stays on; the second leaves
    // 0 and the preference decides again. A surplus release stops at 0, so it does not cancel out
    // a later retain.
    m_metronomeRetainCount = std::max(m_metronomeRetainCount - 1, 0);
    if (m_metronomeRetainCount == 0)
        concertDocument()->mixerModelController()->updateMetronomeToPrefSetting();
}

void WsMainWindowController::toggleTunerMode(QObject*)
{
    if (!isCurrentDocument())
        return;
    // The mixer holds the state of the tuner; this class keeps no copy that could differ. Mappings
    // call setTunerMode() and clearTunerMode() directly, without the check above.
    m_mixerViewController->isTunerEnabled() ? clearTunerMode() : setTunerMode();
}

void WsMainWindowController::setTunerMode(QObject*)
{
    learnActionMappingWithIndex(WsAction::Tuner);
    m_mixerViewController->setTunerEnabled(true);
}

void WsMainWindowController::clearTunerMode(QObject*)
{
    // Switching off learns the same action as switching on, as a mapping of the tuner carries the
    // state in its value.
    learnActionMappingWithIndex(WsAction::Tuner);
    m_mixerViewController->setTunerEnabled(false);
}

// ---- The engine ----

// Called when the machine is overloaded.
void WsMainWindowController::audioEngineReset()
{
    // The window briefly outlives its concert.
    if (!concertDocument() || !isCurrentDocument())
        return;
    // The transport starts again without rewinding, so a performance goes on from its position.
    // This comes before the checks below, which concern only the message.
    if (concertDocument()->corvinaEngine()->corvinaConfiguration().isPlaying())
        concertDocument()->sequencerStartWithRewind(false);
    if (WsLoadInfo::sharedInstance().documentIsLoading())
        return;
    static constexpr std::chrono::seconds quietTime(5);
    // A default-constructed deadline has already expired, so the first reset shows the message.
    // Being static, it is shared by the windows of all concerts.
    static QDeadlineTimer quiet;  // expires some time after the last reset, and never while the message is open
    if (UserSettings::standard().boolForKey("AudioShowOverloadMessage") && quiet.hasExpired()) {
        // From here until the answer, further resets find a deadline that has not expired and open
        // no second message.
        quiet = QDeadlineTimer(QDeadlineTimer::Forever);
        Alert alert(Alert::Warning, tr("System Overload."),
            tr("The audio engine was not able to process all required data in time."));
        const int larger = WsPreferencesAudio::largerBufferSize();
        // Without a larger size to offer, the alert keeps its default buttons, and the answer only
        // starts the quiet time.
        if (larger > 0) {
            alert.setButtons(tr("OK"), tr("Use a Buffer of %1 Samples").arg(larger));
            alert.setEscapeAnswer(Alert::Default);
        }
        return showStageMessage(alert, [larger](Alert::Answer answer) {
            if (answer == Alert::Alternate)
                WsPreferencesAudio::setBufferSize(larger);
            quiet.setRemainingTime(quietTime);
        });
    }
    // Each further reset starts the five seconds anew: with resets at 0 and 3 seconds, the message
    // can return after 8. A deadline of Forever must stay, or it would run out while the message
    // is still open.
    if (!quiet.isForever())
        quiet.setRemainingTime(quietTime);
}

// ---- Mappings ----

void WsMainWindowController::actionStart() { concertDocument()->sequencerStartWithRewind(true); }
void WsMainWindowController::actionContinue() { concertDocument()->sequencerStartWithRewind(false); }

// The same press, or one soon after it, may have started the next song.
void WsMainWindowController::actionStop(const MappingCommand& command)
{
    // A command at 1'000'000 passes on 980'000, which leaves 20 ms for a start that belongs to the
    // same press.
    constexpr uint64_t samePress = 20'000;  // microseconds
    concertDocument()->stopPlaying(command.time - samePress);
}

void WsMainWindowController::setMetronomeMapping(const MappingCommand& command)
{
    setMetronome(command.outgoingLongValue != 0);
}

void WsMainWindowController::setRecordingMapping(const MappingCommand& command)
{
    const bool isOn = command.outgoingLongValue != 0;
    // A control that repeats its value changes nothing, so it neither starts a second recording
    // nor reports a problem.
    if (isOn != concertDocument()->mixerModelController()->isRecording())
        setRecordingToStateFromMapping(isOn, command.mapping);
}

void WsMainWindowController::setTunerMapping(const MappingCommand& command)
{
    command.outgoingLongValue != 0 ? setTunerMode() : clearTunerMode();
}

void WsMainWindowController::setMasterMuteMapping(const MappingCommand& command)
{
    auto& configuration = concertDocument()->corvinaEngine()->corvinaConfiguration();
    configuration.setIsMasterMutedFromMapping(command.outgoingLongValue != 0, command.mapping);
}

void WsMainWindowController::resetPatchMapping(const MappingCommand& command)
{
    // Without a current node the state is still reported below, as inactive, so that the mapping
    // does not keep a value that had no effect.
    const auto node = concertDocument()->currentNode();
    if (node)
        node->setCompareActive(command.outgoingLongValue != 0);
    auto& configuration = concertDocument()->corvinaEngine()->corvinaConfiguration();
    // An unedited patch has nothing to compare with.
    configuration.setResetCompareActiveFromMapping(node && node->compareActive(), command.mapping);
}

void WsMainWindowController::setGlobalTuningMapping(const MappingCommand& command)
{
    // The value 100 means no detuning: 0 gives -100, 150 gives 50, and 250 is limited to 100. The
    // limit must come before the cast, as 150 would not fit into int8_t.
    const auto cents = int8_t(std::clamp(command.outgoingLongValue - 100, -100, 100));
    concertDocument()->corvinaEngine()->corvinaConfiguration().setGlobalTuning(cents);
    UserSettings::standard().setValue(int(cents), "globalTuning");
}

void WsMainWindowController::loadPresetThruMapping(const MappingCommand& command)
{
    // A missing mapping or one of another type gives null, and the command is ignored.
    if (auto* mapping = dynamic_cast<WsPlugInPresetNumberMapping*>(command.mapping.get()))
        mapping->loadPreset();
}

void WsMainWindowController::executeKorvanScriptMapping(const MappingCommand& command)
{
    auto* mapping = dynamic_cast<WsActionParameterMapping*>(command.mapping.get());
    auto* document = concertDocument();
    // No mapping, a mapping of another type and a script that is not allowed all end in an empty
    // optional, so the one check below covers them.
    const auto script = mapping ? korvanScript::allowedScript(mapping->stringReference(), document) : std::nullopt;
    if (!script)
        return;
    // The script receives what is being played, with the value of the control added as "value".
    auto event = korvanScript::whatIsPlayed(*document);
    event["value"] = command.outgoingLongValue;
    const auto result = korvanScript::executeHandlerWithName("action", *script, event);
    // What the script returns becomes the name shown for the mapping, cut to 100 characters. This
    // happens before the controller is told of the change below, so that it finds the new name.
    mapping->setKorvanScriptName(result.value.toString().left(longestShownValue));
    if (!result.error.isEmpty())
        korvanScript::showError(result.error);
    if (const auto controller = document->corvinaController())  // the concert may have been closed meanwhile
        controller->parameterValueDidChange(command.mapping);
}

void WsMainWindowController::computeKorvanScriptMinMax(const MappingCommand& command)
{
    auto* mapping = dynamic_cast<WsActionParameterMapping*>(command.mapping.get());
    const auto script =
        mapping ? korvanScript::allowedScript(mapping->stringReference(), concertDocument()) : std::nullopt;
    if (!script)
        return;
    const auto ask = [&](const char* handler) {
        return korvanScript::executeHandlerWithName(handler, *script, mapping->korvanScriptArgs());
    };
    const auto min = ask("minValue");
    // If minValue failed, maxValue is not run, and max takes over the failed result. The checks of
    // max.error below therefore cover both handlers.
    const auto max = min.error.isEmpty() ? ask("maxValue") : min;
    // Only a timeout is shown to the user. Other errors just leave the mapping without a new
    // range.
    if (max.error.endsWith("timeout"))
        korvanScript::showError(max.error);
    // Equal ends make no range. Two results that are not numbers both become 0 and also end here,
    // leaving the mapping as it was.
    if (!max.error.isEmpty() || min.value.toInt() == max.value.toInt())
        return;
    mapping->setMinLongValueMaxLongValue(min.value.toInt(), max.value.toInt());
    mapping->setContinuousKnobs(true);
    mapping->setMomentaryFeedback(false);
    if (auto* inspector = standardWorkspaceController()->pluginController())
        inspector->reloadValues();  // it may show the mapping, until now without a range
}
