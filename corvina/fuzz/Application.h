// For targets that read the program's objects: registers its classes, and creates an application without a screen.
#pragma once

#include <QApplication>
#include <QMessageBox>

#include "corvina/Source/registerClasses.h"

class Application {
public:
    Application()
    {
        registerClasses();
        qApp->installEventFilter(&m_answers);
    }

private:
    // Cancels all alerts.
    struct Answers : QObject {
        bool eventFilter(QObject* receiver, QEvent* event) override
        {
            if (auto* box = qobject_cast<QMessageBox*>(receiver); box && event->type() == QEvent::Show)
                QMetaObject::invokeMethod(box, &QDialog::reject, Qt::QueuedConnection);
            return false;
        }
    };
    static inline char m_name[] = "fuzz", m_option[] = "-platform", m_platform[] = "offscreen";
    static inline char* m_arguments[] = {m_name, m_option, m_platform, nullptr};
    static inline int m_count = 3;

    QApplication m_application {m_count, m_arguments};
    Answers m_answers;
};

// Creates the application at the first call. It is never destroyed.
inline void startApplication() { [[maybe_unused]] static auto* const application = new Application; }
