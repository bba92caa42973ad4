// A texture of one picture, with premultiplied alpha. Image files with the same contents are one texture in a context,
// as long as anything refers to it. The pixels are released after they have been uploaded.
#pragma once

#include <QImage>

#include "corvina/Source/Workspace/Standard/Render/Texture/PictureMemory.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLAbstractTexture.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureStore.h"

class WsGLTexture : public WsGLAbstractTexture {
public:
    // Loads a file from the resource folder "Textures". Returns null, and logs that, if it is not a picture.
    static std::shared_ptr<WsGLTexture> textureForName(
        const QString& fileName, unsigned target, GLContext& gl, WsGLContextKey key);
    // Creates a rectangle texture, not loaded yet, from the bytes of an image file. Returns null, and logs that, if
    // they are not a picture. From any thread.
    static std::shared_ptr<WsGLTexture> delayedLoadTextureForDataWithKey(const QByteArray& data, WsGLContextKey key);
    // Creates a texture from pixels whose first row is at t = 0. It is neither shared nor loaded yet. From any thread.
    static std::shared_ptr<WsGLTexture> delayedLoadTextureForDataSizeTextureTarget(
        const QImage& pixels, unsigned target);

    // With a source, the pixels can be decoded again and need not be kept.
    WsGLTexture(const QImage& pixels, unsigned target, WsGLTextureStore::Resource source = nullptr);

    void loadTextureInContextObjTextureTarget(GLContext& gl, unsigned target) override;

    // ---- Offered: Corvina does not call these ----

    // The first picture of an image file as WsGLImagePixelData() makes it, scaled down to WsLargestPictureSide().
    // Null when there is none.
    static QImage cgImageDataFromSourceData(const QByteArray& data, bool flip);

    void loadTextureInContextObj(GLContext& gl) { load(gl, textureTarget()); }

private:
    static std::shared_ptr<WsGLTexture> textureForData(
        const WsGLTextureStore::Resource& source, unsigned target, WsGLContextKey key);
    void load(GLContext& gl, unsigned target);

    WsGLTextureStore::Resource m_source;
    QImage m_texImageData;
    const PictureMemory m_memory;
};
