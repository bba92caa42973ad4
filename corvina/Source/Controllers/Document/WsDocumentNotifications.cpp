// Handles notifications during the life of a concert: from the engine framework, and from other parts of the program.
#include <QTimer>
#include <algorithm>

#include "corvina/Source/Controllers/Document/UnreportedChanges.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsLoadInfo.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Engine/Scripts/ControllerInfo.h"
#include "corvina/Source/Engine/WsCorvinaController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/Channel/WsBypassParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNameMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNumberMapping.h"
#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "frameworks/KxCore/ui/ProgressBarManager.h"
#include "frameworks/KxDSP/CHost.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Listening/PnFeedback.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/ui/CPnPluginManager.h"
#include "pelionpro/ui/CPnPluginWindow.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

void storeActiveDriver(AudioSide side, const QString& preference)
{
    // Saves the device that is really in use under the given preference. If the choice follows the
    // system, nothing is stored, as a fixed name would end that.
    const auto active = PnAudioGetActiveDriver(side);
    const auto name = active.followsSystem ? std::nullopt : PnAudioGetDriverNameCF(active.driver, side);
    // An equal device may only stand in, under the name of the chosen one.
    if (!name || QString::fromStdString(*name) == UserSettings::standard().stringForKey(preference))
        return;
    UserSettings::standard().setValue(QString::fromStdString(*name), preference);
    PnAudioRememberDriver(active.driver, side);  // the name may have been that of an equal device before
}

std::shared_ptr<WsParameterMapping> presetMapping(
    const std::shared_ptr<WsAbstractChannel>& channel, const std::shared_ptr<DfPlugIn>& plugIn)
{
    // The preference is read at each call, so switching it takes effect with the next change of a
    // setting, without reopening the concert.
    if (UserSettings::standard().boolForKey("EnablePresetNumberMapping"))
        return WsPlugInPresetNumberMapping::mappingWithChannelPlugIn(channel, plugIn);
    return WsPlugInPresetNameMapping::mappingWithChannelPlugIn(channel, plugIn);
}

}  // namespace

// ---- The engine framework ----

void WsDocument::registerPelionCallbacks()
{
    // The callbacks belong to this engine project, and all but the one for a removed device
    // capture this document. clearPelionCallbacks() must therefore take them back before the
    // document goes; add a line there for a callback that is added here.
    const auto project = m_pelionDocument;
    // The window of another patch's or set's plug-in names it, as copies of a patch have equal strips.
    PnApplicationRegisterPluginWindowTitleCallback(project, [this](auto instID) {
        const auto title = pluginWindowTitle(instID);
        const auto channel = m_mixerModel ? m_mixerModel->channelForInstID(instID) : nullptr;
        const auto node = channel ? channel->parent() : nullptr;
        const auto current = currentNode();
        // Compares strips, not nodes: a strip with another parent still counts as here if it is
        // among the effective channels of the current node. If the owner or the current node is
        // unknown, the plain title is used.
        const bool isHere = !node || !current
            || std::ranges::any_of(
                current->effectiveChannels(), [&](const auto& strip) { return strip->instID() == instID; });
        // For a strip "Piano" that belongs to a node titled "Verse", this gives "Verse: Software
        // Instrument [Piano]".
        return isHere ? title : titleOf(*node->engineNode()).toStdString() + ": " + title;
    });
    PnApplicationRegisterChannelStripNameCallback(project, [this](auto instID) { return channelStripName(instID); });
    PnApplicationRegisterDocumentStartupTextCallback(project, [this](const auto& progress) {
        auto& bars = ProgressBarManager::sharedManager();
        // Instruments that are added to an open concert load while it is played. Do not cover the stage with a progress
        // bar.
        if (m_mainWindowController && isPerforming(m_mainWindowController->windowMode())) {
            // Also takes away a bar that was created before the window went into a performing
            // mode.
            bars.removeProgressBar(m_loadingProgressBar);
            return;
        }
        // The first report of progress creates the bar and later ones reuse it. As
        // documentStartupText() removes it at 100, a later load finds none and gets a new one.
        if (!bars.progressBarExists(m_loadingProgressBar)) {
            m_loadingProgressBar = bars.createProgressBar(ProgressBarManager::Shown::WhenItTakesLong);
            bars.setMaxValueForProgressBar(100, m_loadingProgressBar);
            bars.setLabelForProgressBarUpdateWindow(tr("Loading Instruments..."), m_loadingProgressBar, false);
        }
        documentStartupText(progress);
    });
    PnApplicationRegisterAudioDeviceRemovedCallback(project, [] { Commands::send("terminate"); });
    PnApplicationRegisterAudioDeviceAddedCallback(project, [this] { audioDeviceAdded(); });
    PnApplicationRegisterPlayStopCallback(
        project, [this](bool isPlaying) { transportStateChangedIsPlaying(isPlaying); });
    PnApplicationRegisterPlugInsReloadedCallback(project, [this] {
        // There may be no mixer model when the engine framework calls.
        if (m_mixerModel)
            m_mixerModel->plugInsDidReload();
    });
    PnApplicationRegisterStripChangeCallback(project, [this](auto changes) {
        // Playing is no edit that the user is asked about, but Save stores the levels of a sound check.
        if (std::ranges::any_of(changes, [](const auto& change) { return change.index != kPnDelayChanged; }))
            setHalfDirty(true);
        // The mixer hears of all changes, also of those in the delay alone, which leave the
        // concert unmarked above.
        if (m_mixerModel)
            m_mixerModel->stripsDidChange(changes);
    });
    PnApplicationRegisterFeedbackDetectedCallback(project, [this] {
        // Nothing is posted once the document has no engine project.
        if (pelionDocument())
            NotificationCenter::defaultCenter().post(audioDidFeedBackNotification, this);
    });
}

void WsDocument::clearPelionCallbacks()
{
    // The bar must go here, as after this no report of 100 arrives that would remove it.
    ProgressBarManager::sharedManager().removeProgressBar(m_loadingProgressBar);
    const auto project = m_pelionDocument;
    // Null takes a callback back. It needs the same project that was used to register, so call
    // this while m_pelionDocument is still valid.
    PnApplicationRegisterFeedbackDetectedCallback(project, nullptr);
    PnApplicationRegisterPluginWindowTitleCallback(project, nullptr);
    PnApplicationRegisterChannelStripNameCallback(project, nullptr);
    PnApplicationRegisterDocumentStartupTextCallback(project, nullptr);
    PnApplicationRegisterAudioDeviceRemovedCallback(project, nullptr);
    PnApplicationRegisterAudioDeviceAddedCallback(project, nullptr);
    PnApplicationRegisterPlayStopCallback(project, nullptr);
    PnApplicationRegisterPlugInsReloadedCallback(project, nullptr);
    PnApplicationRegisterStripChangeCallback(project, nullptr);
}

std::string WsDocument::pluginWindowTitle(qint32 instID) const
{
    // An object type that is not listed gives an empty text, and the title then begins with the
    // space before the bracket.
    const auto type = [&] {
        switch (getChannelObjectType(instID)) {
        case StripObjectType::Audio:
        case StripObjectType::Tuner: return tr("Audio");
        case StripObjectType::Input:
        case StripObjectType::OtherInput: return tr("Input");
        case StripObjectType::Instrument: return tr("Software Instrument");
        case StripObjectType::Output:
        case StripObjectType::OtherOutput: return tr("Output");
        case StripObjectType::Bus: return tr("Bus");
        case StripObjectType::Master: return tr("Master");
        default: return QString();
        }
    }();
    // A strip that the mixer does not know still gets a title, with empty brackets.
    const auto channel = m_mixerModel ? m_mixerModel->channelForInstID(instID) : nullptr;
    // Both texts are put in with one call of arg(). With two calls in a row, a channel name that
    // contains "%1" would be taken for a placeholder.
    return QStringLiteral("%1 [%2]").arg(type, channel ? channel->name() : QString()).toStdString();
}

// Only strips of the current node have a name here.
std::string WsDocument::channelStripName(qint32 instID) const
{
    const auto channel = m_mixerModel ? m_mixerModel->channelForInstID(instID) : nullptr;
    const auto node = currentNode();
    // Asks channels(), while the window titles ask effectiveChannels(). A strip that is only among
    // the effective ones gets an empty name here.
    return channel && node && node->channels().contains(channel) ? channel->name().toStdString() : std::string();
}

// The bar must exist already; the callback that calls this creates it first, with a maximum of
// 100.
void WsDocument::documentStartupText(const PnProgress& progress) const
{
    auto& bars = ProgressBarManager::sharedManager();
    bars.setIndeterminateForProgressBar(false, m_loadingProgressBar);
    bars.setProgressForProgressBarUpdateWindow(PnApplication_GetProgressValue(progress), m_loadingProgressBar, true);
    bars.setProgressInfoForProgressBarUpdateWindow(
        QString::fromStdString(PnApplication_GetProgressText(progress)), m_loadingProgressBar, true);
    // The bar goes when the value is exactly 100. If loading ends without that report,
    // clearPelionCallbacks() removes it.
    if (PnApplication_GetProgressValue(progress) == 100)
        bars.removeProgressBar(m_loadingProgressBar);
}

void WsDocument::audioDeviceAdded() const
{
    if (!pelionDocument())
        return;
    // Both names are stored before the notification, so that observers who read the preferences
    // find the new devices.
    storeActiveDriver(AudioSide::Input, "InputAudioDriverName");
    storeActiveDriver(AudioSide::Output, "OutputAudioDriverName");
    NotificationCenter::defaultCenter().post(audioDeviceChangedNotification);
}

// ---- The program ----

void WsDocument::observeNotifications()
{
    auto& center = NotificationCenter::defaultCenter();
    // Keeps the observation in m_observations. Those that are wanted only while the document is
    // active go to another list, in observePlugIns().
    const auto observe = [&](auto name, const NotificationSender& sender, auto hear) {
        m_observations.push_back(center.addObserver(name, sender, hear));
    };
    observe(willLoadNotification, nullptr, [this](const auto&) { documentDidResignMain(); });
    // Three observers hear this change of node: this one updates the document and its window,
    // letBeSaved marks the concert as worth storing, and showComparison refreshes the comparison.
    // The playing state is passed on before currentNodeDidChange(), which may run a script.
    observe(WsCorvinaEngine::currentNodeChangedNotification, m_corvinaEngine,
        [this](const auto&) {
            m_corvinaEngine->corvinaConfiguration().setIsPlaying(sequencerIsPlaying());
            currentNodeDidChange();
        });
    // The concert is stored with these, but none is an edit, and worth a question when it closes.
    const auto letBeSaved = [this](const auto&) { setHalfDirty(true); };
    observe(WsCorvinaEngine::currentNodeChangedNotification, m_corvinaEngine, letBeSaved);
    observe(WsCorvinaEngine::tempoNotification, m_corvinaEngine, letBeSaved);
    observe(WsCorvinaEngine::masterMuteNotification, m_corvinaEngine, letBeSaved);
    observe(MIDIConfChangedNotification, nullptr, [this](const auto&) { midiDeviceChanged(); });
    observe(WsCorvinaEngine::parameterHintSpecialNotification, m_corvinaEngine, [this](const auto& hint) {
        // Other special hints are ignored. This one does not say what has changed, so the document
        // has to look for it.
        if (hint.parameterIndex == HostRequest::FileHasChanged)
            lookForUnreportedChanges(*this);
    });
    observe(tunerChangedNotification, this,
        [this](const TunerState& tuner) { m_corvinaEngine->corvinaConfiguration().setIsTunerActive(tuner.state); });
    // Observes the preference itself, so controls mapped to the metronome follow no matter where
    // it was switched.
    m_observations.push_back(UserSettings::standard().observe(
        "metronomeEnabled", [this](const auto&) { m_corvinaEngine->mappingEventWithInfo(MappingEvent::metronome); }));
    observe(WsLoadInfo::measuredNotification, nullptr, [this](const auto&) {
        m_corvinaEngine->corvinaConfiguration().setCpuLoad(WsLoadInfo::sharedInstance().cpuLoad());
    });
    // A child of the document, so it is deleted with it.
    auto* clock = new QTimer(this);
    clock->callOnTimeout([this] {
        // The timer does not depend on the engine and can fire while there is none.
        if (m_corvinaEngine)
            m_corvinaEngine->mappingEventWithInfo(MappingEvent::timeOfDay);
    });
    clock->start(std::chrono::seconds(1));
    connectPlugInWindows();
    observe(panicNotification, this,
        [this](const auto&) {
            m_corvinaEngine->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
            m_corvinaEngine->corvinaConfiguration().setIsPlaying(sequencerIsPlaying());
        });
    // An edit or a patch change ends the comparison. Update the screen controls for that action then.
    const auto showComparison = [this] {
        // A delay of 0 lets the running action finish first. The node is read when the work is
        // done, not when it is ordered, so after a patch change it is the new one. The engine
        // project may be gone by then, hence the test.
        m_delayed.perform("showComparison", 0, [this] {
            const auto node = currentNode();
            if (pelionDocument())
                m_corvinaEngine->corvinaConfiguration().setResetCompareActiveFromMapping(
                    node && node->compareActive(), nullptr);
        });
    };
    // Heard from strips in general, but only the state of the current node is shown.
    observe(WsAbstractChannel::resetCompareToggledNotification, nullptr, showComparison);
    observe(WsCorvinaEngine::currentNodeChangedNotification, m_corvinaEngine,
        [showComparison](const auto&) { showComparison(); });
    observe(WsCorvinaEngine::parameterTouchedNotification, m_corvinaEngine, [this](const auto& touch) {
        const auto& mapping = touch.mapping;
        // Values of the strip itself are changed with undo, which marks the document as changed, and restores that
        // mark, too.
        const bool hasUndo = mapping
            && (mapping->kind() == WsMapping::Kind::Baseplate || mapping->kind() == WsMapping::Kind::Bypass);
        // A touch without a mapping counts as a change. One whose mapping has the flag NotSaved
        // does not, nor does one of the two kinds with undo: a second mark from here would remain
        // after undo had restored the first.
        const bool isChange =
            !hasUndo && (!mapping || !(mapping->controlFlags() & ControlFlag::NotSaved));
        // Marks the document fully, unlike letBeSaved, so the user is asked about it when the
        // concert closes. The preference switches this off for touches only.
        if (pelionDocument() && isChange && !UserSettings::standard().boolForKey("DisableDocDirtyByParameterTouch"))
            setDirty(true);
    });
}

// What the user does in the windows of plug-ins can be undone, and screen controls follow it.
void WsDocument::connectPlugInWindows()
{
    // Goes through the channel and not straight to the plug-in, as the channel provides the undo.
    // A strip that the mixer does not know is left alone.
    m_pluginManager->setBypass = [this](qint32 instID, int slot, bool bypasses) {
        if (const auto channel = m_mixerModel ? m_mixerModel->channelForInstID(instID) : nullptr)
            channel->setPlugInBypassedForSlot(bypasses, slot);
    };
    m_pluginManager->changeSetting = [this](qint32 instID, int slot, const auto& load) {
        const auto channel = m_mixerModel ? m_mixerModel->channelForInstID(instID) : nullptr;
        // The function load makes the actual change. The channel is given it to run, so that it
        // can keep the state for undo. Without a channel it is run directly: the setting is still
        // loaded, and its result returned, but there is no undo.
        return channel ? channel->changeSettingForSlot(slot, load) : load();
    };
    // Besides the switch itself, the press is reported as a touch of the bypass mapping for that
    // strip and slot, so that screen controls can follow.
    m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
        CPnPluginManager::plugInBypassPressedNotification, m_pluginManager.get(), [this](const auto& press) {
            const auto& window = *press.pluginController;
            if (const auto channel =
                    m_mixerModel ? m_mixerModel->channelForInstID(window.channelStripIndex()) : nullptr)
                corvinaController()->parameterTouchedAndUpdated(
                    WsBypassParameterMapping::mappingWithChannelSlot(channel, window.insert()));
        }));
}

void WsDocument::midiDeviceChanged()
{
    // MIDI devices can change at any time, also when this document has no engine project to
    // update.
    if (!pelionDocument())
        return;
    m_corvinaEngine->updatePelionConfiguration(WsCorvinaConfiguration::ConcertOrPortsChanged);
    if (WsMIDIScriptedInputState())
        autoDeviceAssignment();  // last, as it may show an alert, during which the user can play or close the concert
}

// Active only while the document is the active one.
void WsDocument::observePlugIns()
{
    auto& center = NotificationCenter::defaultCenter();
    // Limits the observers to plug-ins of this concert's project, as another open concert has its
    // own.
    const auto sender = NotificationSender::engineObject(m_pelionDocument);
    // The flag isTouched tells whether the change is also reported as a touch of the preset
    // mapping. Either way the plug-in is updated and the document marked.
    const auto hear = [&](const NotificationName<PnPlugInChange>& name, bool isTouched) {
        m_observationsWhileActive.push_back(center.addObserver(name, sender,
            [this, isTouched](const PnPlugInChange& change) { plugInSettingsChanged(change, isTouched); }));
    };
    hear(OVTInstrumentChangedNotification, true);
    hear(plugInSettingLoadedNotification, true);
    // False, as a change in the plug-in's window alters values within the setting and is not
    // reported as the choice of another preset.
    hear(plugInChangedInWindowNotification, false);
}

void WsDocument::plugInSettingsChanged(const PnPlugInChange& change, bool isTouched)
{
    const auto channel = m_mixerModel ? m_mixerModel->channelForInstID(change.instID) : nullptr;
    // The slot can be empty or the strip unknown to the mixer. Then there is nothing to update,
    // but the document is still marked at the end.
    if (const auto plugIn = channel ? channel->currentPlugInForSlot(change.slot) : nullptr) {
        plugIn->settingChanged();
        // The instrument was still loading when its values were saved. Undo has those of before already.
        if (isTouched && PnSamplerInstrumentsAreArriving())
            std::ignore = savedValues::didReplaceSetting(*channel, change.slot);
        // A strip can hold back these reports, for example so that a change made by the program
        // does not come back as a touch. This stops the report alone; the plug-in has been told
        // already.
        if (isTouched && !channel->shouldInhibitExternalUpdates())
            m_corvinaController->parameterTouchedAndUpdated(presetMapping(channel, plugIn));
    }
    // Outside the conditions on purpose: whatever the change was, the stored concert no longer
    // matches.
    setDirty(true);
}
