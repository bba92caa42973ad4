// The root of the browser of targets: what the current mapping of the selected screen control can drive. Choosing a row
// stores a mapping in the current patch, set or concert, and the row of the stored one is selected. Main thread only.
#pragma once

#include <QCoreApplication>

#include "corvina/Source/Patchlist/Browser/Targets/TargetRows.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"

class WsBrowserController;
class WsDocument;
class WsPMappingController;

// A step on the path to a target in the browser.
struct MappingPathStep {
    QString text;
    Picture image = {};
};
using MappingPath = QList<MappingPathStep>;

class WsMappingParentItem : public WsBrowserItem {
    Q_DECLARE_TR_FUNCTIONS(WsMappingParentItem)

public:
    WsMappingParentItem() : WsBrowserItem(nullptr) {}

    // The path in the browser to the target of the mapping in that slot of the screen control. Empty if the browser has
    // no name for the target.
    static MappingPath browserPathForMappingPluginAtIndexDocument(
        const std::shared_ptr<WsMapping>& mapping, const Key& identity, int index, const WsDocument& document);

    // The object is the workspace controller with a control selected that has mappings, or a map in which a control
    // describes itself, under the keys of WsPluginObjectKeys.h.
    bool isValidForObject(const QVariant& object) override;
    void reload(const QVariant& object) override;
    bool action(const WsBrowserRow& row) override;
    // Selects the row of a mapping. Null if it has no row.
    std::shared_ptr<WsBrowserItem> selectObject(const QVariant& mapping) override;

    bool isLeafAtIndex(int /*index*/) override { return false; }
    WsBrowserItems childrenAtIndex(int index) override;

private:
    int currentMappingIndex() const;
    bool isInherited() const { return m_hasParentMapping && !m_hasMapping; }
    bool canLeaveToParent() const;
    bool translatesInput() const;
    bool hasOtherTargets() const;
    bool isForLists() const { return m_user == TargetUser::List || m_user == TargetUser::Waveform; }
    WsBrowserController* browserController() const;
    void updateRows() const;

    bool isDuplicate(const WsMapping& mapping, const WsMapping& current) const;
    bool confirmOverride() const;
    void store(const std::shared_ptr<WsMapping>& mapping, const WsMapping& current);

    std::weak_ptr<WsAbstractNode> m_node;
    Key m_plugin;  // the control's identity
    std::weak_ptr<WsPMappingController> m_pluginController;
    TargetUser m_user = TargetUser::Value;
    bool m_hasParentMapping = false;
    bool m_hasMapping = false;  // of its own, in place of the parent's
};
