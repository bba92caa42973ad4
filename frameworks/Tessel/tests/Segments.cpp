/*
 * Clicks through a control of three segments under three kinds of tracking: by default a click
 * only reports, SelectOne moves the selection, SelectAny toggles.
 */
#include <gtest/gtest.h>

#include "frameworks/Tessel/SegmentedControl.h"
#include "platform/testing/Screen.h"

namespace {

TEST(Segments, areSelectedAsTheirKindOfTrackingSays)
{
    SegmentedControl control;
    control.setSegmentCount(3);
    for (int i = 0; i < 3; ++i)
        control.segment(i).setLabel(QString("Segment %1").arg(i));
    control.setUniformWidth(control.maxSegmentWidth());
    control.resize(control.sizeHint());
    showOnScreen(control);
    // Returns the selection after the click with one character per segment, so "-x-" means that
    // just the middle one is selected.
    const auto click = [&](int segment) {
        Mouse {control}.click(control.segment(segment).frame().center().toPoint());
        EXPECT_TRUE(isUpToDate(control));
        QString selected;
        for (int i = 0; i < 3; ++i)
            selected += control.segment(i).isSelected() ? 'x' : '-';
        return selected;
    };
    int last = -1;
    QObject::connect(&control, &SegmentedControl::clicked, [&](int segment) { last = segment; });
    EXPECT_EQ(click(1), "---");
    EXPECT_EQ(last, 1);
    control.setTracking(SegmentedControl::Tracking::SelectOne);
    EXPECT_EQ(click(1), "-x-");
    EXPECT_EQ(click(2), "--x");
    control.setTracking(SegmentedControl::Tracking::SelectAny);
    // Segment 2 is still selected from before the change of tracking, so the click adds 0 to it.
    EXPECT_EQ(click(0), "x-x");
    EXPECT_EQ(click(2), "x--");
    EXPECT_EQ(control.selectedSegment(), 0);
    control.segment(1).setEnabled(false);
    EXPECT_EQ(click(1), "x--");
}

}  // namespace
