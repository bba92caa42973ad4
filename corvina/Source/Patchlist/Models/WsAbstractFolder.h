// A node with children: the concert or a set. Its twin has the twins of the children. Main thread only.
#pragma once

#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"

class WsFolderEngine;

class WsAbstractFolder : public WsAbstractNode {
    Q_DECLARE_TR_FUNCTIONS(WsAbstractFolder)

public:
    using WsAbstractNode::WsAbstractNode;

    const WsNodes& children() const { return m_children; }
    qsizetype numberOfChildren() const { return m_children.size(); }
    // Null past the end.
    std::shared_ptr<WsAbstractNode> childAtIndex(qsizetype index) const { return m_children.value(index); }
    // -1 for a node that is no child.
    qsizetype indexOfChild(const WsAbstractNode& child) const;

    // Functions that change the tree. They do not register undo; the caller must do that if the user has made the
    // change.
    void setChildren(const WsNodes& children);
    void insertChildrenAtIndex(const WsNodes& children, qsizetype index);
    void insertChildAtIndex(const std::shared_ptr<WsAbstractNode>& child, qsizetype index)
    {
        insertChildrenAtIndex({child}, index);
    }
    void addPatch(const std::shared_ptr<WsAbstractNode>& patch) { insertChildAtIndex(patch, numberOfChildren()); }
    void addSet(const std::shared_ptr<WsAbstractNode>& set) { insertChildAtIndex(set, numberOfChildren()); }
    // Removes nodes, with all that is below them, from the document. They can be inserted again. `deleteChannels` also
    // deletes their own channels, which registers undo.
    void removeChildrenDeleteChannels(const WsNodes& children, bool deleteChannels);
    void removeChildren(const WsNodes& children) { removeChildrenDeleteChannels(children, false); }
    void removeChildDeleteChannels(const std::shared_ptr<WsAbstractNode>& child, bool deleteChannels)
    {
        removeChildrenDeleteChannels({child}, deleteChannels);
    }
    void removeChild(const std::shared_ptr<WsAbstractNode>& child) { removeChildDeleteChannels(child, false); }
    // The index refers to the list without the child. The child keeps its channels and goes on playing.
    void moveChildToFolderAtIndex(
        const std::shared_ptr<WsAbstractNode>& child, WsAbstractFolder& folder, qsizetype index);
    void deleteAllChildren();

    // By the position among all patches, including those in sets. Null past the end.
    std::shared_ptr<WsAbstractNode> getPatchAtIndex(qsizetype index) { return patches().value(index); }
    // Leaves out disabled patches, and the patches of disabled sets.
    WsNodes enabledPatches() const;

    int patchCount() const override;
    WsNodes patches() override;
    WsNodes allNodes() override;
    std::shared_ptr<WsAbstractNode> descendantNodeAtIndexPath(const WsNodePath& path) override;
    void setMixerModel(const std::shared_ptr<WsMixerModel>& mixerModel) override;
    void setDisabled(bool disabled) override;
    void parameterMappingDidChangeForPluginIdentity(
        const std::shared_ptr<WsMapping>& mapping, const Key& identity) override;
    QString description() const override;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    void addPatchAtIndex(const std::shared_ptr<WsAbstractNode>& patch, qsizetype index)
    {
        insertChildAtIndex(patch, index);
    }
    void addSetAtIndex(const std::shared_ptr<WsAbstractNode>& set, qsizetype index) { insertChildAtIndex(set, index); }
    // By the position among all patches. Does nothing unless the patch is a direct child.
    void removePatchAtIndex(qsizetype index);

protected:
    void didEnterDocument() override;
    void willLeaveDocument() override;
    int returnNextAndResetPatchNumberTo(int number) override;
    void updateEffectiveMultiOutputInstruments() override;
    void effectiveAuxesChangedForBus(const std::shared_ptr<WsAbstractChannel>& bus, const WsChannels& oldAuxes,
        const WsChannels& newAuxes) override;
    void countLayerColors(ColorCounts& counts) const override;

private:
    WsFolderEngine& twin() const;
    // Removes the children without notifying the document and without taking them out of it.
    void takeOut(const WsNodes& children);
    void putIn(const WsNodes& children, qsizetype index);

    WsNodes m_children;
};
