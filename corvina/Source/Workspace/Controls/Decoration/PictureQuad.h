// The vertices of a picture on the stage. Rectangles have their top() at the lower edge.
#pragma once

#include <QRectF>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsQuad.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsCross.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLAbstractTexture.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLPixelData.h"

inline WsQuad texturedQuad(const QRectF& place, const QRectF& texture)
{
    const auto vertex = [](const QPointF& point, const QPointF& texel) {
        return WsQuadVertex {float(point.x()), float(point.y()), float(texel.x()), float(texel.y())};
    };
    return {vertex(place.topRight(), texture.topRight()), vertex(place.bottomRight(), texture.bottomRight()),
        vertex(place.bottomLeft(), texture.bottomLeft()), vertex(place.topLeft(), texture.topLeft())};
}

// The vertices of a rectangle texture, fitted into a rectangle around the origin. Empty without a texture.
inline WsQuad pictureQuad(const QRectF& room, const WsGLAbstractTexture* picture, bool stretchToFit)
{
    if (!picture)
        return {};
    return texturedQuad(stretchToFit ? room : WsGLAspectFitRect(room.size(), picture->size()), {{}, picture->size()});
}

inline WsCross crossOver(const QRectF& room)
{
    return WsCross::over(float(room.left()), float(room.top()), float(room.right()), float(room.bottom()));
}
