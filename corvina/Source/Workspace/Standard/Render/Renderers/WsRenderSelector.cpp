/*
 * Draws patch selectors in layers: frames first, then dividers, highlights and names without a
 * depth test, so that the order of the calls decides what covers what. Names are items of their
 * own: addGLItem() keeps them in m_names, while selectors go to the base class, whose map
 * drawItems() walks. update() has to run first to bring the text of the names up to date.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderSelector.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsPSNameItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTPatchSelectorItem.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/ItemResources.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoSizing.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderHost.h"

using namespace drawing;

namespace {

using WsGLNameItem = WsGLTextItem;

// The order counts: drawFrame() pairs the names by position with the matrices of a column.
constexpr std::array<std::string_view, 9> highlightNames {
    "ItemL", "ItemR", "ItemT", "ItemB", "ItemTL", "ItemTR", "ItemBL", "ItemBR", "ItemM"};

}  // namespace

std::shared_ptr<WsGLItem> WsPSNameItem::createGLItem() { return std::make_shared<WsGLNameItem>(shared_from_this()); }

WsRenderSelector::WsRenderSelector(WsRenderHost& workspace)
    : WsMeshRenderer(workspace, WsGLMesh::meshForName("PatchSelector")),
      m_patchTexture(WsGLTextureMipmap::textureMipMapChainName(
          "PatchColor.png", {512, 128}, WsGLAlpha::Straight, workspace.cgl_ctx(), workspace.contextKey()))
{
    m_layer = layer;
    createObjects(highlightNames);
    createObjects(frameNames);
    createObjects({"Column Top", "Column Bottom", "Column"});
}

WsRenderSelector::~WsRenderSelector() { deallocHelper().addAndReleaseObject(std::move(m_patchTexture)); }

void WsRenderSelector::addGLItem(const std::shared_ptr<WsGLItem>& item)
{
    if (dynamic_cast<WsPSNameItem*>(&item->rtItem()))
        m_names.add(item);
    else
        WsMeshRenderer::addGLItem(item);
}

void WsRenderSelector::removeGLItem(WsCreator creator)
{
    // take() tells whether the creator belonged to a name; only if not is the base class asked.
    if (!m_names.take(creator))
        WsMeshRenderer::removeGLItem(creator);
}

void WsRenderSelector::update(GLContext& gl)
{
    for (auto& name : m_names.as<WsGLNameItem>())
        name.text.update(gl, deallocHelper(), name.rtItem<WsPSNameItem>().textRenderer);
}

void WsRenderSelector::drawPass1(GLContext& gl, WsGLRenderer& renderer)
{
    // Without a selector, names left in m_names are not drawn either.
    if (glItems().empty())
        return;
    WsMeshRenderer::drawPass1(gl, renderer);

    // The base class has drawn the selectors by now, and without a depth test nothing of theirs
    // can hide the names.
    const Disabled onTop(gl, GL_DEPTH_TEST);
    useProgram(gl, renderer.shaders.TextureRect);
    for (const auto& name : m_names.as<WsGLNameItem>()) {
        loadMatrix(gl, name.rtItem<WsPSNameItem>().nameMatrix);
        name.text.draw(gl);
    }
}

void WsRenderSelector::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    useProgram(gl, renderer.shaders.LambMatchBright, 1);
    gl.glColor4fv(grey(0.067F).raw());
    setSpecular(gl, grey(0.176471F));
    for (const auto& selector : glItems().rtItems<WsRTPatchSelectorItem>())
        drawFrame(gl, selector);

    // From here on, later calls cover earlier ones, so highlights lie over dividers.
    // drawDividers() also relies on the program and colour set above and has to run before
    // drawHighlights() chooses another program.
    const Disabled onTop(gl, GL_DEPTH_TEST);
    drawDividers(gl);
    drawHighlights(gl, renderer);
}

void WsRenderSelector::drawDividers(GLContext& gl) const
{
    setSpecular(gl, grey(0.25F));
    for (const auto& selector : glItems().rtItems<WsRTPatchSelectorItem>()) {
        if (selector.showsTwoColumns()) {
            draw(gl, selector.columnMatrix, {"Column"});
            draw(gl, selector.columnTopMatrix, {"Column Top"});
            draw(gl, selector.columnBottomMatrix, {"Column Bottom"});
        }
    }
}

void WsRenderSelector::drawHighlights(GLContext& gl, WsGLRenderer& renderer) const
{
    const auto& shader = useProgram(gl, renderer.shaders.TexLight);
    m_patchTexture->bindTextureInContextObj(gl);
    for (const auto& selector : glItems().rtItems<WsRTPatchSelectorItem>()) {
        // Set per selector, since the uniform still holds the colour of the one before.
        gl.glUniform4fv(shader.color, 1, selector.highlightColor.raw());
        if (selector.firstColumn.isSelected)
            drawFrame(gl, selector.firstColumn, highlightNames);
        // The second column may still be marked as selected while one column is shown; the check
        // keeps its highlight from appearing then.
        if (selector.secondColumn.isSelected && selector.showsTwoColumns())
            drawFrame(gl, selector.secondColumn, highlightNames);
    }
}

void WsRenderSelector::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    for (const auto& selector : glItems().rtItems<WsRTPatchSelectorItem>())
        if (selector.isSelected)
            drawFrame(gl, selector);
}
