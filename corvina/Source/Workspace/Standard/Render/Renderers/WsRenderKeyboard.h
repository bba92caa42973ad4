// Draws keyboards: their cases (WsRKeyboardItem), keys (WsRKeyTypeItem) and zones (WsRLayerItem). Lit zones glow.
#pragma once

#include <QString>
#include <map>

#include "corvina/Source/Workspace/Standard/Render/Renderers/WsMeshRenderer.h"

class WsGLAbstractTexture;
struct WsRKeyboardItem;

class WsRenderKeyboard : public WsMeshRenderer {
public:
    explicit WsRenderKeyboard(WsRenderHost& workspace);
    ~WsRenderKeyboard() override;

    void addGLItem(const std::shared_ptr<WsGLItem>& item) override;
    void removeGLItem(WsCreator creator) override;
    void update(GLContext& gl) override;
    void drawPass1(GLContext& gl, WsGLRenderer& renderer) override;
    void drawPass2(GLContext& gl, WsGLRenderer& renderer) override;

protected:
    // Draws the cases, which are the glItems().
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;

private:
    // The keys of one shape.
    struct Keys {
        std::shared_ptr<WsGLMeshLoad> mesh;
        WsGLItemMap items;

        Keys(const WsRenderHost& workspace, const QString& meshName);
        // Calls `prepare` with the item of each key before drawing the key.
        template <typename Prepare>
        void draw(GLContext& gl, Prepare prepare) const;
    };

    void drawCase(GLContext& gl, const WsRKeyboardItem& keyboard) const;
    void drawKeys(GLContext& gl, WsGLRenderer& renderer) const;
    template <typename SetColor>
    void drawZones(GLContext& gl, SetColor setColor) const;
    void drawZoneLabels(GLContext& gl, WsGLRenderer& renderer) const;

    Keys m_blackKeys;
    std::map<QString, Keys> m_whiteKeys;  // by shape; a key of another shape is not drawn
    std::shared_ptr<WsGLAbstractTexture> m_blackKeyTexture;
    std::shared_ptr<WsGLAbstractTexture> m_whiteKeyTexture;
    std::shared_ptr<WsGLMeshLoad> m_zoneMesh;
    WsGLItemMap m_layers;
};
