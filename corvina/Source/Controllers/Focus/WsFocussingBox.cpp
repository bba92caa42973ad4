/*
 * Wraps a pane in a frame that shows the focus, and finds the widget in it that should get the
 * keys. The focus state is only displayed here: setShowsFocus() passes it to the header and has
 * the gap repainted, while takeFocus() moves the real focus and leaves the state alone.
 */
#include "corvina/Source/Controllers/Focus/WsFocussingBox.h"

#include <QPainter>
#include <QVBoxLayout>

#include "corvina/Source/Controllers/Focus/WsLayoutView.h"
#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"
#include "frameworks/Tessel/theme.h"
#include "platform/model/application/UserSettings.h"

WsFocussingBox::WsFocussingBox(QWidget* pane, WsInspectorOwner* controller, QWidget* parent)
    : QWidget(parent),
      m_pane(pane),
      m_controller(controller),
      m_drawsFocusRing(!UserSettings::standard().boolForKey("HideFocusRing"))
{
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(pane);
    // Needs the layout created above, whose margins it sets.
    setHasFrame(true);
}

void WsFocussingBox::setHasFrame(bool hasFrame)
{
    m_hasFrame = hasFrame;
    const int width = hasFrame ? 1 : 0;
    layout()->setContentsMargins(width, width, width, width);
    update();
}

void WsFocussingBox::setShowsFocus(bool showsFocus)
{
    if (showsFocus == m_showsFocus)
        return;
    m_showsFocus = showsFocus;
    if (auto* header = m_pane->findChild<SegmentedProjectHeader*>())
        header->setShowsFocus(showsFocus);
    // The gap around the region is painted by the layout view, which is the region's parent.
    if (auto* region = qobject_cast<WsLayoutSubview*>(parentWidget()))
        region->parentWidget()->update();
    update();
}

void WsFocussingBox::takeFocus()
{
    // The widget may since have been hidden, for example with its tab. Visibility is tested
    // relative to the box, so this also works before the box is shown.
    auto* last = m_pane->focusWidget();
    if (last && last != m_pane && last->isVisibleTo(this) && !qobject_cast<const SegmentedProjectHeader*>(last))
        return last->setFocus();
    if (m_pane->focusProxy())
        return m_pane->setFocus();
    // Takes the first child that accepts Tab, which leaves out widgets that get the focus by
    // clicks alone.
    for (auto* part : m_pane->findChildren<QWidget*>()) {
        const bool takesKeys = (part->focusPolicy() & Qt::TabFocus) && !part->focusProxy()
            && !qobject_cast<const SegmentedProjectHeader*>(part);
        if (takesKeys && part->isEnabled() && part->isVisibleTo(this))
            return part->setFocus();
    }
    m_pane->setFocus();
}

void WsFocussingBox::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.fillRect(rect(), theme::color("paneBackgroundColor"));
    if (!m_hasFrame)
        return;
    painter.setPen(theme::color(m_showsFocus && m_drawsFocusRing ? "paneFocusColor" : "paneHeaderLineColor"));
    // The pen adds a pixel: for a width of 100, a rectangle of 99 covers columns 0 to 99.
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
}
