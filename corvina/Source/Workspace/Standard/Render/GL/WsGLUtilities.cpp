/*
 * Answers questions about a context from its driver strings, puts it into the common drawing
 * state, and fills, binds and draws buffers of quads. The questions all rest on a text search in
 * what glGetString returns. The quad functions rely on the vertex arrays that WsGLSetRestingState
 * enables, so that has to run first in a context. Part of that state depends on the graphics
 * level.
 */
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"

#include <QImage>
#include <cstdio>
#include <cstring>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "platform/ui/GLContext.h"

namespace {

// A part of the string is enough, and case matters: "NVIDIA" is found in "NVIDIA Corporation". If
// OpenGL returns no string, the answer is false.
bool stringContains(GLContext& gl, GLenum which, const char* text)
{
    if (!text)
        return false;
    const auto* string = reinterpret_cast<const char*>(gl.glGetString(which));
    return string && std::strstr(string, text);
}

void setLights(GLContext& gl)
{
    // The fourth component, 0, makes these directions towards lights at infinity instead of
    // positions. Each has length one, as in 0.70711² + 0.70711² = 1.
    constexpr GLfloat directions[][4] = {{0, 0.70711F, 0.70711F, 0}, {-0.762746F, 0.256050F, 0.593848F, 0},
        {0, 0.992278F, 0.124034F, 0}, {0, 0.86533F, 0.50121F, 0}, {-0.46807F, 0.76605F, 0.44054F, 0}};
    constexpr GLfloat white[] = {1, 1, 1, 1};
    constexpr GLfloat ambient[] = {0.25F, 0.25F, 0.25F, 0.25F};

    // OpenGL transforms a light's position by the model-view matrix of the moment. Afterwards this
    // matrix is still the identity and the matrix mode is still model-view.
    gl.glMatrixMode(GL_MODELVIEW);
    gl.glLoadIdentity();  // so that the directions are those seen from the eye
    GLenum light = GL_LIGHT0;
    for (const auto* direction : directions) {
        gl.glLightfv(light, GL_POSITION, direction);
        gl.glLightfv(light, GL_SPECULAR, white);
        // The increment belongs in the last of the three calls, so that all three set the same
        // light. The lights themselves are not enabled; their values can be read by shaders all
        // the same.
        gl.glLightfv(light++, GL_DIFFUSE, white);
    }
    gl.glLightModelfv(GL_LIGHT_MODEL_AMBIENT, ambient);
}

}  // namespace

bool WsGLHasExtension(GLContext& gl, const char* name) { return stringContains(gl, GL_EXTENSIONS, name); }

bool WsGLVendorContains(GLContext& gl, const char* text) { return stringContains(gl, GL_VENDOR, text); }

bool WsGLRendererContains(GLContext& gl, const char* text) { return stringContains(gl, GL_RENDERER, text); }

bool WsGLSupportsShaders(GLContext& gl)
{
    return WsGLHasExtension(gl, "GL_ARB_shading_language_100") && WsGLHasExtension(gl, "GL_ARB_shader_objects")
        && WsGLHasExtension(gl, "GL_ARB_vertex_shader") && WsGLHasExtension(gl, "GL_ARB_fragment_shader");
}

bool WsGLCheckFramebufferComplete(GLContext& gl)
{
    const GLenum status = gl.glCheckFramebufferStatus(GL_FRAMEBUFFER);
    if (status != GL_FRAMEBUFFER_COMPLETE)
        std::printf("Framebuffer not complete (%X).\n", status);
    return status == GL_FRAMEBUFFER_COMPLETE;
}

uint64_t WsGLMainDisplayVideoMemory(GLContext& gl)
{
    // Four elements, because the ATI query writes four values; the NVIDIA one writes only the
    // first. The zeros remain if neither extension exists.
    GLint kibibytes[4] = {};
    if (WsGLHasExtension(gl, "GL_NVX_gpu_memory_info"))
        gl.glGetIntegerv(GL_GPU_MEMORY_INFO_DEDICATED_VIDMEM_NVX, kibibytes);
    else if (WsGLHasExtension(gl, "GL_ATI_meminfo"))
        gl.glGetIntegerv(GL_TEXTURE_FREE_MEMORY_ATI, kibibytes);
    // Widened before multiplying: 4 GiB is 4194304 KiB, and its number of bytes would not fit into
    // 32 bits.
    return kibibytes[0] > 0 ? uint64_t(kibibytes[0]) * 1024 : 0;
}

void WsGLSetRestingState(GLContext& gl)
{
    if (WsEnableGraphicsFeature(WsGraphicsFeature::MultisampledDrawing)) {
        gl.glEnable(GL_MULTISAMPLE);
        // Without the extension, the hint would be an invalid enum and leave an error in the
        // context.
        if (WsGLHasExtension(gl, "GL_NV_multisample_filter_hint"))
            gl.glHint(GL_MULTISAMPLE_FILTER_HINT_NV, GL_NICEST);
    }
    gl.glHint(GL_GENERATE_MIPMAP_HINT, GL_NICEST);
    gl.glHint(GL_PERSPECTIVE_CORRECTION_HINT, GL_DONT_CARE);
    gl.glHint(GL_LINE_SMOOTH_HINT, GL_NICEST);
    gl.glEnable(GL_BLEND);
    // Half-opaque red is stored as (0.5, 0, 0, 0.5) and gives (1, 0.5, 0.5) over white.
    gl.glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    gl.glLightModeli(GL_LIGHT_MODEL_LOCAL_VIEWER, GL_FALSE);
    gl.glDepthFunc(GL_LEQUAL);
    gl.glFrontFace(GL_CCW);
    gl.glCullFace(GL_BACK);
    gl.glEnable(GL_CULL_FACE);
    gl.glDisable(GL_LIGHTING);
    // Applies to the active texture unit, as the coordinate array below does to the client-active
    // one. Both are unit 0 in a new context.
    gl.glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
    gl.glDisable(GL_DEPTH_TEST);
    // From here on, glClear is confined to the scissor box too, not only drawing.
    gl.glEnable(GL_SCISSOR_TEST);
    gl.glClearColor(0, 0, 0, 0);
    gl.glEnableClientState(GL_VERTEX_ARRAY);
    gl.glEnableClientState(GL_TEXTURE_COORD_ARRAY);
    setLights(gl);
}

void WsGLUploadQuads(GLContext& gl, unsigned buffer, std::span<const WsQuadVertex> vertices, unsigned usage)
{
    gl.glBindBuffer(GL_ARRAY_BUFFER, buffer);
    gl.glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(vertices.size_bytes()), vertices.data(), usage);
}

void WsGLBindQuads(GLContext& gl, unsigned buffer)
{
    gl.glBindBuffer(GL_ARRAY_BUFFER, buffer);
    // The pointers refer to the buffer bound at this moment, so binding comes first. The null
    // pointer means offset 0: the position has to stay at the start of WsQuadVertex.
    gl.glVertexPointer(2, GL_FLOAT, sizeof(WsQuadVertex), nullptr);
    gl.glTexCoordPointer(2, GL_FLOAT, sizeof(WsQuadVertex), reinterpret_cast<const void*>(offsetof(WsQuadVertex, s)));
}

void WsGLDrawQuad(GLContext& gl, unsigned buffer)
{
    WsGLBindQuads(gl, buffer);
    // The corners must run counter-clockwise on the screen, or the resting state's culling drops
    // the quad.
    gl.glDrawArrays(GL_QUADS, 0, 4);
}

void WsFlipBitmapRowsOpaque(QImage& image)
{
    image.mirror();
    for (int y = 0; y < image.height(); ++y) {
        uchar* row = image.scanLine(y);
        // Expects four bytes per pixel with alpha last; for x = 2 this sets byte 11 of the row.
        for (int x = 0; x < image.width(); ++x)
            row[4 * x + 3] = 255;
    }
}
