// The shape of a kind of screen control: vertices, triangles that are grouped into named objects, and the names of its
// textures. Read once for the process; WsGLMeshLoad draws it. From any thread.
//
// The file is a property list:
//     "Vertices": little-endian floats: position and normal; in a mesh with UVs also u, v and four more (the paint)
//     "Triangles": little-endian 16-bit indices
//     "Groups": name → "VertexStart" and "VertexCount" (both count indices), "IndexStart", "IndexEnd", "ContainsUV"
//     "Textures": role → name of a mip-map chain in the folder "Textures" beside the file
// A damaged file is logged and has no objects; so is an object that reaches beyond the arrays, and is left out.
#pragma once

#include <QRectF>
#include <QVariantMap>
#include <cfloat>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsProjection.h"

class WsGLMesh {
public:
    // One named object.
    struct Group {
        size_t vertexStart = 0;  // its place in elementData()
        size_t vertexCount = 0;
        unsigned indexStart = 0;  // the lowest and the highest vertex that it uses
        unsigned indexEnd = 0;
    };

    // NAME.plist in the resource folder "Meshes".
    static std::shared_ptr<WsGLMesh> meshForName(const QString& name);
    // Null only if the path is empty.
    static std::shared_ptr<WsGLMesh> meshForPath(const QString& path);
    WsGLMesh(const QString& path, const QVariantMap& dictionary);

    const QString& meshPath() const { return m_meshPath; }
    std::span<const float> vertexData() const { return m_vertexData; }
    std::span<const uint16_t> elementData() const { return m_elementData; }
    bool containsUVs() const { return m_vboContainsUVs; }
    // Floats for each vertex.
    int sizeOfBlock() const { return m_vboContainsUVs ? 12 : 6; }
    // Null for a name that the mesh does not have.
    const Group* dictionaryForName(std::string_view name) const;
    // The file name for a role such as "Color"; empty when there is none.
    QString meshTexturesForKey(const QString& role) const { return m_textures.value(role).toString(); }
    QString description() const { return "WsGLMesh: " + m_meshPath; }

    // ---- Hit testing -----------------------------------------------------------------------------------------------

    static constexpr float noHit = FLT_MAX;
    // The mouse can hit an object only after it was prepared with `useForHitTesting`.
    void createObjectNamedUseForHitTesting(std::string_view name, bool useForHitTesting);
    // The distance along the ray to the object's nearest triangle, or noHit.
    float tDepthOfHitForBaryIntersectRayInObjectWithKey(const baryIntersectRay& ray, std::string_view name) const;
    // The window rectangle around the boxes of all prepared objects. `project` maps the corners of a box to the window.
    QRectF windowBounds(const std::function<QPointF(const glPoint3f&)>& project) const;

    // ---- Offered: Corvina does not call these ----

    bool hasTangentsAndBinormals() const { return m_vboContainsUVs; }

private:
    struct HitTestRecord {
        std::vector<std::array<glPoint3f, 3>> triangles;
        glPoint3f centre;
        float radiusSquared = 0;
        glPoint3f halfExtents;
    };
    void readGroup(const QString& name, const QVariantMap& group);
    HitTestRecord setupForHitTestingWithKey(std::string_view name) const;

    QString m_meshPath;
    QVariantMap m_textures;
    std::vector<float> m_vertexData;
    std::vector<uint16_t> m_elementData;
    std::map<std::string, Group, std::less<>> m_dataLoaderDict;
    bool m_vboContainsUVs = false;

    mutable std::mutex m_hitTestingLock;
    std::map<std::string, HitTestRecord, std::less<>> m_hitTestingCache;
};
