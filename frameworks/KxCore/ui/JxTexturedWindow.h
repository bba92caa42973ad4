// A window that floats above its parent and draws its own frame with pictures from its delegate. Add its content to
// contentView(). Unhandled keys are passed to its parent. Main thread only.
#pragma once

#include <QWidget>

class JxTexturedFrameView;
class JxTexturedWindow;

enum class JxWindowButton { Close, Miniaturize, Zoom };
// Performs a title bar button's action on the window.
void performWindowButton(JxWindowButton type, QWidget& window);
// Creates a small round title bar button for floating windows.
QWidget* makeStandardWindowButton(JxWindowButton type);

struct JxTitleAttributes {
    QFont font;
    QColor color;
};

class JxTexturedWindowDelegate {
public:
    virtual ~JxTexturedWindowDelegate() = default;

    // One name for each slot of JxTexturedFrameView; an empty name means no picture.
    virtual QStringList texturedWindowGetImageNamesSet() const = 0;
    virtual JxTexturedFrameView* texturedWindowMakeFrameView(JxTexturedWindow& window) const;
    virtual QWidget* texturedWindowStandardButtonForType(JxWindowButton type) const;
    virtual void texturedWindowSetTitleFontAttributes(JxTitleAttributes& /*title*/, JxTitleAttributes& /*shadow*/) const
    {
    }
    // Constrains the size while the user resizes the window.
    virtual QSize windowWillResizeToSize(QSize size) { return size; }
};

class JxTexturedWindow : public QWidget {
    Q_OBJECT
public:
    JxTexturedWindow();

    // Creates the frame. Call it once, before the window is shown. The delegate must outlive the window's last event.
    void setDelegate(JxTexturedWindowDelegate& delegate);
    JxTexturedWindowDelegate& delegate() const { return *m_delegate; }

    // Covers the whole window, like the frame, so that both use the window's coordinates.
    QWidget* contentView() const;

    enum Style { Closable = 2, Resizable = 8 };
    int jxStyleMask() const { return m_styleMask; }
    void setJxStyleMask(int mask);

    // Whether a click gives the window the keyboard focus.
    void setCanBecomeKeyWindow(bool canBecomeKey) { setWindowFlag(Qt::WindowDoesNotAcceptFocus, !canBecomeKey); }
    // True: the desktop treats it as an independent window; false: as a tool window of its parent. Only change it while
    // the window is hidden.
    void setCanBecomeMainWindow(bool canBecomeMain);

    void resizeForUser(QSize size);

    // ---- Offered: Corvina does not call these ----

    bool canBecomeMainWindow() const { return windowType() == Qt::Window; }

signals:
    void resized();

protected:
    bool event(QEvent* event) override;

private:
    void fitFrame();
    bool passToParent(QEvent* event);

    JxTexturedWindowDelegate* m_delegate = nullptr;
    JxTexturedFrameView* m_frameView = nullptr;
    QWidget* m_closeButton = nullptr;
    int m_styleMask = Closable;
};
