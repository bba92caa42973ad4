#include "corvina/Source/Mixer/Models/WsMixerModelController.h"

#include <QSet>
#include <algorithm>
#include <map>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Models/DeviceRoutes.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "kxaudioengine/Engine/Devices/DriverNotifications.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/model/application/UserSettings.h"

namespace {

// A signal that channels can receive: an input of the device, a bus, or an output bus of an instrument.
struct Source {
    std::shared_ptr<DfPlugIn> instrument;
    bool isBus = false;
    int index = 0;
    friend bool operator==(const Source&, const Source&) = default;
};

QList<Source> sourcesOf(const WsAbstractChannel& channel)
{
    if (!channel.hasInputStream())
        return {};
    int bus = -1;
    if (const auto instrument = channel.getSourceInstrument(&bus))
        return { { instrument, true, bus } };
    const auto input = channel.getInputIndex();
    const int count = !input ? 0 : input->isBus ? 1 : channel.numChannels();
    QList<Source> sources;
    for (int i = 0; i < count; ++i)
        sources.append({ nullptr, input->isBus, input->index * count + i });
    return sources;
}

// The auxes that the further outputs of an instrument feed, in whichever patches these are. An output that has auxes in
// several patches plays into those of one: its instrument's own patch, if possible.
WsChannels auxesFedBy(const WsAbstractChannel& instrument)
{
    const auto source = instrument.multiOutputInstrument();
    const auto node = source ? instrument.parent() : nullptr;
    const auto mixer = node ? node->mixerModel() : nullptr;  // null for a node that is not in the concert
    if (!mixer)
        return {};
    WsChannels auxes;
    std::map<int, std::shared_ptr<WsAbstractNode>> patches;
    for (const auto& aux : node->effectiveChannels() + mixer->auxChannels()) {
        int output = -1;
        if (aux->parent() && aux->getSourceInstrument(&output) == source
            && patches.try_emplace(output, aux->parent()).first->second == aux->parent())
            auxes.append(aux);
    }
    return auxes;
}

} // namespace

WsMixerModelController::WsMixerModelController(ConcertDocument& document) : m_document(&document)
{
    m_currentNodeObservation = NotificationCenter::defaultCenter().addObserver(
        WsCorvinaEngine::currentNodeChangedNotification, document.corvinaEngine(),
        [this, patch = std::weak_ptr<WsAbstractNode>(), isAway = false](const auto&) mutable {
            // Coming back to the same patch from the layout or the concert is not a patch change.
            const auto node = m_document ? m_document->currentNode() : nullptr;
            const bool isPatch = node && node->isPatch();
            const bool isBack = std::exchange(isAway, !isPatch) && patch.lock() == node;
            if (isPatch)
                patch = node;
            updateActiveChannels(!isBack);
        });
    m_treeObservation = NotificationCenter::defaultCenter().addObserver(
        WsCorvinaEngine::nodesUpdatedNotification, document.corvinaEngine(), [this] { updateActiveChannels(); });
    m_channelsObservation = NotificationCenter::defaultCenter().addObserver(
        WsCorvinaEngine::nodeReconfiguredNotification, document.corvinaEngine(), [this] { updateActiveChannels(); });
    for (const char* key : {"metronomeEnabled", "metronomeOutputIndex"})
        m_metronomeObservations.push_back(
            UserSettings::standard().observe(key, [this](const auto&) { updateMetronome(); }));
    for (const auto& deviceChange : {audioDriverChangeNotification, audioDevicesMovedNotification})
        m_metronomeObservations.push_back(NotificationCenter::defaultCenter().addObserver(
            deviceChange, nullptr, [this](const auto&) { updateMetronome(); }));
    m_metronomeObservations.push_back(NotificationCenter::defaultCenter().addObserver(
        ConcertDocument::transportStateDidChangeNotification, &document, [this] { updateMetronome(); }));
    m_metronomeObservations.push_back(NotificationCenter::defaultCenter().addObserver(
        ConcertDocument::didLoadNotification, &document, [this] { updateMetronome(); }));
}

void WsMixerModelController::enableMetronome(bool isOn)
{
    m_heldMetronome = isOn;
    updateMetronome();
}

void WsMixerModelController::updateMetronomeToPrefSetting()
{
    m_heldMetronome.reset();
    updateMetronome();
}

void WsMixerModelController::updateMetronome() const
{
    const auto& settings = UserSettings::standard();
    const bool isOn = m_heldMetronome.value_or(settings.boolForKey("metronomeEnabled"));
    const int output = deviceRoutes::chosenOutput("metronomeOutputIndex");
    // The strip of its output sets the loudness of the click, and may be missing if nothing else plays there.
    if (const auto mixer = m_document ? m_document->mixerModel() : nullptr;
        mixer && isOn && output < mixer->numOutputs())
        mixer->getChannelWithTypeIndexCreateIfMissing(WsChannelType::Output, output, true);
    PnMetronomeSet(m_document ? m_document->pelionDocument() : nullptr, isOn, output, kPnVolumeUnity);
}

WsChannels WsMixerModelController::channelsPlayingIn(const WsAbstractNode& node)
{
    WsChannels playing;
    QList<QList<Source>> heardByAuxes;
    const auto add = [&](const std::shared_ptr<WsAbstractChannel>& channel) {
        playing.append(channel);
        if (channel->isAux())
            heardByAuxes.append(sourcesOf(*channel));
    };
    for (const auto& channel : node.effectiveChannels())
        add(channel->originalChannel());
    for (qsizetype i = 0; i < playing.size(); ++i) {
        const auto heardBefore = heardByAuxes;
        for (const auto& next : playing[i]->signalFlowChannels() + auxesFedBy(*playing[i]))
            if (!playing.contains(next) && !(next->isAux() && heardBefore.contains(sourcesOf(*next))))
                add(next);
    }
    return playing;
}

void WsMixerModelController::updateActiveChannels(bool isPatchChange)
{
    if (!m_document || !m_document->mixerModel())
        return;
    const auto node = m_document->currentNode();
    const auto playing = node ? channelsPlayingIn(*node) : WsChannels();
    const auto isShown = [&](const auto& channel) {
        return std::ranges::any_of(
            node->effectiveChannels(), [&](const auto& shown) { return shown->originalChannel() == channel; });
    };
    // Solo ends with its patch, whose songs and held notes go on: those that it silences stay silent.
    WsChannels silenced;
    for (const auto& channel : m_document->mixerModel()->channels())
        if (channel->isActive() && PnStripIsSilencedBySolo(m_document->pelionDocument(), channel->instID()))
            silenced.append(channel);
    for (const auto& channel : playing) {
        // Solo of another patch's aux counts only there: here the user could not see what silences the strips.
        if (channel->isAux() && channel->isSoloed())
            PnStripSetParam(m_document->pelionDocument(), channel->instID(), -1, kPnSolo, isShown(channel));
        channel->setActiveState(true);
    }
    const QSet<std::shared_ptr<WsAbstractChannel>> isPlaying(playing.begin(), playing.end());
    QList<Source> heard;
    for (const auto& channel : isPlaying)
        heard += sourcesOf(*channel);
    const bool silencesOthers = isPatchChange && node && node->engineNode()->instantlyKillsPatches();
    for (const auto& channel : m_document->mixerModel()->channels()) {
        if (isPlaying.contains(channel))
            continue;
        if (silencesOthers && m_document->currentNode() != node)
            return;  // the next patch may play this channel, and is announced next
        channel->setActiveState(false, silencesOthers);
        // A song may have begun in a patch that was left before the main thread heard of it.
        if (silencesOthers || silenced.contains(channel))
            PnStripSilence(m_document->pelionDocument(), channel->instID(), silencesOthers);
        // Otherwise the signal would be doubled while the old channel rings out.
        if (std::ranges::any_of(sourcesOf(*channel), [&](const Source& source) { return heard.contains(source); }))
            channel->yieldInput();
    }
}
