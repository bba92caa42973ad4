// Qt's own geometry is the judge where it has the same operation.
#include <gtest/gtest.h>

#include <QLineF>
#include <QRandomGenerator>
#include <numbers>

#include "corvina/Offered/UI/WsInterpolation.h"
#include "corvina/Offered/UI/WsRectHandles.h"
#include "platform/model/values/GeometryText.h"

namespace {

// Rectangles are compared as text, so a failure prints both in the same form. What follows the
// first argument goes to a QRectF constructor: four numbers, a rectangle, or a point and a size.
#define EXPECT_RECT(rect, ...) EXPECT_EQ(textOfRect(rect).toStdString(), textOfRect(QRectF(__VA_ARGS__)).toStdString())

TEST(Geometry, placesRectanglesByTheirNinePositions)
{
    const QRectF rect(0, 0, 10, 20), bounds(100, 100, 50, 50);
    // Indexed by position code. Codes 1 to 3 lie at y 20 and 7 to 9 at y 0; the positions called
    // top are those with the larger y. Codes 0 and 10 both give the origin.
    const QPointF points[] {
        {0, 0}, {0, 20}, {5, 20}, {10, 20}, {0, 10}, {5, 10}, {10, 10}, {0, 0}, {5, 0}, {10, 0}, {0, 0}};
    for (unsigned code = 0; code <= 10; ++code)
        EXPECT_EQ(WsRectPointAtPosition(rect, WsRectPosition(code)), points[code]) << code;
    EXPECT_RECT(WsRectAlignInRect(rect, WsPositionCenter, bounds, WsPositionCenter), 120, 115, 10, 20);
    // The top right corner (10, 20) is put on the origin of bounds (100, 100), hence 90, 80. None
    // stands for the origin of the second rectangle, but as the position in the first one it means
    // that nothing moves, as the next check shows.
    EXPECT_RECT(WsRectAlignInRect(rect, WsPositionTopRight, bounds, WsPositionNone), 90, 80, 10, 20);
    EXPECT_RECT(WsRectAlignInRect(rect, WsPositionNone, bounds, WsPositionCenter), rect);
    EXPECT_EQ(WsRectOffsetBetweenPositions(rect, WsPositionTop, bounds, WsPositionLeft), QSizeF(95, 105));
}

TEST(Geometry, roundsCutsAndFitsRectangles)
{
    // Each value is cut towards zero to a multiple of its grid: -7 on a grid of 4 gives -4, where
    // the nearest multiple would be -8.
    EXPECT_RECT(WsRectSnapToGrid({13, -7, 25, 9}, 10, 4), 10, -4, 20, 8);
    EXPECT_RECT(WsRectHalfPixelAligned({0.2, 0.2, 10, 10}), 1.5, 1.5, 10, 10);
    EXPECT_RECT(WsRectIntegralInside({0.5, 0.5, 2, 2}), 1, 1, 1, 1);
    // A rectangle without size still counts as a point here, whereas QRectF::united passes over a
    // null one and would give 0, 0, 10, 10.
    EXPECT_RECT(WsRectUnion({-5, -5, 0, 0}, {0, 0, 10, 10}), -5, -5, 15, 15);

    const QRectF box(0, 0, 100, 50);
    EXPECT_RECT(WsRectMoveInside({95, -5, 10, 10}, box), 90, 0, 10, 10);
    // A height of 60 cannot fit into 50, so the rectangle stays as it is, even in x where it could
    // be moved.
    EXPECT_RECT(WsRectMoveInside({95, -5, 10, 60}, box), 95, -5, 10, 60);
    // The two ends differ: a low edge outside is moved in with its size kept (y -5 to 0, height
    // still 10), while a high edge is cut off (95 + 10 ends at 100, width 5).
    EXPECT_RECT(WsRectPullInside({95, -5, 10, 10}, box), 95, 0, 5, 10);
    EXPECT_RECT(WsRectSubtractRect(box, {-10, -10, 30, 70}), 20, 0, 80, 50);
    // A band through the middle leaves two pieces, but the result is one rectangle: the width
    // shrinks by 20 and the origin stays. A part that spans neither side fully, as in the last of
    // these checks, takes nothing away.
    EXPECT_RECT(WsRectSubtractRect(box, {40, 0, 20, 50}), 0, 0, 80, 50);
    EXPECT_RECT(WsRectSubtractRect(box, {0, 0, 100, 10}), 0, 10, 100, 40);
    EXPECT_RECT(WsRectSubtractRect(box, {0, 0, 10, 10}), box);

    EXPECT_RECT(WsRectScaleToFit({1, 1, 10, 10}, box), 1, 1, 50, 50);
    EXPECT_RECT(WsRectShrinkToFit({1, 1, 10, 10}, box), 1, 1, 10, 10);
    EXPECT_RECT(WsRectScaleToFit({}, box), box);
    EXPECT_RECT(WsRectScaleToFit(box, {5, 5, 0, 9}), 0, 0, 0, 0);
    EXPECT_RECT(WsRectCenterInRect({7, 7, 400, 100}, box), 0, 12.5, 100, 25);
    EXPECT_EQ(WsSizeWithAspectInside({16, 9}, {100, 100}), QSizeF(100, 56));
    EXPECT_EQ(WsSizeConstrainToMaxDimension({200, 100}, 50, true), QSizeF(50, 25));
    // The larger factor wins, so that both sides reach the minimum: 30 / 20 is 1.5, 30 / 10 is 3,
    // and 3 gives 60 by 30. With a side of 0 there is no ratio to keep, and each side is raised by
    // itself.
    EXPECT_EQ(WsSizeConstrainToMin({20, 10}, {30, 30}, true), QSizeF(60, 30));
    EXPECT_EQ(WsSizeConstrainToMin({20, 0}, {10, 30}, true), QSizeF(20, 30));
    // One rectangle is wide and the other tall, so the axes change places: (25, 50) is a quarter
    // along x and all of y, which becomes all of x, 10, and a quarter of y, 5.
    EXPECT_EQ(WsPointMapBetweenRectsOriented({25, 50}, box, {0, 0, 10, 20}), QPointF(10, 5));
}

TEST(Geometry, findsCrossingsWhereQtDoes)
{
    // The fixed seed gives the same lines in each run, so the index printed on failure is enough
    // to find the line again.
    QRandomGenerator random(1);
    const auto point = [&] { return QPointF(random.bounded(100.0), random.bounded(100.0)); };
    const QRectF rect(30, 30, 40, 30);
    const auto corners = WsRectTransformCorners(rect, nullptr);
    for (int i = 0; i < 2000; ++i) {
        QLineF line(point(), point());
        // Every third line is made vertical or horizontal, which random points would hardly ever
        // give, to cover lines parallel to the edges.
        if (i % 3 == 0)
            line.setP2(i % 2 ? QPointF(line.x1(), line.y2()) : QPointF(line.x2(), line.y1()));
        std::optional<QPointF> first;
        for (size_t side = 0; side < 4; ++side) {
            const QLineF edge(corners[side], corners[(side + 1) % 4]);
            QPointF expected, found;
            const bool crosses = line.intersects(edge, &expected) == QLineF::BoundedIntersection;
            ASSERT_EQ(WsSegmentsIntersect(line.p1(), line.p2(), edge.p1(), edge.p2(), &found), crosses) << i;
            // A line can cross two sides. The crossing nearest to its first point is kept, since
            // that is the one WsSegmentCrossRect has to report.
            if (crosses && (!first || QLineF(line.p1(), found).length() < QLineF(line.p1(), *first).length()))
                first = expected;
        }
        QPointF found;
        ASSERT_EQ(WsSegmentCrossRect(rect, line.p1(), line.p2(), &found), first.has_value()) << i;
        // Without a crossing, found is compared with itself and the distance is 0, so this line
        // only judges the cases that have one.
        EXPECT_LT(QLineF(found, first.value_or(found)).length(), 1e-6) << i;
    }
    // Touching at an end counts as crossing, but lying on the same line does not, even where the
    // segments overlap.
    EXPECT_TRUE(WsSegmentsIntersect({0, 0}, {5, 5}, {5, 5}, {9, 0}));
    EXPECT_FALSE(WsSegmentsIntersect({0, 0}, {5, 5}, {1, 1}, {9, 9}));
    EXPECT_TRUE(WsRectIntersectsSegment(WsRectSide::Left, {70, 90}, {0, 60}, rect));
    EXPECT_FALSE(WsRectIntersectsSegment(WsRectSide::Top, {70, 90}, {0, 60}, rect));
}

TEST(Geometry, turnsRectanglesAsQtDoes)
{
    const QRectF square(10, 20, 100, 100);
    for (int degrees = 0; degrees < 360; degrees += 15) {
        const auto turn = WsRotationAboutRectCenter(square, degrees);
        const auto bounds = WsRectTransformedBounds(square, &turn), expected = turn.mapRect(square);
        // Half a unit off in both directions is a distance of about 0.707, so the bounds may
        // differ from Qt's by rounding to whole numbers, but not by more.
        EXPECT_LE(QLineF(bounds.topLeft(), expected.topLeft()).length(), 0.71) << degrees;
        EXPECT_LE(QLineF(bounds.center(), square.center()).length(), 0.71) << degrees;
        const auto corners = WsRectTransformCorners(square, &turn);
        // The corners start with the one that has the smallest y, whatever the angle.
        EXPECT_EQ(corners[0].y(), bounds.y());
        for (size_t i = 0; i < 4; ++i) {
            const auto along = corners[(i + 1) % 4] - corners[i], next = corners[(i + 2) % 4] - corners[i];
            // A positive cross product at each corner means that they all follow one another in
            // the same sense, from the x axis towards the y axis, as in (0, 0), (1, 0), (1, 1).
            EXPECT_GT(along.x() * next.y() - along.y() * next.x(), 0) << degrees;
        }
    }
    for (const int degrees : {0, 90, 180, 270, -90}) {
        QSizeF box(4, 3);
        const auto turn = WsQuarterTurnTransform(box, degrees);
        // The transform must be made before this call, which also turns box: after an odd number
        // of quarter turns 4 by 3 has become 3 by 4, and the next check relies on that.
        EXPECT_EQ(turn.map(QPointF(1, 2)), WsPointRotateQuarterTurns({1, 2}, box, degrees / 90));
        EXPECT_RECT(turn.mapRect(QRectF(0, 0, 4, 3)), QPointF(), box);
    }
    EXPECT_EQ(WsQuarterTurnTransform({4, 3}, 90).map(QPointF(1, 0)), QPointF(3, 1));
    EXPECT_TRUE(WsQuarterTurnTransform({4, 3}, 45).isIdentity());
    EXPECT_RECT(WsTransformMappingRect(square, {1, 2, 25, 50}).mapRect(square), 1, 2, 25, 50);
    // The results do not share one range: straight along negative y the angle stays negative, but
    // (1, -1) gets a full turn added, 7/4 pi instead of -1/4 pi.
    EXPECT_DOUBLE_EQ(WsPointAngle({0, -1}), -std::numbers::pi / 2);
    EXPECT_DOUBLE_EQ(WsPointAngle({1, -1}), 7 * std::numbers::pi / 4);
}

TEST(Handles, coverTheOutlineWithoutGaps)
{
    const QRectF rect(0, 0, 100, 50);
    // With the flag off, a handle of 9 reaches 6 inwards and 3 outwards, so the top left one spans
    // -3 to 6 and 44 to 53. With it on, handles lie wholly inside.
    EXPECT_RECT(WsRectHandleZone(WsHandleTopLeft, false, 9, rect), -3, 44, 9, 9);
    EXPECT_RECT(WsRectHandleZone(WsHandleRight, false, 9, rect), 94, 6, 9, 38);
    EXPECT_RECT(WsRectHandleZone(WsHandleBody, false, 9, rect), 6, 6, 88, 38);
    EXPECT_RECT(WsRectHandleZone(WsHandleBottom, true, 9, rect), 9, 0, 82, 9);
    for (int x = -5; x < 105; ++x) {
        for (int y = -5; y < 55; ++y)
            ASSERT_EQ(WsRectHandleAtPoint(QPointF(x, y), false, 9, rect) != 0, QRect(-3, -3, 106, 56).contains(x, y));
    }
    EXPECT_EQ(WsRectPositionAtPoint({52, 48}, {8, 8}, rect), WsPositionTop);
    EXPECT_EQ(WsHandleFromPosition(WsPositionTop), WsHandleTop);
    // Only x matters: 0.1 of the width 100 makes each edge zone 10 wide, and y 500 is far outside.
    EXPECT_EQ(WsRectHitTestSideEdges({95, 500}, 0.1, rect), WsSideEdge::Right);
}

TEST(Handles, resizeFromEveryPosition)
{
    // With an aspect, corners take the larger of the two fitting sizes: 40 by 30 becomes 60 by 30,
    // not 40 by 20. Sides grow evenly about the middle of the other axis. Dragging past the
    // opposite side leaves a negative width, which is not turned round.
    const struct {
        WsRectPosition position;
        QPointF point;
        QRectF free, withAspect;
    } cases[] {
        {WsPositionTopLeft, {-20, 50}, {-20, 0, 120, 50}, {-20, 0, 120, 60}},
        {WsPositionTopLeft, {60, 30}, {60, 0, 40, 30}, {40, 0, 60, 30}},
        {WsPositionTop, {7, 60}, {0, 0, 100, 60}, {-10, 0, 120, 60}},
        {WsPositionTop, {7, 30}, {0, 0, 100, 30}, {20, 0, 60, 30}},
        {WsPositionTopRight, {120, 50}, {0, 0, 120, 50}, {0, 0, 120, 60}},
        {WsPositionTopRight, {40, 30}, {0, 0, 40, 30}, {0, 0, 60, 30}},
        {WsPositionLeft, {-20, 7}, {-20, 0, 120, 50}, {-20, -5, 120, 60}},
        {WsPositionLeft, {40, 7}, {40, 0, 60, 50}, {40, 10, 60, 30}},
        {WsPositionCenter, {7, 7}, {0, 0, 100, 50}, {0, 0, 100, 50}},
        {WsPositionRight, {120, 7}, {0, 0, 120, 50}, {0, -5, 120, 60}},
        {WsPositionRight, {-20, 7}, {0, 0, -20, 50}, {0, 20, -20, 10}},
        {WsPositionBottomLeft, {-20, 0}, {-20, 0, 120, 50}, {-20, -10, 120, 60}},
        {WsPositionBottomLeft, {60, 20}, {60, 20, 40, 30}, {40, 20, 60, 30}},
        {WsPositionBottom, {7, -10}, {0, -10, 100, 60}, {-10, -10, 120, 60}},
        {WsPositionBottom, {7, 20}, {0, 20, 100, 30}, {20, 20, 60, 30}},
        {WsPositionBottomRight, {120, 0}, {0, 0, 120, 50}, {0, -10, 120, 60}},
        {WsPositionBottomRight, {40, 20}, {0, 20, 40, 30}, {0, 20, 60, 30}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.position);
        EXPECT_RECT(WsRectResizeByHandle({0, 0, 100, 50}, test.position, test.point, 0), test.free);
        EXPECT_RECT(WsRectResizeByHandle({0, 0, 100, 50}, test.position, test.point, 2), test.withAspect);
    }
}

TEST(Handles, projectVectorsOnTheirOwnSideAndNameRatios)
{
    // The direction for aspect 2 is (2, 1); (5, 0) has the product 10 with it, divided by the
    // squared length 5 that is 2, hence (4, 2).
    EXPECT_EQ(WsPointProjectOnAspect({5, 0}, 2), QPointF(4, 2));
    EXPECT_EQ(WsPointProjectOnAspect({-5, 0}, 2), QPointF(-4, -2));
    EXPECT_EQ(WsSizeFitToAspectFloor(3, {100.5, 100.5}), QSizeF(100.5, 33));
    EXPECT_EQ(WsAspectRatioComponents(0.75), WsAspectRatio({3, 4}));
    EXPECT_EQ(WsAspectRatioComponents(1.78), WsAspectRatio({16, 9}));
    // A ratio that has no name is given as 100 to 100 / ratio, and a ratio of 0 gets 0 as its
    // second part instead of a division.
    EXPECT_EQ(WsAspectRatioComponents(0.5), WsAspectRatio({100, 200}));
    EXPECT_EQ(WsAspectRatioComponents(0), WsAspectRatio({100, 0}));
}

TEST(Interpolation, clampsSwingsBackAndHops)
{
    const QPointF a(10, 10), b(110, 10);
    EXPECT_EQ(WsPointInterpolate(a, b, 1.5), b);
    EXPECT_EQ(WsPointInterpolate(a, b, qQNaN()), a);
    EXPECT_NEAR(WsPointEaseInterpolate(a, b, 0.25).x(), 24.64, 0.01);
    // Easing follows (1 - cos(pi t)) / 2 and is not clamped: at 1.5 it has swung back to one half,
    // x 60.
    EXPECT_EQ(WsPointEaseInterpolate(a, b, 1.5), QPointF(60, 10));
    EXPECT_EQ(WsPointEaseHop(a, b, 0.5, 7), QPointF(60, 17));
    // The hop goes across the main direction of travel. This rectangle moves mostly in y, so 7 is
    // added to the halfway x of 7.5.
    EXPECT_EQ(WsRectEaseHop({10, 10, 10, 10}, {5, 110, 20, 10}, 0.5, 7), QRectF(14.5, 60, 15, 10));
    for (int i = 0; i < 100; ++i)
        EXPECT_TRUE(WsRectContainsRect(WsRectRandomPlacement({10, 10}, {5, 5, 30, 12}), {5, 5, 30, 12}));
}

}  // namespace
