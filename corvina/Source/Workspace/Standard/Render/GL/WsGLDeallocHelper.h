// What waits to be deleted in one OpenGL context. Any thread hands over names and objects; the thread that has the
// context frees them at the end of each frame. A name of 0 and a null object are ignored, and what is handed over twice
// is freed once.
#pragma once

#include <memory>
#include <mutex>
#include <set>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLResource.h"

class WsGLAbstractTexture;

class WsGLDeallocHelper {
public:
    ~WsGLDeallocHelper();

    void addTexture(unsigned name);
    void addList(unsigned list) { addListsLength(list, 1); }
    void addListsLength(unsigned list, unsigned length);
    void addFramebuffer(unsigned name);
    void addVBO(unsigned name);
    // Keeps the object until it has been freed in the context: addAndReleaseObject(std::move(m_label)).
    void addAndReleaseObject(std::shared_ptr<WsGLResource> object);
    // The same for a texture that the caller has counted itself a user of.
    void addReleaseAndRemoveUser(std::shared_ptr<WsGLAbstractTexture> texture);
    template <typename Objects>
    void addObjectsFromSet(const Objects& objects)
    {
        for (const auto& object : objects)
            addAndReleaseObject(object);
    }

    // For a frame, which never waits: frees nothing while another thread is adding.
    void freeInContextObj(GLContext& gl);
    // For the end of the context: frees everything, also what the freed objects hand over in turn.
    void freeAllInContextObj(GLContext& gl);
    // For an owner that never had a context, so that nothing has a name in one.
    void discard();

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
