// An object that owns names in an OpenGL context. They can be deleted only while the context is current, so pass an
// object that is no longer needed to the context's WsGLDeallocHelper.
#pragma once

class GLContext;

class WsGLResource {
public:
    WsGLResource() = default;
    WsGLResource(const WsGLResource&) = delete;
    WsGLResource& operator=(const WsGLResource&) = delete;
    virtual ~WsGLResource() = default;

    // Deletes the object's names; may be called more than once.
    virtual void freeInContextObj(GLContext&) {}
};
