/*
 * Keeps a single chosen item for a whole tree of menus. setSelectedItem() marks the item, then
 * climbs from its menu to the top and gives the item that opens each submenu a dash. Each radio
 * menu on the way remembers its own such item, and clearPath() follows these links to remove the
 * dashes. The two items at the beginning repeat a choice that lies in a submenu.
 */
#include "corvina/Source/UI/Menus/WsRadioMenu.h"

#include <QApplication>
#include <QIconEngine>
#include <QPainter>

#include "corvina/Source/UI/Menus/MenuItems.h"

namespace {

// A dash instead of a check mark, for items whose submenu contains the chosen item. Qt's menus have no such mark.
class MixedMark : public QIconEngine {
public:
    void paint(QPainter* painter, const QRect& rect, QIcon::Mode mode, QIcon::State) override
    {
        const auto role = mode == QIcon::Active || mode == QIcon::Selected ? QPalette::HighlightedText : QPalette::Text;
        // An icon of 16 by 16 gets a dash of 8 by 2. Smaller ones keep the height of 2.
        QRect dash(0, 0, rect.width() / 2, qMax(2, rect.height() / 8));
        dash.moveCenter(rect.center());
        painter->fillRect(dash, QApplication::palette().color(role));
    }
    QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State state) override
    {
        QPixmap pixmap(size);
        pixmap.fill(Qt::transparent);
        QPainter painter(&pixmap);
        paint(&painter, pixmap.rect(), mode, state);
        return pixmap;
    }
    QIconEngine* clone() const override { return new MixedMark(*this); }
};

// The menu that contains the item.
QMenu* menuOf(const QAction* item)
{
    for (auto* object : item->associatedObjects())
        if (auto* menu = qobject_cast<QMenu*>(object))
            return menu;
    // An item that is in no menu, such as the menuAction() of the topmost one. This is what ends
    // the climbs below.
    return nullptr;
}

}  // namespace

WsRadioMenu::WsRadioMenu(const QString& title, QWidget* parent) : QMenu(title, parent)
{
    m_indicatorItem = addAction(QString());
    m_indicatorSeparator = addSeparator();
    setMenuItemMarked(m_indicatorItem, true);
    connect(m_indicatorItem, &QAction::triggered, this, [this] {
        if (m_selectedItem)
            m_selectedItem->trigger();
    });
    updateIndicatorItem();
}

// Submenus and their items are deleted after this, so disconnect from the chosen item first.
WsRadioMenu::~WsRadioMenu()
{
    disconnect(m_itemDestroyed);
}

void WsRadioMenu::setSelectedItem(QAction* item)
{
    if (item == m_selectedItem)
        return;
    if (m_selectedItem) {
        disconnect(m_itemDestroyed);  // only this connection: the menu itself also observes its items
        setMenuItemMarked(m_selectedItem, false);
    }
    // Before the new path is marked, since both may share items.
    clearPath();
    m_selectedItem = item;
    if (item) {
        setMenuItemMarked(item, true);
        // By now the QPointer to the item is null, so updateIndicatorItem() hides the repeated
        // item.
        m_itemDestroyed = connect(item, &QObject::destroyed, this, [this] {
            clearPath();
            updateIndicatorItem();
        });
        for (auto* menu = menuOf(item); menu;) {
            auto* parentItem = menu->menuAction();
            menu = menuOf(parentItem);
            // A plain QMenu has no place to remember the item, so it is passed over and the climb
            // continues above it.
            if (auto* radioMenu = qobject_cast<WsRadioMenu*>(menu))
                radioMenu->setSelectedParentItem(parentItem);
        }
    }
    updateIndicatorItem();
}

void WsRadioMenu::clearPath()
{
    // The path can begin above this menu, so go to the topmost radio menu first, then down.
    auto* menu = this;
    while (auto* above = qobject_cast<WsRadioMenu*>(menuOf(menu->menuAction())))
        menu = above;
    while (menu) {
        // Copied before the next line clears it, as it is the only link to the next menu down.
        const QPointer<QAction> parentItem = menu->m_selectedParentItem;
        menu->setSelectedParentItem(nullptr);
        menu = parentItem ? qobject_cast<WsRadioMenu*>(parentItem->menu()) : nullptr;
    }
}

void WsRadioMenu::setSelectedParentItem(QAction* item)
{
    if (m_selectedParentItem)
        m_selectedParentItem->setIcon({});
    m_selectedParentItem = item;
    if (item) {
        item->setIcon(QIcon(new MixedMark));
        // Shows the dash even if the application hides icons in menus.
        item->setIconVisibleInMenu(true);
    }
}

void WsRadioMenu::setShowsIndicatorItem(bool shows)
{
    m_showsIndicatorItem = shows;
    updateIndicatorItem();
}

void WsRadioMenu::updateIndicatorItem()
{
    const bool isShown = m_showsIndicatorItem && m_selectedItem && !actions().contains(m_selectedItem);
    if (isShown) {
        m_indicatorItem->setText(m_selectedItem->text());
        m_indicatorItem->setData(m_selectedItem->data());
    }
    m_indicatorItem->setVisible(isShown);
    m_indicatorSeparator->setVisible(isShown);
}
