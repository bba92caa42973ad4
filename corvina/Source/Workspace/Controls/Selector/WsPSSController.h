// The inspector of the patch selector. In edit mode the user chooses which list it shows.
#pragma once

#include "corvina/Source/Workspace/Controls/Inspectors/BorrowedBrowser.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsPMappingController.h"

class WsPSSPlugin;

class WsPSSController : public WsPMappingController {
    Q_GADGET
    Q_PROPERTY(int displayPatchesAndSets READ displayPatchesAndSets WRITE setDisplayPatchesAndSets)
    Q_PROPERTY(bool dualColumnDisplay READ dualColumnDisplay WRITE setDualColumnDisplay)
    Q_PROPERTY(bool canHaveTwoColumns READ canHaveTwoColumns)
    Q_PROPERTY(int itemsToDisplay READ itemsToDisplay WRITE setItemsToDisplay)
    Q_PROPERTY(int textAlignmentSet READ textAlignmentSet WRITE setTextAlignmentSet)
    Q_PROPERTY(int textAlignmentPatch READ textAlignmentPatch WRITE setTextAlignmentPatch)
    Q_DECLARE_TR_FUNCTIONS(WsPSSController)
public:
    using WsPMappingController::WsPMappingController;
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

    // Always true on the concert, whose selectors list the whole concert by default.
    bool parametersActive() const override;
    // Learning is impossible, because no parameter of a channel is a list.
    WsLearnSupport canEnableLearnMode() const override { return WsLearnSupport::None; }

protected:
    std::unique_ptr<QWidget> newLayoutView() override;
    Views newEditViews() override;
    void awakeEditInspector() override;
    void destroyEditInspector() override;

private:
    WsPSSPlugin& selector() const;

    BorrowedBrowser m_browser;
};
