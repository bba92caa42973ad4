/*
 * Implements the shared drawing steps: the quad for whole textures, the stencil modes and plain
 * lines. A Stencil or Lines object sets its state when constructed and resets it when destroyed;
 * the calls between only choose what the next drawing does. Choose a stencil mode before drawing,
 * as the constructor sets none.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"

#include "corvina/Source/Workspace/Standard/Render/Tree/WsStencil.h"

namespace drawing {

namespace {

void setStencil(GLContext& gl, GLenum function, unsigned value, unsigned mask, GLenum operation)
{
    // The same operation applies whether the stencil test fails, the depth test fails or both
    // pass.
    gl.glStencilFunc(function, GLint(value), mask);
    gl.glStencilOp(operation, operation, operation);
}

}  // namespace

WsQuad wholeStage(const QSizeF& glViewSize, const QSizeF& pixels)
{
    const auto x = float(2 * glViewSize.width()), y = float(2 * glViewSize.height());
    const auto s = float(pixels.width()), t = float(pixels.height());
    return {{{x, 0, s, 0}, {x, y, s, t}, {0, y, 0, t}, {0, 0, 0, 0}}};
}

Stencil::Stencil(GLContext& gl, unsigned writeMask) : Guard(gl)
{
    gl.glEnable(GL_STENCIL_TEST);
    gl.glStencilMask(writeMask);
}

Stencil::~Stencil()
{
    m_gl.glStencilMask(stencil::allBits);
    m_gl.glDisable(GL_STENCIL_TEST);
}

// The test always fails, which hides the pixels, yet the failure still writes the value, limited
// to the write mask.
void Stencil::mark(unsigned value) const { setStencil(m_gl, GL_NEVER, value, stencil::allBits, GL_REPLACE); }

void Stencil::showAndMark(unsigned value) const { setStencil(m_gl, GL_ALWAYS, value, stencil::allBits, GL_REPLACE); }

void Stencil::show() const { setStencil(m_gl, GL_ALWAYS, 0, 0, GL_KEEP); }

// The bit is also the mask, so other bits are ignored: for bit 4, a stored 6 passes and a stored 2
// does not.
void Stencil::showInside(unsigned bit) const { setStencil(m_gl, GL_EQUAL, bit, bit, GL_KEEP); }

void Stencil::showOutside(unsigned bit) const { setStencil(m_gl, GL_NOTEQUAL, bit, bit, GL_KEEP); }

Lines::Lines(GLContext& gl, const WsGLRenderer& renderer)
    : Guard(gl), m_renderer(renderer), m_blending(gl, GL_SRC_ALPHA, GL_ONE)
{
    useProgram(gl, renderer.shaders.PureColor);
    gl.glLineWidth(1);
    // The buffers hold only x and y, so no texture coordinates may be read from them.
    gl.glDisableClientState(GL_TEXTURE_COORD_ARRAY);
}

Lines::~Lines() { m_gl.glEnableClientState(GL_TEXTURE_COORD_ARRAY); }

void Lines::draw(unsigned buffer, const glColor& color, int firstVertex, int count) const
{
    setPureColor(m_gl, m_renderer, color);
    m_gl.glBindBuffer(GL_ARRAY_BUFFER, buffer);
    m_gl.glVertexPointer(2, GL_FLOAT, 0, nullptr);
    m_gl.glDrawArrays(GL_LINES, firstVertex, count);
}

void Lines::drawCross(unsigned buffer, size_t byteOffset) const
{
    const Enabled smooth(m_gl, GL_LINE_SMOOTH);
    // Converts bytes to vertices of two floats: offset 48 is vertex 6. Four vertices make two
    // lines.
    draw(buffer, grey(0.196078F), int(byteOffset / (2 * sizeof(float))), 4);
}

}  // namespace drawing
