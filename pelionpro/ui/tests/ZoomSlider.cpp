#include <gtest/gtest.h>

#include <QSignalSpy>
#include <QTest>

#include "pelionpro/ui/CPnZoomSlider.h"
#include "platform/testing/Screen.h"

TEST(ZoomSlider, tellsTheSideOfAPressAndFollowsADrag)
{
    CPnZoomSlider slider;
    slider.resize(30, 200);
    slider.setDoubleValue(0.5);
    showOnScreen(slider);
    QSignalSpy used(&slider, &CPnZoomSlider::used);
    const auto press = [&](int y) { QTest::mouseClick(slider.windowHandle(), Qt::LeftButton, {}, QPoint(15, y)); };

    press(190);
    EXPECT_EQ(slider.hitPart(), CPnZoomSlider::Below);
    press(10);
    EXPECT_EQ(slider.hitPart(), CPnZoomSlider::Above);
    EXPECT_EQ(slider.doubleValue(), 0.5) << "the receiver takes the step";
    EXPECT_EQ(used.count(), 2);

    QTest::mousePress(slider.windowHandle(), Qt::LeftButton, {}, QPoint(15, 100));
    QTest::mouseMove(slider.windowHandle(), QPoint(15, 0));
    QTest::mouseRelease(slider.windowHandle(), Qt::LeftButton, {}, QPoint(15, 0));
    EXPECT_EQ(slider.hitPart(), CPnZoomSlider::Knob);
    EXPECT_EQ(slider.doubleValue(), 1);
    EXPECT_GT(used.count(), 2);

    slider.setDoubleValue(7);
    EXPECT_EQ(slider.doubleValue(), 1);
}
