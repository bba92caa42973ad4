// The objects and names that wait to be deleted in an OpenGL context. Any thread can add them; the thread that has the
// context frees them at the end of each frame. Names of 0 and null objects are ignored, and something that is added
// twice is freed once.
#pragma once

#include <memory>
#include <mutex>
#include <set>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLResource.h"

class WsGLAbstractTexture;

class WsGLDeallocHelper {
public:
    ~WsGLDeallocHelper();

    void addVBO(unsigned name);
    // Keeps the object alive until it has been freed in the context: addAndReleaseObject(std::move(m_label)).
    void addAndReleaseObject(std::shared_ptr<WsGLResource> object);
    // The same for a texture for which the caller has called addUser().
    void addReleaseAndRemoveUser(std::shared_ptr<WsGLAbstractTexture> texture);
    template <typename Objects>
    void addObjectsFromSet(const Objects& objects)
    {
        for (const auto& object : objects)
            addAndReleaseObject(object);
    }

    // Called once per frame. Never waits: frees nothing while another thread is adding.
    void freeInContextObj(GLContext& gl);
    // Called before the context is destroyed. Frees everything, including what is added while objects are freed.
    void freeAllInContextObj(GLContext& gl);
    // For an owner that never had a context: there is nothing to free in OpenGL.
    void discard();

    // ---- Offered: Corvina does not call these ----

    void addTexture(unsigned name);
    void addListsLength(unsigned list, unsigned length);
    void addFramebuffer(unsigned name);
    void addList(unsigned list) { addListsLength(list, 1); }

private:
    struct Queued {
        std::set<unsigned> textureSet;
        std::set<std::pair<unsigned, unsigned>> multiListSet;  // first list, length
        std::set<unsigned> framebufferSet;
        std::set<unsigned> vboSet;
        std::set<std::shared_ptr<WsGLResource>> objectSet;
    };
    template <typename Set>
    void add(Set& set, typename Set::value_type value);
    bool freeQueued(GLContext& gl, std::unique_lock<std::mutex> lock);

    std::mutex m_deallocLock;
    Queued m_queued;
    bool m_needsFreeing = false;
};
