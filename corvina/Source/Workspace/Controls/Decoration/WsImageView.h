// The image well of an inspector. One image file can be dropped on it, and the Delete key removes the picture. Main
// thread only.
#pragma once

#include <QFrame>
#include <QImage>

class WsImageView : public QFrame {
    Q_OBJECT
public:
    explicit WsImageView(QWidget* parent = nullptr);

    // The bytes of an image file; empty to show no picture.
    void showImageData(const QByteArray& data);
    QSize sizeHint() const override { return {120, 90}; }

signals:
    // Emitted when the user has chosen a picture, or has removed it: then the data is empty. A file that is not a
    // picture is refused with an alert.
    void taken(const QByteArray& data);

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent*) override { setHighlighted(false); }
    void dropEvent(QDropEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void setHighlighted(bool isHighlighted);

    QByteArray m_data;
    QImage m_thumbnail;
    bool m_isHighlighted = false;
};
