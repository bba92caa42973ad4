// The bar above a keyboard that shows one layer: over its keys, as deep as its velocities, in its colour and with its
// name. Its fill shows the velocity of the last note, and fades when that note has ended. On the calculate thread.
#pragma once

#include <QRectF>
#include <set>

#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRLayerItem.h"

class WsGLMeshInstance;
class WsPKBPlugin;

class WsPKBKeyZone {
public:
    // The keyboard must outlive the zone.
    WsPKBKeyZone(WsPKBPlugin& keyboard, const std::shared_ptr<WsKeyboardLayer>& layer);
    // Removes the zone from the stage permanently.
    void teardown();

    const std::shared_ptr<WsKeyboardLayer>& keyboardLayer() const { return m_keyboardLayer; }
    // Updates name, colour and ranges, even if the layer is the same object.
    void setKeyboardLayer(const std::shared_ptr<WsKeyboardLayer>& layer);

    // The keys of the zone that the board has. If there are none, the zone is not drawn.
    void setStartKeyAndEndKey(int startKey, int endKey);
    WsMIDIRange drawRange() const { return m_drawRange; }

    // In the coordinates of the layer display: left and right edge, and the bottom and height of the row.
    struct Place {
        float startLocation = 0;
        float endLocation = 0;
        float rowOffset = 0;
        float rowHeight = 0;
        friend bool operator==(const Place&, const Place&) = default;
    };
    const Place& place() const { return m_place; }
    void setPlace(const Place& place) { m_needsRender |= std::exchange(m_place, place) != place; }

    // Ignores notes outside the zone's keys and velocities. `velocity` runs from 0 to 1.
    void pushKeyWithVelocity(int note, float velocity);
    void releaseKey(int note);
    void panic();

    // Queues the zone if it has changed, and asks for another tick while it fades.
    void calculateLayers(double interval, const WsMatrix& frame, bool regenerate);
    // Removes the zone from the stage until it is calculated again.
    void hide();
    // Empty while it is not on the stage. The front is opaque, the top is glass.
    QRectF viewBoundsRect() const;
    QRectF frontBoundsRect() const;

    // ---- Offered: Corvina does not call these ----

    const WsRLayerItem& layerItem() const { return m_layerItem; }

private:
    bool showTextOnTop() const;
    void beginFade();
    void calcColors();
    void calcLabel();
    void calcZone(const WsMatrix& frame);
    void calcLabelVertices(float back, float front);

    WsPKBPlugin& m_keyboardPlugin;
    std::shared_ptr<WsKeyboardLayer> m_keyboardLayer;
    QString m_name;
    glColor m_color;
    WsMIDIRange m_trueRange;
    WsMIDIRange m_velocityRange;
    WsMIDIRange m_drawRange {0, 0};
    Place m_place;

    std::set<int> m_pushedKeys;
    float m_velocity = 0;    // velocity of the last note, as a fraction of the velocity range
    float m_opaqueTime = 0;  // remaining seconds of the fade

    WsRLayerItem m_layerItem;
    std::shared_ptr<WsGLMeshInstance> m_topMesh;
    std::shared_ptr<WsGLMeshInstance> m_frontMesh;
    bool m_needsRender = true;
};
