// Asks before deleting strips that something else depends on. The user can silence each kind of question for good, and
// answer once for all strips of a command. Main thread only.
//
//     DeletionQuestions questions(channels.size() > 1);
//     for (const auto& channel : channels) {
//         if (questions.confirmDeletion(*channel, mappings, aliases, channels))
//             deleted.append(channel);
//         if (questions.areCancelled())
//             return;
//     }
#pragma once

#include <QCoreApplication>

#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"

class DeletionQuestions {
    Q_DECLARE_TR_FUNCTIONS(WsMixerViewController)

public:
    // The preference that silences the question about aliases.
    static constexpr auto aliasesKey = "dontWarnAgain_deleteChannelAliases";

    explicit DeletionQuestions(bool offersAll) : m_offersAll(offersAll) {}

    // `mappings` is the number of screen controls mapped to the channel. `aliases` would be deleted with it. `going`
    // are all channels that the user wants to delete.
    bool confirmDeletion(
        const WsAbstractChannel& channel, qsizetype mappings, const WsChannels& aliases, const WsChannels& going);
    // Whether the user has pressed Escape, and so wants nothing to be deleted. "No" only keeps the present strip.
    bool areCancelled() const { return m_areCancelled; }

    // For deleting nodes with their channels. areShared() tells whether other nodes share strips with them,
    // confirmDeletion() whether the user agrees to lose these. A single "No" applies to all.
    static bool areShared(const WsNodes& nodes);
    static bool confirmDeletion(const WsNodes& nodes);

private:
    bool ask(bool& isGivenForAll, const char* dontWarnKey, const QString& text);

    const bool m_offersAll;
    bool m_mappingsMayGo = false;
    bool m_aliasesMayGo = false;
    bool m_soundMayGo = false;
    bool m_areCancelled = false;
};
