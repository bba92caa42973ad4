#include "platform/ui/screenReaderEvents.h"

#include <QAbstractItemView>
#include <QAccessible>
#include <QComboBox>
#include <QTreeView>
#include <utility>

#include "platform/ui/notifyScreenReader.h"

namespace {

QAccessible::UpdateHandler otherHandler = nullptr;  // such as a test's

void correct(QAccessibleEvent* event);

void send(QAccessibleEvent& event)
{
    if (otherHandler)
        return otherHandler(&event);
    // Qt has already updated its tables for this event, and would do so again. It tells screen readers nothing of it.
    if (event.type() == QAccessible::TableModelChanged)
        return;
    // Without a handler, Qt passes events on to the screen reader.
    QAccessible::installUpdateHandler(nullptr);
    QAccessible::updateAccessibility(&event);
    QAccessible::installUpdateHandler(correct);
}

// Null if there is none.
QAccessibleInterface* currentRowOf(QAbstractItemView& list)
{
    auto* shown = QAccessible::queryAccessibleInterface(&list);
    auto* table = shown ? shown->tableInterface() : nullptr;
    const auto index = list.currentIndex();
    if (!table || !index.isValid())
        return nullptr;
    int row = index.row();
    if (const auto* tree = qobject_cast<const QTreeView*>(&list)) {
        row = 0;
        for (auto above = tree->indexAbove(index); above.isValid(); above = tree->indexAbove(above))
            ++row;
    }
    return table->cellAt(row, index.column());
}

void sendFocusOf(QAbstractItemView& list, QAccessibleEvent& event)
{
    if (!list.hasFocus())
        return;
    const bool isOfWholeList = event.child() < 0;
    auto* row = isOfWholeList ? currentRowOf(list) : nullptr;
    if (!row)
        return send(event);
    QAccessibleEvent rowEvent(row, QAccessible::Focus);
    send(rowEvent);
}

QString readValue;  // of the combo box that has the focus

// Qt gives a combo box its value as name, but screen readers read its label instead if it has one. The description,
// which they read after either, gets the other one.
void describe(QComboBox& box)
{
    const bool hasLabel = !QAccessible::queryAccessibleInterface(&box)->relations(QAccessible::Label).empty();
    QStringList parts {hasLabel ? box.currentText() : box.accessibleName(), box.toolTip()};
    parts.removeAll(QString());
    box.setAccessibleDescription(parts.join(", "));
}

void readNewValueOf(QComboBox& box)
{
    const auto value = box.currentText();
    if (box.hasFocus() && std::exchange(readValue, value) != value) {
        describe(box);
        notifyScreenReader(value);
    }
}

// Screen readers ignore these, but need seconds for those of a concert that opens, and are silent meanwhile.
bool isOfHiddenText(const QAccessibleEvent& event)
{
    const auto* widget = qobject_cast<QWidget*>(event.object());
    return widget && !widget->isVisible() && event.type() >= QAccessible::TextAttributeChanged
        && event.type() <= QAccessible::TextSelectionChanged;
}

void correct(QAccessibleEvent* event)
{
    if (isOfHiddenText(*event))
        return;
    if (event->type() == QAccessible::Focus) {
        if (auto* list = qobject_cast<QAbstractItemView*>(event->object()))
            return sendFocusOf(*list, *event);
        if (auto* box = qobject_cast<QComboBox*>(event->object())) {
            readValue = box->currentText();
            describe(*box);
        }
    } else if (event->type() == QAccessible::ValueChanged) {
        // Queued, because a menu may be filled anew, which leaves the value as it was.
        if (auto* box = qobject_cast<QComboBox*>(event->object()))
            QMetaObject::invokeMethod(
                box, [box] { readNewValueOf(*box); }, Qt::QueuedConnection);
    } else if (event->type() == QAccessible::DescriptionChanged) {
        // Only the description of what has the focus is read. Meters change theirs all the time.
        if (const auto* widget = qobject_cast<QWidget*>(event->object()); widget && !widget->focusPolicy())
            return;
    }
    send(*event);
}

}  // namespace

void correctScreenReaderEvents()
{
    if (const auto former = QAccessible::installUpdateHandler(correct); former != correct)
        otherHandler = former;
}
