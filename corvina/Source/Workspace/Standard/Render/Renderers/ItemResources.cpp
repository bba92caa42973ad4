/*
 * Holds the GL side of a control's text, texture and vertices between frames. An update() compares
 * what the control has now with what is held, swaps it if it differs, and hands the old object to
 * the dealloc helper. The bind and draw calls then work on what the last update() took.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/ItemResources.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsCoreTextRenderer.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLAbstractTexture.h"
#include "platform/ui/GLContext.h"

void LoadedText::update(GLContext& gl, WsGLDeallocHelper& helper, std::shared_ptr<WsCoreTextRenderer> renderer)
{
    // A match skips only the swap: the same renderer may have drawn new text, so the upload below
    // runs each time.
    if (renderer != m_renderer)
        helper.addAndReleaseObject(std::exchange(m_renderer, std::move(renderer)));
    if (m_renderer)
        m_renderer->updateInContextObj(gl);
}

void LoadedText::free(WsGLDeallocHelper& helper) { helper.addAndReleaseObject(std::exchange(m_renderer, nullptr)); }

bool LoadedText::bind(GLContext& gl) const { return m_renderer && m_renderer->bindTextureInContextObj(gl); }

void LoadedText::draw(GLContext& gl) const
{
    if (m_renderer)
        m_renderer->bindAndDrawInContextObj(gl);
}

void LoadedTexture::update(
    GLContext& gl, WsGLDeallocHelper& helper, const std::shared_ptr<WsGLAbstractTexture>& texture)
{
    // Returning here keeps addUser() at one call per texture taken, matched by the one removal in
    // free().
    if (texture == m_texture)
        return;
    free(helper);
    m_texture = texture;
    if (texture) {
        texture->addUser();
        texture->loadTextureInContextObjTextureTarget(gl, GL_TEXTURE_RECTANGLE);
    }
}

void LoadedTexture::free(WsGLDeallocHelper& helper)
{
    helper.addReleaseAndRemoveUser(std::exchange(m_texture, nullptr));
}

bool LoadedTexture::isLoaded() const { return m_texture && m_texture->isLoaded() && !m_texture->size().isEmpty(); }

bool LoadedTexture::bind(GLContext& gl) const
{
    if (isLoaded())
        m_texture->bindTextureInContextObj(gl);
    return isLoaded();
}

void WsGLBufferedItem::prepareGL(GLContext& gl)
{
    WsGLItem::prepareGL(gl);
    // Overwrites the name without deleting it, so freeGL() has to come before a second call.
    gl.glGenBuffers(1, &vertexBuffer);
}

// Leaves 0, which names no buffer in OpenGL, so a repeated call cannot hand over the same buffer
// twice.
void WsGLBufferedItem::freeGL(WsGLDeallocHelper& helper) { helper.addVBO(std::exchange(vertexBuffer, 0)); }
