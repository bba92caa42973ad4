// Allocate numbers that must be unique within an OpenGL context: lights, selection names and stencil values. Released
// numbers are reused first. Call them on the thread that has the context.
#pragma once

#include <set>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLAllocHelper.h"

class WsGLLight : public WsGLAllocHelper {
public:
    static std::shared_ptr<WsGLLight> lightSetForCGLContextObjAndKey(GLContext& gl, WsGLContextKey key);
    explicit WsGLLight(int maxLights) : m_maxLights(maxLights) {}

    // GL_LIGHT4 or higher. If all are in use, returns the last one again.
    unsigned glGenLight();
    void glRemoveLight(unsigned light);

private:
    std::set<unsigned> m_unusedLights;
    int m_maxLights;
    int m_allocLight = 4;
};

class WsGLNameStack : public WsGLAllocHelper {
public:
    static std::shared_ptr<WsGLNameStack> nameStackForCGLContextObj(WsGLContextKey key);

    // Never 0.
    unsigned glGenName();
    void glRemoveName(unsigned name);

private:
    std::set<unsigned> m_unusedNames;
    unsigned m_allocName = 1;
};

class WsGLStencilMask : public WsGLAllocHelper {
public:
    static std::shared_ptr<WsGLStencilMask> stencilMaskForKey(WsGLContextKey key);

    // From 1 to 15, then from 1 again.
    unsigned newMask();
    // The first of two values that follow each other.
    unsigned newMaskPair();
    void removeMask(unsigned value);
    void removeMaskPair(unsigned first);

private:
    std::set<unsigned> m_unusedMasks;
    unsigned m_allocatedMask = 0;
};
