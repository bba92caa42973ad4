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
    // When the user gives up, Qt hides it first and tells the stage then, which shows it again.
    setDragPictureHidden(true);
}

// Qt takes no other picture while it drags. Its window is the only one that drops go through, so that one of our own
// would be in the way.
void setDragPictureHidden(bool isHidden)
{
    for (auto* window : QGuiApplication::allWindows())
        if (window->inherits("QShapedPixmapWindow") && window->isVisible() == isHidden)
            window->setVisible(!isHidden);
}
