// A screen control to which each node can give a colour of its own, and the model of such a control.
#pragma once

#include <QColor>

#include "corvina/Source/Workspace/Controls/Base/WsPluginModel.h"

// What the inspector edits. Main thread.
class WsColoredControl {
public:
    // The node's own colour, whether it shows or not; else the one that it inherits, else the default.
    virtual QColor objectColor() const = 0;
    virtual void setObjectColor(const QColor& color) = 0;
    // Whether the node's own colour shows.
    virtual bool overrideObjectColor() const = 0;
    virtual void setOverrideObjectColor(bool overrides) = 0;

protected:
    ~WsColoredControl() = default;
};

// The colour is stored by the control, whose setters call these before a change: they register the way back.
class WsPAttributesModel : public WsPluginModel {
    Q_DECLARE_TR_FUNCTIONS(WsPAttributesModel)
public:
    void setObjectColor(const QColor& color);
    void setOverrideObjectColor(bool overrides);
};
