// A widget that is filled by a window into which OpenGL draws, from whatever thread. That window takes no input:
// clicks, keys, the wheel, tool tips, drops and the focus all go to this widget as to any other. A sibling that is to
// lie over it needs Qt::WA_NativeWindow. Main thread.
#pragma once

#include <QWidget>

class QSurfaceFormat;
class QWindow;

class GLView : public QWidget {
    Q_OBJECT
public:
    explicit GLView(QWidget* parent = nullptr);
    ~GLView() override;

    // The size in the pixels that OpenGL counts, and a point of the widget in such pixels from the lower left corner.
    QSize pixelSize() const;
    QPointF pixelAt(const QPointF& point) const;

protected:
    // Makes the window, for contexts of that format. Until then the widget is an ordinary one.
    void createGLWindow(const QSurfaceFormat& format);
    // Null before.
    QWindow* glWindow() const;

    // The window can be seen, perhaps at a new size, and holds stale pixels until a frame is drawn.
    virtual void reshape() = 0;
    // The window cannot be seen, or is about to go: no context may draw into it when this returns. A subclass's
    // destructor must see to the same.
    virtual void releaseWindow() = 0;

    void resizeEvent(QResizeEvent* event) override;

private:
    class Window;
    Window* m_window = nullptr;
    QWidget* m_container = nullptr;
};
