// Contains a pane of the main window. Its frame, the pane's header and the gap around it indicate whether the pane has
// the keyboard focus. Main thread only.
#pragma once

#include <QWidget>

class WsInspectorOwner;

class WsFocussingBox : public QWidget {
    Q_OBJECT
public:
    // Takes ownership of the pane. The controller provides the inspectors for the pane's selection; null for none.
    explicit WsFocussingBox(QWidget* pane, WsInspectorOwner* controller = nullptr, QWidget* parent = nullptr);

    QWidget* pane() const { return m_pane; }
    WsInspectorOwner* controller() const { return m_controller; }
    bool showsFocus() const { return m_showsFocus; }
    // Called by WsFocusController.
    void setShowsFocus(bool showsFocus);
    // Full screen mode has no frames.
    void setHasFrame(bool hasFrame);
    // Gives the keyboard focus to the widget of the pane that had it last.
    void takeFocus();

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QWidget* m_pane;
    WsInspectorOwner* m_controller;
    const bool m_drawsFocusRing;
    bool m_showsFocus = false;
    bool m_hasFrame = false;
};
