// Holds a pane of the main window. Its frame, the pane's header and the gap around it show whether the pane has the
// keyboard focus. Main thread only.
#pragma once

#include <QWidget>

class WsInspectorOwner;

class WsFocussingBox : public QWidget {
    Q_OBJECT
public:
    // Takes the pane. The controller has the inspectors for what is selected there; null for none.
    explicit WsFocussingBox(QWidget* pane, WsInspectorOwner* controller = nullptr, QWidget* parent = nullptr);

    QWidget* pane() const { return m_pane; }
    WsInspectorOwner* controller() const { return m_controller; }
    bool showsFocus() const { return m_showsFocus; }
    // For WsFocusController.
    void setShowsFocus(bool showsFocus);
    // On a full screen there is none.
    void setHasFrame(bool hasFrame);
    // Gives the keyboard to the part of the pane that had it last.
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
