/*
 * Builds the views that tabs show, and passes changes of a tab on to its cell and its pane. The
 * setters store the value and call didChange, which updates the cell before the pane redisplays.
 * The pane is not stored here but asked from the cell, so a tab without a pane can be changed
 * freely, and is shown with its latest values later.
 */
#include "corvina/Source/Controllers/Focus/WsTabbedViewObject.h"

#include <QLabel>
#include <QScrollArea>

#include "corvina/Source/Controllers/Focus/WsPaneTabViewTabView.h"

std::shared_ptr<QWidget> tabContent(std::unique_ptr<QWidget> view)
{
    // The view leaves its parent at once, while its deletion waits for the event loop. This lets
    // an event handler of the view release the last pointer and still return normally.
    return {view.release(), [](QWidget* ended) {
                ended->hide();
                ended->setParent(nullptr);
                ended->deleteLater();
            }};
}

std::unique_ptr<QWidget> scrollable(std::unique_ptr<QWidget> view)
{
    // An explicit minimum replaces the one that the layout asks for. Otherwise a wide form would
    // not shrink to the width of the scroll area.
    view->setMinimumWidth(1);  // uses the available width
    auto scrolled = std::make_unique<QScrollArea>();
    scrolled->setFrameShape(QFrame::NoFrame);
    scrolled->setWidgetResizable(true);
    scrolled->setFocusPolicy(Qt::NoFocus);
    // The scroll area becomes the owner of the view, so the pointer must be released here.
    scrolled->setWidget(view.release());
    return scrolled;
}

std::shared_ptr<QWidget> scrolledTabContent(std::unique_ptr<QWidget> view)
{
    return tabContent(scrollable(std::move(view)));
}

std::shared_ptr<QWidget> messageTabContent(const QString& message)
{
    auto label = std::make_unique<QLabel>(message);
    label->setAlignment(Qt::AlignCenter);
    label->setWordWrap(true);
    label->setFocusPolicy(Qt::TabFocus);
    auto colors = label->palette();  // a disabled label would be as dim, but gets no focus
    colors.setColor(QPalette::WindowText, colors.color(QPalette::Disabled, QPalette::WindowText));
    label->setPalette(colors);
    return tabContent(std::move(label));
}

WsTabbedViewObject::WsTabbedViewObject(std::shared_ptr<QWidget> view, const QString& title)
    : m_view(std::move(view)), m_title(title), m_tabView(std::make_shared<WsPaneTabViewTabView>(*this))
{
    // The cell reads the title, image and flags through its reference to this tab. They are
    // declared before the cell and so are already set.
    m_tabView->tabDidChange();
}

WsTabbedViewObject::~WsTabbedViewObject() = default;

WsPaneTabView* WsTabbedViewObject::pane() const { return m_tabView->pane(); }
// The conversion to int loses nothing, as the cell has already rounded the width up.
int WsTabbedViewObject::width() const { return int(m_tabView->minimumWidth()); }

void WsTabbedViewObject::didChange()
{
    m_tabView->tabDidChange();
    if (auto* shown = pane())
        shown->redisplay();
}

void WsTabbedViewObject::setTitle(const QString& title)
{
    m_title = title;
    didChange();
}

void WsTabbedViewObject::setTooltip(const QString& tooltip)
{
    m_tooltip = tooltip;
    didChange();
}

void WsTabbedViewObject::setImage(const Picture& image)
{
    m_image = image;
    didChange();
}

void WsTabbedViewObject::setClosable(bool closable)
{
    m_closable = closable;
    didChange();
}

void WsTabbedViewObject::setDisabled(bool disabled)
{
    if (std::exchange(m_disabled, disabled) == disabled)
        return;
    // The flag is already set here, so the pane sees this tab as disabled when it is asked to
    // select it, and can choose another one.
    if (disabled && m_isSelected)
        select();
    didChange();
}

void WsTabbedViewObject::setHidden(bool hidden)
{
    m_hidden = hidden;
    didChange();
}

void WsTabbedViewObject::setPadding(int padding)
{
    m_padding = padding;
    didChange();
}

void WsTabbedViewObject::setIsDropTarget(bool isDropTarget)
{
    m_isDropTarget = isDropTarget;
    didChange();
}

void WsTabbedViewObject::select()
{
    if (auto* shown = pane())
        shown->selectTabPerformAction(shown->tabOf(*this), true);
}
