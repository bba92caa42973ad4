// An object that has names in an OpenGL context. They can be deleted only where the context is current, so whoever
// is done with such an object hands it to the context's WsGLDeallocHelper.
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
