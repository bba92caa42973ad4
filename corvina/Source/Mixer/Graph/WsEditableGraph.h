// The view in which the user edits a transform graph with the mouse and the keyboard. There is one in the graph panel:
//
//     auto& graph = WsGraphPanelController::graph();
//     graph.setDelegate(this);
//     graph.setGraphXminXmaxYminYmax(layer->keyScalingGraph(), layer->lowNote(), layer->highNote(), -127, 127);
//     graph.setXFormatter(std::make_shared<NoteFormatter>());
//
// A click adds a point; a drag moves the selection or bends a curve; a click with Alt or Shift turns a straight segment
// into a curve and back. Dragging a point across others removes them, until it is dragged back. A drag always starts
// from the graph at the time of the press, and only the release commits it. Main thread only.
//
// Points are normalised, from 0 to 1. The ranges define which integers they represent.
#pragma once

#include <QPointer>
#include <QWidget>
#include <memory>
#include <optional>

#include "corvina/Source/Mixer/Graph/GraphPlane.h"
#include "corvina/Source/Mixer/Graph/WsEditableGraphDelegate.h"
#include "platform/model/observing/Observation.h"
#include "platform/model/values/Formatter.h"
#include "platform/ui/Commands.h"

class WsDocument;
class WsGraphPanelToolTip;

class WsEditableGraph : public QWidget, public CommandValidator {
    Q_OBJECT
public:
    explicit WsEditableGraph(QWidget* parent = nullptr);
    ~WsEditableGraph() override;

    // Notified of every change; null for none.
    WsEditableGraphDelegate* delegate() const { return m_delegate; }
    void setDelegate(WsEditableGraphDelegate* delegate);
    // If the document stops being the main one, the graph is cleared and closeWanted() is emitted.
    void setDocument(WsDocument* document);

    // ---- The graph. None of these notifies the delegate ----

    TransformGraph graphPoints() const { return m_graphPoints; }
    // An empty graph shows the delegate's default graph.
    void setGraphPoints(const TransformGraph& points);
    // Starts with another graph: removes labels, formatters and background graphs. A range has at least one step.
    void setGraphXminXmaxYminYmax(const TransformGraph& points, int xmin, int xmax, int ymin, int ymax);
    void setXminXmaxYminYmax(int xmin, int xmax, int ymin, int ymax);
    int xmin() const { return m_xRange.min; }
    int xmax() const { return m_xRange.max; }
    int ymin() const { return m_yRange.min; }
    int ymax() const { return m_yRange.max; }

    bool isEditable() const { return m_editable; }
    void setEditable(bool editable);

    // ---- Labels, formatters and background ----

    // The formatter for the numbers of an axis; null for plain numbers.
    const std::shared_ptr<const Formatter>& xFormatter() const { return m_xFormatter; }
    void setXFormatter(std::shared_ptr<const Formatter> formatter);
    const std::shared_ptr<const Formatter>& yFormatter() const { return m_yFormatter; }
    void setYFormatter(std::shared_ptr<const Formatter> formatter);
    QString inputText(int value) const;
    QString outputText(int value) const;
    // The titles of the axes; "Input" and "Output" if they are empty.
    QString xAxisLabel() const { return m_xAxisLabel.isEmpty() ? tr("Input") : m_xAxisLabel; }
    void setXAxisLabel(const QString& label);
    QString yAxisLabel() const { return m_yAxisLabel.isEmpty() ? tr("Output") : m_yAxisLabel; }
    void setYAxisLabel(const QString& label);
    // Set if another view shows these texts.
    void setHideXLabels(bool hides);
    void setHideYLabels(bool hides);
    // Graphs drawn in the background, for reference.
    void setBackgroundGraphs(const QList<TransformGraph>& graphs);
    // Marks the input that is currently played; values outside the range show no mark.
    void setStatusInput(int input);

    // A small picture of any graph; an empty graph shows the line where output equals input.
    static Picture getImageForPointsWithSizeDark(const TransformGraph& points, const QSize& size, bool dark);

    // ---- The selected point ----

    // Its numbers; empty unless exactly one point is selected.
    std::optional<QPoint> selectedPointValues() const;
    // Moves the selected point. Removes another point with the same input.
    void setSelectedPointXY(int x, int y);

    void hideToolTip();
    // Restores the graph that the delegate knows, if the mouse is lost during a drag.
    void dropGesture();

    bool validate(const QString& command, QAction& item) override;

    // ---- Offered: Corvina does not call these ----

    int statusInput() const { return m_statusInput; }

public slots:
    void makeCurve(QObject* sender = nullptr);
    void straightenCurve(QObject* sender = nullptr);
    void resetGraph(QObject* sender = nullptr);
    void xInvertGraph(QObject* sender = nullptr);
    void yInvertGraph(QObject* sender = nullptr);
    // Mirrors the graph: top to bottom while Alt or Shift is held, else left to right.
    void buttonInvert(QObject* sender = nullptr);
    void toggleHoverInfo(QObject* sender = nullptr);
    void copy(QObject* sender = nullptr);
    void paste(QObject* sender = nullptr);

signals:
    void editableWasSet();
    void formattersChanged();
    void rangesChanged();
    void labelsChanged();
    // The user has double-clicked a point: let him type its numbers at this position of the screen.
    void editorWanted(QPoint place, QPoint values);
    void closeWanted();

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    bool event(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    struct Range {
        int min = 0;
        int max = 127;
        int steps() const { return max - min; }
        // Convert a coordinate to the integer that it represents, and back.
        int valueOf(double coordinate) const;
        double coordinateOf(int value) const;
    };
    // A mouse gesture, from press to release.
    struct Gesture {
        enum Target { Nothing, Knob, Segment, Curve } target = Nothing;
        TransformGraph before;  // the graph as the delegate knows it
        TransformGraph saved;   // the start of each drag, including the selection and the curve at the press
        QPointF start;
        QPointF offset;        // from the mouse to the point that it drags
        qsizetype point = -1;  // index in `saved` of the dragged point, or of the end of the segment or curve
        float curvePlace = 0;  // where on the curve the mouse holds it
        bool isDragging = false;
        bool isDoubleClick = false;
        std::optional<QRectF> selection;
    };

    // These notify the delegate, which may set another graph at once.
    void graphChanged();
    void cacheGraph();

    TransformGraph defaultGraph() const;
    void replaceGraph(const TransformGraph& points);
    void clearSelection();
    void documentClosing();

    // ---- Positions, in coordinates that grow upwards ----
    GraphPlane plane() const { return {graphRect()}; }
    QRectF graphRect() const;
    double outputAt(double x) const;  // for the input at this x
    // Computes the position of each point in the view. Drawing and mouse handling start with this.
    void layoutPoints();
    qsizetype knobAt(QPointF place) const;
    bool lineIsNearPoint(QPointF place, double x0, double x1) const;

    // ---- Editing: WsEditableGraphEditing.cpp ----
    void press(QPointF place, bool isAlternate, bool isDoubleClick);
    void selectByPress(Gesture& gesture, bool isAlternate);
    bool pressCurve(Gesture& gesture, qsizetype end);
    bool pressSegment(Gesture& gesture, qsizetype end, bool isAlternate, bool wasLineSelection);
    void drag(QPointF place);
    void selectInRect(const QRectF& rect);
    void bendCurve(QPointF place);
    void moveSelection(QPointF place);
    void clickWithoutDrag(const Gesture& gesture);
    void cancelOperation();
    void deleteSelection();
    void updateToolTip();

    // ---- Drawing: WsEditableGraphDrawing.cpp ----
    void drawRangeLabels(QPainter& painter) const;
    void drawGraph(QPainter& painter, const TransformGraph& graph, bool isBackground) const;
    void drawSegments(QPainter& painter, const TransformGraph& graph, bool isBackground) const;
    void drawKnobs(QPainter& painter) const;
    void drawGrid(QPainter& painter) const;
    void drawSelection(QPainter& painter) const;
    void drawPointLabels(QPainter& painter) const;
    void drawMouseLocation(QPainter& painter) const;
    void drawAxisLabels(QPainter& painter) const;
    void drawFrame(QPainter& painter) const;

    friend class WsEditableGraphDelegate;
    WsEditableGraphDelegate* m_delegate = nullptr;
    Observation m_documentObservation;

    TransformGraph m_graphPoints;
    std::vector<double> m_graphCache;  // the output for each input of the range
    std::vector<double> m_lineCache;   // the same at a spacing of a few pixels or less, for the mouse
    QList<TransformGraph> m_backgroundGraphs;
    Range m_xRange;
    Range m_yRange;
    std::shared_ptr<const Formatter> m_xFormatter;
    std::shared_ptr<const Formatter> m_yFormatter;
    QString m_xAxisLabel;
    QString m_yAxisLabel;
    int m_statusInput = -1;
    bool m_editable = false;
    bool m_hideXLabels = false;
    bool m_hideYLabels = false;

    std::optional<Gesture> m_gesture;
    bool m_lineSelection = false;    // a segment is selected, not two points
    std::optional<QPointF> m_mouse;  // while the mouse is in the view
    WsGraphPanelToolTip* m_toolTip;
};
