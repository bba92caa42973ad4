// The inspector of a screen control that drives things. In layout mode it shows the hardware control that moves it, in
// edit mode what it drives on the current node: its mappings, of which one is the current one. Both can be learned.
//
// Mappings are counted in the slots of the node, where some are empty: a control that was never mapped has one empty
// slot.
#pragma once

#include "corvina/Source/Patchlist/Models/MappingSlots.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsLearnableObject.h"

class WsBrowserController;
class WsLearnController;

class WsPMappingController : public WsPluginController, public WsLearnableObject {
    Q_GADGET
    Q_PROPERTY(bool isLearning READ isLearning WRITE setIsLearning)
    Q_PROPERTY(QString assignmentText READ assignmentText)
    Q_PROPERTY(QString mappingText READ mappingText)
    Q_DECLARE_TR_FUNCTIONS(WsPMappingController)
public:
    using WsPluginController::WsPluginController;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // ---- Mappings --------------------------------------------------------------------------------------------------

    WsMappings parameterMappings() const;
    // Whether it can have more than one.
    virtual bool supportsMultimappings() const { return false; }
    // One empty slot is all there is.
    bool isInDefaultMappingState() const;
    // True for the first question after the inspector was opened in edit mode.
    bool editInspectorJustOpened() { return std::exchange(m_editInspectorJustOpened, false); }

    // Counts as 0 when none is selected; see mappingIsSelected().
    int currentMappingIndex() const override;
    // -1 for none.
    void setCurrentMappingIndex(int index) override;
    bool mappingIsSelected() const override { return m_currentMappingIndex != -1; }

    // Both are steps of undo. The current mapping stays the same one.
    void removeMappingAtIndex(int index);
    void moveMappingAtIndexToIndex(int from, int to);

    // What the user reads: what drives the control, and what the current mapping drives.
    QString assignmentText() const;
    QString mappingText() const;

    // ---- Learning --------------------------------------------------------------------------------------------------

    WsLearnSupport canEnableLearnMode() const override;
    // The main window's learn mode.
    bool isLearning() const override;
    void setIsLearning(bool isLearning);
    void handleLearnedEventNotification(const WsController& learned) override;

protected:
    std::unique_ptr<QWidget> newLayoutView() override;
    Views newEditViews() override;
    void awakeLayoutInspector() override;
    void awakeEditInspector() override;
    // The form above the browser in which the user chooses what the mapping drives. `frame` is a
    // WsBrowser::BackgroundType.
    std::unique_ptr<QWidget> withTargets(std::unique_ptr<QWidget> form, int frame) const;
    // Null without a window.
    WsBrowserController* browserController() const;

private:
    WsLearnController* learnController() const;
    std::shared_ptr<WsAbstractNode> node() const;
    void observeLearnMode();

    int m_currentMappingIndex = -1;
    bool m_editInspectorJustOpened = false;
};
