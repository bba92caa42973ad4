/*
 * Keeps a folder's children and the twins of those children in step, and passes changes of
 * document, mixer and state down the tree. Edits come down to two private steps: takeOut unlinks
 * children and their twins, and putIn links them and brings them into the folder's document and
 * mixer. The public functions put checks, notices to the document and the leaving of mixer and
 * document around these steps. A move leaves out that leaving, so the node keeps its document and
 * mixer on the way. Questions about descendants are answered by recursion through the children in
 * their order.
 */
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"

#include <algorithm>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "platform/base/Log.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

NodeEngines twinsOf(const WsNodes& nodes)
{
    NodeEngines twins;
    for (const auto& node : nodes)
        twins.append(node->engineNode());
    return twins;
}

}  // namespace

// The cast relies on engineClassForClass, which has to give every folder class a WsFolderEngine.
WsFolderEngine& WsAbstractFolder::twin() const { return static_cast<WsFolderEngine&>(*engineNode()); }

qsizetype WsAbstractFolder::indexOfChild(const WsAbstractNode& child) const
{
    // Compares addresses, not contents, so an equal copy of a child is not found.
    const auto found = std::ranges::find(m_children, &child, [](const auto& node) { return node.get(); });
    return found == m_children.end() ? -1 : found - m_children.begin();
}

// ---- Changes of the tree ----

void WsAbstractFolder::putIn(const WsNodes& children, qsizetype index)
{
    index = std::clamp<qsizetype>(index, 0, m_children.size());
    // The twins take the clamped index before the loop below advances it, so both lists get the
    // same order.
    twin().insertChildrenAtIndex(twinsOf(children), size_t(index));
    for (const auto& child : children) {
        m_children.insert(index++, child);
        child->setParent(self(this));
    }
    // A second loop, so that all new children have their place and parent before the first of them
    // enters the document and the mixer. For a node that was moved within one document,
    // setDocument returns at once.
    for (const auto& child : children) {
        child->setDocument(document());
        child->setMixerModel(mixerModel());
        child->updateEffectiveMultiOutputInstruments();
        // A node that was moved has stayed in the mixer, but in its new place it may be connected to other auxes.
        for (const auto& node : child->allNodes())
            for (const auto& channel : node->channels())
                channel->updateSignalFlow();
    }
}

void WsAbstractFolder::takeOut(const WsNodes& children)
{
    for (const auto& child : children) {
        m_children.removeOne(child);
        child->setParent(nullptr);
    }
    twin().removeChildren(twinsOf(children));
}

void WsAbstractFolder::setChildren(const WsNodes& children)
{
    // The copy is needed because takeOut removes from m_children while it goes through the list it
    // was given. It also keeps the children alive until their twins are out.
    const auto old = m_children;
    for (const auto& child : old) {
        child->setMixerModel(nullptr);
        child->setDocument(nullptr);
    }
    takeOut(old);
    putIn(children, 0);
}

void WsAbstractFolder::insertChildrenAtIndex(const WsNodes& children, qsizetype index)
{
    // All nodes are checked before anything changes, so a single bad one leaves the tree as it
    // was. A folder put into itself or below itself would close a circle, and walks up the
    // parents, such as depth(), would not end.
    for (const auto& child : children) {
        if (m_children.contains(child))
            return logText("Trying to insert child whom already exists");
        if (!satisfied(child.get() != this && !isDescendantOfNode(*child), "![self isDescendantOfNode:child]"))
            return;
    }
    if (document())
        document()->nodesWillBeAdded(children);
    putIn(children, index);
}

void WsAbstractFolder::removeChildrenDeleteChannels(const WsNodes& children, bool deleteChannels)
{
    // The copy drops nodes that are not direct children, and it holds the others until their twins
    // have been removed.
    auto removed = children;
    removed.removeIf([this](const auto& child) { return !m_children.contains(child); });
    if (removed.isEmpty())
        return;
    if (document())
        document()->nodesWillBeDeleted(removed);
    const auto engine = document() ? document()->corvinaEngine() : nullptr;
    // The node being played is noted before the tree changes, and the engine is told about it only
    // when the removed nodes are out.
    const auto played = engine ? engine->currentNode() : nullptr;
    for (const auto& child : removed) {
        // The channels must go while the child still has its document, because their deletion
        // registers undo there.
        if (deleteChannels)
            child->deleteAllChannelsInteractively(false);
        child->setMixerModel(nullptr);
        child->setDocument(nullptr);
    }
    takeOut(removed);
    if (engine)
        engine->leaveDeletedNode(played);
}

void WsAbstractFolder::moveChildToFolderAtIndex(
    const std::shared_ptr<WsAbstractNode>& child, WsAbstractFolder& folder, qsizetype index)
{
    // insertChildrenAtIndex makes the same check, but only after the child has left this folder. A
    // refusal there would lose the node.
    const bool isPossible = child.get() != &folder && !folder.isDescendantOfNode(*child);
    if (!m_children.contains(child) || !satisfied(isPossible, "![folder isDescendantOfNode:child]"))
        return;
    // The argument may refer to the very element of m_children that takeOut removes, so a copy has
    // to hold the node between the two folders.
    const auto held = child;
    takeOut({held});
    // In A, B, C, moving A behind C takes index 2, because A is out of the list by now.
    folder.insertChildAtIndex(held, index);
    constexpr int allKeyboards = -1;  // show the layers of its folder, too
    held->engineNode()->updateEffectiveKeyboardSetupForIndexNumber(allKeyboards);
    NotificationCenter::defaultCenter().post(signalFlowChangedNotification, held);  // now it has the folder's strips
    // The stage shows the folder's pictures and texts, too.
    if (const auto engine = held->engineNode()->corvinaEngine(); engine && engine->currentNode() == held->engineNode())
        engine->postNotificationOnWorkspaceThreadWithUserInfoDict(
            WsCorvinaEngine::workspaceCurrentNodeChangedNotification);
}

void WsAbstractFolder::deleteAllChildren()
{
    // The direct children are announced while the tree is still whole. Each subfolder then
    // announces and drops its own children while it still has its document, and setChildren
    // finally clears this level.
    if (document())
        document()->nodesWillBeDeleted(m_children);
    for (const auto& child : std::as_const(m_children))
        if (const auto folder = std::dynamic_pointer_cast<WsAbstractFolder>(child))
            folder->deleteAllChildren();
    setChildren({});
}

void WsAbstractFolder::removePatchAtIndex(qsizetype index)
{
    if (const auto patch = getPatchAtIndex(index))
        removeChild(patch);
}

// ---- Descendants ----

int WsAbstractFolder::patchCount() const
{
    int count = 0;
    for (const auto& child : m_children)
        count += child->patchCount();
    return count;
}

WsNodes WsAbstractFolder::patches()
{
    WsNodes patches;
    for (const auto& child : std::as_const(m_children))
        patches += child->patches();
    return patches;
}

WsNodes WsAbstractFolder::enabledPatches() const
{
    WsNodes patches;
    for (const auto& child : m_children) {
        if (child->disabled())
            continue;
        // patches() of a set would include its disabled patches, so folders are asked by the same
        // filter again.
        const auto folder = std::dynamic_pointer_cast<WsAbstractFolder>(child);
        patches += folder ? folder->enabledPatches() : child->patches();
    }
    return patches;
}

WsNodes WsAbstractFolder::allNodes()
{
    // The folder comes before its descendants, and each child is followed by its own subtree
    // before the next child.
    WsNodes nodes {self(this)};
    for (const auto& child : std::as_const(m_children))
        nodes += child->allNodes();
    return nodes;
}

std::shared_ptr<WsAbstractNode> WsAbstractFolder::descendantNodeAtIndexPath(const WsNodePath& path)
{
    if (path.isEmpty())
        return self(this);
    // The path 2, 0 leads to the third child and from there to its first. An index past the end
    // gives null and ends the search.
    const auto child = childAtIndex(path.first());
    return child ? child->descendantNodeAtIndexPath(path.sliced(1)) : nullptr;
}

int WsAbstractFolder::returnNextAndResetPatchNumberTo(int number)
{
    // What one child returns is where the next one starts, so the count runs on through sets
    // instead of starting anew in each.
    for (const auto& child : std::as_const(m_children))
        number = child->returnNextAndResetPatchNumberTo(number);
    return number;
}

void WsAbstractFolder::didEnterDocument()
{
    WsAbstractNode::didEnterDocument();
    for (const auto& child : std::as_const(m_children))
        child->setDocument(document());
}

void WsAbstractFolder::willLeaveDocument()
{
    // The reverse of entering: the children leave while this folder is still registered with the
    // document.
    for (const auto& child : std::as_const(m_children))
        child->setDocument(nullptr);
    WsAbstractNode::willLeaveDocument();
}

void WsAbstractFolder::setMixerModel(const std::shared_ptr<WsMixerModel>& mixerModel)
{
    WsAbstractNode::setMixerModel(mixerModel);
    for (const auto& child : std::as_const(m_children))
        child->setMixerModel(mixerModel);
}

void WsAbstractFolder::setDisabled(bool disabled)
{
    // The value is passed to the children as well, so enabling a set also enables patches in it
    // that were disabled one by one. Undo works per node and gives each its own former value.
    for (const auto& child : std::as_const(m_children))
        child->setDisabled(disabled);
    WsAbstractNode::setDisabled(disabled);
}

void WsAbstractFolder::parameterMappingDidChangeForPluginIdentity(
    const std::shared_ptr<WsMapping>& mapping, const Key& identity)
{
    WsAbstractNode::parameterMappingDidChangeForPluginIdentity(mapping, identity);
    for (const auto& child : std::as_const(m_children))
        child->inheritedMappingDidChange(mapping, identity);
}

void WsAbstractFolder::updateEffectiveMultiOutputInstruments()
{
    WsAbstractNode::updateEffectiveMultiOutputInstruments();
    for (const auto& child : std::as_const(m_children))
        child->updateEffectiveMultiOutputInstruments();
}

void WsAbstractFolder::effectiveAuxesChangedForBus(
    const std::shared_ptr<WsAbstractChannel>& bus, const WsChannels& oldAuxes, const WsChannels& newAuxes)
{
    WsAbstractNode::effectiveAuxesChangedForBus(bus, oldAuxes, newAuxes);
    for (const auto& child : std::as_const(m_children))
        child->effectiveAuxesChangedForBus(bus, oldAuxes, newAuxes);
}

void WsAbstractFolder::countLayerColors(ColorCounts& counts) const
{
    WsAbstractNode::countLayerColors(counts);
    for (const auto& child : m_children)
        child->countLayerColors(counts);
}

QString WsAbstractFolder::description() const
{
    QStringList children;
    for (const auto& child : m_children)
        children.append(child->description());
    return QStringLiteral("%1 - children: (%2)").arg(WsAbstractNode::description(), children.join(", "));
}

// ---- Archives ----

void WsAbstractFolder::encodeWithCoder(Coder& coder) const
{
    WsAbstractNode::encodeWithCoder(coder);
    encodeNodesWithCoder(m_children, coder);
}

std::shared_ptr<Object> WsAbstractFolder::initWithCoder(Coder& coder)
{
    WsAbstractNode::initWithCoder(coder);
    // Using setChildren instead of filling the list also gives the twin its children and each
    // child its parent.
    setChildren(decodeNodesWithCoder(coder));
    return self(this);
}
