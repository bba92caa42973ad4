// Channels on the clipboard. Any running program can paste copies of them; aliases are for the concert that they come
// from, while it is open. Main thread only.
//
//     QGuiApplication::clipboard()->setMimeData(CopiedChannels::dataOf(channels, document).release());
//     const auto copied = CopiedChannels::in(QGuiApplication::clipboard()->mimeData());
//     if (copied && copied->canPaste(node, false))
//         pasted = copied->read(node, false);
#pragma once

#include <QCoreApplication>
#include <QMimeData>
#include <memory>
#include <optional>

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"

class ConcertDocument;

class CopiedChannels {
    Q_DECLARE_TR_FUNCTIONS(CopiedChannels)

public:
    // Throws ArchiveError.
    static std::unique_ptr<QMimeData> dataOf(const WsChannels& channels, ConcertDocument& document);
    // Identifies the concert that copies come from. Unique across documents and runs, unlike the address.
    static quint64 numberOf(const ConcertDocument& document);
    // Returns nullopt if the data holds no channels, or damaged ones.
    static std::optional<CopiedChannels> in(const QMimeData* data);

    // Whether the node can take all of them. It cannot have an alias next to its original channel or to another alias
    // of that.
    bool canPaste(const WsAbstractNode& node, bool asAliases) const;
    // Creates the new channels in the mixer of the node's document, but does not add them to a node. Throws
    // ArchiveError; the caller then has to undo the current undo group to remove what was created before the error.
    WsChannels read(const WsAbstractNode& node, bool asAliases) const;
    // For ensureIsHeard(): all channels, beginning with those that played together with the copied ones. Several
    // patches may have a group for the same bus. Empty if the channels are from another concert.
    WsChannels formerGroups(const ConcertDocument& document) const;
    // For a channel that has come to the node: the group that it plays into, such as an aux, may only belong to other
    // nodes. Then it plays to where the first such group of `groups` leads, or to the first output if there is none. An
    // alias keeps its output, which it shares.
    static void ensureIsHeard(WsAbstractChannel& channel, const WsAbstractNode& node, const WsChannels& groups);
    // The same for all channels in the nodes and those below them.
    static void ensureAreHeard(const WsNodes& nodes, const WsChannels& groups);

    bool isFrom(const ConcertDocument& document) const;

private:
    QByteArray m_archive;
    QList<std::shared_ptr<WsChannelID>> m_channelIDs;
    qint64 m_sourceProcess = 0;
    quint64 m_sourceDocument = 0;
};
