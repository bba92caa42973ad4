// A transform graph maps an input to an output, both from 0 to 1. It serves the velocity response and key scaling of
// keyboard layers, the MIDI transform of channels, and the scaling of parameter mappings.
//
// A graph is a list of points in the order of their x, with a straight line or a curve from each point to the next.
// The curve is flat before its first and after its last point. A graph of one point goes on as a line to (1, 1). An
// empty graph means "no transform".
//
// A graph is a value that may be read on any thread while its owner edits a copy of it.
#pragma once

#include <QByteArray>
#include <QList>
#include <QVariant>
#include <cstdint>
#include <vector>

#include "corvina/Source/Mixer/Models/WsGraphPoint.h"

using TransformGraph = QList<WsGraphPoint>;

// The line from (0, 0) to (1, 1): output equals input.
TransformGraph defaultTransformGraph();

bool graphContainsCurve(const TransformGraph& graph);

// The outputs for `inputCount` inputs spread evenly from 0 to 1; no values for a graph without points. Between two
// points of a straight segment the output is one of `outputCount` evenly spread levels. The outputs of curves, and the
// first one at or past each point, are exact.
std::vector<double> convertGraph(const TransformGraph& graph, uint32_t inputCount, uint32_t outputCount);
// The same with as many levels as inputs.
std::vector<double> convertGraph(const TransformGraph& graph, uint32_t count);

// The input that gives the output `value`. Curves count as straight lines, and the last segment goes on past its ends.
// Where several inputs give the value, the one nearest to the value itself is the answer.
float inverseValueForValue(float value, const TransformGraph& graph);

// The graph mirrored left to right, and top to bottom.
TransformGraph xInvert(const TransformGraph& graph);
TransformGraph yInvert(const TransformGraph& graph);

// A place on the curve from one point to the next.
struct CurvePlace {
    float t = 0;    // 0 at its start, 1 at its end
    double y = 0;
};
// Where the curve that ends at `p1` passes `x`. An x outside the curve is logged and gives 0.
CurvePlace curveIntersectionWithX(double x, const WsGraphPoint& p0, const WsGraphPoint& p1);
// The same for the segment of the graph that ends at a point equal to `point`; -1 when there is none.
double curveIntersectionWithXForPoint(double x, const WsGraphPoint& point, const TransformGraph& graph);
// Bends the curve that ends at `p1` so that it passes (x, y) at the place t where the user grabbed it.
void moveControlPointBetweenP0P1(const WsGraphPoint& p0, WsGraphPoint& p1, double x, double y, float t);

// The editor divides the input into `xmax` steps; points in the same step count as being at the same place.
// Brings the control points back to where every curve stays inside the graph.
void correctCurves(TransformGraph& graph, int xmax);
// The index of the first point in the step of x, or -1.
qsizetype pointAtX(double x, const TransformGraph& graph, int xmax);
// The points in the steps from x0 to x1, with these two steps or without them.
TransformGraph pointsInclusiveBetweenX0AndX1(double x0, double x1, const TransformGraph& graph, int xmax);
TransformGraph pointsExclusiveBetweenX0AndX1(double x0, double x1, const TransformGraph& graph, int xmax);

// How a graph stands in an archive as the value of a key, and back. Members that are no points are left out.
QVariantList graphToList(const TransformGraph& graph);
TransformGraph graphFromList(const QVariant& list);

// The archive that graph presets and the pasteboard hold. Reading throws ArchiveError.
QByteArray archivedGraph(const TransformGraph& graph);
TransformGraph unarchivedGraph(const QByteArray& archive);
