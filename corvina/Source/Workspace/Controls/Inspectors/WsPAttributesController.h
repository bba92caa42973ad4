// The inspector of a screen control to which each node can give a colour of its own.
#pragma once

#include <QColor>

#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"

class WsColoredControl;

class FormRow;

class WsPAttributesController : public WsPluginController {
    Q_GADGET
    Q_PROPERTY(QColor objectColor READ objectColor WRITE setObjectColor)
    Q_PROPERTY(bool overrideObjectColor READ overrideObjectColor WRITE setOverrideObjectColor)
    Q_DECLARE_TR_FUNCTIONS(WsPAttributesController)
public:
    using WsPluginController::WsPluginController;
    const QMetaObject& keys() const override { return staticMetaObject; }

    QColor objectColor() const;
    // Choosing a colour also makes it the one that is shown, unless a derived class says otherwise.
    void setObjectColor(const QColor& color);
    bool overrideObjectColor() const;
    void setOverrideObjectColor(bool overrides);

protected:
    virtual bool choosingColorShowsIt() const { return true; }
    // Add the colour rows of the layout inspector and of a node's inspector.
    static FormRow& addLayoutColorRow(Form& form);
    static void addNodeColorRows(Form& form);

private:
    WsColoredControl* coloredControl() const;
};
