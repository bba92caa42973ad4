// One tab of a WsPaneTabView: its title, the view that shows while it is selected, and what the user may do with it.
// Whoever fills a pane makes the tabs, and may keep them or make new ones each time. Main thread only.
//
//     const auto tab = WsTabbedViewObject::tabWithViewTitle(tabContent(std::move(form)), tr("Attributes"));
//     tab->setClosable(true);
//     return {tab, m_tuningTab};
//
// Several tabs can share one view, also tabs of different panes: it goes where it is shown.
#pragma once

#include <QString>
#include <QVariantMap>
#include <memory>

#include "platform/ui/Picture.h"

class QWidget;
class WsPaneTabView;
class WsPaneTabViewTabView;

// The view ends with the last tab that has it; not at once, as what it shows may be the cause of its end.
std::shared_ptr<QWidget> tabContent(std::unique_ptr<QWidget> view);
// The same for a form that may be higher than the pane: it is as wide, and scrolls.
std::shared_ptr<QWidget> scrolledTabContent(std::unique_ptr<QWidget> view);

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
    // For the owner, to know its tabs by.
    const QVariantMap& userInfo() const { return m_userInfo; }
    void setUserInfo(const QVariantMap& userInfo) { m_userInfo = userInfo; }

    const QString& title() const { return m_title; }
    void setTitle(const QString& title);
    const QString& tooltip() const { return m_tooltip; }
    void setTooltip(const QString& tooltip);
    // Left of the title.
    const Picture& image() const { return m_image; }
    void setImage(const Picture& image);

    // By dragging; never past the first tabs that cannot be dragged.
    bool draggable() const { return m_draggable; }
    void setDraggable(bool draggable) { m_draggable = draggable; }
    // Has a close box.
    bool closable() const { return m_closable; }
    void setClosable(bool closable);
    // Cannot be closed or selected. If it is selected, the first one that can be is selected in its place.
    bool disabled() const { return m_disabled; }
    void setDisabled(bool disabled);
    // Takes no room. A pane leaves out tabs that are hidden when it gets them.
    bool hidden() const { return m_hidden; }
    void setHidden(bool hidden);
    // The room between the view and the sides of the pane.
    int padding() const { return m_padding; }
    void setPadding(int padding);

    // Has the pane select the tab, and tell its delegate. Nothing happens without a pane.
    void select();
    bool isSelected() const { return m_isSelected; }
    // The user drags it just now.
    bool isDragging() const { return m_isDragging; }
    // Stands in the menu for tabs that do not fit.
    bool isOverflow() const { return m_isOverflow; }
    // Shown as the place where something can be dropped.
    bool isDropTarget() const { return m_isDropTarget; }
    void setIsDropTarget(bool isDropTarget);
    int width() const;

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
