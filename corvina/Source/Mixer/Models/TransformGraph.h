// A transform graph maps an input to an output, both from 0 to 1. It serves the velocity response and key scaling of
// keyboard layers, the MIDI transform of channels, and the scaling of parameter mappings.
//
// A graph is a list of points in the order of their x, with a straight line or a curve from each point to the next.
// The curve is flat before its first and after its last point. A graph of one point continues as a line to (1, 1). An
// empty graph means "no transform".
//
// A graph is a plain value: other threads may read it while its owner edits a copy.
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

// Returns the outputs for `inputCount` inputs spread evenly from 0 to 1; nothing for an empty graph. On straight
// segments, outputs are rounded to one of `outputCount` evenly spaced levels. Outputs on curves are exact, and so is
// the first one at or after each point.
std::vector<double> convertGraph(const TransformGraph& graph, uint32_t inputCount, uint32_t outputCount);
// The same with as many levels as inputs.
std::vector<double> convertGraph(const TransformGraph& graph, uint32_t count);

// Returns the input that yields the output `value`. Curves are treated as straight lines, and the last segment is
// extended at both ends. If several inputs yield the value, returns the one nearest to the value itself.
float inverseValueForValue(float value, const TransformGraph& graph);

// Mirror the graph: left to right, and top to bottom.
TransformGraph xInvert(const TransformGraph& graph);
TransformGraph yInvert(const TransformGraph& graph);

// A position on the curve between two points.
struct CurvePlace {
    float t = 0;    // 0 at its start, 1 at its end
    double y = 0;
};
// Where the curve that ends at `p1` crosses `x`. If x is outside the curve, logs this and returns 0.
CurvePlace curveIntersectionWithX(double x, const WsGraphPoint& p0, const WsGraphPoint& p1);
// Bends the curve that ends at `p1` so that it passes through (x, y) at parameter t, where the user grabbed it.
void moveControlPointBetweenP0P1(const WsGraphPoint& p0, WsGraphPoint& p1, double x, double y, float t);

// The editor divides the inputs into `xmax` steps; points in the same step count as having the same x.
// Moves control points so that every curve stays inside the graph.
void correctCurves(TransformGraph& graph, int xmax);
// Index of the first point in the same step as x, or -1.
qsizetype pointAtX(double x, const TransformGraph& graph, int xmax);
// The points between the steps of x0 and x1, excluding these two steps.
TransformGraph pointsExclusiveBetweenX0AndX1(double x0, double x1, const TransformGraph& graph, int xmax);

// Convert a graph to a list for archives, and back. Invalid entries are skipped.
QVariantList graphToList(const TransformGraph& graph);
TransformGraph graphFromList(const QVariant& list);

// The archive format of graph presets and of the clipboard. Reading throws ArchiveError.
QByteArray archivedGraph(const TransformGraph& graph);
TransformGraph unarchivedGraph(const QByteArray& archive);

// ---- Offered: Corvina does not call these ----

// Where the segment of the graph that ends at a point equal to `point` crosses `x`; -1 if there is no such point.
double curveIntersectionWithXForPoint(double x, const WsGraphPoint& point, const TransformGraph& graph);
// Like pointsExclusiveBetweenX0AndX1(), but including these two steps.
TransformGraph pointsInclusiveBetweenX0AndX1(double x0, double x1, const TransformGraph& graph, int xmax);
