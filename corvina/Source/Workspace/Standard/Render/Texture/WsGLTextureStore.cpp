/*
 * Keeps the bytes of image files so that equal contents exist once, whatever path they came from.
 * One cache goes by digest, the other by path; both hold weak references, so a resource lives only
 * as long as someone uses it.
 */
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureStore.h"

#include "corvina/Source/Foundation/WsDataAdditions.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsStageResources.h"
#include "platform/model/files/FileContents.h"

namespace {

template <typename Cache, typename Key>
void remember(Cache& cache, const Key& key, const WsGLTextureStore::Resource& resource)
{
    // Entries that have expired are cleared only here, when something new is added.
    cache.removeIf([](const typename Cache::iterator& entry) { return entry->expired(); });
    cache.insert(key, resource);
}

}  // namespace

WsGLTextureStore& WsGLTextureStore::textureStore()
{
    // Never deleted, so it can still be used while static objects are destroyed at exit.
    static auto* const store = new WsGLTextureStore;
    return *store;
}

WsGLTextureStore::Resource WsGLTextureStore::textureResourceForData(const QByteArray& data)
{
    if (data.isEmpty())
        return nullptr;
    const auto digest = MD5(data);
    const std::lock_guard lock(m_lock);
    auto resource = m_textureStore.value(digest).lock();
    if (!resource) {
        resource = std::make_shared<const WsGLTextureResource>(WsGLTextureResource {data, digest});
        remember(m_textureStore, digest, resource);
    }
    return resource;
}

WsGLTextureStore::Resource WsGLTextureStore::textureResourceForURL(const QString& path)
{
    const std::lock_guard lock(m_lock);
    auto resource = m_pathCache.value(path).lock();
    if (const auto data = resource ? std::nullopt : contentsOfFile(path, largestFile)) {
        // Takes m_lock a second time in the same thread, so that must be a recursive mutex.
        resource = textureResourceForData(*data);
        remember(m_pathCache, path, resource);
    }
    return resource;
}

WsGLTextureStore::Resource WsGLTextureStore::textureResourceForBundleName(const QString& fileName)
{
    return textureResourceForURL(WsStageResourcePath("Textures", fileName));
}
