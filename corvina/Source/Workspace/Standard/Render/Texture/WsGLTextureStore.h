// Shares the memory of image files with the same contents, as long as anything refers to them. From any thread.
#pragma once

#include <QByteArray>
#include <QHash>
#include <QString>
#include <memory>
#include <mutex>

// The bytes of an image file.
struct WsGLTextureResource {
    QByteArray data;
    QByteArray digest;
};

class WsGLTextureStore {
public:
    using Resource = std::shared_ptr<const WsGLTextureResource>;

    static constexpr qint64 largestFile = 256 << 20;  // in bytes

    static WsGLTextureStore& textureStore();

    // Null without data, and for a file that cannot be read.
    Resource textureResourceForData(const QByteArray& data);
    Resource textureResourceForURL(const QString& path);
    // A file in the resource folder "Textures".
    Resource textureResourceForBundleName(const QString& fileName);

private:
    std::recursive_mutex m_lock;
    QHash<QByteArray, std::weak_ptr<const WsGLTextureResource>> m_textureStore;
    QHash<QString, std::weak_ptr<const WsGLTextureResource>> m_pathCache;
};
