/*
 * Puts a slider of 30 by 200 pixels on screen, works it with presses, a drag, calls from the
 * program and a wheel event, and checks both its value and how often it emits `used`.
 */
#include <gtest/gtest.h>

#include <QSignalSpy>
#include <QTest>
#include <QWheelEvent>

#include "pelionpro/ui/CPnZoomSlider.h"
#include "platform/testing/Screen.h"

TEST(ZoomSlider, makesAStepTowardsAPressAndFollowsDragsAndTheWheel)
{
    CPnZoomSlider slider;
    slider.resize(30, 200);
    slider.setDoubleValue(0.5);
    showOnScreen(slider);
    QSignalSpy used(&slider, &CPnZoomSlider::used);
    const auto press = [&](int y) { QTest::mouseClick(slider.windowHandle(), Qt::LeftButton, {}, QPoint(15, y)); };

    // y grows downwards: 190 lies near the bottom, so the press takes one step from 0.5 to 0.4
    // instead of jumping there, and the one at 10 steps back up.
    press(190);
    EXPECT_EQ(slider.doubleValue(), 0.4);
    press(10);
    EXPECT_EQ(slider.doubleValue(), 0.5);
    EXPECT_EQ(used.count(), 2);

    QTest::mousePress(slider.windowHandle(), Qt::LeftButton, {}, QPoint(15, 100));
    QTest::mouseMove(slider.windowHandle(), QPoint(15, 0));
    QTest::mouseRelease(slider.windowHandle(), Qt::LeftButton, {}, QPoint(15, 0));
    EXPECT_EQ(slider.doubleValue(), 1);
    EXPECT_GT(used.count(), 2);

    used.clear();
    // 7 is beyond the maximum and must leave the slider at 1. The count below covers both calls,
    // since it was cleared before them.
    slider.setDoubleValue(7);
    EXPECT_EQ(slider.doubleValue(), 1);
    slider.setDoubleValue(0.5);
    EXPECT_EQ(used.count(), 0) << "the program has moved it";

    QWheelEvent turn({15, 100}, slider.mapToGlobal(QPointF(15, 100)), {}, {0, 120}, Qt::NoButton, {}, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(&slider, &turn);
    EXPECT_GT(slider.doubleValue(), 0.5);
    EXPECT_EQ(used.count(), 1);
}
