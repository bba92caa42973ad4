/*
 * Lets Qt grab what it paints itself, then draws the picture of each visible WsSnapshotSource in
 * the same window over it.
 */
#include "corvina/Source/UI/Transitions/WsSnapshot.h"

#include <QPainter>
#include <QWidget>

QPixmap snapshotOf(QWidget& widget)
{
    auto pixels = widget.grab();
    if (pixels.isNull())
        return pixels;
    QPainter painter(&pixels);
    for (auto* part : QList {&widget} + widget.findChildren<QWidget*>()) {
        auto* source = dynamic_cast<WsSnapshotSource*>(part);
        if (!source || part->window() != widget.window() || !part->isVisibleTo(&widget))
            continue;
        const QRect frame(part->mapTo(&widget, QPoint()), part->size());
        auto shown = frame;
        // Cut to every parent up to the widget, so that a source partly scrolled out of view does
        // not cover its neighbours.
        for (const auto* outer = part; outer != &widget; outer = outer->parentWidget())
            shown &= QRect(outer->mapTo(&widget, QPoint()), outer->size());
        painter.setClipRect(shown);
        painter.drawImage(frame, source->snapshot());
    }
    return pixels;
}
