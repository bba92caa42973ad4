// Small things that all drawing code needs. Those that take a context need it current.
#pragma once

#include <cstdint>
#include <span>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsQuad.h"

class GLContext;
class QImage;

// Whether the text occurs anywhere in the context's list of extensions, its vendor, or its renderer. False for null.
bool WsGLHasExtension(GLContext& gl, const char* name);
bool WsGLVendorContains(GLContext& gl, const char* text);
bool WsGLRendererContains(GLContext& gl, const char* text);
bool WsGLSupportsShaders(GLContext& gl);
// Whether the bound framebuffer can be drawn into; prints its status when not.
bool WsGLCheckFramebufferComplete(GLContext& gl);
// In bytes; 0 when the driver does not tell.
uint64_t WsGLMainDisplayVideoMemory(GLContext& gl);

// The state that renderers find and must leave behind: premultiplied blending, back faces culled, the vertex array and
// the first texture-coordinate array enabled, and the five lights that the shaders read.
void WsGLSetRestingState(GLContext& gl);

// Fills the vertex buffer and leaves it bound.
void WsGLUploadQuads(GLContext& gl, unsigned buffer, std::span<const WsQuadVertex> vertices, unsigned usage);
// Binds a buffer of WsQuadVertex and points the two arrays at it.
void WsGLBindQuads(GLContext& gl, unsigned buffer);
// Binds such a buffer and draws its first quad.
void WsGLDrawQuad(GLContext& gl, unsigned buffer);

// Turns pixels that were read from OpenGL (red, green, blue, alpha) right way up, and makes them opaque.
void WsFlipBitmapRowsOpaque(QImage& image);
