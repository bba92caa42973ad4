// A 2D texture whose levels are files. The chain Textures/Knob.png at 512 × 512 is Textures/Knob512x512.png,
// Textures/Knob256x256.png and so on; it ends at the first file that is missing, and OpenGL makes the smaller levels.
// Weak graphics begin with a smaller level. A chain is made once for a context, and stays until the context goes.
#pragma once

#include <vector>

#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLAbstractTexture.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLPixelData.h"

class WsGLTextureMipmap : public WsGLAbstractTexture {
public:
    // Loads the chain at once if there is a context; without one, any thread can call this. Returns null, and logs
    // that, if the chain has no files.
    static std::shared_ptr<WsGLTextureMipmap> textureMipMapChainPath(
        const QString& path, const QSizeF& size, WsGLAlpha alpha, GLContext* loadIn, WsGLContextKey key);
    // A chain in the resource folder "Textures". If it cannot be read, it is replaced by a plain grey texture.
    static std::shared_ptr<WsGLTextureMipmap> textureMipMapChainName(
        const QString& fileName, const QSizeF& size, WsGLAlpha alpha, GLContext& gl, WsGLContextKey key);

    // The size of the first level that these graphics use, and the file of a level.
    static QSizeF cappedSize(QSizeF size);
    static QString levelPath(const QString& chainPath, const QSize& size);

    WsGLTextureMipmap(const QString& path, const QSizeF& size, WsGLAlpha alpha);

    // How many levels have a file.
    int levelCount() const { return m_levelCount; }
    void loadMipMapChainInContextObj(GLContext& gl);
    void loadTextureInContextObjTextureTarget(GLContext& gl, unsigned) override { loadMipMapChainInContextObj(gl); }
    // Binds the texture and sets its horizontal wrap mode.
    void setSClampInCGLContextObj(unsigned wrapMode, GLContext& gl);

private:
    std::vector<QImage> loadIntoMemoryMipMapChain() const;

    QString m_path;
    QSizeF m_firstLevelSize;
    WsGLAlpha m_alpha;
    std::vector<QImage> m_mipmapData;  // until it is uploaded
    int m_levelCount;
};
