// A still picture of a widget as it is seen now. Main thread only.
#pragma once

#include <QImage>
#include <QPixmap>

class QWidget;

// For a widget that Qt does not paint, as the stage with its own thread.
class WsSnapshotSource {
public:
    virtual ~WsSnapshotSource() = default;
    // What the whole widget shows; a null image when it shows nothing yet.
    virtual QImage snapshot() = 0;
};

// With the pictures of the WsSnapshotSources that are shown in it.
QPixmap snapshotOf(QWidget& widget);
