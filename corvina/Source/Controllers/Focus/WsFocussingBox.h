// Holds a pane of the main window. Its frame, the pane's header and the gap around it show whether the pane has the
// keyboard focus. Main thread only.
#pragma once

#include <QWidget>

class WsFocussingBox : public QWidget {
    Q_OBJECT
public:
    // Takes the pane.
    explicit WsFocussingBox(QWidget* pane, QWidget* parent = nullptr);

    QWidget* pane() const { return m_pane; }
    bool showsFocus() const { return m_showsFocus; }
    // For WsFocusController.
    void setShowsFocus(bool showsFocus);
    // Gives the keyboard to the part of the pane that had it last.
    void takeFocus();

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QWidget* m_pane;
    bool m_showsFocus = false;
};
