// The patch selector: lists the concert's sets and patches on the stage, marks the current one, however it was chosen,
// and plays the one whose name is clicked. What it lists comes from its first mapping, a WsListMapping. In layout mode
// it shows placeholders.
#pragma once

#include <QColor>

#include "corvina/Source/Workspace/Controls/Base/WsPAttributesModel.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSDisplay.h"

class WsPSSModel;
class WsRenderHost;
class WsRenderNode;

class WsPSSPlugin : public WsPluginOpenGL, public WsColoredControl {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);

    // What the list looks like: see WsPSSModel.h. Main thread.
    int songDisplayMode() const;
    void setSongDisplayMode(int mode);
    int displayPatchesAndSets() const;
    void setDisplayPatchesAndSets(int mode);
    int itemsToDisplay() const;
    void setItemsToDisplay(int count);
    TextAlignment patchJustification() const;
    void setPatchJustification(TextAlignment alignment);
    TextAlignment setJustification() const;
    void setSetJustification(TextAlignment alignment);

    // The colour of the highlight. Each node can have its own.
    QColor objectColor() const override;
    void setObjectColor(const QColor& color) override;
    bool overrideObjectColor() const override;
    void setOverrideObjectColor(bool overrides) override;

    void initWithModelInStandardWorkspace(
        const std::shared_ptr<WsPluginModel>& model, WsStandardWorkspace& workspace) override;
    void didEnterWorkspace() override;
    void teardown() override;
    QSizeF prototypeUnitSize() const override { return {24, 12}; }
    QSizeF minSize() const override { return {12, 6}; }
    WsStageLayer layer() const override;
    QVariantMap objectType() const override;

    // ---- The calculate thread, or while that is paused

    // Draws an item with the selector's render node.
    void addRenderItem(WsRTItem& item);
    // State after the last tick.
    const WsRTPatchSelectorItem& selectorItem() const { return m_selectorItem; }
    const WsPSDisplay* display() const { return m_display.get(); }

protected:
    std::shared_ptr<WsPluginModel> newModel() const override;
    std::shared_ptr<WsPluginController> newController() override;
    void loadPerformanceDataDict(WsMaskedDictionary& settings) override;
    void mouseDown(const WsMouseEvent& event) override;
    void calculateWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& drawMatrix, bool regenerate) override;

private:
    WsPSSModel& model() const;
    WsPSDisplay::Settings displaySettings() const;
    QSizeF sizeInMesh() const;
    void followMapping();
    void updateDisplay();
    void calculateFrame(const WsMatrix& drawMatrix);

    std::atomic<bool> m_needsMapping = true;
    std::atomic<bool> m_needsList = true;

    // Used only by the calculate thread.
    std::shared_ptr<WsListMapping> m_listMapping;
    std::vector<Observation> m_listObservations;
    std::unique_ptr<WsPSDisplay> m_display;
    WsListValue m_currentNode;
    bool m_isInLayoutState = false;
    WsRTPatchSelectorItem m_selectorItem;
};
