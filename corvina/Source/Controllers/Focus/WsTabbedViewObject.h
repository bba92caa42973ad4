// A tab of a WsPaneTabView: its title, the view that it shows when selected, and what the user can do with it. Owners
// of tabs can keep them, or create new ones each time the pane is filled. Main thread only.
//
//     const auto tab = WsTabbedViewObject::tabWithViewTitle(tabContent(std::move(form)), tr("Attributes"));
//     tab->setClosable(true);
//     return {tab, m_tuningTab};
//
// Several tabs can share one view, even in different panes: the view moves to where it is shown.
#pragma once

#include <QString>
#include <QVariantMap>
#include <memory>

#include "platform/model/application/Picture.h"

class QWidget;
class WsPaneTabView;
class WsPaneTabViewTabView;

// The view is deleted with the last tab that uses it. Deletion is deferred, as it may be caused by an event of the
// view.
std::shared_ptr<QWidget> tabContent(std::unique_ptr<QWidget> view);
// For a form that may be higher than the pane: it has the pane's width, and scrolls vertically.
std::unique_ptr<QWidget> scrollable(std::unique_ptr<QWidget> view);
std::shared_ptr<QWidget> scrolledTabContent(std::unique_ptr<QWidget> view);
// A text in the middle of the pane, for a selection without settings. It can have the keyboard focus, so that screen
// readers read it.
std::shared_ptr<QWidget> messageTabContent(const QString& message);

class WsTabbedViewObject {
public:
    static constexpr int tabHeight = 18;

    static std::shared_ptr<WsTabbedViewObject> tabWithViewTitle(std::shared_ptr<QWidget> view, const QString& title)
    {
        return std::make_shared<WsTabbedViewObject>(std::move(view), title);
    }
    WsTabbedViewObject(std::shared_ptr<QWidget> view, const QString& title);
    ~WsTabbedViewObject();
    WsTabbedViewObject(const WsTabbedViewObject&) = delete;

    const std::shared_ptr<QWidget>& view() const { return m_view; }

    const QString& title() const { return m_title; }
    void setTitle(const QString& title);
    const QString& tooltip() const { return m_tooltip; }
    void setTooltip(const QString& tooltip);
    // Drawn to the left of the title.
    const Picture& image() const { return m_image; }
    void setImage(const Picture& image);

    // Whether the user can drag the tab. Tabs cannot be moved before those at the start of the row that are not
    // draggable.
    bool draggable() const { return m_draggable; }
    void setDraggable(bool draggable) { m_draggable = draggable; }
    // Whether the tab has a close button.
    bool closable() const { return m_closable; }
    void setClosable(bool closable);
    // A disabled tab cannot be closed or selected. If it is the selected one, the first enabled tab is selected
    // instead.
    bool disabled() const { return m_disabled; }
    void setDisabled(bool disabled);
    // A hidden tab takes no space. A pane skips tabs that are hidden when they are added.
    bool hidden() const { return m_hidden; }
    void setHidden(bool hidden);
    // The space between the view and the sides of the pane.
    int padding() const { return m_padding; }
    void setPadding(int padding);

    // Selects the tab in its pane and notifies the pane's delegate. No effect without a pane.
    void select();
    bool isSelected() const { return m_isSelected; }
    // True while the user drags the tab.
    bool isDragging() const { return m_isDragging; }
    // True if the tab does not fit into the row, and so is in the menu.
    bool isOverflow() const { return m_isOverflow; }
    // Highlights the tab as a place where something can be dropped.
    bool isDropTarget() const { return m_isDropTarget; }
    int width() const;

    // ---- Offered: Corvina does not call these ----

    // For the owner's use, to identify its tabs.
    const QVariantMap& userInfo() const { return m_userInfo; }
    void setUserInfo(const QVariantMap& userInfo) { m_userInfo = userInfo; }
    void setIsDropTarget(bool isDropTarget);

private:
    friend class WsPaneTabView;
    friend class WsPaneTabViewTabView;

    WsPaneTabView* pane() const;
    void didChange();

    std::shared_ptr<QWidget> m_view;
    QString m_title;
    QString m_tooltip;
    Picture m_image;
    QVariantMap m_userInfo;
    int m_padding = 2;
    bool m_draggable = false;
    bool m_closable = false;
    bool m_disabled = false;
    bool m_hidden = false;
    bool m_isDropTarget = false;

    // Set by the pane.
    bool m_isSelected = false;
    bool m_isDragging = false;
    bool m_isOverflow = false;
    const std::shared_ptr<WsPaneTabViewTabView> m_tabView;
};
