// A screen control to which each node can give a colour of its own, and the model of such a control.
#pragma once

#include <QColor>

#include "corvina/Source/Workspace/Controls/Base/WsPluginModel.h"

// What the inspector edits. Main thread.
class WsColoredControl {
public:
    // The node's own colour, even if it is not shown; else the inherited colour; else the default.
    virtual QColor objectColor() const = 0;
    virtual void setObjectColor(const QColor& color) = 0;
    // True if the node's own colour is the one that is shown.
    virtual bool overrideObjectColor() const = 0;
    virtual void setOverrideObjectColor(bool overrides) = 0;

protected:
    ~WsColoredControl() = default;
};

// The control stores the colour. Its setters call these functions before a change, to register undo.
class WsPAttributesModel : public WsPluginModel {
    Q_DECLARE_TR_FUNCTIONS(WsPAttributesModel)
public:
    void setObjectColor(const QColor& color);
    void setOverrideObjectColor(bool overrides);
};
