// How nodes are written and read.
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Models/Archives/NamesInArchives.h"
#include "corvina/Source/Models/Archives/WsUnarchiverDelegate.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"

namespace {

// Writes nodes into archives and builds them again from there. With a plain coder, the children of
// a folder are a list of objects under one key. With a split coder, each child gets a package with
// an archive "base", which holds its class name and values, and then whatever its engine node
// writes; the folder's archive keeps only the package names. Reading takes the same steps in the
// same order and also accepts older keys. Contents that make no valid node end it with an
// ArchiveError.
QString concertPath(const ConcertDocument* document) { return document ? document->filePath() : QString(); }

// The number of digits of the last child's position; 0 for an only child.
int numberOfDigits(qsizetype children) { return children > 1 ? int(QString::number(children).size()) : 0; }

Dictionary positionsToDictionary(const QHash<Key, MappingSlots::Positions>& positions)
{
    Dictionary dictionary;
    for (const auto& [identity, emptySlots] : positions.asKeyValueRange())
        dictionary.insert(identity, QVariantList(emptySlots.begin(), emptySlots.end()));
    return dictionary;
}

QHash<Key, MappingSlots::Positions> positionsFromDictionary(const Dictionary& dictionary)
{
    // Takes at most largest::emptySlots entries per identity, so an archive can't make a list grow
    // without bound. The slots are sorted because the archive may hold them in another order: 5,
    // 2, 9 becomes 2, 5, 9. An identity with an empty list still gets its entry.
    QHash<Key, MappingSlots::Positions> positions;
    for (const auto& [identity, list] : dictionary.asKeyValueRange()) {
        auto& emptySlots = positions[identity];
        for (const auto& slot : list.toList().mid(0, largest::emptySlots))
            emptySlots.append(slot.toLongLong());
        std::ranges::sort(emptySlots);
    }
    return positions;
}

// Creates the twin from an older archive, which contains only its values.
std::shared_ptr<WsNodeEngine> decodeFormerTwin(Coder& coder, std::type_index engineClass)
{
    const auto twin = WsNodeEngine::nodeEngineWithClassAndEngine(engineClass, engineOfCoder(coder));
    twin->setUIPluginDataDictionary(decodeOwnObjectsForKey(coder, "uiPluginDataDict"));
    twin->setParameterMappingMap(
        decodeOwnObjectForKey<WsReversingHierarchicalDictionary>(coder, "parameterMappingMap"));
    twin->setName(decodeName(coder, "name"));
    twin->setDisabled(coder.decodeBoolForKey("disabled"));
    return twin;
}

}  // namespace

void WsAbstractNode::encodeWithCoder(Coder& coder) const
{
    m_channelList->encodeWithCoder(coder);
    // The path is shortened against the place of the concert, and initWithCoder() expands it
    // against the place of the concert that is then being read.
    coder.encodeObjectForKey(abbreviatePath(m_imagePath, concertPath(m_document)), "imagePath");
    coder.encodeObjectForKey(m_filePath, "filePath");
    coder.encodeBoolForKey(m_isExpanded, "expanded");
    coder.encodeObjectForKey(QVariant::fromValue(positionsToDictionary(m_virtualMappings)), "virtualMappings");
    coder.encodeObjectForKey(m_engineNode, "engineNode");
}

std::shared_ptr<Object> WsAbstractNode::initWithCoder(Coder& coder)
{
    const auto* delegate = delegateOfCoder(coder);
    if (!delegate)
        throw ArchiveError(QStringLiteral("The archive holds a node where none can be."));
    // Kept until the node enters a mixer: enterMixer() then exchanges the channel mappings instead
    // of bringing them back, and clears the flag.
    m_wasCopiedOrImported = delegate->isCopyingOrImportingNodes();

    if (!m_channelList->initWithCoder(coder))
        throw ArchiveError(QStringLiteral("The archive holds a node without its channels."));
    const auto engineClass = engineClassForClass(typeid(*this));
    m_engineNode = decodeOwnObjectForKey<WsNodeEngine>(coder, "engineNode");
    if (!m_engineNode)
        m_engineNode = decodeFormerTwin(coder, engineClass);
    const auto& twin = *m_engineNode;
    if (engineClass == typeid(WsFolderEngine) && typeid(twin) != typeid(WsFolderEngine))
        throw ArchiveError(QStringLiteral("The archive holds a folder as something else."));
    // Needs both the channels and the engine node, since it passes the name of the first channel
    // to the latter.
    updateChannelPlacement();
    // With a split coder the engine node isn't complete yet. decodeNodeWithSplitCoder() then
    // follows the mappings after reading the rest of it.
    if (!coder.allowsSplitCoding())
        followAllMappings();

    const auto path = decodePath(coder, "imagePath");
    setImagePath(expandPath(path, concertPath(delegate->document())));
    m_filePath = decodePath(coder, "filePath");
    // Here the tempo is a value of the node itself, which encodeWithCoder() doesn't write. Without
    // the check, an archive lacking the key would overwrite the tempo that the engine node has
    // just read.
    if (coder.containsValueForKey("tempo")) {
        m_engineNode->setTempo(coder.decodeFloatForKey("tempo"));
        m_engineNode->setHasTempo(coder.decodeBoolForKey("hasTempo"));
    }
    m_isExpanded = coder.decodeBoolForKey("expanded");
    m_virtualMappings = positionsFromDictionary(coder.decodeObjectForKey("virtualMappings").value<Dictionary>());
    return self(this);
}

void WsAbstractNode::encodeWithSplitCoder(Coder& coder) const
{
    coder.openArchiveNamed("base");
    // The reader needs the class name before anything else, to create the object whose
    // initWithCoder() then reads the remaining values.
    coder.encodeObjectForKey(ClassRegistry::nameOf(*this), "nodeClass");
    encodeWithCoder(coder);
    coder.closeArchive();
    m_engineNode->encodeWithSplitCoder(coder);
}

std::shared_ptr<WsAbstractNode> WsAbstractNode::decodeNodeWithSplitCoder(Coder& coder)
{
    coder.openArchiveNamed("base");
    const auto className = coder.decodeObjectForKey("nodeClass").toString();
    const auto* info = ClassRegistry::find(className);
    const auto object = info && info->create ? info->create() : nullptr;
    // Also catches an unknown class and one that can't be created, as the cast of null gives null.
    // The check comes before initWithCoder(), so an object of a foreign class doesn't get to read
    // the archive.
    if (!std::dynamic_pointer_cast<WsAbstractNode>(object))
        throw ArchiveError(QStringLiteral("Archived node class %1 not subclass of WsAbstractNode").arg(className));
    const auto node = std::static_pointer_cast<WsAbstractNode>(object->initWithCoder(coder));
    coder.closeArchive();
    WsNodeEngine::decodeNodeWithSplitCoder(*node->m_engineNode, coder);
    node->followAllMappings();
    return node;
}

// A folder's archive stays open while its children are written into packages of their own.
void WsAbstractNode::encodeNodesWithCoder(const WsNodes& nodes, Coder& coder)
{
    if (!coder.allowsSplitCoding())
        return coder.encodeObjectForKey(listOf(nodes), "patchesAndSets");
    QVariantList names;
    for (const auto& node : nodes) {
        // The list keeps the name that the coder returns, since the reader opens the package by
        // exactly this name. Among 12 children, numberOfDigits() gives 2.
        names.append(coder.openPackageNamed(node->exportNameWithNumDigits(numberOfDigits(nodes.size()))));
        node->encodeWithSplitCoder(coder);
        coder.closePackage();
    }
    coder.encodeObjectForKey(names, "patchesAndSetsExternalNames");
}

QStringList WsAbstractNode::decodePackageNames(Coder& coder)
{
    const auto names = coder.decodeObjectForKey("patchesAndSetsExternalNames").toStringList();
    QStringList normalized;
    // The same name can be spelled with a composed "é" or with "e" and an accent. Only after
    // normalizing do the two count as duplicates. The caller still gets the names as they were
    // written.
    for (const auto& name : names)
        normalized.append(name.normalized(QString::NormalizationForm_C));
    // Reject duplicates: a few small packages inside each other, listed many times, would take hours to read.
    if (normalized.removeDuplicates() > 0)
        throw ArchiveError(QStringLiteral("The archive lists a node twice."));
    return names;
}

WsNodes WsAbstractNode::decodeNodesWithCoder(Coder& coder)
{
    WsNodes nodes;
    if (coder.allowsSplitCoding()) {
        const auto names = decodePackageNames(coder);
        for (const auto& name : names) {
            coder.openPackageNamed(name);
            nodes.append(decodeNodeWithSplitCoder(coder));
            coder.closePackage();
        }
        return nodes;
    }
    // Older archives list the children under "children".
    const auto* key = coder.containsValueForKey("patchesAndSets") ? "patchesAndSets" : "children";
    const auto members = coder.decodeObjectForKey(key).toList();
    for (const auto& member : members) {
        nodes.append(objectIn<WsAbstractNode>(member));
        if (!nodes.last())
            throw ArchiveError(QStringLiteral("The archive holds a folder with a damaged child."));
        if (auto* delegate = delegateOfCoder(coder))
            delegate->claim(nodes.last());
    }
    return nodes;
}
