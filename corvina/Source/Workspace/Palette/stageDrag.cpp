#include "corvina/Source/Workspace/Palette/stageDrag.h"

#include <QDrag>
#include <QGuiApplication>
#include <QMimeData>
#include <QWidget>
#include <QWindow>

void dragOntoStage(QWidget& source, std::unique_ptr<QMimeData> data, const QPixmap& picture)
{
    auto* drag = new QDrag(&source);
    drag->setMimeData(data.release());
    drag->setPixmap(picture);
    drag->setHotSpot(QRect({0, 0}, picture.deviceIndependentSize().toSize()).center());
    drag->exec(Qt::CopyAction | Qt::MoveAction, Qt::CopyAction);
    // If the user cancels, Qt hides the picture and then notifies the stage, which shows the picture again.
    setDragPictureHidden(true);
}

// Qt cannot replace the picture during a drag. A separate window would be in the way, because drops pass only through
// Qt's own drag window.
void setDragPictureHidden(bool isHidden)
{
    for (auto* window : QGuiApplication::allWindows())
        if (window->inherits("QShapedPixmapWindow") && window->isVisible() == isHidden)
            window->setVisible(!isHidden);
}
