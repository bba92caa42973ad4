// Tells the objects in an archive, while they are read, to which document they belong and why they are read. It also
// resolves references to objects outside the archive: channels that were read before, and nodes of the concert.
//
// Main thread only; it must outlive its coder.
#pragma once

#include <QHash>
#include <QPointer>
#include <QSet>
#include <QStringList>
#include <functional>
#include <memory>
#include <unordered_map>

#include "corvina/Source/Mappings/EngineOfCoder.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/values/Key.h"

class ConcertDocument;
class WsAbstractChannel;
class WsChannelID;

class WsUnarchiverDelegate : public CoderDelegate, public WsEngineSource {
public:
    enum Type {
        Concert = 0,
        PatchFile = 1,          // sets and patches in a file of their own
        CopyChannels = 2,
        CopyNodes = 3,          // their channels are copied, too
        AliasChannels = 4,      // pasted channels play through the copied ones
        AliasNodes = 5,         // the same for the channels of pasted nodes
    };

    WsUnarchiverDelegate(ConcertDocument* document, Type type);
    ~WsUnarchiverDelegate() override;

    ConcertDocument* document() const;
    Type delegateType() const { return m_delegateType; }
    bool isCopying() const;
    bool wantsAliases() const { return m_delegateType == AliasChannels || m_delegateType == AliasNodes; }
    // True for nodes that come from elsewhere: these do not find the channels that their mappings name.
    bool isCopyingOrImportingNodes() const;
    std::shared_ptr<WsCorvinaEngine> corvinaEngine() const override;

    // True if the channels were copied or cut in this document. Those that are no longer in it come back with their
    // identity, so that all that refers to them finds them. Others are copies.
    void setIsFromDocument(bool isFromDocument) { m_isFromDocument = isFromDocument; }
    bool isFromDocument() const { return m_isFromDocument; }

    // The channels to which aliases in the archive refer, and that are to be created for them.
    void setUnresolvedAliasedChannelUUIDs(const QSet<QString>& uuids) { m_unresolvedAliasedChannelUUIDs = uuids; }
    const QSet<QString>& unresolvedAliasedChannelUUIDs() const { return m_unresolvedAliasedChannelUUIDs; }
    // Returns true if it is one of them, and removes it from the set: the first alias creates the channel for all
    // others.
    bool takeUnresolvedAliasedChannelUUID(const QString& uuid) { return m_unresolvedAliasedChannelUUIDs.remove(uuid); }

    // Copied and imported channels find each other by the UUIDs that they have in the archive, in whichever order they
    // are read. `use` is called at once, later or never.
    void didCreateChannel(const QString& storedUUID, const std::shared_ptr<WsChannelID>& storedID,
        const std::shared_ptr<WsAbstractChannel>& channel);
    void whenChannelIsCreated(const QString& storedUUID, std::function<void(WsAbstractChannel&)> use);
    // The identity by which mappings in the archive name the channel; null if it was not created for the archive.
    std::shared_ptr<WsChannelID> storedIDOf(const WsAbstractChannel& channel) const
    {
        return m_storedIDs.value(&channel);
    }

    // Names of channels in a concert whose strips are missing from its project: those that were restored from the
    // copies in the nodes, and those that start with a new strip.
    struct MissingStrips {
        QStringList restored;
        QStringList lost;
    };
    MissingStrips& missingStrips() { return m_missingStrips; }

    // For what has one owner only: a node in a folder, the twin of a node, the settings of a twin. Throws ArchiveError
    // if the object was claimed before, or is still being read: then it would own itself.
    void claim(const std::shared_ptr<Object>& object);

    QVariant didDecodeObject(const QVariant& object) override;
    QVariant externalObjectForIdentityClassName(const QVariant& identity, const QString& className) override;

private:
    QPointer<ConcertDocument> m_document;
    Type m_delegateType;
    QHash<Key, std::shared_ptr<WsAbstractChannel>> m_channelsByChannelID;  // the channels that were read
    QHash<QString, std::shared_ptr<WsAbstractChannel>> m_createdChannels;
    QHash<const WsAbstractChannel*, std::shared_ptr<WsChannelID>> m_storedIDs;
    QMultiHash<QString, std::function<void(WsAbstractChannel&)>> m_waitingForChannels;
    QSet<QString> m_unresolvedAliasedChannelUUIDs;
    bool m_isFromDocument = false;
    std::unordered_map<const Object*, std::weak_ptr<Object>> m_unclaimed;  // what was read completely
    MissingStrips m_missingStrips;
};

// The delegate of the coder; null if the coder has another kind of delegate.
WsUnarchiverDelegate* delegateOfCoder(const Coder& coder);

// Returns the object for the key as the reader's own: see WsUnarchiverDelegate::claim().
template <typename T>
std::shared_ptr<T> decodeOwnObjectForKey(Coder& coder, const QString& key)
{
    const auto object = coder.decodeObjectForKey<T>(key);
    if (auto* delegate = delegateOfCoder(coder); delegate && object)
        delegate->claim(object);
    return object;
}

// Returns the dictionary for the key, of which the reader owns all objects.
Dictionary decodeOwnObjectsForKey(Coder& coder, const QString& key);
