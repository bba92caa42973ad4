// Steps that many renderers need. The guards change OpenGL's state while they live, then restore the default state of
// WsGLSetRestingState().
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsQuad.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/glColor.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsSpaceQuad.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsGLRenderer.h"
#include "platform/ui/GLContext.h"

namespace drawing {

// Selects an entry of the shader table, with its samplers on the units to which a mesh binds its textures.
template <typename Shader>
const Shader& useProgram(GLContext& gl, const Shader& shader)
{
    gl.glUseProgram(shader.program);
    if constexpr (requires { shader.colorTex; })
        gl.glUniform1i(shader.colorTex, 0);
    if constexpr (requires { shader.normalTex; })
        gl.glUniform1i(shader.normalTex, 1);
    if constexpr (requires { shader.lightTex; })
        gl.glUniform1i(shader.lightTex, 2);
    return shader;
}

template <typename Shader>
const Shader& useProgram(GLContext& gl, const Shader& shader, float brightness)
{
    gl.glUniform1f(useProgram(gl, shader).brightness, brightness);
    return shader;
}

// For the PureColor program, which is in use in the passes of glow and outlines.
inline void setPureColor(GLContext& gl, const WsGLRenderer& renderer, const glColor& color)
{
    gl.glUniform4fv(renderer.shaders.PureColor.color, 1, color.raw());
}

// The program that draws the shape of the bound picture as an outline.
inline void useSelectionProgram(GLContext& gl, const WsGLRenderer& renderer, const glColor& color)
{
    gl.glUniform4fv(useProgram(gl, renderer.shaders.Selection).selectColor, 1, color.raw());
}

inline void loadMatrix(GLContext& gl, const WsMatrix& modelView) { gl.glLoadMatrixf(modelView.data()); }

constexpr glColor grey(float level, float alpha = 1) { return {level, level, level, alpha}; }

inline void setSpecular(GLContext& gl, const glColor& color)
{
    gl.glMaterialfv(GL_FRONT_AND_BACK, GL_SPECULAR, color.raw());
}

inline void setSpecular(GLContext& gl, const glColor& color, float shininess)
{
    setSpecular(gl, color);
    gl.glMaterialf(GL_FRONT_AND_BACK, GL_SHININESS, shininess);
}

template <typename Vertices>
    requires std::is_trivially_copyable_v<Vertices>
void upload(GLContext& gl, unsigned buffer, const Vertices& vertices)
{
    gl.glBindBuffer(GL_ARRAY_BUFFER, buffer);
    gl.glBufferData(GL_ARRAY_BUFFER, sizeof vertices, &vertices, GL_STATIC_DRAW);
}

// The quad that covers the stage's plane with a whole rectangle texture of that size.
WsQuad wholeStage(const QSizeF& glViewSize, const QSizeF& pixels);

// Draws from a buffer of WsSpaceQuad.
inline void drawSpaceQuads(GLContext& gl, unsigned buffer, int firstQuad, int count = 1)
{
    gl.glBindBuffer(GL_ARRAY_BUFFER, buffer);
    gl.glVertexPointer(3, GL_FLOAT, sizeof(WsSpaceVertex), nullptr);
    gl.glTexCoordPointer(2, GL_FLOAT, sizeof(WsSpaceVertex), reinterpret_cast<const void*>(offsetof(WsSpaceVertex, s)));
    gl.glDrawArrays(GL_QUADS, 4 * firstQuad, 4 * count);
}

class Guard {
public:
    Guard(const Guard&) = delete;
    Guard& operator=(const Guard&) = delete;

protected:
    explicit Guard(GLContext& gl) : m_gl(gl) {}
    GLContext& m_gl;
};

// Enables something that is off by default, such as GL_STENCIL_TEST.
class Enabled : Guard {
public:
    Enabled(GLContext& gl, GLenum capability) : Guard(gl), m_capability(capability) { gl.glEnable(capability); }
    ~Enabled() { m_gl.glDisable(m_capability); }

private:
    GLenum m_capability;
};

// Disables something that is on by default, such as GL_DEPTH_TEST in the main pass.
class Disabled : Guard {
public:
    Disabled(GLContext& gl, GLenum capability) : Guard(gl), m_capability(capability) { gl.glDisable(capability); }
    ~Disabled() { m_gl.glEnable(m_capability); }

private:
    GLenum m_capability;
};

// Replaces the default depth function GL_LEQUAL, which lets a surface be drawn over itself.
class DepthFunction : Guard {
public:
    DepthFunction(GLContext& gl, GLenum function) : Guard(gl) { gl.glDepthFunc(function); }
    ~DepthFunction() { m_gl.glDepthFunc(GL_LEQUAL); }
};

// Scope guard for objects that lie flat on the panel. They do not write depth, and so do not hide what is drawn later,
// such as frames and dials, which lie a little lower.
class Ground : Guard {
public:
    explicit Ground(GLContext& gl) : Guard(gl) { gl.glDepthMask(GL_FALSE); }
    ~Ground() { m_gl.glDepthMask(GL_TRUE); }
};

// Writes only to the depth buffer. If the same objects are then drawn with blending, only their front surfaces show.
class DepthOnly : Guard {
public:
    explicit DepthOnly(GLContext& gl) : Guard(gl) { gl.glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE); }
    ~DepthOnly() { m_gl.glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE); }
};

class Blending : Guard {
public:
    Blending(GLContext& gl, GLenum source, GLenum destination) : Guard(gl) { gl.glBlendFunc(source, destination); }
    ~Blending() { m_gl.glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA); }
};

// Enables the stencil test, and writes only the given bits.
class Stencil : Guard {
public:
    Stencil(GLContext& gl, unsigned writeMask);
    ~Stencil();

    // Set what happens to everything that is drawn from now on.
    void mark(unsigned value) const;  // invisible, but writes the value to the stencil buffer
    void showAndMark(unsigned value) const;
    void show() const;
    void showInside(unsigned bit) const;  // visible only where the bit is set
    void showOutside(unsigned bit) const;
};

// Lines in a plain colour that are added to what lies behind them. No mesh may be bound.
class Lines : Guard {
public:
    Lines(GLContext& gl, const WsGLRenderer& renderer);
    ~Lines();

    // From a buffer of x and y coordinates.
    void draw(unsigned buffer, const glColor& color, int firstVertex, int count) const;
    // The WsCross at that place in the buffer.
    void drawCross(unsigned buffer, size_t byteOffset) const;

private:
    const WsGLRenderer& m_renderer;
    Blending m_blending;
};

}  // namespace drawing
