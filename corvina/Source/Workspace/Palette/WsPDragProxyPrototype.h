// A drag that copies screen controls, as the stage begins it when one is dragged with Alt held. Nothing follows the
// pointer but, as soon as it is over a stage, the copies themselves. Main thread only.
#pragma once

#include <QByteArray>
#include <QPointF>
#include <QVariantMap>
#include <memory>

#include "platform/model/values/Key.h"

class QMimeData;

class WsPDragProxyPrototype {
public:
    // Names the source of such drags.
    static constexpr const char* className = "WsPDragProxyPrototype";

    // The pointer holds the control with that identity, and is at that point of its shelf, in blocks. The copy is that
    // of WsStandardWorkspace::encodedArchiveForCopyingTarget(); `objectInfo` is what the copied controls say of
    // themselves.
    static std::unique_ptr<QMimeData> dragProxyForIdentityAtPointArchivedPluginsObjectInfo(
        const Key& identity, const QPointF& point, const QByteArray& copy, const QList<QVariantMap>& objectInfo);
};
