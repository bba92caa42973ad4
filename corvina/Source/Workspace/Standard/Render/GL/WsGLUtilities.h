// Helpers for drawing code. Functions that take a context need it to be current.
#pragma once

#include <cstdint>
#include <span>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsQuad.h"

class GLContext;
class QImage;

// True if the text occurs in the context's list of extensions. False for null.
bool WsGLHasExtension(GLContext& gl, const char* name);
bool WsGLSupportsShaders(GLContext& gl);
// True if the bound framebuffer is complete; otherwise prints its status.
bool WsGLCheckFramebufferComplete(GLContext& gl);
// In bytes; 0 if the driver does not report it.
uint64_t WsGLMainDisplayVideoMemory(GLContext& gl);

// Sets the state that every renderer can rely on and must restore: premultiplied blending, back-face culling, the
// vertex array and the first texture-coordinate array enabled, and the five lights that the shaders read.
void WsGLSetRestingState(GLContext& gl);

// Fills the vertex buffer and leaves it bound.
void WsGLUploadQuads(GLContext& gl, unsigned buffer, std::span<const WsQuadVertex> vertices, unsigned usage);
// Binds a buffer of WsQuadVertex and points the two arrays at it.
void WsGLBindQuads(GLContext& gl, unsigned buffer);
// Binds such a buffer and draws its first quad.
void WsGLDrawQuad(GLContext& gl, unsigned buffer);

// Flips pixels that were read from OpenGL (red, green, blue, alpha) vertically, and makes them opaque.
void WsFlipBitmapRowsOpaque(QImage& image);

// ---- Offered: Corvina does not call these ----

// The same for the names of the vendor and the renderer.
bool WsGLVendorContains(GLContext& gl, const char* text);
bool WsGLRendererContains(GLContext& gl, const char* text);
