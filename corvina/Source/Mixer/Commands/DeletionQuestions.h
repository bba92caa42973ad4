// Asks before strips are deleted that something else depends on. Each kind of question can be silenced for good, and
// answered for all strips of a command at once. Main thread only.
//
//     DeletionQuestions questions(channels.size() > 1);
//     for (const auto& channel : channels)
//         if (questions.mayDelete(*channel, mappings, aliases))
//             deleted.append(channel);
#pragma once

#include <QCoreApplication>

#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"

class DeletionQuestions {
    Q_DECLARE_TR_FUNCTIONS(WsMixerViewController)

public:
    // The preference by which the user silences the question about aliases.
    static constexpr auto aliasesKey = "dontWarnAgain_deleteChannelAliases";

    explicit DeletionQuestions(bool offersAll) : m_offersAll(offersAll) {}

    // The numbers are those of the screen controls that are mapped to the channel, and of its aliases.
    bool mayDelete(const WsAbstractChannel& channel, qsizetype mappings, qsizetype aliases);

    // Before nodes are deleted with their channels: whether other nodes share strips with them, and whether the user
    // agrees that these are lost. One "No" stands for all.
    static bool areShared(const WsNodes& nodes);
    static bool mayDelete(const WsNodes& nodes);

private:
    bool ask(bool& isGivenForAll, const char* dontWarnKey, const QString& text) const;

    const bool m_offersAll;
    bool m_mappingsMayGo = false;
    bool m_aliasesMayGo = false;
};
