/*
 * Reads the description of a plate package and hands out the picture and the measures it names.
 * Chains are kept by path for the rest of the run, while the texture itself is made for each
 * context by WsGLTextureMipmap.
 */
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureChain.h"

#include <QDir>
#include <mutex>

#include "corvina/Source/Workspace/Standard/Render/GL/WsStageResources.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"
#include "platform/base/HangingDisks.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/FileContents.h"

std::shared_ptr<const WsGLTextureChain> WsGLTextureChain::textureChainForNameInBundle(const QString& name)
{
    // A slash could lead out of the folder of the program's plates.
    return name.contains('/') ? nullptr : textureChainForPath(WsStageResourcePath("Corvina Plates", name + ".rbx"));
}

std::shared_ptr<const WsGLTextureChain> WsGLTextureChain::textureChainForPath(const QString& path)
{
    static std::mutex chainsLock;
    static QHash<QString, std::shared_ptr<const WsGLTextureChain>> chains;
    // Asked before the lock is taken, so that a slow answer does not hold up other callers. A
    // missing package is not remembered and can be found later.
    if (!isThere(path.toStdString()))
        return nullptr;
    const std::lock_guard lock(chainsLock);
    auto& chain = chains[path];
    if (!chain)
        chain = std::make_shared<WsGLTextureChain>(path);
    return chain;
}

WsGLTextureChain::WsGLTextureChain(const QString& path)
{
    constexpr qint64 longestDescription = 1 << 20;
    const QDir package(path);
    if (const auto description = contentsOfFile(package.filePath("Description"), longestDescription))
        m_chainProperties = readPropertyList(*description).toMap();
    // The package may come with a concert, and names no files outside itself.
    if (const auto name = m_chainProperties.value("Base Name").toString(); !name.isEmpty() && !name.contains('/'))
        m_textureName = package.filePath(name);
}

std::shared_ptr<WsGLTextureMipmap> WsGLTextureChain::textureForKey(WsGLContextKey key) const
{
    // Missing or unreadable values become 0, which makes the size empty.
    const QSize size(m_chainProperties["Width"].toInt(), m_chainProperties["Height"].toInt());
    if (m_textureName.isEmpty() || size.isEmpty())
        return nullptr;
    return WsGLTextureMipmap::textureMipMapChainPath(m_textureName, size, WsGLAlpha::Straight, nullptr, key);
}

QRectF WsGLTextureChain::boundsWithin(const QString& insetsKey) const
{
    if (m_chainProperties.isEmpty())
        return {};
    const auto insets = m_chainProperties[insetsKey].toMap();
    const auto inset = [&](const char* side) { return insets[side].toDouble(); };
    // The bottom inset moves the y origin, as y counts upwards here. Left 0.1, right 0.1, top 0.2
    // and bottom 0.05 give x 0.1, y 0.05, width 0.8 and height 0.75. Missing insets count as 0.
    return QRectF(0, 0, 1, 1).adjusted(inset("Left"), inset("Bottom"), -inset("Right"), -inset("Top"));
}
