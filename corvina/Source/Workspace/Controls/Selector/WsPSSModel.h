// The model of the patch selector: how its list looks. Its colour belongs to the nodes.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPAttributesModel.h"
#include "corvina/Source/Workspace/Standard/Render/Text/TextLine.h"

class WsPSSModel : public WsPAttributesModel {
    Q_DECLARE_TR_FUNCTIONS(WsPSSModel)
public:
    static constexpr int mostItems = 50;

    // 1: two columns, with the sets in their own.
    int songDisplayMode() const { return m_songDisplayMode; }
    void setSongDisplayMode(int mode);
    // 0: both; 1: patches only, in one column.
    int displayPatchesAndSets() const { return m_displayPatchesAndSets; }
    void setDisplayPatchesAndSets(int mode);
    // The number of rows, from 1 to mostItems.
    int itemsToDisplay() const { return m_itemsToDisplay; }
    void setItemsToDisplay(int count);
    TextAlignment patchJustification() const { return m_patchJustification; }
    void setPatchJustification(TextAlignment alignment);
    TextAlignment setJustification() const { return m_setJustification; }
    void setSetJustification(TextAlignment alignment);

    void copyAttributesTo(WsPluginModel& other) const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    std::atomic<int> m_songDisplayMode = 1;
    std::atomic<int> m_displayPatchesAndSets = 0;
    std::atomic<int> m_itemsToDisplay = 5;
    std::atomic<TextAlignment> m_patchJustification = TextAlignment::Left;
    std::atomic<TextAlignment> m_setJustification = TextAlignment::Left;
};
