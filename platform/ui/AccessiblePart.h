// Base class of what screen readers see of a part of a widget, such as a cell: it is no object of its own and has no
// children. Main thread only.
#pragma once

#include <QAccessible>
#include <QWidget>

class AccessiblePart : public QAccessibleInterface {
public:
    QObject* object() const override { return nullptr; }
    QWindow* window() const override { return view() ? view()->window()->windowHandle() : nullptr; }
    QAccessibleInterface* parent() const override { return QAccessible::queryAccessibleInterface(view()); }
    QAccessibleInterface* child(int) const override { return nullptr; }
    QAccessibleInterface* childAt(int, int) const override { return nullptr; }
    int childCount() const override { return 0; }
    int indexOfChild(const QAccessibleInterface*) const override { return -1; }
    void setText(QAccessible::Text, const QString&) override {}

protected:
    // The widget; null when it is gone.
    virtual QWidget* view() const = 0;
};
