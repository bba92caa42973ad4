// What a patch selector lists, in one column or two: with two the sets are on the left. On the calculate thread.
#pragma once

#include <QCoreApplication>
#include <optional>

#include "corvina/Source/Workspace/Controls/Selector/WsPSColumn.h"

class WsPSDisplay {
    Q_DECLARE_TR_FUNCTIONS(WsPSDisplay)
public:
    // The settings of WsPSSModel.
    struct Settings {
        int songDisplayMode = 1;
        int displayPatchesAndSets = 0;
        int itemsToDisplay = 5;
        TextAlignment patchJustification = TextAlignment::Left;
        TextAlignment setJustification = TextAlignment::Left;

        bool showsSets() const { return displayPatchesAndSets == 0; }
        bool hasTwoColumns() const { return songDisplayMode == 1 && showsSets(); }
        bool operator==(const Settings&) const = default;
    };

    WsPSDisplay(WsPSSPlugin& selector, const Settings& settings);

    const Settings& settings() const { return m_settings; }

    // nullopt shows placeholders.
    void setDisplayObjects(const std::optional<WsListEntries>& nodes);
    // An empty value marks the first patch and, in the layout's preview, the first set.
    void setCurrentNodeValue(const WsListValue& value, bool isInLayout);

    // Returns true if something has moved.
    bool advance(float seconds);
    // Lays the rows out below the upper left corner, which is the origin of `matrix`, and places the highlights.
    void layOut(const WsMatrix& matrix, const QSizeF& size, WsRTPatchSelectorItem& selectorItem);

    // The node whose name is at the point; empty if there is none. The point is relative to the upper left corner, with
    // y growing downwards.
    WsListValue nodeAtPoint(const QPointF& point) const;

private:
    void addNodes(const WsListEntries& nodes, const WsListValue& parent);
    void addPlaceholders();
    void addPatch(const WsListValue& value, const QString& name);
    void addSet(const WsListValue& value, const QString& name);
    float rowScale() const;
    WsPSColumn::Place placeOf(bool isSetColumn, const WsMatrix& matrix) const;

    const Settings m_settings;
    WsPSColumn m_patches;  // in a single column also the sets
    WsPSColumn m_sets;
    QSizeF m_size;  // when they were laid out last

    // Buffers for filling the list.
    WsPSColumn::Entries m_patchEntries;
    WsPSColumn::Entries m_setEntries;
    std::vector<std::pair<WsListValue, WsListValue>> m_setsOfPatches;
};
