/*
 * Reads mesh files into vertex and index arrays, checks each named object against them, and
 * answers hit tests on the processor. Meshes are cached by path for the life of the process. The
 * arrays and objects are filled in the constructor and not changed afterwards, so they are read
 * without a lock; the hit-test records are added later and have their own. A ray is tested against
 * an object's sphere, then its box, then its triangles, so that most misses cost little.
 */
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"

#include <QtEndian>
#include <algorithm>

#include "corvina/Source/Workspace/Standard/Render/GL/WsStageResources.h"
#include "platform/base/Log.h"
#include "platform/model/files/PropertyListFile.h"

namespace {

template <typename Number>
std::vector<Number> fromLittleEndian(const QByteArray& bytes)
{
    // Bytes left over at the end are dropped: 10 bytes give two floats.
    std::vector<Number> numbers(size_t(bytes.size()) / sizeof(Number));
    if (!numbers.empty())
        qFromLittleEndian<Number>(bytes.constData(), qsizetype(numbers.size()), numbers.data());
    return numbers;
}

QVariantMap readMeshFile(const QString& path)
{
    QString error;
    const auto contents = readPropertyListFile(path, &error);
    if (!contents.isValid())
        logMessage("%s: %s", qPrintable(path), qPrintable(error));
    return contents.toMap();
}

}  // namespace

std::shared_ptr<WsGLMesh> WsGLMesh::meshForName(const QString& name)
{
    return meshForPath(WsStageResourcePath("Meshes", name + ".plist"));
}

std::shared_ptr<WsGLMesh> WsGLMesh::meshForPath(const QString& path)
{
    static std::mutex cacheLock;
    static auto* const cache = new std::map<QString, std::shared_ptr<WsGLMesh>>;
    if (path.isEmpty())
        return nullptr;
    // Held while the file is read, so a second thread that asks for the same path waits instead of
    // reading it again. A mesh that could not be read is cached too, and is not tried again.
    const std::lock_guard lock(cacheLock);
    auto& mesh = (*cache)[path];
    if (!mesh)
        mesh = std::make_shared<WsGLMesh>(path, readMeshFile(path));
    return mesh;
}

WsGLMesh::WsGLMesh(const QString& path, const QVariantMap& dictionary)
    : m_meshPath(path), m_textures(dictionary.value("Textures").toMap())
{
    if (!dictionary.contains("Vertices") || !dictionary.contains("Triangles"))
        return;
    m_vertexData = fromLittleEndian<float>(dictionary.value("Vertices").toByteArray());
    m_elementData = fromLittleEndian<uint16_t>(dictionary.value("Triangles").toByteArray());

    const auto groups = dictionary.value("Groups").toMap();
    // One group with UVs makes each vertex of the mesh 12 floats long. This must be known before
    // readGroup(), which divides by sizeOfBlock().
    m_vboContainsUVs = std::any_of(
        groups.begin(), groups.end(), [](const QVariant& group) { return group.toMap().value("ContainsUV").toBool(); });
    for (auto group = groups.begin(); group != groups.end(); ++group)
        readGroup(group.key(), group->toMap());
}

void WsGLMesh::readGroup(const QString& name, const QVariantMap& dictionary)
{
    const auto refuse = [&] {
        logMessage("The object %s reaches beyond the data of the mesh %s.", qPrintable(name), qPrintable(m_meshPath));
    };
    const qlonglong start = dictionary.value("VertexStart").toLongLong();
    const qlonglong count = dictionary.value("VertexCount").toLongLong();
    const auto available = qlonglong(m_elementData.size());
    // Subtracting avoids an overflow of start + count. With 300 indices, a start of 290 leaves 10,
    // so a count of 20 is refused.
    if (start < 0 || count < 0 || start > available || count > available - start)
        return refuse();

    Group group {size_t(start), size_t(count)};
    if (count > 0) {
        // The driver relies on the range, so it is taken from the indices, and not from "IndexStart" and "IndexEnd".
        const auto indices = elementData().subspan(group.vertexStart, group.vertexCount);
        const auto [lowest, highest] = std::minmax_element(indices.begin(), indices.end());
        // Only whole vertices count: 600 floats in blocks of 6 are 100 vertices, so index 99
        // passes and 100 is refused. Later code reads vertices without checking again.
        if (*highest >= m_vertexData.size() / size_t(sizeOfBlock()))
            return refuse();
        group.indexStart = *lowest;
        group.indexEnd = *highest;
    }
    m_dataLoaderDict.emplace(name.toStdString(), group);
}

const WsGLMesh::Group* WsGLMesh::dictionaryForName(std::string_view name) const
{
    const auto found = m_dataLoaderDict.find(name);
    return found != m_dataLoaderDict.end() ? &found->second : nullptr;
}

void WsGLMesh::createObjectNamedUseForHitTesting(std::string_view name, bool useForHitTesting)
{
    const std::lock_guard lock(m_hitTestingLock);
    // An object is prepared once and stays so; passing false does not remove it. An unknown name
    // gets a record without triangles, which is never hit.
    if (useForHitTesting && !m_hitTestingCache.contains(name))
        m_hitTestingCache.emplace(name, setupForHitTestingWithKey(name));
}

WsGLMesh::HitTestRecord WsGLMesh::setupForHitTestingWithKey(std::string_view name) const
{
    HitTestRecord record;
    const auto* group = dictionaryForName(name);
    if (!group || group->vertexCount < 3)
        return record;

    // The box starts inside out, so the first corner sets both of its ends.
    glPoint3f low {FLT_MAX, FLT_MAX, FLT_MAX};
    glPoint3f high = low * -1;
    // Indices that do not fill a triangle are ignored: 7 give two triangles.
    record.triangles.resize(group->vertexCount / 3);
    size_t element = group->vertexStart;
    for (auto& triangle : record.triangles) {
        for (auto& corner : triangle) {
            const float* position = &m_vertexData[m_elementData[element++] * size_t(sizeOfBlock())];
            corner = {position[0], position[1], position[2]};
            low = {std::min(low.x, corner.x), std::min(low.y, corner.y), std::min(low.z, corner.z)};
            high = {std::max(high.x, corner.x), std::max(high.y, corner.y), std::max(high.z, corner.z)};
        }
    }
    record.centre = (low + high) * 0.5F;
    record.halfExtents = high - record.centre;
    // A second pass, because the centre is known only after the box is complete. Squared lengths
    // save the roots.
    for (const auto& triangle : record.triangles)
        for (const auto& corner : triangle)
            record.radiusSquared = std::max(record.radiusSquared, dot(corner - record.centre, corner - record.centre));
    return record;
}

float WsGLMesh::tDepthOfHitForBaryIntersectRayInObjectWithKey(const baryIntersectRay& ray, std::string_view name) const
{
    const std::lock_guard lock(m_hitTestingLock);
    const auto found = m_hitTestingCache.find(name);
    if (found == m_hitTestingCache.end())
        return noHit;
    const auto& record = found->second;

    // The ray's direction must have length 1. With the centre at (3, 4, 0) from the origin and the
    // direction (1, 0, 0), `along` is 3 and `beside` is (0, 4, 0): a squared radius of 25 passes,
    // one of 9 misses.
    const auto toCentre = record.centre - ray.origin;
    const float along = dot(toCentre, ray.direction);
    const auto beside = toCentre - ray.direction * along;
    // A centre behind the origin rules out a hit only if the origin is outside the sphere.
    const bool sphereIsBehind = along < 0 && record.radiusSquared < dot(toCentre, toCentre);
    if (sphereIsBehind || record.radiusSquared < dot(beside, beside))
        return noHit;
    const auto half = ray.segment * 0.5F;
    // The first argument is the middle of the ray's segment as seen from the centre of the box.
    if (!WsGLSegmentIntersectsBox(half - toCentre, half, record.halfExtents))
        return noHit;

    float nearest = noHit;
    for (const auto& [a, b, c] : record.triangles)
        nearest = std::min(nearest, WsGLRayIntersectsTriangle(a, b - a, c - a, ray).value_or(noHit));
    return nearest;
}

QRectF WsGLMesh::windowBounds(const std::function<QPointF(const glPoint3f&)>& project) const
{
    // `project` runs under this lock, so it must not call the hit-test methods of the same mesh.
    const std::lock_guard lock(m_hitTestingLock);
    QRectF bounds;
    for (const auto& [name, record] : m_hitTestingCache) {
        QPointF low(FLT_MAX, FLT_MAX);
        QPointF high = -low;
        const auto& e = record.halfExtents;
        // The three bits of `corner` choose the signs: 5 is binary 101 and gives +x, -y, +z.
        for (int corner = 0; corner < 8; ++corner) {
            const auto point = project(
                record.centre + glPoint3f {corner & 1 ? e.x : -e.x, corner & 2 ? e.y : -e.y, corner & 4 ? e.z : -e.z});
            low = {std::min(low.x(), point.x()), std::min(low.y(), point.y())};
            high = {std::max(high.x(), point.x()), std::max(high.y(), point.y())};
        }
        bounds |= QRectF(low, high);
    }
    return bounds;
}
