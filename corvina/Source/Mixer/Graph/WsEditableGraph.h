// The view in which the user edits a transform graph with the mouse and the keyboard. There is one in the graph panel:
//
//     auto& graph = WsGraphPanelController::graph();
//     graph.setDelegate(this);
//     graph.setGraphXminXmaxYminYmax(layer->keyScalingGraph(), layer->lowNote(), layer->highNote(), -127, 127);
//     graph.setXFormatter(std::make_shared<NoteFormatter>());
//
// A click adds a point, a drag moves what is selected or bends a curve; with Alt or Shift a click turns a straight
// segment into a curve and back. A drag over other points sweeps them away, until it returns. Every drag begins from
// the graph as it was at the press, and only the release commits it. Main thread only.
//
// Points are normalised, from 0 to 1. The ranges tell which whole numbers these stand for.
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

    // Gets every change; null for none.
    WsEditableGraphDelegate* delegate() const { return m_delegate; }
    void setDelegate(WsEditableGraphDelegate* delegate);
    // Once the document stops being the main one, the graph is cleared and closeWanted() sent.
    void setDocument(WsDocument* document);

    // ---- The graph. None of these tells the delegate of a change. ----

    TransformGraph graphPoints() const { return m_graphPoints; }
    // Without points, the delegate's default graph.
    void setGraphPoints(const TransformGraph& points);
    // Begins anew with another graph: without labels, formatters and background graphs. A range has at least one step.
    void setGraphXminXmaxYminYmax(const TransformGraph& points, int xmin, int xmax, int ymin, int ymax);
    void setXminXmaxYminYmax(int xmin, int xmax, int ymin, int ymax);
    int xmin() const { return m_xRange.min; }
    int xmax() const { return m_xRange.max; }
    int ymin() const { return m_yRange.min; }
    int ymax() const { return m_yRange.max; }

    bool isEditable() const { return m_editable; }
    void setEditable(bool editable);

    // ---- What is shown with it ----

    // How the numbers of an axis read; null for plain numbers.
    const std::shared_ptr<const Formatter>& xFormatter() const { return m_xFormatter; }
    void setXFormatter(std::shared_ptr<const Formatter> formatter);
    const std::shared_ptr<const Formatter>& yFormatter() const { return m_yFormatter; }
    void setYFormatter(std::shared_ptr<const Formatter> formatter);
    QString inputText(int value) const;
    QString outputText(int value) const;
    // What the axes stand for; "Input" and "Output" when they are empty.
    QString xAxisLabel() const { return m_xAxisLabel.isEmpty() ? tr("Input") : m_xAxisLabel; }
    void setXAxisLabel(const QString& label);
    QString yAxisLabel() const { return m_yAxisLabel.isEmpty() ? tr("Output") : m_yAxisLabel; }
    void setYAxisLabel(const QString& label);
    // Whether the view leaves these texts to others.
    void setHideXLabels(bool hides);
    void setHideYLabels(bool hides);
    // Graphs drawn behind, for reference.
    void setBackgroundGraphs(const QList<TransformGraph>& graphs);
    // Marks the input that is played just now; one outside the range marks none.
    int statusInput() const { return m_statusInput; }
    void setStatusInput(int input);

    // A small picture of any graph; without points, of the line where output equals input.
    static Picture getImageForPointsWithSizeDark(const TransformGraph& points, const QSize& size, bool dark);

    // ---- The selected point ----

    // Its numbers; none unless exactly one point is selected.
    std::optional<QPoint> selectedPointValues() const;
    // Moves it there. A point that stands at the same input goes.
    void setSelectedPointXY(int x, int y);

    void hideToolTip();

    bool validate(const QString& command, QAction& item) override;

public slots:
    void makeCurve(QObject* sender = nullptr);
    void straightenCurve(QObject* sender = nullptr);
    void resetGraph(QObject* sender = nullptr);
    void xInvertGraph(QObject* sender = nullptr);
    void yInvertGraph(QObject* sender = nullptr);
    // Top to bottom while Alt or Shift is held, else left to right.
    void buttonInvert(QObject* sender = nullptr);
    void toggleHoverInfo(QObject* sender = nullptr);
    void copy(QObject* sender = nullptr);
    void paste(QObject* sender = nullptr);

signals:
    void editableWasSet();
    void formattersChanged();
    void rangesChanged();
    void labelsChanged();
    // A double click on a point: its numbers are to be typed in at that place of the screen.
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
        // The whole number that a coordinate stands for, and back.
        int valueOf(double coordinate) const;
        double coordinateOf(int value) const;
    };
    // The mouse from the press to the release.
    struct Gesture {
        enum Target { Nothing, Knob, Segment, Curve } target = Nothing;
        TransformGraph before;  // the graph that the delegate knows
        TransformGraph saved;   // what each drag begins from: with the selection and the curve of the press
        QPointF start;
        QPointF offset;        // from the mouse to the point that it holds
        qsizetype point = -1;  // in `saved`: the one held, or the end of the segment or curve
        float curvePlace = 0;  // where the curve is held
        bool isDragging = false;
        bool isDoubleClick = false;
        std::optional<QRectF> selection;
    };

    // Each of these tells the delegate, which may put another graph into the view at once.
    void graphChanged();
    void cacheGraph();

    TransformGraph defaultGraph() const;
    // Puts back what the delegate knows, when the mouse is taken away in the midst of a drag.
    void dropGesture();
    void replaceGraph(const TransformGraph& points);
    void clearSelection();
    void documentClosing();

    // ---- Places, in coordinates that grow upwards ----
    GraphPlane plane() const { return {graphRect()}; }
    QRectF graphRect() const;
    double outputAt(double x) const;  // for the input that the range has there
    // Gives every point its place in the view. Drawing and the mouse begin with it.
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
    std::vector<double> m_lineCache;   // the same every few pixels at least, for the mouse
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
    std::optional<QPointF> m_mouse;  // while it is in the view
    WsGraphPanelToolTip* m_toolTip;
};
