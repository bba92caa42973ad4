// A still picture of a widget as it is seen now. Main thread only.
#pragma once

#include <QImage>
#include <QPixmap>

class QWidget;

// Implemented by widgets that Qt does not paint, such as the stage with its own draw thread.
class WsSnapshotSource {
public:
    virtual ~WsSnapshotSource() = default;
    // The picture of the whole widget; a null image if it shows nothing yet.
    virtual QImage snapshot() = 0;
};

// Includes the pictures of all WsSnapshotSources in the widget.
QPixmap snapshotOf(QWidget& widget);
