// The model of the activity lamp. It stores nothing beyond its base class: the colour is stored by the nodes.
#pragma once

#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelModel.h"

class QColor;

class WsPActivityModel : public WsPMIDIChannelModel {
    Q_DECLARE_TR_FUNCTIONS(WsPActivityModel)
public:
    // Called by the lamp before it makes the change, to register undo.
    void setObjectColor(const QColor& color);
    void setOverrideObjectColor(bool overrides);
};
