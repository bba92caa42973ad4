// The keyboard layers in the Layer Editor, and their edits. It shows all layers that sound on the keyboard of the
// inspected channel: those of the current node, its set and the concert. An edit changes the stored layer behind the
// shown one; so editing a layer of the concert affects every patch. Main thread only.
#pragma once

#include <QObject>
#include <QPointer>
#include <memory>
#include <vector>

#include "corvina/Source/Engine/EffectiveLayers.h"
#include "platform/model/observing/Observation.h"

class WsAbstractChannel;
class WsChannelController;
class WsDocument;
class WsKeyboardLayer;

class WsSplitPointController : public QObject {
    Q_OBJECT
public:
    using Layer = std::shared_ptr<WsKeyboardLayer>;
    struct ShownLayer {
        Layer effective;        // with the keys on which it sounds
        Layer stored;           // null if the node has changed since
        bool isParent = false;  // belongs to the set or the concert
        int row = 0;            // layers of one channel share it
        bool isInspected = false;
    };

    WsSplitPointController(WsDocument* document, std::shared_ptr<WsChannelController> channelController);

    // Returns the current state, updating it if necessary.
    const std::vector<ShownLayer>& keyboardLayers();
    int rowCount() const { return m_rowCount; }

    // ---- Edits, in notes. A layer stays between 0 and 127. ----

    static void transformLowNote(WsKeyboardLayer& layer, int notes);
    static void transformHighNote(WsKeyboardLayer& layer, int notes);
    // The free keys next to the range that the layer may take over. At the low end, negative numbers add keys.
    static void transformLowNoteSmart(WsKeyboardLayer& layer, int notes);
    static void transformHighNoteSmart(WsKeyboardLayer& layer, int notes);
    // Keeps the width of the range: moves by the full distance or not at all.
    static void moveLayer(WsKeyboardLayer& layer, int notes);
    static void setEndNoteForLayersIsHighNote(int note, const std::vector<Layer>& layers, bool isHighNote);

    // Makes the mixer select the strip of the layer.
    void selectChannelStrip(const WsKeyboardLayer& layer);

signals:
    // Something that the editor shows has changed.
    void layersChanged();
    void channelStripWanted(const std::shared_ptr<WsAbstractChannel>& channel);

private:
    void findStoredLayers(const WsKeyboardLayers& effective);

    QPointer<WsDocument> m_document;
    const std::shared_ptr<WsChannelController> m_channelController;
    WsKeyboardLayers m_effectiveLayers;
    std::weak_ptr<WsAbstractChannel> m_channel;
    std::vector<ShownLayer> m_layers;
    int m_rowCount = 0;
    std::vector<Observation> m_observations;
};
