// One pad of a drum controller. It is assigned to a note, lights up according to the velocity, and plays the note when
// it is clicked.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTAbstractPad.h"

class WsPMSDrumPads : public WsPMixerItem {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;
    WsRTDrumPad& renderItem() override { return m_renderItem; }
    std::shared_ptr<WsPluginController> newController(WsPMixerPlugin& control) const override;

    // Also ends a note that the mouse still holds.
    void teardown() override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // Proposes the first note from 36 on that no control has.
    std::optional<WsController> defaultController() const override;
    // Accepts only notes.
    bool learnedController(const WsController& controller) override;
    bool isOwnEvent(const WsController& controller) override;
    void controllerEvent(const WsController& controller) override;
    // For an assignment that has a note but no port or no channel: the controller with "all" in their place.
    std::optional<WsController> unassignedController() const;

    // The value changes only through these two functions. The velocity runs from 0 to 1.
    void pushKey(float velocity);
    void releaseKey();
    bool setValue(float) override { return false; }

    void pressDownAtPointWithEvent(const QPointF& point, const WsMouseEvent& event) override;
    void draggedWithEvent(const WsMouseEvent&) override {}
    void pressUpWithEvent(const WsMouseEvent&) override { endPress(); }

protected:
    void calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix& displayMatrix, bool) override;

private:
    std::optional<WsController> assignedController() const;
    bool drivesSomething() const;
    void endPress();

    WsRTDrumPad m_renderItem;
    std::atomic<uint8_t> m_noteNumber = 0;
    float m_undrawnHit = 0;  // a hit that is shown for one tick, even if its note has already ended
    // The note that the press has started. Patch and assignment may have changed by the time of the release.
    std::optional<WsController> m_soundingNote;
    bool m_isLitByPress = false;
};
