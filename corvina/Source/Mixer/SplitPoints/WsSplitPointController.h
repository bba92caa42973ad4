// The keyboard layers that the Layer Editor shows, and the edits of them. Shown are all layers that sound on the
// keyboard of the inspected channel: those of the current node, and those of its set and of the concert. An edit goes
// to the layer that is stored behind a shown one, so that one of the concert changes in every patch. Main thread only.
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
        Layer effective;        // with the keys that sound
        Layer stored;           // null when the node has changed meanwhile
        bool isParent = false;  // of the set or the concert
        int row = 0;            // layers of one channel share it
        bool isInspected = false;
    };

    WsSplitPointController(WsDocument* document, std::shared_ptr<WsChannelController> channelController);

    // Brought up to date with what sounds now.
    const std::vector<ShownLayer>& keyboardLayers();
    int rowCount() const { return m_rowCount; }

    // ---- Edits, in notes. A layer stays between 0 and 127. ----

    static void transformLowNote(WsKeyboardLayer& layer, int notes);
    static void transformHighNote(WsKeyboardLayer& layer, int notes);
    // The free keys beside the range into which the layer may grow; a lower end grows with negative numbers.
    static void transformLowNoteSmart(WsKeyboardLayer& layer, int notes);
    static void transformHighNoteSmart(WsKeyboardLayer& layer, int notes);
    // Keeps the width, or does not move at all.
    static void moveLayer(WsKeyboardLayer& layer, int notes);
    static void setEndNoteForLayersIsHighNote(int note, const std::vector<Layer>& layers, bool isHighNote);

    // Has the mixer select the strip that the layer belongs to.
    void selectChannelStrip(const WsKeyboardLayer& layer);

signals:
    // Something has changed that the editor shows.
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
