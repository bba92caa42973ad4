/*
 * One color dialog serves the whole program and is lent to one owner at a time, whose callback
 * receives the chosen colors. Colors set by the owner are shown without being reported back. While
 * the user picks a color from the screen, changes are held back until the click or key that ends
 * it. Event filters on the owner, the color tables and, during picking, the panel itself supply
 * what the dialog's signals do not tell.
 */
#include "platform/ui/ColorPanel.h"

#include <QColorDialog>
#include <QEvent>
#include <QPointer>
#include <QPushButton>
#include <QSignalBlocker>
#include <QTimer>
#include <utility>

#include "platform/ui/closeByKey.h"

namespace {

using Take = std::function<void(const QColor&)>;

class Panel : public QColorDialog {
public:
    explicit Panel(QWidget* window) : QColorDialog(window)
    {
        setOptions(NoButtons | ShowAlphaChannel | DontUseNativeDialog);
        closeByKey(*this);
        connect(this, &QColorDialog::currentColorChanged, this, [this] {
            if (!isPicking() && !m_isPickingCancelled)
                giveToOwner();
        });
        // Connected after the dialog's own slots, which therefore run first: when watchPicking()
        // is called, the button has already started the picking.
        for (auto* button : findChildren<QPushButton*>())
            connect(button, &QPushButton::clicked, this, &Panel::watchPicking);
        for (auto* child : findChildren<QWidget*>()) {
            // The tables are private classes of Qt, so they are recognized by their signal.
            if (child->metaObject()->indexOfSignal("selected(int,int)") >= 0)  // a table of colors
                child->installEventFilter(this);
        }
    }

    void setOwner(QWidget* owner, const QColor& color, Take take)
    {
        // Without this, showing or hiding the former owner would still reach the filter.
        if (m_owner)
            m_owner->removeEventFilter(this);
        m_owner = owner;
        // Copied, because goOn() compares the name when the owner itself may already be deleted.
        m_ownerName = owner->accessibleName();
        m_take = std::move(take);
        owner->installEventFilter(this);
        updateEnabled();
        showColor(color);
    }

    void showColor(const QColor& color)
    {
        // Blocks currentColorChanged, or else the owner would get its own color back as a choice
        // of the user.
        const QSignalBlocker blocker(this);
        m_ownersColor = color;
        if (color != currentColor())
            setCurrentColor(color);
    }

    // The mouse stays grabbed, or else the click would go to what lies below.
    void cancelPicking() { m_isPickingCancelled = isPicking(); }

    const QWidget* owner() const { return m_owner; }
    const QString& ownerName() const { return m_ownerName; }

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        switch (event->type()) {
        case QEvent::Show:
        case QEvent::Hide:
        case QEvent::EnabledChange:
            if (receiver == m_owner)
                QTimer::singleShot(0, this, &Panel::updateEnabled);  // another owner may take over first
            break;
        case QEvent::MouseButtonRelease:
        case QEvent::KeyPress:
            // Queued, so that the dialog handles the click or key first; only then can
            // takePickedColor() see whether picking has ended.
            if (isPicking())
                QMetaObject::invokeMethod(this, &Panel::takePickedColor, Qt::QueuedConnection);
            else if (event->type() == QEvent::MouseButtonRelease && isTableInUse(receiver))
                QMetaObject::invokeMethod(
                    this, [this, shown = currentColor()] { takeShownColor(shown); }, Qt::QueuedConnection);
            break;
        default: break;
        }
        return QColorDialog::eventFilter(receiver, event);
    }

private:
    // The window itself stays enabled: it also takes Escape and the shortcuts of the main window, such as Panic.
    void updateEnabled()
    {
        // Also false once the owner is deleted, since m_owner is then null.
        const bool isUsed = m_owner && m_owner->isVisible() && m_owner->isEnabled();
        for (auto* child : findChildren<QWidget*>(Qt::FindDirectChildrenOnly))
            child->setEnabled(isUsed);
    }

    bool isTableInUse(const QObject* receiver) const
    {
        // Releases on the owner pass through the same filter; the test of the parent sorts them
        // out.
        return receiver->parent() == this && static_cast<const QWidget*>(receiver)->isEnabled();
    }

    // The dialog does not report a click on the color that it already shows. But a text can have other colors, too.
    void takeShownColor(const QColor& shown)
    {
        // If the color differs by now, currentColorChanged has already reported it, and a second
        // report would be a duplicate.
        if (currentColor() == shown)
            giveToOwner();
    }

    // "Pick Screen Color" changes the current color with each movement of the mouse, until the user clicks.
    bool isPicking() const { return mouseGrabber() == this; }

    void watchPicking()
    {
        if (isPicking())
            installEventFilter(this);  // after the dialog's own filter, which would not pass on the click
    }

    void takePickedColor()
    {
        // The event did not end the picking, so the filter stays for the next one.
        if (isPicking())
            return;
        removeEventFilter(this);
        updateEnabled();  // the dialog has enabled its buttons
        // After a cancelled picking, the owner's color is shown again and nothing is reported.
        // Otherwise the owner gets the result once, and only if it differs from its color.
        if (std::exchange(m_isPickingCancelled, false))
            showColor(m_ownersColor);
        else if (m_ownersColor != currentColor())
            giveToOwner();
    }

    void giveToOwner()
    {
        // Updated before the callback, so that m_ownersColor is already right if the callback
        // leads to showColor(). Without an owner the callback is not run.
        m_ownersColor = currentColor();
        if (m_owner)
            m_take(currentColor());
    }

    QPointer<QWidget> m_owner;
    QString m_ownerName;
    Take m_take;
    QColor m_ownersColor;
    bool m_isPickingCancelled = false;
};

// Becomes null by itself when the parent window deletes the panel.
QPointer<Panel> panel;

}  // namespace

void ColorPanel::open(QWidget* owner, const QColor& color, Take take)
{
    // The panel is a child of its owner's window, so an owner in another window needs a new one.
    if (!panel || panel->parentWidget() != owner->window()) {
        delete panel;
        panel = new Panel(owner->window());
    }
    panel->setOwner(owner, color, std::move(take));
    panel->show();
    panel->raise();
}

void ColorPanel::goOn(QWidget* owner, std::function<QColor()> color, Take take)
{
    // Runs later from the event loop, when a replaced owner may have been hidden or deleted, and
    // is dropped if the new owner is deleted first. The widget takes over only if the panel is
    // open without a visible owner, in the same window, and the accessible names match. color() is
    // not called before that is certain.
    const auto goOnNow = [owner, color = std::move(color), take = std::move(take)] {
        const bool isFree = panel && panel->isVisible() && (!panel->owner() || !panel->owner()->isVisible());
        if (isFree && panel->parentWidget() == owner->window() && panel->ownerName() == owner->accessibleName())
            panel->setOwner(owner, color(), take);
    };
    QMetaObject::invokeMethod(owner, goOnNow, Qt::QueuedConnection);
}

void ColorPanel::showColor(const QWidget* owner, const QColor& color)
{
    // Calls from widgets that no longer own the panel have no effect.
    if (panel && panel->owner() == owner)
        panel->showColor(color);
}

void ColorPanel::cancelPicking()
{
    if (panel)
        panel->cancelPicking();
}

void ColorPanel::close()
{
    if (panel)
        panel->close();
}

// Holds for the panel and the widgets inside it; null gives false.
bool ColorPanel::contains(const QWidget* widget) { return panel && widget && widget->window() == panel; }
