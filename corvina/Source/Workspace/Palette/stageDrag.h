// Drags onto the stage. Once the pointer is over the stage, the stage itself shows what is dragged. Main thread only.
#pragma once

#include <memory>

class QMimeData;
class QPixmap;
class QWidget;

// Starts a drag from that widget, and returns when the drag has ended. The pointer holds the middle of the picture.
void dragOntoStage(QWidget& source, std::unique_ptr<QMimeData> data, const QPixmap& picture);
// Called by the stage, to hide the picture of the current drag while the stage itself shows what is dragged.
void setDragPictureHidden(bool isHidden);
