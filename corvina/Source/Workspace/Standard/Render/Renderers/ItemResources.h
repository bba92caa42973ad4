// The OpenGL resources of a GL item. Resources that the control has replaced, or whose control is gone, are passed to
// the WsGLDeallocHelper. On the thread that has the context.
#pragma once

#include <memory>

#include "corvina/Source/Workspace/Standard/Render/Tree/WsGLItem.h"

class WsCoreTextRenderer;
class WsGLAbstractTexture;

class LoadedText {
public:
    // Takes the control's present renderer, which may be null, and uploads what it has drawn.
    void update(GLContext& gl, WsGLDeallocHelper& helper, std::shared_ptr<WsCoreTextRenderer> renderer);
    void free(WsGLDeallocHelper& helper);

    // Both do nothing without a text, and bind() then returns false.
    bool bind(GLContext& gl) const;
    void draw(GLContext& gl) const;

private:
    std::shared_ptr<WsCoreTextRenderer> m_renderer;
};

class LoadedTexture {
public:
    // Takes the control's present texture, which may be null, and loads it as a rectangle texture unless it is a chain.
    void update(GLContext& gl, WsGLDeallocHelper& helper, const std::shared_ptr<WsGLAbstractTexture>& texture);
    void free(WsGLDeallocHelper& helper);

    bool isLoaded() const;
    // Returns false when there is nothing to draw with.
    bool bind(GLContext& gl) const;

private:
    std::shared_ptr<WsGLAbstractTexture> m_texture;
};

// A GL item with a vertex buffer. Several clones may arrive before the next frame, so the node records for each one
// whether the vertices have changed.
class WsGLBufferedItem : public WsGLItem {
public:
    using WsGLItem::WsGLItem;

    void prepareGL(GLContext& gl) override;
    void freeGL(WsGLDeallocHelper& helper) override;

    unsigned vertexBuffer = 0;
    bool needsUpload = true;
};

// A GL item that is a text.
class WsGLTextItem : public WsGLItem {
public:
    using WsGLItem::WsGLItem;

    void freeGL(WsGLDeallocHelper& helper) override { text.free(helper); }

    LoadedText text;
};
