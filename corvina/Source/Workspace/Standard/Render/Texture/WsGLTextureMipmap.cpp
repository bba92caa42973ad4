/*
 * Builds a mip-map texture from one image file for each level. The constructor reads the files
 * into memory, which needs no context; loading uploads them and lets go of the pixels. If the
 * texture is freed and loaded again, the files are read anew. Callers get shared chains through
 * the two static functions, which differ in what happens on failure: one returns null, the other a
 * grey pixel.
 */
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"

#include <QFileInfo>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsStageResources.h"
#include "platform/base/Log.h"
#include "platform/model/values/GeometryText.h"
#include "platform/ui/GLContext.h"

namespace {

std::string failureText(const QString& path, const QSizeF& size)
{
    // Names the capped size, since that is the one whose file was looked for.
    return QString("Trying to load %1 at size %2")
        .arg(path, textOfSize(WsGLTextureMipmap::cappedSize(size)))
        .toStdString();
}

}  // namespace

std::shared_ptr<WsGLTextureMipmap> WsGLTextureMipmap::textureMipMapChainPath(
    const QString& path, const QSizeF& size, WsGLAlpha alpha, GLContext* loadIn, WsGLContextKey key)
{
    if (path.isEmpty())
        return nullptr;
    const auto read = [&]() -> std::shared_ptr<WsGLTextureMipmap> {
        auto chain = std::make_shared<WsGLTextureMipmap>(path, cappedSize(size), alpha);
        if (chain->levelCount() > 0)
            return chain;
        logText(failureText(path, size));
        return nullptr;
    };
    // The key is the path alone: within a context, the size and alpha of the first call also hold
    // for later ones.
    auto chain = glObjectWithContextKey<WsGLTextureMipmap>(key, path, read);
    if (!chain || !loadIn)
        return chain;
    chain->loadMipMapChainInContextObj(*loadIn);
    if (chain->isLoaded())
        return chain;
    logMessage("Couldn't create texture: %s", qPrintable(path));
    return nullptr;
}

std::shared_ptr<WsGLTextureMipmap> WsGLTextureMipmap::textureMipMapChainName(
    const QString& fileName, const QSizeF& size, WsGLAlpha alpha, GLContext& gl, WsGLContextKey key)
{
    const auto path = WsStageResourcePath("Textures", fileName);
    if (auto chain = textureMipMapChainPath(path, size, alpha, &gl, key))
        return chain;
    // A damaged file of the program costs a control its look, but never the concert.
    const auto plainTexture = [&] {
        auto plain = std::make_shared<WsGLTextureMipmap>(path, QSizeF(1, 1), alpha);
        QImage pixel(1, 1, QImage::Format_ARGB32);
        pixel.fill(Qt::gray);
        plain->m_mipmapData = {pixel};
        return plain;
    };
    // Has a key of its own, so that the substitute is not taken for the real chain.
    const auto plain = glObjectWithContextKey<WsGLTextureMipmap>(key, path + " plain", plainTexture);
    plain->loadMipMapChainInContextObj(gl);
    return plain;
}

QSizeF WsGLTextureMipmap::cappedSize(QSizeF size)
{
    // Scales 1024 × 512 to 256 × 128 if textures above 256 are not enabled; the second cap then
    // changes nothing. If only those above 512 are not, the result is 512 × 256.
    const auto cap = [&](qreal limit, WsGraphicsFeature lifting) {
        if (std::max(size.width(), size.height()) > limit && !WsEnableGraphicsFeature(lifting))
            size.scale(limit, limit, Qt::KeepAspectRatio);
    };
    cap(256, WsGraphicsFeature::TexturesAbove256);
    cap(512, WsGraphicsFeature::TexturesAbove512);
    return size;
}

QString WsGLTextureMipmap::levelPath(const QString& chainPath, const QSize& size)
{
    const auto extension = QFileInfo(chainPath).suffix();
    // Also removes the dot. A path without an extension, such as Plate, gives Plate256x128.png.
    const auto base = extension.isEmpty() ? chainPath : chainPath.chopped(extension.size() + 1);
    return base + QString("%1x%2.").arg(size.width()).arg(size.height()) + (extension.isEmpty() ? "png" : extension);
}

// The chain is read in the initializers from the path, size and alpha, so these must be declared
// before m_mipmapData, and m_levelCount after it. The count remains when the pixels are gone.
WsGLTextureMipmap::WsGLTextureMipmap(const QString& path, const QSizeF& size, WsGLAlpha alpha)
    : WsGLAbstractTexture(GL_TEXTURE_2D, {1, 1}),
      m_path(path),
      m_firstLevelSize(size),
      m_alpha(alpha),
      m_mipmapData(loadIntoMemoryMipMapChain()),
      m_levelCount(int(m_mipmapData.size()))
{
}

std::vector<QImage> WsGLTextureMipmap::loadIntoMemoryMipMapChain() const
{
    std::vector<QImage> levels;
    const qreal limit = WsMaxTextureSize();
    // Written as a negation so that a size that is NaN is refused too.
    if (!(m_firstLevelSize.width() <= limit && m_firstLevelSize.height() <= limit))
        return levels;
    // Halves the exact size and cuts off only the fraction for each level, which gives the sizes
    // OpenGL expects: a height of 170.67 becomes 170, 85, 42. A chain of 512 × 128 ends at 4 × 1,
    // as the next height would be 0.5.
    for (auto size = m_firstLevelSize; size.width() >= 1 && size.height() >= 1; size /= 2) {
        const QSize pixelSize(int(size.width()), int(size.height()));
        const auto pixels = WsGLLoadPNGPixelData(levelPath(m_path, pixelSize), m_alpha);
        if (pixels.isNull())
            break;
        levels.push_back(pixels.scaled(pixelSize));  // a file need not have the size that its name claims
    }
    return levels;
}

void WsGLTextureMipmap::loadMipMapChainInContextObj(GLContext& gl)
{
    if (isLoaded())
        return;
    const auto levels = m_mipmapData.empty() ? loadIntoMemoryMipMapChain() : std::exchange(m_mipmapData, {});
    // The files may have disappeared since the first time. The texture then stays unloaded.
    if (!satisfied(!levels.empty(), "[mipmapData count] > 0"))
        return;

    createAndBind(gl, GL_TEXTURE_2D);
    gl.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_REPEAT);
    gl.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_REPEAT);
    gl.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    gl.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    // Takes effect when level 0 is uploaded: OpenGL then makes all smaller levels, including those
    // that have no file.
    gl.glTexParameteri(GL_TEXTURE_2D, GL_GENERATE_MIPMAP, GL_TRUE);
    if (WsGLHasExtension(gl, "GL_EXT_texture_filter_anisotropic"))
        gl.glTexParameterf(GL_TEXTURE_2D, GL_TEXTURE_MAX_ANISOTROPY_EXT, 4);
    // Level 0 has to come first. Uploading it later would overwrite the levels from files with
    // generated ones.
    for (size_t level = 0; level < levels.size(); ++level)
        uploadLevel(gl, int(level), levels[level]);
}

void WsGLTextureMipmap::setSClampInCGLContextObj(unsigned wrapMode, GLContext& gl)
{
    bindTextureInContextObj(gl);
    // The wrap mode belongs to the texture, so it changes for everyone who shares this chain.
    gl.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GLint(wrapMode));
}
