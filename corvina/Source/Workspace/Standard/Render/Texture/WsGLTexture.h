// A texture of one picture, with premultiplied alpha. Image files with the same contents are one texture in a context,
// as long as anything refers to it. The pixels are released after they have been uploaded.
#pragma once

#include <QImage>

#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLAbstractTexture.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureStore.h"

class WsGLTexture : public WsGLAbstractTexture {
public:
    // A file in the resource folder "Textures", loaded at once. Null, and logged, when it is no picture.
    static std::shared_ptr<WsGLTexture> textureForName(
        const QString& fileName, unsigned target, GLContext& gl, WsGLContextKey key);
    // The bytes of an image file, as a rectangle texture that is not loaded yet. Null, and logged, when they are no
    // picture. From any thread.
    static std::shared_ptr<WsGLTexture> delayedLoadTextureForDataWithKey(const QByteArray& data, WsGLContextKey key);
    // Pixels whose first row is at t = 0, as a texture of their own that is not loaded yet. From any thread.
    static std::shared_ptr<WsGLTexture> delayedLoadTextureForDataSizeTextureTarget(
        const QImage& pixels, unsigned target);

    // The first picture of an image file as WsGLImagePixelData() makes it, scaled down to WsLargestPictureSide().
    // Null when there is none.
    static QImage cgImageDataFromSourceData(const QByteArray& data, bool flip);

    // With a source, the pixels can be decoded again and need not be kept.
    WsGLTexture(const QImage& pixels, unsigned target, WsGLTextureStore::Resource source = nullptr);

    void loadTextureInContextObj(GLContext& gl) { load(gl, textureTarget()); }
    void loadTextureInContextObjTextureTarget(GLContext& gl, unsigned target) override;

private:
    static std::shared_ptr<WsGLTexture> textureForData(
        const WsGLTextureStore::Resource& source, unsigned target, WsGLContextKey key);
    void load(GLContext& gl, unsigned target);

    WsGLTextureStore::Resource m_source;
    QImage m_texImageData;
};
