/*
 * Draws one palette entry as a cell and tells clicks, double clicks and drags apart.
 * startTracking() resets the state of the gesture, continueTracking() turns it into a drag once
 * the mouse has moved far enough, and stopTracking() selects or adds the control only if no drag
 * took place. Adding is left to the controller through objectWanted(); a drag carries the same
 * creation map as a property list.
 */
#include "corvina/Source/Workspace/Palette/WsPluginPrototype.h"

#include <QApplication>
#include <QMimeData>
#include <QPainter>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/UI/Drawing/WsThemeColor.h"
#include "corvina/Source/Workspace/Palette/StagePasteboard.h"
#include "corvina/Source/Workspace/Palette/WsPaletteCollectionView.h"
#include "corvina/Source/Workspace/Palette/WsPaletteCollectionViewItem.h"
#include "corvina/Source/Workspace/Palette/stageDrag.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/observing/NotificationCenter.h"

WsPluginPrototype::WsPluginPrototype(std::shared_ptr<WsPaletteCollectionViewItem> item) : m_item(std::move(item))
{
    accessibleName = m_item->displayName();
    toolTip = m_item->toolTip();
}

WsPaletteCollectionView& WsPluginPrototype::collectionView() const
{
    // The cast requires that these cells are placed only in a WsPaletteCollectionView, and are in
    // it when this is called.
    return static_cast<WsPaletteCollectionView&>(*view());
}

bool WsPluginPrototype::isSelected() const { return collectionView().selectedItem() == m_item; }

// ---- Appearance ----

QRectF WsPluginPrototype::iconFrame() const
{
    // A cell 92 wide gets an icon of 72, one of the minimum width 56 gets 48. The centre lies 40
    // below the top, so the large icon ends at 76, where labelFrame() begins.
    const double side = std::min(72.0, frame().width() - 8);
    QRectF icon(0, 0, side, side);
    icon.moveCenter({frame().center().x(), frame().top() + 40});
    return icon;
}

QRectF WsPluginPrototype::labelFrame() const { return frame().adjusted(1, 76, -1, -2); }

void WsPluginPrototype::draw(QPainter& painter)
{
    if (isSelected())
        painter.fillRect(frame(), WsThemeColor::solidSelectionColor());
    const auto& icon = m_item->icon();
    QRectF target({0, 0}, QSizeF(icon.size()).scaled(iconFrame().size(), Qt::KeepAspectRatio));
    target.moveCenter(iconFrame().center());
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(target, icon);
    painter.setFont(theme::font(10));
    painter.setPen(theme::color("paneHeaderTextColor"));
    painter.drawText(labelFrame(), Qt::AlignHCenter | Qt::AlignTop | Qt::TextWordWrap, m_item->displayName());
    painter.setPen(WsThemeColor::paletteGridColor());
    // Shifted by half a unit without a change of size, so that the borders of adjoining cells fall
    // on the same line.
    painter.drawRect(frame().adjusted(-0.5, -0.5, -0.5, -0.5));
}

// ---- The mouse ----

bool WsPluginPrototype::startTracking(QPointF point, Click click)
{
    NotificationCenter::defaultCenter().post(
        WsStandardWorkspace::deselectAllNotification, &collectionView().document());
    // stopTracking() receives no position, so the last one is remembered.
    m_mouseDownPoint = m_lastPoint = point;
    m_isDoubleClick = click == Click::Double;
    m_hasDragged = false;
    return true;
}

void WsPluginPrototype::continueTracking(QPointF point)
{
    m_lastPoint = point;
    // The point of the press counts, not the present one: a drag cannot begin in the margins. The
    // flag is set before startDrag() and only once the other conditions hold, so each gesture
    // starts at most one drag.
    const bool holdsPicture = iconFrame().contains(m_mouseDownPoint) || labelFrame().contains(m_mouseDownPoint);
    const auto way = (point - m_mouseDownPoint).manhattanLength();
    if (holdsPicture && way >= QApplication::startDragDistance() && !std::exchange(m_hasDragged, true))
        startDrag();
}

void WsPluginPrototype::stopTracking(bool mouseIsUp)
{
    // After a drag, startDrag() has already decided about the selection.
    if (!mouseIsUp || m_hasDragged)
        return;
    if (frame().contains(m_lastPoint))
        collectionView().selectItem(m_item);
    if (m_isDoubleClick)
        emit collectionView().objectWanted(m_item->creation(), true);
}

void WsPluginPrototype::click(Click) { emit collectionView().objectWanted(m_item->creation(), false); }

void WsPluginPrototype::startDrag()
{
    // Events are handled during the drag, and the palette can replace its cells or close. This
    // reference keeps the cell alive, and the QPointers show afterwards whether view and document
    // still exist.
    const auto self = shared_from_this();
    const QPointer<WsPaletteCollectionView> view = &collectionView();
    const QPointer<WsDocument> document = &view->document();
    auto data = std::make_unique<QMimeData>();
    data->setData(pasteboardType::plugin, writePropertyList(m_item->creation(), PropertyListFormat::Binary));
    data->setData(pasteboardType::pluginSource, "WsPluginPrototype");
    // At a ratio of 2, a frame of 72 gives 144 pixels, which setDevicePixelRatio() shows at a size
    // of 72 again.
    const auto ratio = view->devicePixelRatio();
    // A pixmap has no palette, with which Qt would not scale smoothly.
    auto picture = QPixmap::fromImage(m_item->icon())
                       .scaled((iconFrame().size() * ratio).toSize(), Qt::KeepAspectRatio, Qt::SmoothTransformation);
    picture.setDevicePixelRatio(ratio);

    auto& center = NotificationCenter::defaultCenter();
    center.post(dragFromPaletteNotification, document.data(), {.showDragOutlines = true});
    dragOntoStage(*view, std::move(data), picture);
    // Ends the outlines however the drag went, unless the document is gone.
    if (document)
        center.post(dragFromPaletteNotification, document.data(), {.showDragOutlines = false});
    // A drag released over the palette counts as choosing the entry.
    if (view && view->rect().contains(view->mapFromGlobal(QCursor::pos())))
        view->selectItem(m_item);
}
