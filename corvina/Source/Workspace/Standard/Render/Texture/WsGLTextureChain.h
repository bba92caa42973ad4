// The picture of a plate, which is stretched in nine parts over a panel of any size. It comes from a package NAME.rbx
// with the levels of a mip-map chain and a "Description". Each package is read once. From any thread.
#pragma once

#include <QRectF>
#include <QVariantMap>
#include <memory>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLAllocHelper.h"

class WsGLTextureMipmap;

class WsGLTextureChain {
public:
    // Return null if there is no such package. The first function takes the name of one of the program's own packages,
    // without its extension.
    static std::shared_ptr<const WsGLTextureChain> textureChainForNameInBundle(const QString& name);
    static std::shared_ptr<const WsGLTextureChain> textureChainForPath(const QString& path);
    // Without a description that can be read, all values are empty.
    explicit WsGLTextureChain(const QString& path);

    // Shared by all plates in that context, and not yet loaded into it. Null when the package has no picture.
    std::shared_ptr<WsGLTextureMipmap> textureForKey(WsGLContextKey key) const;

    // The part of the texture that contains the plate, and the part within the plate's margin, in fractions from the
    // lower left corner.
    QRectF textureBounds() const { return boundsWithin("Location"); }
    QRectF marginBounds() const { return boundsWithin("Margin"); }
    // The widths of the borders that are not stretched: "Left", "Right", "Top" and "Bottom".
    QVariantMap borderDict() const { return m_chainProperties["Grid"].toMap(); }

    // ---- Offered: Corvina does not call these ----

    const QVariantMap& chainProperties() const { return m_chainProperties; }
    const QString& textureName() const { return m_textureName; }

private:
    QRectF boundsWithin(const QString& insetsKey) const;

    QVariantMap m_chainProperties;
    QString m_textureName;
};
