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

    // Changes of the tree. They register no undo: whoever makes them for the user does.
    void setChildren(const WsNodes& children);
    void insertChildrenAtIndex(const WsNodes& children, qsizetype index);
    void insertChildAtIndex(const std::shared_ptr<WsAbstractNode>& child, qsizetype index)
    {
        insertChildrenAtIndex({child}, index);
    }
    void addPatch(const std::shared_ptr<WsAbstractNode>& patch) { insertChildAtIndex(patch, numberOfChildren()); }
    void addPatchAtIndex(const std::shared_ptr<WsAbstractNode>& patch, qsizetype index)
    {
        insertChildAtIndex(patch, index);
    }
    void addSet(const std::shared_ptr<WsAbstractNode>& set) { insertChildAtIndex(set, numberOfChildren()); }
    void addSetAtIndex(const std::shared_ptr<WsAbstractNode>& set, qsizetype index) { insertChildAtIndex(set, index); }
    // A removed node leaves the document with all that is below it, and can be inserted again. With `deleteChannels`
    // its own channels are deleted, which can be undone.
    void removeChildrenDeleteChannels(const WsNodes& children, bool deleteChannels);
    void removeChildren(const WsNodes& children) { removeChildrenDeleteChannels(children, false); }
    void removeChildDeleteChannels(const std::shared_ptr<WsAbstractNode>& child, bool deleteChannels)
    {
        removeChildrenDeleteChannels({child}, deleteChannels);
    }
    void removeChild(const std::shared_ptr<WsAbstractNode>& child) { removeChildDeleteChannels(child, false); }
    // The index counts without the child, which keeps its channels and goes on playing.
    void moveChildToFolderAtIndex(
        const std::shared_ptr<WsAbstractNode>& child, WsAbstractFolder& folder, qsizetype index);
    void deleteAllChildren();

    // By the position among all patches, those of sets included. Null past the end.
    std::shared_ptr<WsAbstractNode> getPatchAtIndex(qsizetype index) { return patches().value(index); }
    // Only one that is a child.
    void removePatchAtIndex(qsizetype index);
    // Without disabled patches, and without those of disabled sets.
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
    // Without a word to the document, and without leaving it.
    void takeOut(const WsNodes& children);
    void putIn(const WsNodes& children, qsizetype index);

    WsNodes m_children;
};
