/*
 * Looks up shared objects by context, kind and name in one registry that a single lock guards. A
 * request searches under the lock, creates the object with the lock released, then searches again
 * before registering it, so threads that ask at once get the same object. Entries refer to objects
 * weakly, and a second, strong reference keeps some of them until their context is removed.
 */
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLAllocHelper.h"

#include <atomic>
#include <map>
#include <mutex>

namespace {

struct Entry {
    std::weak_ptr<WsGLAllocHelper> object;
    std::shared_ptr<WsGLAllocHelper> hold;  // null if the registry does not keep the object alive
};
using Entries = std::map<std::pair<std::type_index, QString>, Entry>;

// No object is created or destroyed while the lock is held.
struct Registry {
    std::mutex lock;
    std::map<WsGLContextKey, Entries> contexts;
};

Registry& registry()
{
    // Never deleted, so destructors that run while the process exits can still use it.
    static auto* const shared = new Registry;
    return *shared;
}

}  // namespace

WsGLContextKey WsGLNewContextKey()
{
    static std::atomic<uint64_t> last = 0;
    return WsGLContextKey(++last);
}

std::shared_ptr<WsGLAllocHelper> WsGLAllocHelper::glObjectForIdentifier(std::type_index kind, WsGLContextKey key,
    const QString& name, const std::function<std::shared_ptr<WsGLAllocHelper>()>& create, Hold hold)
{
    // Call only with the lock held. An expired object counts as not registered.
    const auto registered = [&]() -> std::shared_ptr<WsGLAllocHelper> {
        const auto& entries = registry().contexts[key];
        const auto found = entries.find({kind, name});
        return found != entries.end() ? found->second.object.lock() : nullptr;
    };
    {
        const std::lock_guard lock(registry().lock);
        if (auto object = registered())
            return object;
    }
    auto created = create();
    if (!created)
        return nullptr;

    const std::lock_guard lock(registry().lock);
    // Another thread may have registered its object meanwhile. That one wins, and `created` is
    // destroyed after the unlock because it was declared before the lock.
    if (auto ofAnotherThread = registered())
        return ofAnotherThread;
    auto& entries = registry().contexts[key];
    std::erase_if(entries, [](const auto& entry) { return entry.second.object.expired(); });
    entries[{kind, name}] = {created, hold == Hold::UntilContextGoes ? created : nullptr};
    return created;
}

std::vector<std::shared_ptr<WsGLAllocHelper>> WsGLAllocHelper::allObjectsForKey(WsGLContextKey key)
{
    std::vector<std::shared_ptr<WsGLAllocHelper>> objects;
    const std::lock_guard lock(registry().lock);
    if (const auto context = registry().contexts.find(key); context != registry().contexts.end())
        for (const auto& [name, entry] : context->second)
            if (auto object = entry.object.lock())
                objects.push_back(std::move(object));
    return objects;
}

void WsGLAllocHelper::removeObject(const WsGLAllocHelper& object)
{
    // Declared before the lock: if one of these references turns out to be the last, its object is
    // destroyed after the unlock.
    std::vector<std::shared_ptr<WsGLAllocHelper>> seen;
    const std::lock_guard lock(registry().lock);
    for (auto& [key, entries] : registry().contexts)
        std::erase_if(
            entries, [&](const auto& entry) { return seen.emplace_back(entry.second.object.lock()).get() == &object; });
}

void WsGLAllocHelper::removeContextWithKey(WsGLContextKey key)
{
    decltype(Registry::contexts)::node_type removed;
    const std::lock_guard lock(registry().lock);
    removed = registry().contexts.extract(key);
}
