// The questions that the user must answer before patches are imported into a concert. They are known only after reading
// the patches, which already creates their strips. So an attempt that meets a question is rolled back, then the user is
// asked, and the next attempt has the answer. No half-finished import can be saved or undone in the meantime. Main
// thread only.
//
//     ImportQuestions questions;
//     while (!import(questions))  // takes back what it has done when it returns false
//         if (!questions.ask())
//             return false;  // it has failed, or the user would rather not
#pragma once

#include <QList>
#include <QSet>
#include <QString>
#include <QStringList>
#include <functional>
#include <utility>

#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "platform/model/application/UserSettings.h"
#include "platform/ui/Alert.h"

class ImportQuestions {
public:
    // Returns true if the user has answered the question. If not, ask() will call `question`, which returns false to
    // cancel the import. The key identifies the question, and the preference with which users silence it: a silenced
    // question counts as answered.
    bool settle(const QString& key, const std::function<bool()>& question)
    {
        if (m_answered.contains(key))
            return true;
        if (!UserSettings::standard().boolForKey(key)) {
            m_open.append({key, question});
            return false;
        }
        m_answered.insert(key);
        return question();
    }

    // Returns false if there is nothing to ask, or the user cancels.
    bool ask()
    {
        const auto open = std::exchange(m_open, {});
        for (const auto& [key, question] : open) {
            if (!question())
                return false;
            m_answered.insert(key);
        }
        return !open.isEmpty();
    }

    // The patch that is replaced by the new one, if any.
    std::shared_ptr<WsAbstractNode> replacedPatch;
    // The user's decision about open microphones, which can cause feedback.
    Alert::Answer feedbackAnswer = Alert::Default;
    // Gets the messages about files that cannot be added, if there are several files. Else each is shown at once.
    QStringList* failures = nullptr;

private:
    QList<std::pair<QString, std::function<bool()>>> m_open;
    QSet<QString> m_answered;
};
