// A render command: the only way in which other threads change what the draw thread draws. WsStandardWorkspace makes
// and queues them, WsGLRenderer carries them out.
#pragma once

#include <QRectF>
#include <variant>
#include <vector>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsProjection.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderClass.h"

enum WsRenderOperation : int {  // with its payload
    RIS_ADDDRAWITEM,            // a clone: adds the instance, or changes it
    RIS_REMOVECREATOR,          // WsCreator: hides the instance, which keeps its GL item for the next time
    RIS_DELETECREATOR,          // WsCreator: the instance is gone for good
    RIS_ADDNODE,
    RIS_CONTENTSCHANGED,
    RIS_GLOWCHANGED,
    RIS_REDRAW,
    RIS_MODELVIEWMATRIX,       // WsMatrix
    RIS_PROJECTIONMATRIX,      // WsMatrix
    RIS_PROJECTIONFULLMATRIX,  // WsMatrix
    RIS_ORTHOMATRIX,           // WsMatrix
    RIS_GROUP,                 // further commands, which are drawn in one frame
    RIS_VIEWPORT,              // WsViewport
    RIS_GLVIEWSIZE,            // QSizeF
};

struct renderItemStore {
    using Group = std::vector<renderItemStore>;
    using Payload =
        std::variant<std::monostate, std::shared_ptr<WsRTItem>, WsCreator, WsMatrix, WsViewport, QSizeF, Group>;

    WsRenderOperation operation = RIS_REDRAW;
    Payload payload {};
    WsRenderClass nodeClass {};
    WsRenderClass parentClass {};
    QRectF bounds {};  // the part of the view that changes
};
