// A control that keeps a place on the stage and shows nothing there. Layouts can hold it.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"

class WsPMeterPlugin : public WsPluginOpenGL {
public:
    QSizeF prototypeUnitSize() const override { return {4, 2}; }
};
