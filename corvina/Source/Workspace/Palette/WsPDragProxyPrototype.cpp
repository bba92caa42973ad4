/*
 * Packs copied controls into the data of a drag. It looks up the held control in the descriptions,
 * measures the others on its shelf relative to it, and stores this layout beside the copy and the
 * held control's identity.
 */
#include "corvina/Source/Workspace/Palette/WsPDragProxyPrototype.h"

#include <QMimeData>
#include <algorithm>

#include "corvina/Source/Foundation/WsIdentity.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Palette/StagePasteboard.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/values/GeometryText.h"

namespace {

Key identityOf(const QVariantMap& info) { return Key::fromVariant(info[WsPluginObjectIdentityKey]); }

QRectF rectOf(const QVariantMap& info) { return rectFromText(info[WsPluginObjectUnitRectKey].toString()); }

}  // namespace

std::unique_ptr<QMimeData> WsPDragProxyPrototype::dragProxyForIdentityAtPointArchivedPluginsObjectInfo(
    const Key& identity, const QPointF& point, const QByteArray& copy, const QList<QVariantMap>& objectInfo)
{
    const auto held = std::ranges::find(objectInfo, identity, identityOf);
    // Without a held control there is no origin for the offsets, so the caller gets null and has
    // to check for it.
    if (held == objectInfo.end() || copy.isEmpty())
        return nullptr;
    const auto heldRect = rectOf(*held);
    // Rectangles by identity, relative to the held control's top left corner. If that is at (10,
    // 4), a 2 by 1 control at (13, 6) is stored as (3, 2) with its size unchanged, and the held
    // one starts at (0, 0).
    QVariantMap offsets;
    for (const auto& info : objectInfo)  // the copy contains only controls of the same shelf
        if (info[WsPluginObjectShelfIdentityKey] == (*held)[WsPluginObjectShelfIdentityKey])
            if (const auto key = identityOf(info).identity<WsIdentity>())
                offsets[key->stringValue()] = textOfRect(rectOf(info).translated(-heldRect.topLeft()));

    auto data = std::make_unique<QMimeData>();
    // The drag point counts from the centre of the held control, unlike the offsets. For a
    // rectangle at (10, 4) of 4 by 2, the centre is (12, 5), so a pointer at (11, 5) gives (-1,
    // 0).
    data->setData(pasteboardType::plugin,
        writePropertyList(
            QVariantMap {
                {"Width", float(heldRect.width())},
                {"Height", float(heldRect.height())},
                {"SitsOnShelf", (*held)[WsPluginObjectSitsOnShelfKey]},
                {"OffsetDragPoint", textOfPoint(point - heldRect.center())},
                {"OffsetUnitRects", offsets},
            },
            PropertyListFormat::Binary));
    data->setData(pasteboardType::pluginSource, className);
    data->setData(pasteboardType::pluginDragCopy, copy);
    data->setData(pasteboardType::pluginIdentity, KeyedArchiver::archivedData(identity.toVariant()));
    return data;
}
