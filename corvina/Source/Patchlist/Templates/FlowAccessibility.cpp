#include "corvina/Source/Patchlist/Templates/FlowAccessibility.h"

#include <QAccessibleWidget>
#include <QPointer>
#include <algorithm>

#include "corvina/Source/Patchlist/Templates/WsImageFlowView.h"
#include "platform/ui/AccessiblePart.h"

namespace {

class AccessibleConcert : public AccessiblePart {
public:
    AccessibleConcert(WsImageFlowView* view, const QString& path) : m_view(view), m_path(path) {}

    bool isValid() const override { return index() >= 0; }
    QAccessible::Role role() const override { return QAccessible::ListItem; }
    QRect rect() const override
    {
        if (!isValid())
            return {};
        const auto frame = m_view->frameForIndex(index()).toAlignedRect();
        return {m_view->mapToGlobal(frame.topLeft()), frame.size()};
    }
    QAccessible::State state() const override
    {
        QAccessible::State state;
        state.invalid = !isValid();
        state.selectable = state.focusable = true;
        state.selected = isValid() && m_view->selectedIndex() == index();
        state.focused = state.selected && m_view->hasFocus();
        return state;
    }
    QString text(QAccessible::Text kind) const override
    {
        if (!isValid())
            return {};
        const auto item = m_view->items().at(index());
        return kind == QAccessible::Name       ? item->imageTitle()
            : kind == QAccessible::Description ? item->imageSubtitle()
                                               : QString();
    }

private:
    QWidget* view() const override { return m_view; }
    int index() const { return m_view ? m_view->indexOfPath(m_path) : -1; }

    QPointer<WsImageFlowView> m_view;
    QString m_path;
};

class AccessibleFlow : public QAccessibleWidget {
public:
    explicit AccessibleFlow(WsImageFlowView* view) : QAccessibleWidget(view, QAccessible::List) {}
    ~AccessibleFlow() override { std::ranges::for_each(m_ids, &QAccessible::deleteAccessibleInterface); }

    int childCount() const override { return int(view()->items().size()); }
    // A concert keeps its interface also in another category.
    QAccessibleInterface* child(int index) const override
    {
        const auto item = view()->items().value(index);
        if (!item)
            return nullptr;
        auto& id = m_ids[item->path()];
        if (!id)
            id = QAccessible::registerAccessibleInterface(new AccessibleConcert(view(), item->path()));
        return QAccessible::accessibleInterface(id);
    }
    int indexOfChild(const QAccessibleInterface* child) const override
    {
        for (int index = 0; index < childCount(); ++index) {
            if (this->child(index) == child)
                return index;
        }
        return -1;
    }
    QAccessibleInterface* childAt(int, int) const override { return focusChild(); }
    QAccessibleInterface* focusChild() const override { return child(view()->selectedIndex()); }

private:
    WsImageFlowView* view() const { return static_cast<WsImageFlowView*>(widget()); }

    mutable QHash<QString, QAccessible::Id> m_ids;
};

}  // namespace

void showFlowToScreenReaders()
{
    static const bool isInstalled = [] {
        QAccessible::installFactory([](const QString& className, QObject* object) -> QAccessibleInterface* {
            return className == "WsImageFlowView" ? new AccessibleFlow(static_cast<WsImageFlowView*>(object)) : nullptr;
        });
        return true;
    }();
    Q_UNUSED(isInstalled);
}

void tellScreenReadersOfFront(WsImageFlowView& view)
{
    if (!view.hasFocus() || view.selectedIndex() >= view.items().size())
        return;
    QAccessibleEvent event(&view, QAccessible::Focus);
    event.setChild(view.selectedIndex());
    QAccessible::updateAccessibility(&event);
}
