/*
 * Links the objects of an archive to each other and to the open document while a coder reads them.
 * Finished objects pass through didDecodeObject(), which records them for two later uses: claim()
 * checks that an object gets one owner, and externalObjectForIdentityClassName() finds channels by
 * identity. New channels are joined separately by their stored UUIDs, where didCreateChannel()
 * serves the callbacks that whenChannelIsCreated() has kept.
 */
#include "corvina/Source/Models/Archives/WsUnarchiverDelegate.h"

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "platform/base/Log.h"

namespace {

template <typename Base>
bool isA(const ClassInfo* info)
{
    // Follows the base classes upward and compares ClassInfo addresses. A null info skips the loop
    // and gives false.
    while (info && info != ClassRegistry::infoOf<Base>())
        info = info->base;
    return info;
}

}  // namespace

WsUnarchiverDelegate::WsUnarchiverDelegate(ConcertDocument* document, Type type)
    : m_document(document), m_delegateType(type)
{
}

WsUnarchiverDelegate::~WsUnarchiverDelegate() = default;

ConcertDocument* WsUnarchiverDelegate::document() const { return m_document; }

bool WsUnarchiverDelegate::isCopying() const
{
    return m_delegateType == CopyChannels || m_delegateType == CopyNodes || m_delegateType == AliasNodes;
}

bool WsUnarchiverDelegate::isCopyingOrImportingNodes() const
{
    return m_delegateType == PatchFile || m_delegateType == CopyNodes || m_delegateType == AliasNodes;
}

std::shared_ptr<WsCorvinaEngine> WsUnarchiverDelegate::corvinaEngine() const
{
    // The QPointer turns null when the document is destroyed, and then there is no engine either.
    return m_document ? m_document->corvinaEngine() : nullptr;
}

void WsUnarchiverDelegate::didCreateChannel(const QString& storedUUID, const std::shared_ptr<WsChannelID>& storedID,
    const std::shared_ptr<WsAbstractChannel>& channel)
{
    m_storedIDs.insert(channel.get(), storedID);
    m_createdChannels.insert(storedUUID, channel);
    // The channel is registered before this loop, so a callback that asks for the same UUID again
    // is served at once. take() removes a callback before it runs, and returns an empty function
    // when none is left, which ends the loop.
    while (const auto use = m_waitingForChannels.take(storedUUID))
        use(*channel);
}

void WsUnarchiverDelegate::whenChannelIsCreated(const QString& storedUUID, std::function<void(WsAbstractChannel&)> use)
{
    if (const auto channel = m_createdChannels.value(storedUUID))
        use(*channel);
    else
        m_waitingForChannels.insert(storedUUID, std::move(use));
}

void WsUnarchiverDelegate::claim(const std::shared_ptr<Object>& object)
{
    // Taking the entry out is what limits an object to one owner: a node that lies in two folders
    // passes for the first, and has no entry left for the second. An object that is still being
    // read has no entry yet.
    const auto unclaimed = m_unclaimed.extract(object.get());
    if (!unclaimed || unclaimed.mapped().expired())  // another object had the same address
        throw ArchiveError(QStringLiteral("The archive is damaged: %1 lies in several others, or in itself.")
                               .arg(ClassRegistry::nameOf(*object)));
}

QVariant WsUnarchiverDelegate::didDecodeObject(const QVariant& object)
{
    // The map holds weak pointers, so it keeps nothing alive. An object that has died can leave an
    // entry at an address that is used again; a plain insert would keep that expired entry, and
    // claim() would reject the new object.
    if (const auto read = objectIn(object))
        m_unclaimed.insert_or_assign(read.get(), read);
    if (const auto channel = objectIn<WsAbstractChannel>(object))
        m_channelsByChannelID.insert(channel->channelID(), channel);
    return object;
}

QVariant WsUnarchiverDelegate::externalObjectForIdentityClassName(const QVariant& identity, const QString& className)
{
    const auto* info = ClassRegistry::find(className);
    if (isA<WsAbstractChannel>(info)) {
        const auto channelID = Key::fromVariant(identity);
        const auto channel = m_channelsByChannelID.value(channelID);
        if (!channel)
            logMessage("Cannot find channel with channelID %s", qUtf8Printable(channelID.description()));
        return variantOf(channel);
    }
    if (!isA<WsAbstractNode>(info) || !m_document || !m_document->concert())
        return {};
    // The identity is a list of indexes, followed down from the concert: 2, 0 leads to child 2 and
    // on to its child 0.
    WsNodePath path;
    for (const auto& index : identity.toList())
        path.append(index.toLongLong());
    return variantOf(m_document->concert()->descendantNodeAtIndexPath(path));
}

WsUnarchiverDelegate* delegateOfCoder(const Coder& coder)
{
    return dynamic_cast<WsUnarchiverDelegate*>(coder.delegate());
}

Dictionary decodeOwnObjectsForKey(Coder& coder, const QString& key)
{
    // An object that lies under two keys throws at the second claim. Values that are not objects
    // are passed over.
    const auto objects = coder.decodeObjectForKey(key).value<Dictionary>();
    if (auto* delegate = delegateOfCoder(coder))
        for (const auto& value : objects)
            if (const auto object = objectIn(value))
                delegate->claim(object);
    return objects;
}
