// The inspector of the patch selector.
#pragma once

#include <QColor>

#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"

class WsPSSPlugin;

class WsPSSController : public WsPluginController {
    Q_GADGET
    Q_PROPERTY(int displayPatchesAndSets READ displayPatchesAndSets WRITE setDisplayPatchesAndSets)
    Q_PROPERTY(bool dualColumnDisplay READ dualColumnDisplay WRITE setDualColumnDisplay)
    Q_PROPERTY(bool canHaveTwoColumns READ canHaveTwoColumns)
    Q_PROPERTY(int itemsToDisplay READ itemsToDisplay WRITE setItemsToDisplay)
    Q_PROPERTY(int textAlignmentSet READ textAlignmentSet WRITE setTextAlignmentSet)
    Q_PROPERTY(int textAlignmentPatch READ textAlignmentPatch WRITE setTextAlignmentPatch)
    Q_PROPERTY(QColor objectColor READ objectColor WRITE setObjectColor)
    Q_PROPERTY(bool overrideObjectColor READ overrideObjectColor WRITE setOverrideObjectColor)
    Q_DECLARE_TR_FUNCTIONS(WsPSSController)
public:
    using WsPluginController::WsPluginController;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // See WsPSSModel.h.
    int displayPatchesAndSets() const;
    void setDisplayPatchesAndSets(int mode);
    bool dualColumnDisplay() const;
    void setDualColumnDisplay(bool isDual);
    bool canHaveTwoColumns() const { return displayPatchesAndSets() == 0; }
    int itemsToDisplay() const;
    void setItemsToDisplay(int count);
    int textAlignmentSet() const;
    void setTextAlignmentSet(int alignment);
    int textAlignmentPatch() const;
    void setTextAlignmentPatch(int alignment);

    QColor objectColor() const;
    // In the layout inspector the colour also becomes the one that shows.
    void setObjectColor(const QColor& color);
    bool overrideObjectColor() const;
    void setOverrideObjectColor(bool overrides);

protected:
    std::unique_ptr<QWidget> newLayoutView() override;
    Views newEditViews() override;

private:
    WsPSSPlugin& selector() const;
    template <typename Value, typename Parameter>
    void change(void (WsPSSPlugin::*setter)(Parameter), const Value& value);
};
