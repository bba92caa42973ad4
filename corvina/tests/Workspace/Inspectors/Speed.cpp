/*
 * Measures how long mapping and layout inspectors take and reports each time beside a limit. Every
 * measured block handles its events before the clock stops or between steps, except the repeated
 * making of the knob's views. What happens once is kept outside the measurement.
 */
#include "corvina/Source/Workspace/Controls/Inspectors/WsMultipleSelectionLayoutController.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Screen.h"

namespace {

using InspectorSpeed = MixerStage;

TEST_F(InspectorSpeed, aMappingIsEditedWithoutAWait)
{
    const auto knob = add("Round Knob");
    mapToStrip(knob, BaseplateParameter::Pan);
    setMode(WsWindowMode::Edit);
    auto& inspector = dynamic_cast<WsPMixerController&>(*knob->controller());
    auto views = inspector.editInspectorViews();  // the first one also makes the graph panel
    constexpr int times = 10;
    // Ten rounds are averaged. Each replaces the views of the one before, so their removal is part
    // of the time.
    const auto making = timeOf([&] {
        for (int time = 0; time < times; ++time)
            views = inspector.editInspectorViews();
    });
    reportTime("Making a knob's inspector", making / times, Milliseconds(50));
    views.mapping->show();
    settle();
    constexpr int steps = 100;
    // Events are delivered after each value, so the cost of showing it counts as it would in a
    // real drag.
    const auto time = timeOf([&] {
        for (int step = 1; step <= steps; ++step) {
            inspector.setRangeLow(step);
            deliverEvents();
        }
    });
    reportTime("A step of a range that is dragged", time / steps, Milliseconds(5));
    // The inspector gives up its views before the local ones go out of scope.
    inspector.destroyViews();
}

TEST_F(InspectorSpeed, fiftyControlsAreEditedWithoutAWait)
{
    // Five rows of ten knobs, edge to edge without overlap.
    QList<QVariantMap> selection;
    for (int row = 0; row < 5; ++row)
        for (int column = 0; column < 10; ++column)
            selection.append(
                addMixerControl(stage(), "Round Knob", {column * 8.0, row * 8.0, 8, 8})->extendedObjectType());
    setMode(WsWindowMode::Layout);
    std::shared_ptr<WsMultipleSelectionLayoutController> inspector;
    std::unique_ptr<QWidget> view;
    // Covers the controller, its view and the first showing, up to the last pending event.
    const auto making = timeOf([&] {
        inspector = make<WsMultipleSelectionLayoutController>(document, selection);
        view = inspector->newView();
        view->show();
        settle();
    });
    reportTime("The inspector of fifty controls", making, Milliseconds(500));
    const auto coloring = timeOf([&] {
        inspector->setValueForKey(QColor(Qt::red), "objectColor");
        settle();
    });
    reportTime("Giving them a colour", coloring, Milliseconds(500));
    inspector->clear();
}

}  // namespace
