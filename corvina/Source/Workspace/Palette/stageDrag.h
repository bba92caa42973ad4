// Drags onto the stage, which shows what is dragged itself as soon as it is over it. Main thread only.
#pragma once

#include <memory>

class QMimeData;
class QPixmap;
class QWidget;

// Drags the data from that widget, and returns when the drag has ended. The pointer holds the middle of the picture.
void dragOntoStage(QWidget& source, std::unique_ptr<QMimeData> data, const QPixmap& picture);
// For the stage: the picture of the drag under way is not needed just now.
void setDragPictureHidden(bool isHidden);
