/*
 * Collects names and objects under a lock, then takes the whole queue out at once and deletes its
 * contents with the lock released. The sets drop duplicates, and a flag that changes under the
 * same lock tells whether anything waits.
 */
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"

#include <utility>
#include <vector>

#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLAbstractTexture.h"
#include "platform/base/Log.h"
#include "platform/ui/GLContext.h"

WsGLDeallocHelper::~WsGLDeallocHelper()
{
    if (m_needsFreeing)
        logText("DeallocHelper freed before all objects freed.");
}

template <typename Set>
void WsGLDeallocHelper::add(Set& set, typename Set::value_type value)
{
    const std::lock_guard lock(m_deallocLock);
    set.insert(std::move(value));
    m_needsFreeing = true;
}

void WsGLDeallocHelper::addTexture(unsigned name)
{
    if (name != 0)
        add(m_queued.textureSet, name);
}

void WsGLDeallocHelper::addListsLength(unsigned list, unsigned length)
{
    if (list != 0)
        add(m_queued.multiListSet, {list, length});
}

void WsGLDeallocHelper::addFramebuffer(unsigned name)
{
    if (name != 0)
        add(m_queued.framebufferSet, name);
}

void WsGLDeallocHelper::addVBO(unsigned name)
{
    if (name != 0)
        add(m_queued.vboSet, name);
}

void WsGLDeallocHelper::addAndReleaseObject(std::shared_ptr<WsGLResource> object)
{
    if (object)
        add(m_queued.objectSet, std::move(object));
}

void WsGLDeallocHelper::addReleaseAndRemoveUser(std::shared_ptr<WsGLAbstractTexture> texture)
{
    if (!texture)
        return;
    // The user is removed at once, in the calling thread; only the freeing waits for the context.
    texture->removeUser();
    addAndReleaseObject(std::move(texture));
}

void WsGLDeallocHelper::freeInContextObj(GLContext& gl)
{
    if (std::unique_lock lock(m_deallocLock, std::try_to_lock); lock)
        freeQueued(gl, std::move(lock));
}

void WsGLDeallocHelper::freeAllInContextObj(GLContext& gl)
{
    // Each pass takes the lock anew. If freeing an object queues another, the second pass frees
    // that one and the third finds nothing and ends the loop.
    while (freeQueued(gl, std::unique_lock(m_deallocLock))) {}
}

void WsGLDeallocHelper::discard()
{
    // Declared before the lock, so the objects are destroyed after the unlock and their
    // destructors may add to the queue without a deadlock.
    Queued discarded;
    const std::lock_guard lock(m_deallocLock);
    std::swap(discarded, m_queued);
    m_needsFreeing = false;
}

bool WsGLDeallocHelper::freeQueued(GLContext& gl, std::unique_lock<std::mutex> lock)
{
    if (!std::exchange(m_needsFreeing, false))
        return false;
    const auto queued = std::exchange(m_queued, {});
    lock.unlock();  // destroying an object may add others

    if (const std::vector<GLuint> names(queued.textureSet.begin(), queued.textureSet.end()); !names.empty())
        gl.glDeleteTextures(GLsizei(names.size()), names.data());
    for (const auto& [list, length] : queued.multiListSet)
        gl.glDeleteLists(list, GLsizei(length));
    for (const GLuint name : queued.framebufferSet)
        gl.glDeleteFramebuffers(1, &name);
    for (const GLuint name : queued.vboSet)
        gl.glDeleteBuffers(1, &name);
    // The references in `queued` are dropped on return, so an object that nobody else holds is
    // destroyed after it was freed in the context.
    for (const auto& object : queued.objectSet)
        object->freeInContextObj(gl);
    return true;
}
