// The model of a picture. The picture itself is stored by the nodes. These functions register undo before the control
// changes.
#pragma once

#include "corvina/Source/Workspace/Controls/Decoration/WsPSDPluginModel.h"

class WsPImageModel : public WsPSDPluginModel {
    Q_DECLARE_TR_FUNCTIONS(WsPImageModel)
public:
    void setImageData(const QByteArray& data);
    void setStretchToFit(bool stretches);
};
