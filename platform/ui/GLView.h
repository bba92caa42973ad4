// A widget that contains a native window for OpenGL, into which any thread can draw. That window ignores input: clicks,
// keys, the wheel, tool tips, drops and the focus go to this widget. Sibling widgets that overlap it need
// Qt::WA_NativeWindow. Main thread only.
#pragma once

#include <QWidget>

class QSurfaceFormat;
class QWindow;

class GLView : public QWidget {
    Q_OBJECT
public:
    explicit GLView(QWidget* parent = nullptr);
    ~GLView() override;

    // The size in physical pixels, and the conversion of a widget point to OpenGL coordinates (physical pixels from the
    // lower left corner).
    QSize pixelSize() const;
    QPointF pixelAt(const QPointF& point) const;

protected:
    // Creates the OpenGL window, for contexts of that format.
    void createGLWindow(const QSurfaceFormat& format);
    // Null before createGLWindow().
    QWindow* glWindow() const;

    // Called when the window has become visible or was resized. Its content is undefined until a frame is drawn.
    virtual void reshape() = 0;
    // Called when the window is hidden or about to be destroyed: when this returns, no context may draw into it.
    // Destructors of subclasses must ensure the same.
    virtual void releaseWindow() = 0;

    void resizeEvent(QResizeEvent* event) override;

private:
    class Window;
    Window* m_window = nullptr;
    QWidget* m_container = nullptr;
};
