// The narrow bar beside the stage in layout mode, whose buttons align, distribute and group the selected controls. It
// shows and hides itself with the mode. Main thread only.
#pragma once

#include <QWidget>

class QAbstractButton;
class WsStandardWorkspaceController;

class WsLayoutToolbarView : public QWidget {
    Q_OBJECT
public:
    explicit WsLayoutToolbarView(WsStandardWorkspaceController& controller, QWidget* parent = nullptr);

    // True if the bar is on the right of the stage: the user's setting "SwapLayoutToolbar".
    bool swapped() const { return m_swapped; }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void drawSeparatorAfterButton(QPainter& painter, const QWidget& button) const;

    const bool m_swapped;
    QList<QAbstractButton*> m_lastButtonsOfGroups;
};
