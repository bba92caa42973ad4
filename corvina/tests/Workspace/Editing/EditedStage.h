// A stage in layout mode, without a window, and a mouse on it. For tests of editing.
#pragma once

#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/tests/Workspace/ConcertWithLayout.h"
#include "corvina/tests/Workspace/RecordingControl.h"

inline namespace corvina_tests {

// Stand-ins with just what editing asks of these kinds.
class PlainPlate : public RecordingControl {
public:
    // Puts the plate among the stage's backgroundObjects() and not among its viewObjects(), which
    // the tests count separately.
    bool isBackgroundObject() const override { return true; }
    bool constrainedResize() const override { return isGrouped; }
    // Both setters write the same flag, and tests may also set isGrouped directly. A grouped plate
    // takes the controls on it along when it moves.
    void setInitialConstrainedResize(bool isConstrained) override { isGrouped = isConstrained; }
    void setConstrainedResize(bool isConstrained) override { isGrouped = isConstrained; }
    std::atomic<bool> isGrouped = false;
};

class LabelledControl : public RecordingControl {
public:
    WsSelectionBoxClass selectionBoxClass() const override { return WsSelectionBoxClass::Mixer2DGrid; }
    bool isLabelShowing() const override { return true; }
    std::optional<float> labelLocation() const override { return label.load(); }
    // The label is kept in pixels and given here in blocks: at 16 pixels to a block, 48 are 3
    // blocks.
    std::optional<float> textUnitHeight() const override { return label / WsViewState::defaultBuildingBlockSize(); }
    void setLabelLocation(float location) override { label = location; }
    void beginScaling() override { m_labelAtStart = label; }
    // Counts from the height at beginScaling(), not from the last call. Differences of 1 and then
    // 2 blocks give 64 and then 80, not 96. Without beginScaling() the start would be 0.
    void resizePluginAndTextWithHeightDiff(float blocks) override { label = m_labelAtStart + 16 * blocks; }
    std::atomic<float> label = 48;

private:
    float m_labelAtStart = 0;
};

class ShelfControl : public RecordingControl {
public:
    bool sitsOnShelf() const override { return true; }
};

class EditedStage : public testing::Test, protected ConcertWithLayout {
protected:
    using Controls = WsStandardWorkspace::Controls;

    // Classes are registered under the names that descriptions and saved concerts use, once for
    // the whole run, since a fixture is built for each test. Layout mode is set at the end because
    // dragging onto the stage is refused in edit mode.
    EditedStage()
    {
        [[maybe_unused]] static const bool once = [] {
            registerClass<PlainPlate, WsPluginOpenGL>("PlainPlate");
            registerClass<LabelledControl, WsPluginOpenGL>("LabelledControl");
            registerClass<ShelfControl, WsPluginOpenGL>("ShelfControl");
            return true;
        }();
        setMode(WsWindowMode::Layout);
    }

    WsShelfManager& shelves() const { return *stage().shelfManager(); }
    void setMode(WsWindowMode mode)
    {
        stage().viewState()->setWindowMode(mode);
        stage().setDrawShelfDropSpots(true);
        stage().setUpdateMatrix();
        settle();
    }
    // Lets a tick and the main thread do what is due, and ends the user's action.
    void settle()
    {
        stage().calculate();
        stage().calculate();
        // Work for the main thread is done before the action ends, so what it registers for undo
        // still belongs to the same step.
        mainThread.run();
        endAction();
    }
    // Nothing is selected afterwards.
    template <typename Control = RecordingControl>
    std::shared_ptr<Control> place(const QRectF& rect)
    {
        const auto control = addControl<Control>(rect);
        stage().removeAllKeyPluginElements();
        // Without regrouping, plates would not yet know which controls lie on them when the test
        // goes on.
        stage().regroupBackgroundObjects();
        settle();
        return control;
    }
    // One that is 10 blocks deep, on the shelf of that row.
    std::shared_ptr<ShelfControl> placeOnShelf(int row, double x = 20)
    {
        // The rectangle is centred on the row: for row 40 it reaches from 35 to 45.
        return place<ShelfControl>({x, row - 5.0, 30, 10});
    }
    void selectOnly(const Controls& controls)
    {
        stage().removeAllKeyPluginElements();
        for (const auto& control : controls)
            stage().addKeyPluginElement(control);
        settle();
    }
    bool selectionIs(const Controls& controls) const
    {
        // The order does not matter, but a control that is missing, extra or there twice does.
        return std::ranges::is_permutation(stage().keyPluginElementsSet(), controls);
    }
    void undoStep() { undo.undo(), settle(); }
    void redoStep() { undo.redo(), settle(); }

    // Where a point of a shelf shows, by default of the background.
    QPointF pixelOf(const QPointF& blocks, std::shared_ptr<WsShelf> shelf = {}) const
    {
        const auto point = blocks * stage().viewState()->buildingBlockSize();
        const auto shown = stage().projectByMultiplyingMatrixPoint(
            (shelf ? shelf : shelves().backingShelf())->transformationMatrix(), {float(point.x()), float(point.y())});
        return {shown.x, shown.y};
    }
    // The location is adjusted here, so that tests can pass the event straight to a selection box
    // or to mouseDragSelection(), without going through mouseEvent().
    std::shared_ptr<WsMouseEvent> eventAt(
        const QPointF& pixel, WsEventType type = WsEventType::LeftMouseDown, Qt::KeyboardModifiers keys = {}) const
    {
        const auto event = WsMouseEvent::mouseEventWithEventAtLocation({.type = type, .modifiers = keys}, pixel);
        stage().setAdjustLocationInEvent(*event);
        return event;
    }
    void send(WsEventType type, const QPointF& pixel, Qt::KeyboardModifiers keys = {})
    {
        stage().mouseEvent(eventAt(pixel, type, keys));
        settle();
    }
    // A press at the first pixel, drags to the others, and the release.
    void drag(const QList<QPointF>& way, Qt::KeyboardModifiers keys = {})
    {
        // The way needs at least one point, as first() and last() must not be called on an empty
        // list. A single point makes a click: a press and a release with no drag between them.
        send(WsEventType::LeftMouseDown, way.first(), keys);
        for (const auto& pixel : way.mid(1))
            send(WsEventType::LeftMouseDragged, pixel, keys);
        send(WsEventType::LeftMouseUp, way.last(), keys);
    }
};

}  // namespace corvina_tests
