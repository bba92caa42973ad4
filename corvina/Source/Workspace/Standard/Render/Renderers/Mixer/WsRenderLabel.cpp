/*
 * Puts badges and text labels over the mixer controls. Texts are fetched and uploaded in update(),
 * before drawLabels() needs them, while badge vertices wait in the clone until drawBadges() first
 * shows them. The three badge textures belong to the node and are shared by all controls; the
 * label and vertex buffer belong to each GL item.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderLabel.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMixerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsGLMixerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextMixerLabel.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderHost.h"

using namespace drawing;

namespace {

std::shared_ptr<WsGLTextureMipmap> badge(WsRenderHost& workspace, const QString& name)
{
    return WsGLTextureMipmap::textureMipMapChainName(
        name, {32, 32}, WsGLAlpha::Premultiplied, workspace.cgl_ctx(), workspace.contextKey());
}

}  // namespace

// An override has to return a WsGLMixerItem or a type derived from it, because WsRenderLabel casts
// its items to that without a check.
std::shared_ptr<WsGLItem> WsRTMixerItem::createGLItem() { return std::make_shared<WsGLMixerItem>(shared_from_this()); }

WsRenderLabel::WsRenderLabel(WsRenderHost& workspace)
    : WsRenderNode(workspace),
      m_unmappedBadge(badge(workspace, "Badge_Unmapped.png")),
      m_unmappedSelectedBadge(badge(workspace, "Badge_Unmapped_Selected.png")),
      m_mappingBadge(badge(workspace, "Badge_Mapping.png"))
{
}

WsRenderLabel::~WsRenderLabel()
{
    deallocHelper().addObjectsFromSet(std::array {m_unmappedBadge, m_unmappedSelectedBadge, m_mappingBadge});
}

void WsRenderLabel::addGLItem(const std::shared_ptr<WsGLItem>& item)
{
    WsRenderNode::addGLItem(item);
    // Set for each new clone without comparing vertices. Only an upload clears it, so it outlasts
    // frames in which the badge is not drawn.
    static_cast<WsGLMixerItem&>(*item).needsUpload = true;
}

void WsRenderLabel::update(GLContext& gl)
{
    for (auto& item : glItems().as<WsGLMixerItem>())
        if (const auto& control = item.rtItem<WsRTMixerItem>(); control.isLabelShowing)
            item.label.update(gl, deallocHelper(), control.textLabel);
}

void WsRenderLabel::drawPass1(GLContext& gl, WsGLRenderer& renderer)
{
    // Starts drawing the controls, which are most of the frame. A software renderer would otherwise wait until the
    // labels are prepared, too.
    gl.glFlush();
    WsRenderNode::drawPass1(gl, renderer);
    if (!glItems().empty())
        drawLabels(gl, renderer);
}

void WsRenderLabel::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    if (renderer.renderMode != WsWindowMode::Edit)
        return;
    useProgram(gl, renderer.shaders.PureTexture);
    const Disabled onTop(gl, GL_DEPTH_TEST);
    // Drops pixels whose alpha is 0, so the empty parts of a badge's quad do not touch the
    // picture.
    const Enabled alphaTest(gl, GL_ALPHA_TEST);
    gl.glAlphaFunc(GL_GREATER, 0);
    // Each call binds a single texture, so the controls are split by selection. Those selected get
    // the mapping badge while learnModeOutline is set.
    drawBadges(gl, renderer.learnModeOutline ? *m_mappingBadge : *m_unmappedSelectedBadge, true);
    drawBadges(gl, *m_unmappedBadge, false);
}

void WsRenderLabel::drawBadges(GLContext& gl, const WsGLTextureMipmap& badge, bool ofSelected)
{
    badge.bindTextureInContextObj(gl);
    for (auto& item : glItems().as<WsGLMixerItem>()) {
        const auto& control = item.rtItem<WsRTMixerItem>();
        // Comes before the upload, so a control that is skipped keeps needsUpload for later. As
        // ofSelected differs between the two calls, a control passes in at most one of them.
        if (!control.hasBadge || control.isMappedToParameter || control.isSelected != ofSelected)
            continue;
        if (std::exchange(item.needsUpload, false))
            WsGLUploadQuads(gl, item.vertexBuffer, control.badgeVertices, GL_STREAM_DRAW);
        loadMatrix(gl, control.badgeMatrix);
        WsGLDrawQuad(gl, item.vertexBuffer);
    }
}

void WsRenderLabel::drawLabels(GLContext& gl, WsGLRenderer& renderer)
{
    useProgram(gl, renderer.shaders.TextureRect);
    const bool isLayoutMode = renderer.renderMode == WsWindowMode::Layout;
    for (const auto& item : glItems().as<WsGLMixerItem>()) {
        const auto& control = item.rtItem<WsRTMixerItem>();
        // A label that is showing still needs one of three reasons to be drawn. For an unmapped
        // control without showObjectName, that leaves only layout mode.
        if (control.isLabelShowing && (control.isMappedToParameter || control.showObjectName || isLayoutMode)) {
            loadMatrix(gl, control.displayMatrix);
            item.label.draw(gl);
        }
    }
}
