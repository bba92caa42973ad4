#include "corvina/Source/Mixer/Models/WsMixerModelController.h"

#include <QSet>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"

WsMixerModelController::WsMixerModelController(WsDocument& document) : m_document(&document)
{
    m_currentNodeObservation =
        NotificationCenter::defaultCenter().addObserver(WsCorvinaEngine::currentNodeChangedNotification,
            document.corvinaEngine(), [this](const auto&) { updateActiveChannels(); });
}

void WsMixerModelController::updateActiveChannels()
{
    if (!m_document || !m_document->mixerModel())
        return;
    const auto node = m_document->currentNode();
    WsChannels playing;
    if (node) {
        for (const auto& channel : node->effectiveChannels())
            playing += channel->signalFlowChannels() + WsChannels {channel->originalChannel()};
    }
    for (const auto& channel : std::as_const(playing))
        channel->setActiveState(true);
    const QSet<std::shared_ptr<WsAbstractChannel>> isPlaying(playing.begin(), playing.end());
    for (const auto& channel : m_document->mixerModel()->channels()) {
        if (!isPlaying.contains(channel))
            channel->setActiveState(false, node && node->engineNode()->instantlyKillsPatches());
    }
}
