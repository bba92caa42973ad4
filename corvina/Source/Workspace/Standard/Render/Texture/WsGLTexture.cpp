/*
 * Turns image bytes into textures that are shared by content. The store gives equal bytes one
 * resource, whose digest is the key of the texture in a context; the picture is decoded when the
 * texture is made, and uploaded on the first load. A texture with a source drops its pixels then,
 * and decodes them again if it is loaded after having been freed.
 */
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTexture.h"

#include <algorithm>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/DecodePicture.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLPixelData.h"
#include "platform/base/Log.h"
#include "platform/ui/GLContext.h"

namespace {

QImage pixelsOf(const QByteArray& data, int longestSide, bool flip)
{
    return WsGLImagePixelData(decodePicture(data, longestSide), flip);
}

}  // namespace

std::shared_ptr<WsGLTexture> WsGLTexture::textureForName(
    const QString& fileName, unsigned target, GLContext& gl, WsGLContextKey key)
{
    auto texture = textureForData(WsGLTextureStore::textureStore().textureResourceForBundleName(fileName), target, key);
    if (texture)
        texture->loadTextureInContextObjTextureTarget(gl, target);
    return texture;
}

std::shared_ptr<WsGLTexture> WsGLTexture::delayedLoadTextureForDataWithKey(const QByteArray& data, WsGLContextKey key)
{
    return textureForData(WsGLTextureStore::textureStore().textureResourceForData(data), GL_TEXTURE_RECTANGLE, key);
}

// Without a source there is nothing to decode again, so load() keeps these pixels.
std::shared_ptr<WsGLTexture> WsGLTexture::delayedLoadTextureForDataSizeTextureTarget(
    const QImage& pixels, unsigned target)
{
    return std::make_shared<WsGLTexture>(WsGLImagePixelData(pixels, true), target);
}

std::shared_ptr<WsGLTexture> WsGLTexture::textureForData(
    const WsGLTextureStore::Resource& source, unsigned target, WsGLContextKey key)
{
    const auto decode = [&]() -> std::shared_ptr<WsGLTexture> {
        const auto pixels = pixelsOf(source->data, PictureMemory::longestSide(PictureMemory::Pictures), false);
        return pixels.isNull() ? nullptr : std::make_shared<WsGLTexture>(pixels, target, source);
    };
    std::shared_ptr<WsGLTexture> texture;
    if (source) {
        // The target is part of the name because an OpenGL texture cannot change its target once
        // bound: one file used for both targets becomes two textures.
        const auto name = QString::fromLatin1(source->digest.toHex()) + '/' + QString::number(target);
        texture = glObjectWithContextKey<WsGLTexture>(key, name, decode, Hold::WhileUsed);
    }
    if (!texture)
        logText("Couldn't create texture from data.");
    return texture;
}

QImage WsGLTexture::cgImageDataFromSourceData(const QByteArray& data, bool flip)
{
    return pixelsOf(data, WsLargestPictureSide(), flip);
}

// The size is counted until the texture is destroyed, not just until the upload. The last
// initializer asks m_source, as the parameter has been moved from by then; m_source must stay
// declared before m_memory.
WsGLTexture::WsGLTexture(const QImage& pixels, unsigned target, WsGLTextureStore::Resource source)
    : WsGLAbstractTexture(target, pixels.size()),
      m_source(std::move(source)),
      m_texImageData(pixels),
      m_memory(PictureMemory::Pictures, m_source ? pixels.sizeInBytes() : 0)
{
}

void WsGLTexture::loadTextureInContextObjTextureTarget(GLContext& gl, unsigned target)
{
    if (!isLoaded())
        load(gl, target);
}

void WsGLTexture::load(GLContext& gl, unsigned target)
{
    auto pixels = m_source ? std::exchange(m_texImageData, {}) : m_texImageData;
    // Decodes to the size of the first time, not to what PictureMemory would allow now, since
    // size() does not change and must still fit the pixels.
    if (pixels.isNull() && m_source)
        pixels = pixelsOf(m_source->data, int(std::max(size().width(), size().height())), false);
    // Leaves before a name is made, so the texture does not count as loaded.
    if (pixels.isNull())
        return;

    createAndBind(gl, target);
    // Rectangle textures allow neither repeating nor mip-map levels.
    const bool is2D = target == GL_TEXTURE_2D;
    gl.glTexParameteri(target, GL_TEXTURE_WRAP_S, is2D ? GL_REPEAT : GL_CLAMP_TO_EDGE);
    gl.glTexParameteri(target, GL_TEXTURE_WRAP_T, is2D ? GL_REPEAT : GL_CLAMP_TO_EDGE);
    // Must be set before the upload, which is what makes OpenGL build the smaller levels.
    if (is2D)
        gl.glTexParameteri(target, GL_GENERATE_MIPMAP, GL_TRUE);
    gl.glTexParameteri(target, GL_TEXTURE_MIN_FILTER, is2D ? GL_NEAREST_MIPMAP_LINEAR : GL_LINEAR);
    gl.glTexParameteri(target, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    uploadLevel(gl, 0, pixels);
}
