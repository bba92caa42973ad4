// Draws waveform controls (WsRLooperItem): a black ground, two tapes, shades, and the marks of the play line.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderNode.h"

class WsGLTextureMipmap;

class WsRenderLooper : public WsRenderNode {
public:
    static constexpr auto layer = WsStageLayer::Waveforms;
    explicit WsRenderLooper(WsRenderHost& workspace);
    ~WsRenderLooper() override;

    void addGLItem(const std::shared_ptr<WsGLItem>& item) override;
    void update(GLContext& gl) override;

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override;
    void drawOutlineItems(GLContext& gl, WsGLRenderer& renderer) override;

private:
    std::shared_ptr<WsGLTextureMipmap> m_looperTexture;
    std::shared_ptr<WsGLTextureMipmap> m_gradientTexture;
};
