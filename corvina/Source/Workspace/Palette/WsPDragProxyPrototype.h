// A drag that copies screen controls, which the stage starts when a control is dragged with Alt held. It has no drag
// picture: once the pointer is over a stage, the copies themselves follow it. Main thread only.
#pragma once

#include <QByteArray>
#include <QPointF>
#include <QVariantMap>
#include <memory>

#include "platform/model/values/Key.h"

class QMimeData;

class WsPDragProxyPrototype {
public:
    // Identifies the source of such drags.
    static constexpr const char* className = "WsPDragProxyPrototype";

    // The pointer holds the control with that identity, at that point of its shelf, in blocks. The copy comes from
    // WsStandardWorkspace::encodedArchiveForCopyingTarget(); `objectInfo` describes the copied controls.
    static std::unique_ptr<QMimeData> dragProxyForIdentityAtPointArchivedPluginsObjectInfo(
        const Key& identity, const QPointF& point, const QByteArray& copy, const QList<QVariantMap>& objectInfo);
};
