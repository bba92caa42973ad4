// The model of the activity lamp. It stores no more than its base: the colour belongs to the nodes.
#pragma once

#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelModel.h"

class QColor;

class WsPActivityModel : public WsPMIDIChannelModel {
    Q_DECLARE_TR_FUNCTIONS(WsPActivityModel)
public:
    // For the lamp, before it makes the change: register the way back.
    void setObjectColor(const QColor& color);
    void setOverrideObjectColor(bool overrides);
};
