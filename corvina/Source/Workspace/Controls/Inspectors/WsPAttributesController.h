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
    // The colour that the user chooses also becomes the one that shows, unless a class says otherwise.
    void setObjectColor(const QColor& color);
    bool overrideObjectColor() const;
    void setOverrideObjectColor(bool overrides);

protected:
    virtual bool choosingColorShowsIt() const { return true; }
    // Rows for the colour, as the layout's inspector and that of a node have them.
    static FormRow& addLayoutColorRow(Form& form);
    static void addNodeColorRows(Form& form);

private:
    WsColoredControl* coloredControl() const;
};
