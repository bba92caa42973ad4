// What a renderer leaves behind spoils every later frame of the stage.
#pragma once

#include <string>

#include "corvina/Source/Workspace/Standard/Render/Tree/WsStencil.h"
#include "platform/ui/GLContext.h"

inline namespace corvina_tests {

// The parts of OpenGL's state in which the context differs from WsGLSetRestingState(), such as "depth function". The
// depth test is left out: it is on while the tree is drawn.
inline std::string changesToRestingState(GLContext& gl)
{
    const struct {
        const char* name;
        GLenum state;
        int atRest;
    } states[] {
        {"depth function", GL_DEPTH_FUNC, GL_LEQUAL},
        {"depth mask", GL_DEPTH_WRITEMASK, GL_TRUE},
        {"blending", GL_BLEND, GL_TRUE},
        {"blending's source", GL_BLEND_SRC, GL_ONE},
        {"blending's destination", GL_BLEND_DST, GL_ONE_MINUS_SRC_ALPHA},
        {"stencil test", GL_STENCIL_TEST, GL_FALSE},
        {"stencil mask", GL_STENCIL_WRITEMASK, stencil::allBits},
        {"alpha test", GL_ALPHA_TEST, GL_FALSE},
        {"culling", GL_CULL_FACE, GL_TRUE},
        {"culled face", GL_CULL_FACE_MODE, GL_BACK},
        {"front face", GL_FRONT_FACE, GL_CCW},
        {"polygon offset", GL_POLYGON_OFFSET_FILL, GL_FALSE},
        {"line stipple", GL_LINE_STIPPLE, GL_FALSE},
        {"line smoothing", GL_LINE_SMOOTH, GL_FALSE},
        {"matrix", GL_MATRIX_MODE, GL_MODELVIEW},
        {"texture unit", GL_ACTIVE_TEXTURE, GL_TEXTURE0},
        {"array of vertices", GL_VERTEX_ARRAY, GL_TRUE},
        {"array of texture coordinates", GL_TEXTURE_COORD_ARRAY, GL_TRUE},
        {"array of normals", GL_NORMAL_ARRAY, GL_FALSE},
        {"array of colours", GL_COLOR_ARRAY, GL_FALSE},
    };
    std::string changes;
    const auto add = [&](const char* name) { changes += (changes.empty() ? "" : ", ") + std::string(name); };
    for (const auto& [name, state, atRest] : states) {
        GLint value = 0;
        gl.glGetIntegerv(state, &value);
        if ((value & 0xFFFF) != atRest)
            add(name);
    }
    GLboolean colors[4] = {};
    gl.glGetBooleanv(GL_COLOR_WRITEMASK, colors);
    if (!(colors[0] && colors[1] && colors[2] && colors[3]))
        add("colour mask");
    return changes;
}

}  // namespace corvina_tests
