// A window that floats above its parent and draws its own frame from pictures, which its delegate names. What it shows
// goes into contentView(). Keys that it does not use go on to its parent. Main thread only.
#pragma once

#include <QWidget>

class JxTexturedFrameView;
class JxTexturedWindow;

enum class JxWindowButton { Close, Miniaturize, Zoom };
// Does to the window what a click on that button stands for.
void performWindowButton(JxWindowButton type, QWidget& window);
// The small round button of a floating window's title bar.
QWidget* makeStandardWindowButton(JxWindowButton type);

struct JxTitleAttributes {
    QFont font;
    QColor color;
};

class JxTexturedWindowDelegate {
public:
    virtual ~JxTexturedWindowDelegate() = default;

    // One for each of JxTexturedFrameView's slots; an empty name leaves the slot empty.
    virtual QStringList texturedWindowGetImageNamesSet() const = 0;
    virtual JxTexturedFrameView* texturedWindowMakeFrameView(JxTexturedWindow& window) const;
    virtual QWidget* texturedWindowStandardButtonForType(JxWindowButton type) const;
    virtual void texturedWindowSetTitleFontAttributes(JxTitleAttributes& /*title*/, JxTitleAttributes& /*shadow*/) const
    {
    }
    // The size that the window takes while the user drags its corner to that one.
    virtual QSize windowWillResizeToSize(QSize size) { return size; }
};

class JxTexturedWindow : public QWidget {
    Q_OBJECT
public:
    JxTexturedWindow();

    // Makes the frame. Called once, before the window is shown; the delegate outlives the window's last event.
    void setDelegate(JxTexturedWindowDelegate& delegate);
    JxTexturedWindowDelegate& delegate() const { return *m_delegate; }

    // Covers the whole window, as the frame does, so that both have the window's coordinates.
    QWidget* contentView() const;

    enum Style { Closable = 2, Resizable = 8 };
    int jxStyleMask() const { return m_styleMask; }
    void setJxStyleMask(int mask);

    // Whether a click gives the window the keyboard.
    void setCanBecomeKeyWindow(bool canBecomeKey) { setWindowFlag(Qt::WindowDoesNotAcceptFocus, !canBecomeKey); }
    // One that can is a window of its own for the desktop, one that cannot belongs to its parent. Only while hidden.
    bool canBecomeMainWindow() const { return windowType() == Qt::Window; }
    void setCanBecomeMainWindow(bool canBecomeMain);

    void resizeForUser(QSize size);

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
