// The base of what is made once for an OpenGL context and shared by all who draw in it (meshes, textures, shader
// programs), and the registry in which it is found again. Each kind has its own function that asks the registry:
//
//     const auto mesh = WsGLMeshLoad::meshForPathWithKey(path, workspace.contextKey());
//
// When the context goes, its owner frees allObjectsForKey() in it and calls removeContextWithKey(). From any thread.
#pragma once

#include <QString>
#include <cstdint>
#include <functional>
#include <memory>
#include <typeindex>
#include <vector>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLResource.h"

// Stands for one context. A running number, as an address could be that of a later context.
enum class WsGLContextKey : uint64_t {};
WsGLContextKey WsGLNewContextKey();

class WsGLAllocHelper : public WsGLResource {
public:
    // The objects of all kinds that are registered for the context and alive.
    static std::vector<std::shared_ptr<WsGLAllocHelper>> allObjectsForKey(WsGLContextKey key);
    // Takes the object out of the registry, so that the next request makes a new one.
    static void removeObject(const WsGLAllocHelper& object);
    static void removeContextWithKey(WsGLContextKey key);

protected:
    enum class Hold { UntilContextGoes, WhileUsed };

    // The object of this kind that is registered under the name, or else the one that `create` returns, which may be
    // null. A kind with one object for each context has no names.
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
