// Records what screen readers read out whatever has the keyboard focus. Needs a session in which org.a11y.Bus runs, and
// QT_LINUX_ACCESSIBILITY_ALWAYS_ON=1.
//
//     if (!QAccessible::isActive())
//         GTEST_SKIP() << "no screen reader can listen";
//     const Notifications notifications;
//     ...
//     EXPECT_TRUE(notifications.texts.contains("Saved"));
#pragma once

#include <QAccessible>
#include <QStringList>

inline namespace corvina_tests {

class Notifications {
public:
    Notifications()
    {
        texts.clear();
        m_former = QAccessible::installUpdateHandler([](QAccessibleEvent* event) {
            if (event->type() == QAccessible::ObjectShow
                && event->accessibleInterface()->role() == QAccessible::Notification)
                texts.append(event->accessibleInterface()->text(QAccessible::Name));
        });
    }
    ~Notifications() { QAccessible::installUpdateHandler(m_former); }
    Notifications(const Notifications&) = delete;

    static inline QStringList texts;

private:
    QAccessible::UpdateHandler m_former;
};

}  // namespace corvina_tests
