// The commands of the main window for whoever plays.
#include <QAction>
#include <algorithm>

#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsDocumentController.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNumberMapping.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "platform/model/NotificationCenter.h"
#include "platform/model/UserSettings.h"

namespace {

int tagOf(const QObject* sender)
{
    const auto* action = qobject_cast<const QAction*>(sender);
    return action ? action->data().toInt() : -1;
}

}  // namespace

// While the user learns in edit mode, a command is what the selected screen control is to do.
void WsMainWindowController::learnActionMappingWithIndex(WsAction action)
{
    auto* document = concertDocument();
    const auto node = document->currentNode();
    const auto identity = m_standardWorkspaceController->activePluginIdentity();
    if (!m_learnController->learnModeEnabled() || m_windowMode == WsWindowMode::Layout || !node || identity == Key())
        return;
    const auto mapping =
        WsActionParameterMapping::actionMappingWithIndexReferenceDocument(int32_t(action), {}, document);
    m_learnController->learn([&] { node->setMappingAtIndexForPluginIdentity(mapping, 0, identity); });
    m_standardWorkspaceController->standardWorkspace()->activePluginPostPluginParameterLearnedNotification({mapping});
}

void WsMainWindowController::switchPatch(QObject* sender)
{
    switch (tagOf(sender)) {
    case 0: learnActionMappingWithIndex(WsAction::PreviousPatch); return concertDocument()->previousPatch(this);
    case 1: learnActionMappingWithIndex(WsAction::NextPatch); return concertDocument()->nextPatch(this);
    }
}

void WsMainWindowController::switchSet(QObject* sender)
{
    switch (tagOf(sender)) {
    case 0: learnActionMappingWithIndex(WsAction::PreviousSet); return concertDocument()->previousSet(this);
    case 1: learnActionMappingWithIndex(WsAction::NextSet); return concertDocument()->nextSet(this);
    }
}

void WsMainWindowController::resetMIDI(QObject*)
{
    const bool isThorough = WsModifierKeysAreDown(Qt::AltModifier);
    learnActionMappingWithIndex(WsAction::Panic);
    concertDocument()->panicWithExternalInstrumentsAllNotesOff(isThorough, isThorough);
    NotificationCenter::defaultCenter().post(userTriggeredPanicNotification, this);
}

void WsMainWindowController::setMetronome(bool isOn)
{
    const auto* documents = WsDocumentController::sharedDocumentController();
    if (documents && documents->currentDocument() != concertDocument())
        return;
    UserSettings::standard().setValue(isOn, "metronomeEnabled");
    if (isOn && !concertDocument()->sequencerIsPlaying())
        concertDocument()->sequencerStartWithRewind(false);
    learnActionMappingWithIndex(WsAction::Metronome);
}

void WsMainWindowController::retainMetronome()
{
    ++m_metronomeRetainCount;
    concertDocument()->mixerModelController()->enableMetronome(true);
}

void WsMainWindowController::releaseMetronome()
{
    m_metronomeRetainCount = std::max(m_metronomeRetainCount - 1, 0);
    if (m_metronomeRetainCount == 0)
        concertDocument()->mixerModelController()->updateMetronomeToPrefSetting();
}

void WsMainWindowController::toggleTunerMode(QObject*)
{
    const auto* documents = WsDocumentController::sharedDocumentController();
    if (documents && documents->currentDocument() != concertDocument())
        return;
    m_mixerViewController->isTunerEnabled() ? clearTunerMode() : setTunerMode();
}

void WsMainWindowController::setTunerMode(QObject*)
{
    learnActionMappingWithIndex(WsAction::Tuner);
    m_mixerViewController->setTunerEnabled(true);
}

void WsMainWindowController::clearTunerMode(QObject*)
{
    learnActionMappingWithIndex(WsAction::Tuner);
    m_mixerViewController->setTunerEnabled(false);
}

// ---- Mappings ----

void WsMainWindowController::actionStart() { concertDocument()->sequencerStartWithRewind(true); }
void WsMainWindowController::actionStop() { concertDocument()->sequencerStop(); }
void WsMainWindowController::actionContinue() { concertDocument()->sequencerStartWithRewind(false); }

void WsMainWindowController::setMetronomeMapping(const MappingCommand& command)
{
    setMetronome(command.outgoingLongValue != 0);
    concertDocument()->corvinaEngine()->mappingEventWithInfo(MappingEvent::metronome, {command.mapping});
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
    const bool isActive = command.outgoingLongValue != 0;
    if (const auto node = concertDocument()->currentNode())
        node->setCompareActive(isActive);
    auto& configuration = concertDocument()->corvinaEngine()->corvinaConfiguration();
    configuration.setResetCompareActiveFromMapping(isActive, command.mapping);
}

void WsMainWindowController::setGlobalTuningMapping(const MappingCommand& command)
{
    const auto cents = int8_t(std::clamp(command.outgoingLongValue - 100, -100, 100));
    concertDocument()->corvinaEngine()->corvinaConfiguration().setGlobalTuningFromPrefs(cents, false);
    UserSettings::standard().setValue(int(cents), "globalTuning");
}

void WsMainWindowController::loadPresetThruMapping(const MappingCommand& command)
{
    if (auto* mapping = dynamic_cast<WsPlugInPresetNumberMapping*>(command.mapping.get()))
        mapping->loadPreset();
}
