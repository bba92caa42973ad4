#include "platform/ui/notifyScreenReader.h"

#include <QApplication>
#include <algorithm>
#include <array>

#include "platform/ui/AccessiblePart.h"

namespace {

// Screen readers read a notification out when it is shown. It belongs to the program, because those of a dialog are
// read with the dialog's name and all that is around them.
class AccessibleNotification : public AccessiblePart {
public:
    void showText(const QString& text)
    {
        m_text = text;
        for (const auto type : {QAccessible::NameChanged, QAccessible::ObjectShow}) {  // some cache names
            QAccessibleEvent event(this, type);
            QAccessible::updateAccessibility(&event);
        }
    }

    bool isValid() const override { return true; }
    QAccessibleInterface* parent() const override { return QAccessible::queryAccessibleInterface(qApp); }
    QAccessible::Role role() const override { return QAccessible::Notification; }
    QAccessible::State state() const override { return {}; }
    QRect rect() const override { return {}; }
    QString text(QAccessible::Text kind) const override { return kind == QAccessible::Name ? m_text : QString(); }

private:
    QWidget* view() const override { return nullptr; }

    QString m_text;
};

}  // namespace

void notifyScreenReader(const QString& text)
{
    if (!QAccessible::isActive())
        return;
    // Used in turn: screen readers fetch the text a little later, when there may already be another one.
    static std::array<QAccessible::Id, 4> notifications {};
    std::ranges::rotate(notifications, notifications.begin() + 1);
    auto& id = notifications.front();
    if (!QAccessible::accessibleInterface(id))
        id = QAccessible::registerAccessibleInterface(new AccessibleNotification);
    static_cast<AccessibleNotification*>(QAccessible::accessibleInterface(id))->showText(text);
}
