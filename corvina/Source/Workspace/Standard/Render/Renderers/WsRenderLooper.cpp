/*
 * Draws each waveform control from one vertex buffer, picking its layers by quad index: the
 * ground, the tapes over it, then the textured parts on top. addGLItem() notes what has changed
 * and update() uploads vertices and tape textures, so drawItems() reads finished GL data. The
 * loops run per program and not per control, so a program is selected once for all the controls.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderLooper.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRLooperItem.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/ItemResources.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderHost.h"

using namespace drawing;

namespace {

// Where the groups of WsLooperQuads begin and end.
enum Quad { background = 0, tapes = 1, shadows = 3, frame = 6, playLine = 12, quadCount = 13 };

class WsGLLooperItem : public WsGLBufferedItem {
public:
    using WsGLBufferedItem::WsGLBufferedItem;

    void freeGL(WsGLDeallocHelper& helper) override
    {
        for (auto& texture : loadedTextures)
            texture.free(helper);
        WsGLBufferedItem::freeGL(helper);
    }

    std::array<LoadedTexture, 2> loadedTextures;
    bool texturesNeedUpdate = true;
};

std::shared_ptr<WsGLTextureMipmap> picture(WsRenderHost& workspace, const QString& name, const QSizeF& size)
{
    return WsGLTextureMipmap::textureMipMapChainName(
        name, size, WsGLAlpha::Straight, workspace.cgl_ctx(), workspace.contextKey());
}

}  // namespace

std::shared_ptr<WsGLItem> WsRLooperItem::createGLItem() { return std::make_shared<WsGLLooperItem>(shared_from_this()); }

WsRenderLooper::WsRenderLooper(WsRenderHost& workspace)
    : WsRenderNode(workspace),
      m_looperTexture(picture(workspace, "Looper.png", {256, 128})),
      m_gradientTexture(picture(workspace, "LooperGradient.png", {256, 8}))
{
    m_layer = layer;
    // With repeat, filtering at one end of the gradient would mix in colour from the other end.
    m_gradientTexture->setSClampInCGLContextObj(GL_CLAMP_TO_EDGE, workspace.cgl_ctx());
}

WsRenderLooper::~WsRenderLooper()
{
    deallocHelper().addObjectsFromSet(std::array {m_looperTexture, m_gradientTexture});
}

void WsRenderLooper::addGLItem(const std::shared_ptr<WsGLItem>& item)
{
    WsRenderNode::addGLItem(item);
    // The cast holds because WsRLooperItem::createGLItem() makes this type; items of another kind
    // must not be added to this node.
    auto& looper = static_cast<WsGLLooperItem&>(*item);
    looper.needsUpload |= item->rtItem<WsRLooperItem>().verticesChanged;
    looper.texturesNeedUpdate |= item->rtItem<WsRLooperItem>().texturesChanged;
}

void WsRenderLooper::update(GLContext& gl)
{
    for (auto& looper : glItems().as<WsGLLooperItem>()) {
        const auto& clone = looper.rtItem<WsRLooperItem>();
        // Kept apart from needsUpload, so moved vertices do not cause the tapes to be loaded
        // again.
        if (std::exchange(looper.texturesNeedUpdate, false))
            for (size_t tape = 0; tape < looper.loadedTextures.size(); ++tape)
                looper.loadedTextures[tape].update(gl, deallocHelper(), clone.tapeTextures[tape]);
        if (std::exchange(looper.needsUpload, false))
            upload(gl, looper.vertexBuffer, clone.looperArrayType);
    }
}

void WsRenderLooper::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    const Ground ground(gl);
    // No control has a matrix of its own: its vertices are used as they stand, under the identity.
    gl.glLoadIdentity();
    useProgram(gl, renderer.shaders.PureColor);
    setPureColor(gl, renderer, grey(0));
    for (const auto& looper : glItems().as<WsGLLooperItem>())
        drawSpaceQuads(gl, looper.vertexBuffer, background);

    useProgram(gl, renderer.shaders.TextureRect);
    // tapeOrder decides which tape is drawn last. With {1, 0}, quad 2 (tapes + 1) comes before
    // quad 1. Indexes from 2 up have no texture slot and are skipped, and a tape whose bind()
    // returns false leaves the ground black there.
    for (const auto& looper : glItems().as<WsGLLooperItem>())
        for (const unsigned tape : looper.rtItem<WsRLooperItem>().tapeOrder)
            if (tape < looper.loadedTextures.size() && looper.loadedTextures[tape].bind(gl))
                drawSpaceQuads(gl, looper.vertexBuffer, tapes + int(tape));

    useProgram(gl, renderer.shaders.PureTexture);
    for (const auto& looper : glItems().as<WsGLLooperItem>()) {
        m_gradientTexture->bindTextureInContextObj(gl);
        drawSpaceQuads(gl, looper.vertexBuffer, shadows, playLine - shadows);
        m_looperTexture->bindTextureInContextObj(gl);
        // 7 quads, from index 6 to 12: the frame and the play line share one picture.
        drawSpaceQuads(gl, looper.vertexBuffer, frame, quadCount - frame);
    }
}

void WsRenderLooper::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    // Needed again, as another node may have loaded its own matrix before the outlines are drawn.
    gl.glLoadIdentity();
    for (const auto& looper : glItems().as<WsGLLooperItem>())
        if (looper.rtItem().isSelected)
            drawSpaceQuads(gl, looper.vertexBuffer, background);
}
