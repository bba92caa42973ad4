/*
 * Ties a node of the patch list to its twin in the engine and to the document. Name, tempo, time
 * signature and the disabled flag live in the twin, while the picture's path and the expanded
 * state are kept here. init must follow construction, because it creates the twin that later calls
 * rely on. Entering a document registers the pair there, which lets nodeOfTwin turn the engine's
 * answers back into nodes. Setters of the twin's values go through change, which also gets the
 * function that undo is to call and the text for it.
 */
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"

#include <QFileInfo>
#include <algorithm>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsTuningEngine.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "platform/base/HangingDisks.h"

namespace {

// Searches for a missing picture in the program's folders.
QString existingImagePath(const QString& path)
{
    // An empty path stays empty, and a path that exists is kept. Of any other only the file name
    // counts: a missing /a/b/piano.png is looked up as piano.png.
    return path.isEmpty() || isThere(path.toStdString()) ? path
                                                         : WsPreferences::getImagePath(QFileInfo(path).fileName());
}

}  // namespace

WsAbstractNode::WsAbstractNode(ConcertDocument* document)
    : m_document(document), m_channelList(std::make_shared<WsChannelList>())
{
}

WsAbstractNode::~WsAbstractNode() = default;

void WsAbstractNode::init()
{
    // This cannot move into the constructor: there typeid(*this) would still be this base class,
    // and a folder would get a plain WsNodeEngine as its twin.
    m_engineNode = WsNodeEngine::nodeEngineWithClassAndEngine(engineClassForClass(typeid(*this)), nullptr);
    // setDocument would return at once here, because the constructor has already stored the
    // document.
    if (m_document)
        didEnterDocument();
}

void WsAbstractNode::teardown()
{
    if (!m_engineNode)  // not set if reading has failed because of a damaged archive
        return;
    setMixerModel(nullptr);
    for (const auto& channel : channels())
        m_engineNode->removeChannelForChannelID(channel->channelEngine()->channelID());
}

// ---- Its place ----

ConcertDocument* WsAbstractNode::document() const { return m_document; }

void WsAbstractNode::setDocument(ConcertDocument* document)
{
    if (document == m_document)
        return;
    const auto held = self(this);  // the document may have the last reference to the node
    // Both hooks read m_document. Leaving needs the old document and entering the new one, so the
    // assignment has to stand between them.
    if (m_document)
        willLeaveDocument();
    m_document = document;
    if (m_document)
        didEnterDocument();
}

void WsAbstractNode::didEnterDocument()
{
    // Registered first, so that nodeOfTwin can already find this node when its twin gets the
    // engine.
    m_document->setNodeForEngineNode(self(this), m_engineNode);
    for (const auto& channel : channels())
        channel->setDocument(m_document);
    m_engineNode->setCorvinaEngine(m_document->corvinaEngine());
}

void WsAbstractNode::willLeaveDocument()
{
    m_document->removeEngineNode(m_engineNode);
    m_engineNode->setCorvinaEngine(nullptr);
}

void WsAbstractNode::setEngineNode(const std::shared_ptr<WsNodeEngine>& engineNode)
{
    // The document finds nodes by their twins, so the old entry has to go first. Otherwise the
    // former twin would still lead to this node.
    if (m_document && m_engineNode)
        m_document->removeEngineNode(m_engineNode);
    m_engineNode = engineNode;
    if (m_document)
        m_document->setNodeForEngineNode(self(this), m_engineNode);
}

std::shared_ptr<WsAbstractNode> WsAbstractNode::defaultsNode() const
{
    return m_document ? m_document->layoutProxyNode() : nullptr;
}

void WsAbstractNode::removeFromParent()
{
    if (const auto folder = parent())
        folder->removeChild(self(this));
}

int WsAbstractNode::depth() const
{
    const auto folder = parent();
    // The concert has depth 0, a set in it 1, and a patch in that set 2.
    return folder ? folder->depth() + 1 : 0;
}

WsNodePath WsAbstractNode::indexPath() const
{
    const auto folder = parent();
    // Built from the top down: the first patch in the concert's third child has the path 2, 0.
    // descendantNodeAtIndexPath, called on the concert, leads back from it to the node.
    return folder ? folder->indexPath() << folder->indexOfChild(*this) : WsNodePath();
}

std::shared_ptr<WsAbstractNode> WsAbstractNode::descendantNodeAtIndexPath(const WsNodePath& path)
{
    return path.isEmpty() ? self(this) : nullptr;
}

bool WsAbstractNode::isDescendantOfNode(const WsAbstractNode& node) const
{
    // A node is not its own descendant, so callers that must also rule out the node itself compare
    // it separately.
    const auto folder = parent();
    return folder && (folder.get() == &node || folder->isDescendantOfNode(node));
}

bool WsAbstractNode::isDescendantOfNodeInArray(const WsNodes& nodes) const
{
    return std::ranges::any_of(nodes, [this](const auto& node) { return isDescendantOfNode(*node); });
}

// Reduces a selection to the topmost nodes in it, so that no node is handled twice, once by itself
// and once with its folder. A concert stands for its children and is not in the result.
WsNodes WsAbstractNode::minimumNodeCoverFromNodesInArray(const WsNodes& nodes)
{
    WsNodes all;
    for (const auto& node : nodes) {
        if (const auto concert = std::dynamic_pointer_cast<WsConcert>(node))
            all += concert->children();
        else
            all += node;
    }
    WsNodes cover;
    for (auto node : all) {
        // The climb goes on after a match, so the highest selected folder wins. Given P, S and Q,
        // where P lies in S, P turns into S, the second S is skipped as a duplicate, and S and Q
        // remain.
        for (auto folder = node->parent(); folder; folder = folder->parent())
            if (all.contains(folder))
                node = folder;
        if (!cover.contains(node))
            cover.append(node);
    }
    return cover;
}

std::type_index WsAbstractNode::engineClassForClass(std::type_index nodeClass)
{
    // The types are compared exactly, so a class derived from one of these does not match. A new
    // kind of folder must be added here, or WsAbstractFolder::twin() would cast to the wrong type.
    const bool isFolder =
        nodeClass == typeid(WsAbstractFolder) || nodeClass == typeid(WsConcert) || nodeClass == typeid(WsSet);
    return isFolder ? typeid(WsFolderEngine) : typeid(WsNodeEngine);
}

std::shared_ptr<WsAbstractNode> WsAbstractNode::nodeOfTwin(const std::shared_ptr<WsNodeEngine>& twin) const
{
    return m_document ? m_document->nodeFromEngineNode(twin) : nullptr;
}

std::shared_ptr<WsAbstractNode> WsAbstractNode::nextNodeOfClass(std::type_index nodeClass) const
{
    // Twins come in two classes only, so the search tells folders from other nodes but not a set
    // from the concert.
    return nodeOfTwin(m_engineNode->nextNodeOfClass(engineClassForClass(nodeClass)));
}

std::shared_ptr<WsAbstractNode> WsAbstractNode::nextEnabledNodeOfClass(std::type_index nodeClass) const
{
    return nodeOfTwin(m_engineNode->nextEnabledNodeOfClass(engineClassForClass(nodeClass)));
}

std::shared_ptr<WsAbstractNode> WsAbstractNode::prevEnabledNodeOfClass(std::type_index nodeClass) const
{
    return nodeOfTwin(m_engineNode->prevEnabledNodeOfClass(engineClassForClass(nodeClass)));
}

// ---- Its values ----

UndoScope WsAbstractNode::undoScope() const
{
    // Changes that a node makes to itself while it is added to the mixer belong to the undo step that adds it.
    const bool isComing = mixerModel() && !m_areChannelMappingsAwake;
    return { m_document.data(), isComing ? UndoRule::Register : UndoRule::RegisterOrMark };
}

std::shared_ptr<WsCorvinaEngine> WsAbstractNode::engine() const
{
    return m_engineNode->corvinaEngine();
}

void WsAbstractNode::updateEngine() const
{
    if (const auto engine = this->engine())
        engine->updatedNodes();
}

void WsAbstractNode::updateNames() const
{
    const auto engine = this->engine();
    if (!engine)
        return;
    engine->listEvent(ListEvent::updated);
    engine->mappingEventWithInfo(MappingEvent::nodesUpdate);
}

QString WsAbstractNode::name() const { return m_engineNode->name(); }

void WsAbstractNode::setName(const QString& name)
{
    // Only blanks are refused. An empty name passes, and so does a blank one during undo or redo,
    // which has to restore what was there before.
    if (!name.isEmpty() && name.trimmed().isEmpty() && !isUndoingOrRedoing()) {
        willChange("name");  // the field that has the blanks shows the name again
        return didChange("name");
    }
    const bool hasChanged = change("name", inTwin(&WsNodeEngine::name, &WsNodeEngine::setName), nameInOneLine(name),
        &WsAbstractNode::setName, tr("Change %1 Name").arg(localizedTypeName()));
    if (hasChanged)
        updateNames();
}

void WsAbstractNode::setUniqueUntitledNameInFolder(
    const WsAbstractFolder& folder, const QString& defaultName, const QString& numberedName)
{
    QSet<QString> taken;
    const auto siblings = folder.children();
    // Only siblings of exactly the same class count, so a set and a patch may share a name. The
    // node's own present name does not block itself.
    for (const auto& sibling : siblings)
        if (sibling.get() != this && typeid(*sibling) == typeid(*this))
            taken.insert(sibling->name());
    if (!taken.contains(defaultName))
        return setName(defaultName);
    // The first free number is taken: if the default name and number 2 are in use but 3 is not,
    // the node gets 3, even if 4 exists.
    int number = 2;
    while (taken.contains(numberedName.arg(number)))
        ++number;
    setName(numberedName.arg(number));
}

// A slash would separate folders in a file path, so Intro/Verse becomes Intro:Verse.
QString WsAbstractNode::exportNameWithNumDigits(int /*digits*/) const { return name().replace('/', ':'); }

bool WsAbstractNode::disabled() const
{
    const auto folder = parent();
    // A node without a parent counts as enabled whatever its twin says, which holds for the
    // concert and for nodes that were taken out. Below that, one disabled folder is enough to
    // disable everything in it.
    return folder && (m_engineNode->disabled() || folder->disabled());
}

void WsAbstractNode::setDisabled(bool disabled) { setOwnDisabled(disabled); }

void WsAbstractNode::setOwnDisabled(bool disabled)
{
    // Undo gets this function and not setDisabled, which in a folder would also overwrite the
    // flags of the children.
    const bool hasChanged = change("disabled", inTwin(&WsNodeEngine::disabled, &WsNodeEngine::setDisabled), disabled,
        &WsAbstractNode::setOwnDisabled, (disabled ? tr("Disable %1") : tr("Enable %1")).arg(localizedTypeName()));
    if (hasChanged)
        updateNames();
}

float WsAbstractNode::tempo() const { return m_engineNode->tempo(); }

void WsAbstractNode::setTempo(float tempo)
{
    // Zero is ignored and leaves the present tempo in place.
    if (tempo == 0)
        return;
    // The old value is read from ownTempo, not from tempo(), so that undo puts back what this node
    // itself had.
    change("tempo", inTwin(&WsNodeEngine::ownTempo, &WsNodeEngine::setTempo), tempo, &WsAbstractNode::setTempo,
        tr("Change %1 Tempo").arg(localizedTypeName()), IfEqual::Change);
}

bool WsAbstractNode::hasTempo() const { return m_engineNode->hasTempo(); }

void WsAbstractNode::setHasTempo(bool hasTempo)
{
    change("hasTempo", inTwin(&WsNodeEngine::hasTempo, &WsNodeEngine::setHasTempo), hasTempo,
        &WsAbstractNode::setHasTempo,
        (hasTempo ? tr("Enable %1 Tempo") : tr("Disable %1 Tempo")).arg(localizedTypeName()));
}

WsTimeSignature WsAbstractNode::timeSignature() const { return m_engineNode->timeSignature(); }

void WsAbstractNode::setTimeSignature(WsTimeSignature signature)
{
    change("timeSignature", inTwin(&WsNodeEngine::ownTimeSignature, &WsNodeEngine::setTimeSignature), signature,
        &WsAbstractNode::setTimeSignature, tr("Change Time Signature"), IfEqual::Change);
}

bool WsAbstractNode::hasTimeSignature() const { return m_engineNode->hasTimeSignature(); }

void WsAbstractNode::setHasTimeSignature(bool hasTimeSignature)
{
    change("hasTimeSignature", inTwin(&WsNodeEngine::hasTimeSignature, &WsNodeEngine::setHasTimeSignature),
        hasTimeSignature, &WsAbstractNode::setHasTimeSignature,
        hasTimeSignature ? tr("Enable Time Signature") : tr("Disable Time Signature"));
}

QString WsAbstractNode::imagePath() const
{
    // The node's own picture comes first, then the icon of its first channel, and a fixed picture
    // if it has no channels.
    if (!m_imagePath.isEmpty())
        return m_imagePath;
    return channels().isEmpty() ? WsPreferences::getImagePath("225.png")
                                : WsPreferences::getImagePathForIconID(channels().first()->iconID());
}

void WsAbstractNode::setImagePath(const QString& path)
{
    if (path == m_imagePath)
        return;
    // The path that the search found is stored, which can differ from the one given. An empty path
    // is stored as it is and brings back the icon of the first channel.
    change("imagePath", m_imagePath, existingImagePath(path), &WsAbstractNode::setImagePath,
        tr("Change %1 Icon").arg(localizedTypeName()), IfEqual::Change);
    if (const auto engine = this->engine())
        engine->reconfigureNodes();
}

void WsAbstractNode::setExpanded(bool expanded)
{
    // Expanding bypasses change and so registers no undo. The document is marked only if the value
    // differs, while observers are told in either case.
    if (m_document && expanded != m_isExpanded)
        m_document->setHalfDirty(true);
    willChange("expanded");
    m_isExpanded = expanded;
    didChange("expanded");
}

QString WsAbstractNode::basicDescription() const { return QStringLiteral("'%1'").arg(name()); }

QString WsAbstractNode::description() const
{
    QStringList channels;
    for (const auto& channel : this->channels())
        channels.append(channel->description());
    return QStringLiteral("%1 - %2 - channels: (%3)")
        .arg(Object::description(), basicDescription(), channels.join(", "));
}
