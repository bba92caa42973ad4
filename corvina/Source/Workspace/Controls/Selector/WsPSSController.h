// The inspector of the patch selector. In edit mode the user chooses which list it shows.
#pragma once

#include <QColor>
#include <QPointer>
#include <array>

#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsPMappingController.h"

class WsPSSPlugin;

class WsPSSController : public WsPMappingController, public WsBrowserControllerDelegate {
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
    using WsPMappingController::WsPMappingController;
    ~WsPSSController() override;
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

    // Always on the concert: its selectors list the concert unless it says otherwise.
    bool parametersActive() const override;
    // No parameter of a channel is a list.
    WsLearnSupport canEnableLearnMode() const override { return WsLearnSupport::None; }

    // Its columns have a width of their own while this inspector shows it.
    void browserControllerDidUpdate(WsBrowserController& controller) override;

protected:
    std::unique_ptr<QWidget> newLayoutView() override;
    Views newEditViews() override;
    void awakeEditInspector() override;
    void destroyEditInspector() override;

private:
    WsPSSPlugin& selector() const;
    template <typename Value, typename Parameter>
    void change(void (WsPSSPlugin::*setter)(Parameter), const Value& value);
    void giveBrowserBack();

    QPointer<WsBrowserController> m_browserController;  // while its columns have that width
    std::array<int, 5> m_columnWidths = {};             // those that the user gave them, from column -1 on
};
