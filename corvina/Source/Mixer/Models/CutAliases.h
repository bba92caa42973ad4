// Strips can be moved by Cut and Paste. Deleting a strip also deletes its aliases in other nodes; when the same strip
// is pasted again, this brings them back with their mappings. Main thread only.
//
//     const CutAliases aliases(strips);           // before the strips are deleted
//     aliases.keepIn(document);                   // when they have been cut
//     CutAliases::of(document).bringBack(pasted); // if they were copied or cut in the same document
//     CutAliases().keepIn(document);              // when something is copied, which replaces what was cut
#pragma once

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Patchlist/Models/MappingSlots.h"

class CutAliases {
public:
    CutAliases() = default;
    // Remembers the aliases of these channels, without those that are cut together with their channel.
    explicit CutAliases(const WsChannels& channels);

    // The document has those of the strips that were last cut.
    void keepIn(ConcertDocument& document) const;
    static CutAliases of(const ConcertDocument& document);

    // Registers undo. Does nothing for copies of channels that are still there, as these have other UUIDs.
    void bringBack(const WsChannels& pasted) const;

private:
    struct Alias {
        QString uuid;  // of its channel
        qint32 number = 0;
        std::weak_ptr<WsAbstractNode> node;
        qsizetype index = 0;  // in the node
        // The patches of a set can drive its channels, too.
        std::vector<std::pair<std::weak_ptr<WsAbstractNode>, WsMappingsByIndex>> mappings;
    };
    std::vector<Alias> m_aliases;  // sorted by index
};
