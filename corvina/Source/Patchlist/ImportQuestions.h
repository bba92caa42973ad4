// What the user has to be asked before patches come into a concert. Only reading them tells, which already makes their
// strips. So an attempt that comes upon a question is taken back; then the user is asked, and the next attempt has the
// answer. Nothing half done is there to be saved or undone in the meantime. Main thread only.
//
//     ImportQuestions questions;
//     while (!import(questions))  // takes back what it has done when it returns false
//         if (!questions.ask())
//             return false;  // it has failed, or the user would rather not
#pragma once

#include <QList>
#include <QSet>
#include <QString>
#include <functional>
#include <utility>

#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "platform/model/application/UserSettings.h"
#include "platform/ui/Alert.h"

class ImportQuestions {
public:
    // Returns whether the user has answered the question; if not, ask() will call `question`, which returns false to
    // give up the import. The key names the question, and the preference by which users silence it: a silent one
    // answers at once.
    bool isAnswered(const QString& key, const std::function<bool()>& question)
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

    // False when there is nothing to ask, or the user gives up.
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

    // What the new patch comes in place of, if it is one.
    std::shared_ptr<WsAbstractNode> replacedPatch;
    // What is to become of open microphones.
    Alert::Answer feedbackAnswer = Alert::Default;

private:
    QList<std::pair<QString, std::function<bool()>>> m_open;
    QSet<QString> m_answered;
};
