/*
 * Draws the wells first and the faces after them. The base class does the wells of normal pads and
 * the whole of dimmed ones, and the button and drum pad classes add the faces. A hit travels from
 * addGLItem(), which notes it on the GL item, to drawLitFace(), which uses up the note.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderAbstractPad.h"

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTAbstractPad.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsGLMixerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsDimmedBlending.h"

using namespace drawing;

namespace {

constexpr float brightness = 1.75F;

}  // namespace

class WsGLAbstractPad : public WsGLMixerItem {
public:
    using WsGLMixerItem::WsGLMixerItem;

    bool wasLit = false;  // since the last frame
    glColor litColor;     // of the last clone that was lit
};

std::shared_ptr<WsGLItem> WsRTAbstractPad::createGLItem()
{
    return std::make_shared<WsGLAbstractPad>(shared_from_this());
}

WsRenderAbstractPad::WsRenderAbstractPad(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsRenderItem(workspace, mesh)
{
    createObjects({"Button", "Backing"});
    createTextureSet(workspace, {1024, 1024});
}

void WsRenderAbstractPad::addGLItem(const std::shared_ptr<WsGLItem>& item)
{
    // An unlit clone leaves the note alone. If a lit and then an unlit clone arrive between two
    // frames, wasLit stays true and litColor keeps the colour of the lit one.
    if (const auto& clone = item->rtItem<WsRTAbstractPad>(); clone.isLit) {
        auto& pad = static_cast<WsGLAbstractPad&>(*item);
        pad.wasLit = true;
        pad.litColor = clone.padColor;
    }
    WsRenderItem::addGLItem(item);
}

void WsRenderAbstractPad::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    useProgram(gl, renderer.shaders.LTexSpec, brightness);
    for (const auto& pad : normalItems<WsRTAbstractPad>())
        draw(gl, pad.padMatrix, {"Backing"});
    for (const auto& pad : dimmedItems<WsRTAbstractPad>()) {
        const WsDimmedBlending dimmed(gl, renderer);
        draw(gl, pad.padMatrix, {"Button", "Backing"});
    }
}

void WsRenderAbstractPad::drawLitFace(GLContext& gl, WsGLRenderer& renderer, WsGLAbstractPad& pad) const
{
    // The clone of a pad that was already released no longer has the colour of the hit.
    const auto& clone = pad.rtItem<WsRTAbstractPad>();
    gl.glColor4fv((pad.wasLit ? pad.litColor : clone.padColor).raw());
    draw(gl, clone.padMatrix, {"Button"});
    // Sets wasLit to the present state and asks for another frame if that changes it. After a
    // short hit, true becomes false and one more frame draws the pad unlit; while the pad is held,
    // true stays true and no frame is requested here.
    renderer.needsDraw |= std::exchange(pad.wasLit, clone.isLit) != clone.isLit;
}

void WsRenderAbstractPad::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    for (const auto& pad : selectedItems<WsRTAbstractPad>())
        draw(gl, pad.padMatrix, {"Backing"});
}

void WsRenderButton::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    WsRenderAbstractPad::drawItems(gl, renderer);
    if (!hasNormalItems())
        return;
    // Goes through the GL items and not normalItems(), because wasLit is kept on the GL item. It
    // uses the program that the base class left in use, and must run before the lit loop:
    // drawLitFace() can clear wasLit, and the pad would then get both faces.
    for (const auto& pad : glItems().as<WsGLAbstractPad>())
        if (const auto& button = pad.rtItem<WsRTButton>(); !pad.wasLit && !button.drawDimmed)
            draw(gl, button.padMatrix, {"Button"});

    useProgram(gl, renderer.shaders.LTexSpecLight, brightness);
    for (auto& pad : glItems().as<WsGLAbstractPad>())
        if (pad.wasLit)
            drawLitFace(gl, renderer, pad);
}

void WsRenderDrumPad::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    WsRenderAbstractPad::drawItems(gl, renderer);
    if (!hasNormalItems())
        return;
    useProgram(gl, renderer.shaders.LTexSpecLight, brightness);
    // A dimmed pad gets a face here only while wasLit is set.
    for (auto& pad : glItems().as<WsGLAbstractPad>())
        if (pad.wasLit || !pad.rtItem<WsRTDrumPad>().drawDimmed)
            drawLitFace(gl, renderer, pad);
}
