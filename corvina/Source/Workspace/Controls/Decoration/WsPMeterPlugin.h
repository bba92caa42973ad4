// An invisible placeholder on the stage. Existing layouts can contain it.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"

class WsPMeterPlugin : public WsPluginOpenGL {
public:
    QSizeF prototypeUnitSize() const override { return {4, 2}; }
};
