/*
 * Shows a thumbnail of a picture and reports what the user drops on it or deletes. Neither action
 * changes the view itself: it emits taken(), and the picture shown changes only through
 * showImageData(). That function decodes on a worker thread and takes the result back on the main
 * thread, if the view still exists and still shows the same data.
 */
#include "corvina/Source/Workspace/Controls/Decoration/WsImageView.h"

#include <QDragEnterEvent>
#include <QMimeData>
#include <QPainter>
#include <QPointer>
#include <QThreadPool>
#include <QTimer>
#include <algorithm>

#include "corvina/Source/Workspace/Controls/Decoration/PictureFiles.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/DecodePicture.h"
#include "platform/base/MainThread.h"

namespace {

// Empty unless it is one picture that may be copied.
QString droppedPicturePath(const QDropEvent& event)
{
    const auto urls = event.mimeData()->urls();
    const auto path = urls.size() == 1 ? urls.front().toLocalFile() : QString();
    // Without exactly one local file the path is empty; it then has no suffix and fails the type
    // check.
    return event.possibleActions() & Qt::CopyAction && PictureFiles::hasAllowedType(path) ? path : QString();
}

bool acceptPicture(QDropEvent& event)
{
    // Always a copy, even if the source proposes a move, after which it might delete the user's
    // file.
    event.setDropAction(Qt::CopyAction);
    event.setAccepted(!droppedPicturePath(event).isEmpty());
    return event.isAccepted();
}

bool removesPicture(const QKeyEvent& event)
{
    return event.key() == Qt::Key_Delete || event.key() == Qt::Key_Backspace;
}

}  // namespace

WsImageView::WsImageView(QWidget* parent) : QFrame(parent)
{
    setFrameStyle(StyledPanel | Sunken);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setFocusPolicy(Qt::StrongFocus);
    setAcceptDrops(true);
    setAccessibleName(tr("Image"));
    setToolTip(tr("Drag an image file here."));
}

void WsImageView::showImageData(const QByteArray& data)
{
    // Compares addresses, not bytes, which is quick even for large pictures. Equal bytes in
    // another buffer are decoded again.
    if (data.isSharedWith(m_data))
        return;
    m_data = data;
    m_thumbnail = {};
    update();
    if (data.isEmpty())
        return;
    // The thumbnail is made for device pixels: at a ratio of 2, 120 x 90 becomes 240 x 180, and
    // 240 is the limit passed on.
    picturePool().start([view = QPointer(this), data, size = sizeHint() * devicePixelRatioF()] {
        const auto image = decodePicture(data, std::max(size.width(), size.height()));
        callOnMainThread([view, data, image] {
            // The view may be gone by now, or show another picture, whose thumbnail a late result
            // must not replace.
            if (view && view->m_data.isSharedWith(data)) {
                view->m_thumbnail = image;
                view->update();
            }
        });
    });
}

void WsImageView::setHighlighted(bool isHighlighted)
{
    m_isHighlighted = isHighlighted;
    update();
}

void WsImageView::dragEnterEvent(QDragEnterEvent* event) { setHighlighted(acceptPicture(*event)); }

void WsImageView::dragMoveEvent(QDragMoveEvent* event) { acceptPicture(*event); }

void WsImageView::dropEvent(QDropEvent* event)
{
    setHighlighted(false);
    if (!acceptPicture(*event))
        return;
    // Afterwards, so that an alert does not keep the file manager waiting.
    QTimer::singleShot(0, this, [view = QPointer(this), path = droppedPicturePath(*event)] {
        // `view` is tested after read(), because the alert in there runs an event loop in which
        // the inspector can close.
        if (const auto data = PictureFiles::read(path); data && view)
            emit view->taken(*data);
    });
}

bool WsImageView::event(QEvent* event)
{
    if (event->type() != QEvent::ShortcutOverride || !removesPicture(*static_cast<QKeyEvent*>(event)))
        return QFrame::event(event);
    // Accepting the override makes Qt send the key to keyPressEvent() instead of triggering a
    // shortcut such as a Delete command in a menu.
    event->accept();
    return true;
}

void WsImageView::keyPressEvent(QKeyEvent* event)
{
    if (removesPicture(*event))
        emit taken({});
    else
        QFrame::keyPressEvent(event);
}

void WsImageView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.fillRect(rect(), m_isHighlighted || hasFocus() ? palette().highlight() : palette().base());
    // The margin of 3 pixels keeps the highlight colour and so forms a ring around the well.
    const QRectF well = QRectF(rect()).adjusted(3, 3, -3, -3);
    painter.fillRect(well, palette().base());
    // Keeps the proportions: in a view of 120 x 90 the well is 114 x 84, and a thumbnail of 240 x
    // 120 is drawn at 114 x 57.
    QRectF place({}, QSizeF(m_thumbnail.size()).scaled(well.size(), Qt::KeepAspectRatio));
    place.moveCenter(well.center());
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    painter.drawImage(place, m_thumbnail);
    drawFrame(&painter);
}
