// Represents the layout while it is edited, so that code that edits the current node can edit the layout in the same
// way: which controller drives a screen control, and the default mappings and settings of the control.
//
// Its twin is the performance engine's defaults node. Main thread only.
#pragma once

#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"

class WsLayoutProxy : public WsAbstractNode {
    Q_DECLARE_TR_FUNCTIONS(WsLayoutProxy)

public:
    using WsAbstractNode::WsAbstractNode;

    // Where the messages of a screen control's own controller go. FirstKeyboard + 1 is the second keyboard, and so on.
    enum PassThrough { DoNotPass = 1, Automatic = 2, FirstKeyboard = 3 };
    // Makes this the first mapping of the screen control.
    void setPassThroughObjectForPluginIdentity(int passThrough, const Key& identity);
    // For a screen control to which none is assigned.
    static WsController defaultController();

    std::shared_ptr<WsAbstractNode> defaultsNode() const override { return nullptr; }
    QString name() const override { return tr("Layout Mode"); }
    void setName(const QString& /*name*/) override {}
    QString localizedTypeName() const override { return {}; }

    void setMappingAtIndexForPluginIdentity(
        const std::shared_ptr<WsMapping>& mapping, qsizetype slot, const Key& identity) override;
    void insertParameterMappingAtVirtualIndexForPluginIdentity(
        const std::shared_ptr<WsMapping>& mapping, qsizetype slot, const Key& identity) override;
    void removeVirtualMappingAtIndexForPluginIdentity(qsizetype slot, const Key& identity) override;
    void convertToVirtualMappingAtIndexForPluginIdentity(qsizetype slot, const Key& identity) override;

protected:
    void didEnterDocument() override;
    void willRestoreMappings() override;
    UndoScope undoScope() const override;
};
