/*
 * Gives a WsImageFlowView an accessible list with one item for each concert. Qt asks the installed
 * factory for the list, and the list makes its items from the paths of the view's concerts. Items
 * look up their index by path on each call, so they stay right when concerts are added, removed or
 * reordered.
 */
#include "corvina/Source/Patchlist/Templates/FlowAccessibility.h"

#include <QPointer>

#include "corvina/Source/Patchlist/Templates/WsImageFlowView.h"
#include "platform/ui/AccessibleWithParts.h"

namespace {

class AccessibleConcert : public AccessiblePart {
public:
    AccessibleConcert(WsImageFlowView* view, const QString& path) : m_view(view), m_path(path) {}

    // The index is -1 when the view is gone or no longer has the path. The methods below test this
    // before they use the view.
    bool isValid() const override { return index() >= 0; }
    QAccessible::Role role() const override { return QAccessible::ListItem; }
    QRect rect() const override
    {
        if (!isValid())
            return {};
        // The frame is rounded outwards to whole pixels and moved from the view's coordinates to
        // those of the screen.
        const auto frame = m_view->frameForIndex(index()).toAlignedRect();
        return {m_view->mapToGlobal(frame.topLeft()), frame.size()};
    }
    QAccessible::State state() const override
    {
        QAccessible::State state;
        state.invalid = !isValid();
        state.selectable = state.focusable = true;
        state.selected = isValid() && m_view->selectedIndex() == index();
        // The view has the keyboard focus as a whole, so the concert in front is reported as
        // focused in its place.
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

class AccessibleFlow : public AccessibleWithParts<QString> {
public:
    // The parts are keyed by path, which is also what newInterface() receives.
    explicit AccessibleFlow(WsImageFlowView* view) : AccessibleWithParts(view, QAccessible::List) {}

    // The concert in front covers the others.
    QAccessibleInterface* childAt(int, int) const override { return child(view()->selectedIndex()); }

private:
    WsImageFlowView* view() const { return static_cast<WsImageFlowView*>(widget()); }
    // The order must be that of items(), because childAt() and tellScreenReadersOfFront() use the
    // selected index as the index of a child.
    QStringList parts() const override
    {
        QStringList paths;
        for (const auto& item : view()->items())
            paths.append(item->path());
        return paths;
    }
    AccessiblePart* newInterface(const QString& path) const override { return new AccessibleConcert(view(), path); }
};

}  // namespace

void showFlowToScreenReaders()
{
    // A static initializer runs once, so further calls do not install a second factory.
    static const bool isInstalled = [] {
        QAccessible::installFactory([](const QString& className, QObject* object) -> QAccessibleInterface* {
            // The name must equal the class name in the view's meta-object. For other classes,
            // null leaves the object to other factories.
            return className == "WsImageFlowView" ? new AccessibleFlow(static_cast<WsImageFlowView*>(object)) : nullptr;
        });
        return true;
    }();
    Q_UNUSED(isInstalled);
}

void tellScreenReadersOfFront(WsImageFlowView& view)
{
    // With an empty list an index of 0 is already past the end, and there would be no child to
    // announce.
    if (!view.hasFocus() || view.selectedIndex() >= view.items().size())
        return;
    QAccessibleEvent event(&view, QAccessible::Focus);
    event.setChild(view.selectedIndex());
    QAccessible::updateAccessibility(&event);
}
