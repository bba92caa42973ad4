/*
 * Draws each item's texture as a quad. addGLItem() notes whether the vertices have changed,
 * update() uploads them to the vertex buffer, and the two drawing functions only use that buffer.
 * So update() has to run before a new item is drawn.
 */
#include "corvina/Offered/Workspace/WsRenderPBuffer.h"

#include "corvina/Offered/Workspace/WsRPBufferItem.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/ItemResources.h"

using namespace drawing;

namespace {

using WsGLPBufferItem = WsGLBufferedItem;

void drawQuad(GLContext& gl, const WsGLPBufferItem& item)
{
    const auto& clone = item.rtItem<WsRPBufferItem>();
    // A default unique_lock holds no mutex, which covers items without a lock. Otherwise the mutex
    // stays locked until the quad has been drawn.
    const auto lock = clone.textureLock ? std::unique_lock(*clone.textureLock) : std::unique_lock<std::mutex>();
    loadMatrix(gl, clone.displayMatrix);
    WsGLDrawQuad(gl, item.vertexBuffer);
}

}  // namespace

std::shared_ptr<WsGLItem> WsRPBufferItem::createGLItem()
{
    // Needs an item owned by a shared_ptr, as clone() returns; on a plain member,
    // shared_from_this() would throw.
    return std::make_shared<WsGLPBufferItem>(shared_from_this());
}

void WsRenderPBuffer::addGLItem(const std::shared_ptr<WsGLItem>& item)
{
    WsRenderNode::addGLItem(item);
    // Uses |= so that a clone without changes does not cancel an upload that is still pending. The
    // cast relies on createGLItem() making this type.
    static_cast<WsGLPBufferItem&>(*item).needsUpload |= item->rtItem<WsRPBufferItem>().updateVBO;
}

void WsRenderPBuffer::update(GLContext& gl)
{
    for (auto& item : glItems().as<WsGLPBufferItem>())
        if (std::exchange(item.needsUpload, false))
            upload(gl, item.vertexBuffer, item.rtItem<WsRPBufferItem>().vertArray);
}

void WsRenderPBuffer::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    useProgram(gl, renderer.shaders.TextureRect);
    const Blending replacing(gl, GL_ONE, GL_ZERO);
    for (const auto& item : glItems().as<WsGLPBufferItem>()) {
        if (const unsigned texture = item.rtItem<WsRPBufferItem>().textureName) {
            gl.glBindTexture(GL_TEXTURE_RECTANGLE, texture);
            drawQuad(gl, item);
        }
    }
}

void WsRenderPBuffer::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    // Sets no program, texture or blending, so the outline is drawn with what the caller has set.
    for (const auto& item : glItems().as<WsGLPBufferItem>())
        if (item.rtItem().isSelected)
            drawQuad(gl, item);
}
