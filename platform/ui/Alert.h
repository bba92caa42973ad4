// A message or question that the user answers before anything else happens. Main thread only.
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

// For the text of an alert: the first of them, and "…" if there are more.
QStringList shortList(QStringList names, qsizetype most);

class Alert {
    Q_DECLARE_TR_FUNCTIONS(Alert)
public:
    enum Style { Warning, Informational, Critical };
    enum Answer { Other = -1, Alternate = 0, Default = 1 };

    Alert(Style style, const QString& message, const QString& informativeText = {});

    // Return presses the default button, and Escape the one that says Cancel, else the alternate or only one. Closing the
    // alert is the same as Escape. Without this call there is a single button, "OK".
    void setButtons(
        const QString& defaultTitle, const QString& alternateTitle = {}, const QString& otherTitle = {});
    // In place of the alternate one, where another is the harmless answer.
    void setEscapeAnswer(Answer answer) { m_escapeAnswer = answer; }
    // Lets the user silence the alert for good. From then on it is not shown and answers `code`. The choice is the
    // preference of that name. It does not count when the user cancels what the silent alert would do.
    void setDontWarnDefaultsKey(const QString& key, Answer code);

    Answer runModal();
    // Takes it off the screen while runModal() runs, which answers as for Escape then.
    void close();
    // Asks in front of one window, while others can be used, and tells `end` the answer. Returns at once.
    void openFor(QWidget* window, std::function<void(Answer)> end);
    // Shows it above the window, which keeps the keyboard: the user reads it when there is time. Calls `end` when it has
    // gone, for whatever reason. Returns at once.
    void showBeside(QWidget* window, std::function<void(Answer)> end);

private:
    bool isSilenced() const;
    std::unique_ptr<QMessageBox> makeBox(QWidget* window) const;
    Answer answerOf(const QMessageBox& box) const;
    Answer escapeAnswer() const;

    Style m_style;
    QString m_message;
    QString m_informativeText;
    QString m_titles[3];  // of the default, the alternate and the other button; empty for none
    QString m_dontWarnKey;
    Answer m_silentAnswer = Default;
    Answer m_escapeAnswer = Alternate;
    QPointer<QObject> m_box;  // while runModal() runs
};
