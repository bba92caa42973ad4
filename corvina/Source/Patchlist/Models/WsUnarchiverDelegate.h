// What the reader of an archive tells the objects in it: the document that they belong to, and what is going on. It
// also finds what the archive holds only references to: channels that were read before, and nodes of the concert.
//
// Main thread only; it lives at least as long as its coder.
#pragma once

#include <QHash>
#include <QPointer>
#include <QSet>
#include <QStringList>
#include <functional>
#include <memory>

#include "corvina/Source/Mappings/EngineOfCoder.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/values/Key.h"

class ConcertDocument;
class WsAbstractChannel;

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
    // Nodes that come from elsewhere do not find the channels that their mappings name.
    bool isCopyingOrImportingNodes() const;
    std::shared_ptr<WsCorvinaEngine> corvinaEngine() const override;

    // Channels that aliases in a patch file stand for, and that neither the file nor the document has.
    const QSet<QString>& unresolvedAliasedChannelUUIDs() const { return m_unresolvedAliasedChannelUUIDs; }
    void setUnresolvedAliasedChannelUUIDs(const QSet<QString>& uuids) { m_unresolvedAliasedChannelUUIDs = uuids; }
    // Whether it is one of them. From then on it is not, as the first alias creates the channel for all others.
    bool takeUnresolvedAliasedChannelUUID(const QString& uuid) { return m_unresolvedAliasedChannelUUIDs.remove(uuid); }

    // Copied and imported channels find each other by the UUIDs that they have in the archive, in whichever order they
    // are read. `use` is called at once, later or never.
    void didCreateChannel(const QString& storedUUID, const std::shared_ptr<WsAbstractChannel>& channel);
    void whenChannelIsCreated(const QString& storedUUID, std::function<void(WsAbstractChannel&)> use);

    // Names of a concert's channels whose strips its project lacks: those that got them back from the copies that
    // nodes keep, and those that begin anew.
    struct MissingStrips {
        QStringList restored;
        QStringList lost;
    };
    MissingStrips& missingStrips() { return m_missingStrips; }

    QVariant didDecodeObject(const QVariant& object) override;
    QVariant externalObjectForIdentityClassName(const QVariant& identity, const QString& className) override;

private:
    QPointer<ConcertDocument> m_document;
    Type m_delegateType;
    QHash<Key, std::shared_ptr<WsAbstractChannel>> m_channelsByChannelID;  // those that were read
    QHash<QString, std::shared_ptr<WsAbstractChannel>> m_createdChannels;
    QMultiHash<QString, std::function<void(WsAbstractChannel&)>> m_waitingForChannels;
    QSet<QString> m_unresolvedAliasedChannelUUIDs;
    MissingStrips m_missingStrips;
};

// The delegate of whoever reads with this coder; null when it has another one.
WsUnarchiverDelegate* delegateOfCoder(const Coder& coder);
