/*
 * Collects the layers that the editor shows and applies edits to them. For each effective layer of
 * the engine, it looks up the stored layer of the same channel, as edits go to the stored one. The
 * result is cached: notifications merely emit layersChanged(), and the next call of
 * keyboardLayers() finds out whether the cache is still valid. rowCount() belongs to that cache,
 * so call keyboardLayers() first. The edits are static and work on the layer they are given.
 */
#include "corvina/Source/Mixer/SplitPoints/WsSplitPointController.h"

#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Mixer/Inspector/WsChannelController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "platform/model/application/RunOnMainThread.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

constexpr int highest = midi::highestValue;

}  // namespace

WsSplitPointController::WsSplitPointController(
    WsDocument* document, std::shared_ptr<WsChannelController> channelController)
    : m_document(document), m_channelController(std::move(channelController))
{
    auto& center = NotificationCenter::defaultCenter();
    // The QPointer becomes null when the controller is destroyed, which can happen before the main
    // thread gets to the call.
    const auto changed = [self = QPointer(this)] {
        // Layers can also be changed on other threads.
        runOnMainThread([self] {
            if (self)
                emit self->layersChanged();
        });
    };
    m_observations.push_back(center.addObserver(WsAbstractChannel::keyboardLayerChangedNotification, changed));
    m_observations.push_back(center.addObserver(WsKeyboardLayer::visualParameterChangedNotification, changed));
    m_observations.push_back(center.addObserver(WsAbstractNode::channelsAddedNotification, changed));
    m_observations.push_back(center.addObserver(WsAbstractNode::channelsRemovedNotification, changed));
    m_observations.push_back(
        center.addObserver(WsCorvinaEngine::currentNodeChangedNotification, document->corvinaEngine(), changed));
    m_observations.push_back(m_channelController->observeKeys([this](const QString& key) {
        if (key == "keyboardRow")
            emit layersChanged();
    }));
}

const std::vector<WsSplitPointController::ShownLayer>& WsSplitPointController::keyboardLayers()
{
    const auto channel = m_channelController->channel();
    const auto layer = channel ? channel->keyboardLayer() : nullptr;
    const auto node = m_document ? m_document->currentNode() : nullptr;
    // Without a channel, a layer or a node, the list is empty, and so is the editor.
    const auto effective = layer && node ? node->engineNode()->effectiveKeyboardLayersForIndex(layer->keyboardIndex())
                                         : WsKeyboardLayers();
    // The engine replaces the objects when something has changed.
    const bool isSame = std::ranges::equal(
        effective, m_effectiveLayers, [](const auto& a, const auto& b) { return a.get() == b.get(); });
    // The channel is compared too, as `isInspected` depends on it even if the layers are the same.
    if (!isSame || channel != m_channel.lock()) {
        m_effectiveLayers = effective;
        m_channel = channel;
        findStoredLayers(effective);
    }
    return m_layers;
}

void WsSplitPointController::findStoredLayers(const WsKeyboardLayers& effective)
{
    m_layers.clear();
    m_rowCount = 0;
    // From here on, the list proves that there are a channel with a layer and a current node,
    // which the code below uses unchecked.
    if (effective.isEmpty())
        return;
    const auto channel = m_channelController->channel();
    const int keyboard = channel->keyboardLayer()->keyboardIndex();
    // Order: layers of the set, then of the concert, then the node's own.
    std::vector<std::pair<WsKeyboardLayers, bool>> stored;
    const auto own = m_document->currentNode()->engineNode();
    for (auto folder = own->parent(); folder; folder = folder->parent())
        stored.emplace_back(folder->keyboardLayersForIndexNumber(keyboard), true);
    stored.emplace_back(own->keyboardLayersForIndexNumber(keyboard), false);

    for (const auto& layer : effective) {
        const auto engine = layer->channelEngine();
        ShownLayer shown {.effective = layer, .row = m_rowCount, .isInspected = engine == channel->channelEngine()};
        const auto isOfChannel = [&](const Layer& other) { return other->channelEngine() == engine; };
        // The first match wins, so a channel that is found in a parent folder counts as the
        // parent's. Without a match, `stored` remains null and the view doesn't let the layer be
        // edited.
        for (const auto& [layers, isParent] : stored) {
            // Effective layers of one channel in the same folder all get its first stored layer,
            // so an edit of one affects them together.
            const auto found = std::ranges::find_if(layers, isOfChannel);
            if (found == layers.end())
                continue;
            shown.stored = *found;
            shown.isParent = isParent;
            break;
        }
        // Channels A, B, A get the rows 0, 1, 0, and m_rowCount ends at 2.
        const auto neighbour =
            std::ranges::find_if(m_layers, [&](const ShownLayer& other) { return isOfChannel(other.effective); });
        if (neighbour != m_layers.end())
            shown.row = neighbour->row;
        else
            ++m_rowCount;
        m_layers.push_back(shown);
    }
}

// ---- Edits ---------------------------------------------------------------------------------------------------------

void WsSplitPointController::transformLowNote(WsKeyboardLayer& layer, int notes)
{
    layer.setLowNote(std::clamp(layer.lowNote() + notes, 0, highest));
}

void WsSplitPointController::transformHighNote(WsKeyboardLayer& layer, int notes)
{
    layer.setHighNote(std::clamp(layer.highNote() + notes, 0, highest));
}

void WsSplitPointController::transformLowNoteSmart(WsKeyboardLayer& layer, int notes)
{
    // The value counts keys below the low note, hence the minus: with 5 free keys, moving by -3
    // notes gives 8. There can't be more than lowNote(), as the range then reaches key 0.
    layer.setLowNoteSmart(std::clamp(layer.lowNoteSmart() - notes, 0, layer.lowNote()));
}

void WsSplitPointController::transformHighNoteSmart(WsKeyboardLayer& layer, int notes)
{
    // The limit is the number of keys left above the high note.
    layer.setHighNoteSmart(std::clamp(layer.highNoteSmart() + notes, 0, highest - layer.highNote()));
}

void WsSplitPointController::moveLayer(WsKeyboardLayer& layer, int notes)
{
    const int low = layer.lowNote() + notes;
    const int high = layer.highNote() + notes;
    if (low >= 0 && high <= highest)
        layer.setNoteRange({low, high - low + 1});
}

void WsSplitPointController::setEndNoteForLayersIsHighNote(int note, const std::vector<Layer>& layers, bool isHighNote)
{
    note = std::clamp(note, 0, highest);
    for (const auto& layer : layers)
        isHighNote ? layer->setHighNote(note) : layer->setLowNote(note);
}

// A shared strip has one layer, but a channel of its own in each patch.
void WsSplitPointController::selectChannelStrip(const WsKeyboardLayer& layer)
{
    const auto engine = layer.channelEngine();
    // Searches from the current node upwards and stops at the first match, so a patch's own
    // channel is preferred to that of its set. Without a match, nothing is emitted.
    for (auto node = m_document ? m_document->currentNode() : nullptr; node; node = node->parent())
        for (const auto& channel : node->channels())
            if (channel->channelEngine() == engine)
                return emit channelStripWanted(channel);
}
