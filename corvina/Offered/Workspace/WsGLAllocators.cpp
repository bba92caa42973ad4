/*
 * Hands out numbers from a counter, but takes returned ones from a set first. The set is ordered,
 * so the smallest returned number is reused first. Each allocator is obtained through a context
 * key, and its numbers must go back to the same allocator.
 */
#include "corvina/Offered/Workspace/WsGLAllocators.h"

#include "platform/ui/GLContext.h"

namespace {

// The set must not be empty, as there would be no first element to extract.
unsigned takeAny(std::set<unsigned>& unused) { return unused.extract(unused.begin()).value(); }

}  // namespace

std::shared_ptr<WsGLLight> WsGLLight::lightSetForCGLContextObjAndKey(GLContext& gl, WsGLContextKey key)
{
    return glObjectWithContextKey<WsGLLight>(key, {}, [&] {
        GLint maxLights = 0;
        gl.glGetIntegerv(GL_MAX_LIGHTS, &maxLights);
        return std::make_shared<WsGLLight>(maxLights);
    });
}

unsigned WsGLLight::glGenLight()
{
    if (!m_unusedLights.empty())
        return GL_LIGHT0 + takeAny(m_unusedLights);
    const auto light = GL_LIGHT0 + unsigned(m_allocLight);
    // The counter stops at the last light: with a maximum of 8 it yields lights 4, 5, 6, 7 and
    // then 7 again. The set holds numbers without GL_LIGHT0, which is added on the way out.
    if (m_allocLight + 1 < m_maxLights)
        ++m_allocLight;
    return light;
}

void WsGLLight::glRemoveLight(unsigned light) { m_unusedLights.insert(light - GL_LIGHT0); }

std::shared_ptr<WsGLNameStack> WsGLNameStack::nameStackForCGLContextObj(WsGLContextKey key)
{
    return glObjectWithContextKey<WsGLNameStack>(key, {}, [] { return std::make_shared<WsGLNameStack>(); });
}

unsigned WsGLNameStack::glGenName() { return m_unusedNames.empty() ? m_allocName++ : takeAny(m_unusedNames); }

void WsGLNameStack::glRemoveName(unsigned name)
{
    if (name != 0)
        m_unusedNames.insert(name);
}

std::shared_ptr<WsGLStencilMask> WsGLStencilMask::stencilMaskForKey(WsGLContextKey key)
{
    return glObjectWithContextKey<WsGLStencilMask>(key, {}, [] { return std::make_shared<WsGLStencilMask>(); });
}

unsigned WsGLStencilMask::newMask()
{
    if (!m_unusedMasks.empty())
        return takeAny(m_unusedMasks);
    if ((m_allocatedMask & 0xF) == 0xF)
        m_allocatedMask = 0;
    return ++m_allocatedMask;
}

unsigned WsGLStencilMask::newMaskPair()
{
    for (const unsigned first : m_unusedMasks) {
        // Erasing the successor leaves the loop's iterator valid, and the function returns right
        // after erasing the current element. From {2, 5, 6} it returns 5 and leaves {2}.
        if (m_unusedMasks.erase(first + 1)) {
            m_unusedMasks.erase(first);
            return first;
        }
    }
    // Reserves both values at once: a counter of 3 becomes 5 and the pair is 4 and 5.
    m_allocatedMask += 2;
    return m_allocatedMask - 1;
}

void WsGLStencilMask::removeMask(unsigned value)
{
    if (value != 0)
        m_unusedMasks.insert(value);
}

void WsGLStencilMask::removeMaskPair(unsigned first)
{
    if (first != 0)
        m_unusedMasks.insert({first, first + 1});
}
