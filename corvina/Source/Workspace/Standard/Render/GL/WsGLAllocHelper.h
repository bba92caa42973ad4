// Base class of objects that are created once for an OpenGL context and shared by all code that draws in it (meshes,
// textures, shader programs), with the registry of these objects. Each kind has its own function to look one up:
//
//     const auto mesh = WsGLMeshLoad::meshForPathWithKey(path, workspace.contextKey());
//
// Before the context is destroyed, its owner frees allObjectsForKey() in it and calls removeContextWithKey(). From any
// thread.
#pragma once

#include <QString>
#include <cstdint>
#include <functional>
#include <memory>
#include <typeindex>
#include <vector>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLResource.h"

// Identifies a context. A running number, because a later context could get the same address.
enum class WsGLContextKey : uint64_t {};
WsGLContextKey WsGLNewContextKey();

class WsGLAllocHelper : public WsGLResource {
public:
    // All registered objects of the context that are still alive, of all kinds.
    static std::vector<std::shared_ptr<WsGLAllocHelper>> allObjectsForKey(WsGLContextKey key);
    // Removes the object from the registry, so that the next request creates a new one.
    static void removeObject(const WsGLAllocHelper& object);
    static void removeContextWithKey(WsGLContextKey key);

protected:
    enum class Hold { UntilContextGoes, WhileUsed };

    // Returns the object of this kind that is registered under the name, or else registers the one that `create`
    // returns, which may be null. A kind with a single object per context needs no names.
    template <typename Kind, typename Create>
    static std::shared_ptr<Kind> glObjectWithContextKey(
        WsGLContextKey key, const QString& name, Create create, Hold hold = Hold::UntilContextGoes)
    {
        return std::static_pointer_cast<Kind>(glObjectForIdentifier(typeid(Kind), key, name, create, hold));
    }

private:
    static std::shared_ptr<WsGLAllocHelper> glObjectForIdentifier(std::type_index kind, WsGLContextKey key,
        const QString& name, const std::function<std::shared_ptr<WsGLAllocHelper>()>& create, Hold hold);
};
