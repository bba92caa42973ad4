// The view in which the stage is played and its layout edited. It turns what the user does with mouse and keys into the
// stage's events and commands; its base shows the picture. Main thread only.
//
// The Command, Option and Control keys of the stage are Ctrl, Alt and Meta.
#pragma once

#include <QTimer>
#include <functional>
#include <map>
#include <optional>

#include "corvina/Source/Workspace/Standard/Window/WsTrackingRects.h"
#include "corvina/Source/Workspace/Standard/Workspace/Drawing/WsStageView.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "platform/model/observing/Observation.h"
#include "platform/ui/Commands.h"

class WsStandardWorkspaceController;

class WsPerformanceView : public WsStageView, public CommandValidator {
    Q_OBJECT
public:
    explicit WsPerformanceView(WsStandardWorkspaceController& controller, QWidget* parent = nullptr);

    WsStandardWorkspaceController& standardWorkspaceController() const { return m_controller; }

    // Replaces all tracking rectangles, and updates the pointer at once.
    void setTrackingRects(const WsTrackingRects& rects);

    // The visible part of the stage, without editing aids.
    QImage snapshot() override;

    bool validate(const QString& command, QAction& item) override;

    // Adds what a palette's creation dictionary describes in the middle of the view, as a step of undo.
    void createObject(const QVariantMap& creationDictionary);

    // Ends a drag in layout mode as though the button had been released. Call this before whatever else edits the
    // layout, so that each has its own step of undo.
    void finishLayoutDrag();

public slots:
    // In layout mode. The first paste after a cut restores the same controls; further pastes create copies.
    void cut(QObject* sender = nullptr);
    void copy(QObject* sender = nullptr);
    void paste(QObject* sender = nullptr);
    // After a drag that has copied controls, the next copy gets the same offset again.
    void duplicate(QObject* sender = nullptr);
    void selectAll(QObject* sender = nullptr);
    // In edit mode the selected controls stay, and the current node loses their mappings.
    void delete_(QObject* sender = nullptr);

signals:
    // Emitted ten times a second while the mouse is held outside the view: see WsZoom::scrollBy().
    void wantsScrolling(double stepsX, double stepsY);

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* window, QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    // In full screen the wheel turns the control under the pointer; otherwise it scrolls the WsInsertView.
    void wheelEvent(QWheelEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void keyReleaseEvent(QKeyEvent* event) override;
    bool focusNextPrevChild(bool next) override;

private:
    using Event = std::shared_ptr<WsMouseEvent>;

    // A press of the left button, up to its release.
    struct Press {
        Qt::KeyboardModifiers modifierFlags {};  // of the press, or of its first movement
        QPointF position {};                     // of the last event, in the widget
        WsEvent::Target playedControl {};        // receives the rest of the press, whatever happens meanwhile
        bool sendCurrentMouseSequence = false;   // the stage has taken the press
        bool startedEvent = false;               // the mouse has moved
        bool wasSelected = false;                // in Layout: the control that was pressed
    };

    WsStandardWorkspace* workspace() const;
    bool isInLayoutState() const;
    bool isPerforming() const;
    Event mouseEvent(const WsInputEvent& input, const QPointF& position) const;
    bool invokeMouseEvent(const Event& event);
    void pressWithModifierInLayout(const Event& event);
    void pressWithoutModifier(const Event& event);
    void beginMouseDrag(const Event& event);
    void startCopy(const Event& event);
    void continuePress(const Event& event);
    void selectClicked();
    void endPress(const WsInputEvent& input);
    void dragScroll();
    void updateCursor(const QPointF& position);
    void showToolTip(const QHelpEvent& help);
    void flagsChanged(const QKeyEvent& event);
    void dragFromPalette(bool isDragging);
    void tellDamageOfDraggedItem();
    // Empty, after telling the user, if that fails.
    QByteArray copySelection();
    void pasteWith(const std::function<bool(const QByteArray& data, QString& error)>& paste);
    bool pasteAwayFromEdge(const QByteArray& data);

    bool playsWithFingers(const QTouchEvent& begin) const;
    void touchEvent(const QTouchEvent& touch);
    void putFinger(const QEventPoint& point, Qt::KeyboardModifiers modifiers);
    void moveFinger(int id, WsEventType type, const QPointF& position);
    void liftFingers();

    WsStandardWorkspaceController& m_controller;
    std::optional<Press> m_press;
    // While the concert is performed, each finger on the screen holds a control of its own, or a key of a keyboard.
    struct Finger {
        WsEvent::Target control;
        QPointF position;  // in the widget
    };
    std::map<int, Finger> m_fingers;
    // A drag that was started by the last press, and that copies controls.
    struct CopyDrag {
        QPointF startedCopyPoint;   // where the pressed control is, in blocks
        QPointF startedCopyOffset;  // from there to its copy
    };
    std::optional<CopyDrag> m_startedCopy;
    QByteArray m_cut;  // the controls that were cut, until they are pasted
    bool m_dragFromPalette = false;
    Observation m_paletteObservation;
    bool m_pressesCloseBox = false;
    quint64 m_lastPress = 0;  // in milliseconds, as events count them
    QTimer m_dragScrollTimer;
    WsTrackingRects m_trackingRects;
};
