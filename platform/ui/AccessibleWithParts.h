// Base class of what screen readers see of a widget that draws its parts itself: lists the parts, and then the child
// widgets. Main thread only.
#pragma once

#include <QAccessibleWidget>
#include <QHash>
#include <algorithm>
#include <memory>

#include "platform/ui/AccessiblePart.h"

// PartKey: what identifies a part within the widget.
template <typename PartKey>
class AccessibleWithParts : public QAccessibleWidget {
public:
    using QAccessibleWidget::QAccessibleWidget;

    int childCount() const override { return partCount() + (listsWidgets() ? QAccessibleWidget::childCount() : 0); }
    QAccessibleInterface* child(int index) const override
    {
        const int count = partCount();
        if (index >= count)
            return QAccessibleWidget::child(index - count);
        // Screen readers ask for one child after the other. The list lives until the event loop goes on.
        auto all = m_listed.lock();
        if (!all || all->size() != count || index < 0 || !all->at(index)->isValid()) {
            m_listed = all = std::make_shared<QList<QAccessibleInterface*>>(interfaces());
            QMetaObject::invokeMethod(
                widget(), [all] {}, Qt::QueuedConnection);
        }
        return all->value(index);
    }
    int indexOfChild(const QAccessibleInterface* child) const override
    {
        const auto all = interfaces();
        if (const auto part = std::ranges::find(all, child); part != all.end())
            return int(part - all.begin());
        const int index = QAccessibleWidget::indexOfChild(child);
        return index < 0 ? index : index + int(all.size());
    }
    QAccessibleInterface* childAt(int x, int y) const override
    {
        if (auto* widget = listsWidgets() ? QAccessibleWidget::childAt(x, y) : nullptr)
            return widget;
        return partThat([&](const auto* part) { return part->rect().contains(x, y); });
    }
    QAccessibleInterface* focusChild() const override
    {
        auto* part = partThat([](const auto* part) { return part->state().focused; });
        return part ? part : QAccessibleWidget::focusChild();
    }

protected:
    ~AccessibleWithParts() override { std::ranges::for_each(m_ids, &QAccessible::deleteAccessibleInterface); }

    // In reading order.
    virtual QList<PartKey> parts() const = 0;
    virtual int partCount() const { return int(parts().size()); }
    virtual AccessiblePart* newInterface(const PartKey& part) const = 0;
    virtual bool listsWidgets() const { return true; }

private:
    // A part keeps its interface as long as it is listed and valid.
    QList<QAccessibleInterface*> interfaces() const
    {
        QList<QAccessibleInterface*> all;
        QHash<PartKey, QAccessible::Id> ids;
        for (const auto& part : parts()) {
            auto& id = ids[part];
            const auto* known = QAccessible::accessibleInterface(m_ids.value(part));
            if (known && known->isValid())
                id = m_ids.take(part);
            else if (!id)
                id = QAccessible::registerAccessibleInterface(newInterface(part));
            all.append(QAccessible::accessibleInterface(id));
        }
        std::ranges::for_each(m_ids, &QAccessible::deleteAccessibleInterface);
        m_ids = ids;
        m_listed.reset();
        return all;
    }
    QAccessibleInterface* partThat(const auto& matches) const
    {
        const auto all = interfaces();
        const auto found = std::ranges::find_if(all, matches);
        return found == all.end() ? nullptr : *found;
    }

    mutable QHash<PartKey, QAccessible::Id> m_ids;
    mutable std::weak_ptr<QList<QAccessibleInterface*>> m_listed;
};
