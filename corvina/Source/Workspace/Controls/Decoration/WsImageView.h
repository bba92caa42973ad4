// The well of an inspector that shows a picture. One image file can be dropped on it, and Delete empties it. Main
// thread only.
#pragma once

#include <QFrame>
#include <QImage>

class WsImageView : public QFrame {
    Q_OBJECT
public:
    explicit WsImageView(QWidget* parent = nullptr);

    // The bytes of an image file; empty for none.
    void showImageData(const QByteArray& data);
    QSize sizeHint() const override { return {120, 90}; }

signals:
    // Empty when the user has removed the picture. A file that is no picture is refused with an alert.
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
