/*
 * Checks the graphs that map an input from 0 to 1 to an output: how they become a table, are
 * searched backwards, mirrored, bent by hand and archived. A graph is a list of points by rising
 * x, and whether a segment is curved is stored in the point that ends it. Where an operation
 * changes the shape, such as mirroring or correcting curves, the table from convertGraph is the
 * measure, compared with values worked out by hand or with the table of the unchanged graph.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "corvina/Source/Mixer/Models/TransformGraph.h"
#include "corvina/Source/registerClasses.h"
#include "platform/base/Log.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/testing/Command.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// The flag and the control point describe the segment that ends here, so its start is whichever
// point stands before this one in the list.
WsGraphPoint curveTo(double x, double y, double cpx, double cpy) { return { x, y, true, cpx, cpy }; }

TEST(TransformGraphs, aGraphBecomesTheTableThatIsPlayed)
{
    const auto line = convertGraph(defaultTransformGraph(), 128);
    ASSERT_EQ(line.size(), 128U);
    for (int i = 0; i < 128; ++i)
        EXPECT_EQ(line[size_t(i)], float(i / 127.0)) << i;

    const auto curve = convertGraph({ { 0, 0 }, curveTo(1, 1, 0.25, 0.75) }, 127);
    for (size_t i = 0; i < curve.size(); ++i) {
        // x = t/2 + t²/2, y = 3t/2 - t²/2
        const double x = double(i) / 126;
        // Solves t² + t - 2x = 0 for the root from 0 to 1; x = 1 gives √2.25 - 0.5 = 1.
        const double t = std::sqrt(0.25 + 2 * x) - 0.5;
        EXPECT_NEAR(curve[i], 1.5 * t - 0.5 * t * t, 2e-7) << i;
    }
}

TEST(TransformGraphs, onlyValuesWithinStraightSegmentsAreLevelled)
{
    struct Case {
        TransformGraph graph;
        uint32_t inputs;
        // With 2, an output within a straight segment is rounded to 0 or 1; with 1 it is not
        // rounded.
        uint32_t levels;
        std::vector<double> outputs;
    };
    // The first input at or after a point takes that point's output unrounded. With four points
    // and inputs at 0, 0.25, 0.5, 0.75 and 1, the points at 0.3 and 0.35 both fall to 0.5, where
    // the later one wins with 0.45, and the point at 0.8 gives the last input its 0.9. In between,
    // 0.25 lies at 0.383 and becomes 0, and 0.75 lies at 0.85 and becomes 1.
    const Case cases[] = {
        { {}, 5, 5, {} },
        { defaultTransformGraph(), 0, 5, {} },
        { defaultTransformGraph(), 1, 5, { 0 } },
        // One point goes on to (1, 1).
        { { { 0.5, 0.25 } }, 5, 1, { 0.25, 0.25, 0.25, 0.625, 1 } },
        { defaultTransformGraph(), 5, 2, { 0, 0, 0, 1, 1 } },
        { { { 0, 0.3 }, { 0.3, 0.4 }, { 0.35, 0.45 }, { 0.8, 0.9 } }, 5, 2, { 0.3, 0, 0.45, 1, 0.9 } },
        // An upright step takes its later end.
        { { { 0, 0.1 }, { 0.5, 0.2 }, { 0.5, 0.9 }, { 1, 0.9 } }, 3, 1, { 0.1, 0.9, 0.9 } },
    };
    for (const auto& [graph, inputs, levels, outputs] : cases) {
        const auto table = convertGraph(graph, inputs, levels);
        ASSERT_EQ(table.size(), outputs.size());
        for (size_t i = 0; i < table.size(); ++i)
            EXPECT_FLOAT_EQ(float(table[i]), float(outputs[i])) << inputs << " inputs, value " << i;
    }
}

TEST(TransformGraphs, anOutputLeadsBackToItsInput)
{
    EXPECT_EQ(inverseValueForValue(0.3F, defaultTransformGraph()), 0.3F);
    // Without points a value leads back to itself, although the table of such a graph is empty.
    EXPECT_EQ(inverseValueForValue(0.3F, {}), 0.3F);
    EXPECT_FLOAT_EQ(inverseValueForValue(0.25F, { { 0, 1 }, { 1, 0 } }), 0.75F);
    const TransformGraph tent { { 0, 0 }, { 0.5, 1 }, { 1, 0 } };
    EXPECT_FLOAT_EQ(inverseValueForValue(0.6F, tent), 0.7F) << "of 0.3 and 0.7 the nearer one to 0.6";
    // All inputs give 0.5 here, so the one nearest to the output is the output itself.
    const TransformGraph level { { 0, 0.5 }, { 1, 0.5 } };
    EXPECT_EQ(inverseValueForValue(0.5F, level), 0.5F);
}

TEST(TransformGraphs, mirroringKeepsEverySegmentsCurve)
{
    // Mirroring turns x into 1 - x and reverses the list. The curve that ended at 0.25 then runs
    // from 0.75 to 1, so its flag has to move to the other end, with the control point at 1 -
    // 0.125 = 0.875.
    const TransformGraph graph { { 0, 0 }, curveTo(0.25, 0.5, 0.125, 0.75), { 1, 0.75 } };
    const TransformGraph mirrored { { 0, 0.75 }, { 0.75, 0.5 }, curveTo(1, 0, 0.875, 0.75) };
    auto inverted = xInvert(graph);
    inverted[1].cpx = inverted[1].cpy = 0;  // left over from the curve that ended here
    EXPECT_EQ(inverted, mirrored);

    // With 129 inputs the points at 0.25 and 0.75 fall exactly on inputs 32 and 96, and input i
    // mirrors 128 - i. One level keeps straight segments unrounded, so that they can be compared
    // closely.
    const auto table = convertGraph(graph, 129, 1);
    const auto turned = convertGraph(xInvert(graph), 129, 1);
    const auto back = convertGraph(xInvert(xInvert(graph)), 129, 1);
    const auto upsideDown = convertGraph(yInvert(graph), 129, 1);
    for (size_t i = 0; i < 129; ++i) {
        EXPECT_NEAR(turned[128 - i], table[i], 1e-5) << i;
        EXPECT_NEAR(back[i], table[i], 1e-6) << i;
        EXPECT_NEAR(1 - upsideDown[i], table[i], 1e-6) << i;
    }
}

TEST(TransformGraphs, curvesStayInsideTheGraph)
{
    TransformGraph graph {
        curveTo(0, 0.5, 0.5, 0.5),          // nothing comes before it
        curveTo(0.4, 0.5, 0.9, 4),          // reaches over the top, with a control point behind its end
        curveTo(1, 0.5, 0.7, -3),           // falls below the bottom
    };
    // Both ends of each curve are 0.5 high, so its extreme lies halfway between 0.5 and the
    // control point. A control point at 4 would reach 2.25 and one at -3 would reach -1.25; to
    // touch 1 and 0 they have to come to 1.5 and -0.5.
    correctCurves(graph, 127);
    EXPECT_FALSE(graph[0].isCurve);
    // The control point stays one step before the end of its segment, so that x cannot run
    // backwards.
    EXPECT_DOUBLE_EQ(graph[1].cpx, 0.4 - 1.0 / 127);
    const auto table = convertGraph(graph, 128);
    EXPECT_NEAR(*std::ranges::max_element(table), 1, 1e-3);
    EXPECT_NEAR(*std::ranges::min_element(table), 0, 1e-3);
}

TEST(TransformGraphs, aCurveFollowsTheMouse)
{
    const WsGraphPoint start { 0.2, 0.2 };
    auto end = curveTo(0.8, 0.6, 0.5, 0.4);
    const auto grabbed = curveIntersectionWithX(0.35, start, end);
    // The curve is grabbed at t = 0.25, where its ends and control point weigh 0.5625, 0.0625 and
    // 0.375. To pass through 0.7 there, the control point has to rise from 0.4 to about 1.467.
    moveControlPointBetweenP0P1(start, end, 0.35, 0.7, grabbed.t);
    EXPECT_NEAR(curveIntersectionWithX(0.35, start, end).y, 0.7, 1e-6);

    // Grabbed exactly above a point.
    for (const double x : { start.x, end.x }) {
        auto bent = end;
        // At either end t is 0 or 1 and the control point has no weight, so no position of it can
        // bring the curve to the mouse.
        moveControlPointBetweenP0P1(start, bent, x, 0.9, curveIntersectionWithX(x, start, end).t);
        TransformGraph graph { start, bent };
        correctCurves(graph, 127);
        // Written as two comparisons joined by "and", so that NaN fails too.
        for (const double output : convertGraph(graph, 128))
            EXPECT_TRUE(output >= -0.01 && output <= 1.01) << output;
    }
}

TEST(TransformGraphs, theSearchOnACurveEnds)
{
    // Steeper in x than a float t can follow.
    const WsGraphPoint start { 0, 0 };
    const auto end = curveTo(1, 1, 1000, 0.5);
    EXPECT_TRUE(std::isfinite(curveIntersectionWithX(0.987654321, start, end).y));

    LogCapture log;
    // An x beyond the segment is answered with a height of 0 and a line in the log, not with an
    // exception.
    EXPECT_EQ(curveIntersectionWithX(1.5, start, end).y, 0);
    EXPECT_EQ(log.take(), "trying to find point on curve that is past an endpoint\n");
    // The first point ends no segment, and the point in the next line is not in the graph; both
    // give -1.
    EXPECT_EQ(curveIntersectionWithXForPoint(0.5, start, { start, end }), -1);
    EXPECT_EQ(curveIntersectionWithXForPoint(0.5, { 0.5, 0.5 }, { start, end }), -1);
}

TEST(TransformGraphs, pointsAreFoundByTheStepTheyStandIn)
{
    // With 10 steps, 0.51, 0.55 and 0.59 all stand in step 5, and the first point there is the
    // answer. The range from 0.19 to 0.5 covers steps 1 to 5 and so includes the point at 0.1.
    const TransformGraph graph { { 0.1, 0 }, { 0.55, 0.1 }, { 0.59, 0.2 }, { 0.9, 0.3 } };
    EXPECT_EQ(pointAtX(0.51, graph, 10), 1);
    EXPECT_EQ(pointAtX(0.6, graph, 10), -1);
    EXPECT_EQ(pointsInclusiveBetweenX0AndX1(0.19, 0.5, graph, 10).size(), 3);
    EXPECT_EQ(pointsExclusiveBetweenX0AndX1(0.19, 0.9, graph, 10).size(), 2);
    for (const int steps : { 87, 100, 127 }) {
        TransformGraph points;
        for (int step = 0; step <= steps; ++step)
            points.append({ double(step) / steps, 0 });
        // Cutting off the product is not enough: 0.29 * 100 is slightly less than 29 in doubles
        // and would land on step 28.
        for (int step = 0; step <= steps; ++step)
            EXPECT_EQ(pointAtX(points[step].x, points, steps), step) << "not its neighbour, of " << steps;
    }
}

TEST(TransformGraphs, archivesAreReadByOtherPrograms)
{
    registerClasses();
    TransformGraph graph { { 0, 0.25 }, curveTo(1, 0.75, 0.5, 1.25) };
    graph[1].isSelected = true;
    const auto archive = archivedGraph(graph);
    const auto read = unarchivedGraph(archive);
    EXPECT_EQ(read, graph);
    // The selection is not archived, and the equality above ignores it.
    EXPECT_FALSE(read[1].isSelected);

    const TemporaryFolder folder;
    const auto path = folder.write("Curve.corvinaGraph", { archive.data(), size_t(archive.size()) });
    // Follows the references by hand, from the root to the list and from there to the points, so
    // that the layout of the archive itself is tested. The printed text also fixes the order of
    // the keys and that isCurve is a boolean.
    const auto script = folder.write("read.py", R"(
import plistlib, sys
archive = plistlib.load(open(sys.argv[1], 'rb'))
objects = archive['$objects']
for reference in objects[archive['$top']['root'].data]['NS.objects']:
    point = objects[reference.data]
    print(objects[point['$class'].data]['$classname'], {key: point[key] for key in point if key != '$class'})
)");
    EXPECT_EQ(outputOf("python3 " + script + " " + path),
        "WsGraphPoint {'cpx': 0.0, 'cpy': 0.0, 'isCurve': False, 'x': 0.0, 'y': 0.25}\n"
        "WsGraphPoint {'cpx': 0.5, 'cpy': 1.25, 'isCurve': True, 'x': 1.0, 'y': 0.75}\n");
}

TEST(TransformGraphs, aBadArchiveDoesNoHarm)
{
    registerClasses();
    EXPECT_THROW(unarchivedGraph("no archive"), ArchiveError);
    EXPECT_THROW(unarchivedGraph(KeyedArchiver::archivedData("text")), ArchiveError);
    EXPECT_THROW(unarchivedGraph(KeyedArchiver::archivedData(QVariantList { 1, 2 })), ArchiveError);

    // Coordinates are limited to 0 and 1, so 7 becomes 1 and -5 becomes 0, while infinity and NaN
    // become 0. Control points may lie outside, but 1e300 comes down to 3. The points are sorted
    // by x afterwards, which puts the second one first.
    const auto graph = unarchivedGraph(archivedGraph({ curveTo(1, 7, 1e300, NAN), { -5, INFINITY } }));
    EXPECT_EQ(graph, (TransformGraph { { 0, 0 }, curveTo(1, 1, 3, 0) })) << "in order, and within the graph";
}

}  // namespace
