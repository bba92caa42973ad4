/*
 * Draws framed controls in two steps: the base class's pass first, then drawContents(), which puts
 * a picture or a text over the frame. The render tree items say what to show, and their GL items
 * hold what that takes in the context. update() brings the GL items up to date, and the drawing
 * functions then go through them once more, loading each item's contentMatrix before its quad.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderSimple.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTImageItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTTextItem.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsGLImageItem.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextBlockRenderer.h"

using namespace drawing;

WsRenderSimple::WsRenderSimple(WsRenderHost& workspace, WsStageLayer layer)
    : WsMeshRenderer(workspace, themeMesh(workspace, "Parameter Text"))
{
    m_layer = layer;
    createObjects(frameNames);
}

void WsRenderSimple::drawPass1(GLContext& gl, WsGLRenderer& renderer)
{
    const Ground ground(gl);
    WsMeshRenderer::drawPass1(gl, renderer);
    // With no items, this also saves the change of program in drawContents().
    if (!glItems().empty())
        drawContents(gl, renderer);
}

void WsRenderSimple::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    // Set once, as all frames share them. The grey is 21 / 255, and the black specular colour
    // leaves the frames without a highlight.
    useProgram(gl, renderer.shaders.LambMatchBright, 1);
    gl.glColor4fv(grey(0.082353F).raw());
    setSpecular(gl, grey(0));
    // hideBackground leaves out just the frame: drawContents() doesn't look at it.
    for (const auto& item : glItems().rtItems<WsRTSimpleItem>())
        if (!item.hideBackground)
            drawFrame(gl, item);
}

void WsRenderSimple::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    // A selected item gets its outline even if its background is hidden.
    for (const auto& item : glItems().rtItems<WsRTSimpleItem>())
        if (item.isSelected)
            drawFrame(gl, item);
}

// ---- Pictures ------------------------------------------------------------------------------------------------------

std::shared_ptr<WsGLItem> WsRTImageItem::createGLItem() { return std::make_shared<WsGLImageItem>(shared_from_this()); }

void WsRenderImage::addGLItem(const std::shared_ptr<WsGLItem>& item)
{
    WsRenderSimple::addGLItem(item);
    // The cast is unchecked. It relies on WsRTImageItem::createGLItem(), which makes a
    // WsGLImageItem, so other kinds of items must not be added here.
    static_cast<WsGLImageItem&>(*item).noteChanges(item->rtItem<WsRTImageItem>());
}

void WsRenderImage::update(GLContext& gl)
{
    for (auto& image : glItems().as<WsGLImageItem>())
        image.update(gl, deallocHelper(), image.rtItem<WsRTImageItem>());
}

void WsRenderImage::drawContents(GLContext& gl, WsGLRenderer& renderer)
{
    useProgram(gl, renderer.shaders.Photo);
    for (const auto& image : glItems().as<WsGLImageItem>()) {
        // An item whose texture can't be bound is skipped. In layout mode, the loop below can draw
        // a cross for it.
        if (image.texture.bind(gl)) {
            loadMatrix(gl, image.rtItem<WsRTImageItem>().contentMatrix);
            WsGLDrawQuad(gl, image.vertexBuffer);
        }
    }
    // A loop of its own, because the one above sets the Photo program just once, for all pictures.
    for (const auto& image : glItems().as<WsGLImageItem>()) {
        if (const auto& clone = image.rtItem<WsRTImageItem>(); clone.isInLayoutMode && !image.texture.isLoaded()) {
            loadMatrix(gl, clone.contentMatrix);
            // The cross is in the same buffer as the picture's quad, at the offset of its member
            // in Vertices.
            Lines(gl, renderer).drawCross(image.vertexBuffer, offsetof(WsRTImageItem::Vertices, cross));
        }
    }
}

// ---- Texts ---------------------------------------------------------------------------------------------------------

std::shared_ptr<WsGLItem> WsRTTextItem::createGLItem() { return std::make_shared<WsGLTextItem>(shared_from_this()); }

void WsRenderText::update(GLContext& gl)
{
    for (auto& item : glItems().as<WsGLTextItem>())
        item.text.update(gl, deallocHelper(), item.rtItem<WsRTTextItem>().textRenderer);
}

void WsRenderText::drawContents(GLContext& gl, WsGLRenderer& renderer)
{
    // One program serves all texts, so only the matrix changes from text to text.
    useProgram(gl, renderer.shaders.TextureRect);
    for (const auto& item : glItems().as<WsGLTextItem>()) {
        loadMatrix(gl, item.rtItem<WsRTTextItem>().contentMatrix);
        item.text.draw(gl);
    }
}
