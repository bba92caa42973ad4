// A modal message or question. Main thread only.
//
//     Alert alert(Alert::Warning, tr("Confirm Channel Delete"), tr("Channel \"%1\" has an alias.").arg(name));
//     alert.setButtons(tr("Delete"), tr("Cancel"));
//     alert.setDontWarnDefaultsKey("dontWarnAgain_deleteChannelAliases", Alert::Default);
//     if (alert.runModal() == Alert::Default)
//         remove(channel);
#pragma once

#include <QCoreApplication>
#include <QPointer>
#include <QStringList>
#include <functional>
#include <memory>

class QMessageBox;
class QWidget;

// Shortens a list for the text of an alert: the first `most` names, then "…" if there are more.
QStringList shortList(QStringList names, qsizetype most);

class Alert {
    Q_DECLARE_TR_FUNCTIONS(Alert)
public:
    enum Style { Warning, Informational, Critical };
    enum Answer { Other = -1, Alternate = 0, Default = 1, Escape = 2 };

    Alert(Style style, const QString& message, const QString& informativeText = {});
    QString text() const { return m_message + '\n' + m_informativeText; }

    // Return presses the default button. Escape presses the one titled "Cancel", otherwise the alternate or only
    // button. Closing the alert is the same as Escape. Without this call there is a single button, "OK".
    void setButtons(
        const QString& defaultTitle, const QString& alternateTitle = {}, const QString& otherTitle = {});
    // Sets the answer for Escape, if it should not be the alternate button. With Escape itself, a command that asks one
    // question after the other can end, while "No" only answers the present one.
    void setEscapeAnswer(Answer answer) { m_escapeAnswer = answer; }
    // Something is silent until the user answers, so that full screen does not hide the alert.
    void setIsWaitedFor() { m_isWaitedFor = true; }
    // Adds a "don't ask again" choice, stored in the preference `key`. Once it is set, the alert is not shown and
    // runModal() returns `code`. The choice is not stored if the user cancels.
    void setDontWarnDefaultsKey(const QString& key, Answer code);
    bool isSilenced() const;

    Answer runModal();
    // Shows the alert above this window, and above the active one if that stays above it. Null means the window in
    // front.
    Answer runModalAbove(QWidget* window);
    // Takes the texts of another alert, also on the screen if this one or a copy of it was shown as for close().
    void setTextsFrom(const Alert& other);
    // Closes the alert, or the one that a copy of this object has shown by runModal() or showBeside(), as Escape does.
    void close();
    // Shows the alert modal for one window only and calls `end` with the answer. Returns at once.
    void openFor(QWidget* window, std::function<void(Answer)> end);
    // Shows the alert non-modally above the window, which keeps the keyboard focus. While a ClearedScreen keeps windows
    // off the screen, the alert waits. Calls `end` when it has closed for any reason. Returns at once.
    void showBeside(QWidget* window, std::function<void(Answer)> end);

private:
    std::unique_ptr<QMessageBox> makeBox(QWidget* window) const;
    Answer answerOf(const QMessageBox& box) const;
    Answer escapeAnswer() const;

    Style m_style;
    QString m_message;
    QString m_informativeText;
    QString m_titles[3];  // default, alternate and other button; empty: no button
    QString m_dontWarnKey;
    Answer m_silentAnswer = Default;
    Answer m_escapeAnswer = Alternate;
    bool m_isWaitedFor = false;
    std::shared_ptr<QPointer<QMessageBox>> m_box;  // on the screen; shared by all copies
};
