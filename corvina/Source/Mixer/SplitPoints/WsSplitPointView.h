// The Layer Editor: a keyboard, and above it a bar for each keyboard layer, over the keys on which it sounds. Fainter
// bars next to it show the free keys that it may take over.
//
// The user drags a bar or one of its ends; with Alt or Shift, the end of the fainter bar. On the keyboard, the ends
// nearest to the mouse light up, and a press moves them there. A gesture from press to release is one edit. Main thread
// only.
#pragma once

#include <QPointer>
#include <QTimer>
#include <QWidget>
#include <memory>
#include <optional>
#include <vector>

#include "corvina/Source/Mixer/SplitPoints/WsSplitPointController.h"

class WsSplitPointView : public QWidget {
    Q_OBJECT
public:
    explicit WsSplitPointView(std::shared_ptr<WsSplitPointController> controller);
    ~WsSplitPointView() override;

    WsSplitPointController& controller() const { return *m_controller; }
    // Adapts the height to the number of layers. Called when the view is about to be shown.
    void calculateNewFrame();

    // True while the mouse button is down in the view.
    bool isEditing() const { return m_press.has_value(); }
    // True while a bar is held whose strip was selected at the press. Announce the new selection only after
    // selectionChanged(), as that would replace this view.
    bool blockSelectionUpdate() const { return m_blockSelectionUpdate; }

signals:
    void selectionChanged();

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* window, QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void moveEvent(QMoveEvent*) override { update(); }  // names stand in the middle of what is in view
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    using Layer = WsSplitPointController::Layer;
    using ShownLayer = WsSplitPointController::ShownLayer;

    enum SplitPointEdit {
        SplitPointEditLowNote,
        SplitPointEditLowNoteSmart,
        SplitPointEditHighNote,
        SplitPointEditHighNoteSmart,
        SplitPointEditMoveLayer,
        SplitPointEditKeyboard,
        SplitPointEditNone,
    };
    // The bars of a layer; empty ones are not shown.
    struct LayerRects {
        QRectF main;
        QRectF lowSmart;
        QRectF highSmart;
        QRectF unionRect() const { return main | lowSmart | highSmart; }
    };
    // What a press in this area does.
    struct Area {
        QRectF rect;
        SplitPointEdit mode = SplitPointEditNone;
        const ShownLayer* layer = nullptr;
    };
    struct LayerEnd {
        Layer layer;
        bool isHighNote = false;
        int otherEnd = 0;  // before the edit
    };
    struct Press {
        SplitPointEdit mode = SplitPointEditNone;
        Layer layer;        // null while keys are edited
        QPointF mouse;      // the last position
        double deltaX = 0;  // the distance that has not moved the layer by a whole note yet
        int otherEnd = 0;   // of the layer whose end is dragged, before the edit
    };

    // ---- Positions ----
    QPointF keyboardOrigin() const;
    LayerRects rectsForLayer(const ShownLayer& layer) const;
    std::vector<Area> areasOfLayer(const ShownLayer& layer) const;
    std::optional<Area> areaAt(QPointF point) const;

    // ---- Editing ----
    void updateCursor(QPointF point, Qt::KeyboardModifiers modifiers);
    void trackKey(QPointF point);
    void calculateNearestEnds();
    void pressLayer(const Area& area, Qt::KeyboardModifiers modifiers);
    void transformLayer();
    void scrollWhileOutside();
    void endEditing();

    // ---- Drawing: WsSplitPointDrawing.cpp ----
    void drawKeyboard(QPainter& painter) const;
    void drawLayerArea(QPainter& painter) const;
    void drawLayer(QPainter& painter, const ShownLayer& layer) const;
    void drawEditedLayer(QPainter& painter) const;
    void drawKeyGuide(QPainter& painter, const ShownLayer& layer) const;
    void drawNearestEdges(QPainter& painter) const;

    const std::shared_ptr<WsSplitPointController> m_controller;
    std::vector<ShownLayer> m_layers;
    std::optional<Press> m_press;
    bool m_blockSelectionUpdate = false;

    int m_trackedKey = -1;  // under the mouse
    std::vector<LayerEnd> m_nearestEnds;
    QTimer m_scrollTimer;
    QPointer<QWindow> m_watchedWindow;  // gets the modifier keys while the mouse is here
};

// Adds scroll bars, for a tab of the inspector. The keyboard stays visible as long as there is room.
std::unique_ptr<QWidget> newSplitPointInspector(std::unique_ptr<WsSplitPointView> view);
