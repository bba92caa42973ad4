// Scope guard that answers all alerts by pressing the button with that title, and records their messages:
//
//     const AlertAnswer answer("Cancel");
//     patchList.removeSelected();
//     EXPECT_EQ(answer.messages(), QStringList("Confirm Channel Delete"));
//
// Such tests run under Xvfb.
#pragma once

#include <gtest/gtest.h>

#include <QApplication>
#include <QCheckBox>
#include <QMessageBox>
#include <QPushButton>
#include <QTimer>

inline namespace platform_testing {

class AlertAnswer : public QObject {
public:
    enum Silence { AskAgain, DontAskAgain };

    explicit AlertAnswer(const QString& button, Silence silence = AskAgain) : m_button(button), m_silence(silence)
    {
        qApp->installEventFilter(this);
    }

    const QStringList& messages() const { return m_messages; }
    const QStringList& details() const { return m_details; }

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        auto* box = qobject_cast<QMessageBox*>(receiver);
        if (box && event->type() == QEvent::Show) {
            m_messages.append(box->text());
            m_details.append(box->informativeText());
            QTimer::singleShot(0, box, [this, box] { press(*box); });
        }
        return false;
    }

private:
    void press(QMessageBox& box)
    {
        if (m_silence == DontAskAgain && box.checkBox())
            box.checkBox()->click();
        for (auto* button : box.buttons())
            if (button->text() == m_button)
                return button->click();
        ADD_FAILURE() << "The alert \"" << box.text().toStdString() << "\" has no button " << m_button.toStdString();
        box.reject();
    }

    const QString m_button;
    const Silence m_silence;
    QStringList m_messages, m_details;
};

}  // namespace platform_testing
