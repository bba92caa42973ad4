// What one screen control, shelf or selection box looks like. Its owner keeps one item, fills it on the calculate
// thread, and queues it with WsStandardWorkspace::addRenderDrawItem...(); the draw thread gets a clone.
//
//     struct WsRTLamp : WsRTItem {
//         glColor color;
//         std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTLamp>(*this); }
//     };
//
// Arrays are members by value, so that a clone has its own; textures and labels are shared pointers.
#pragma once

#include <cstdint>
#include <memory>

#include "corvina/Source/Workspace/Standard/Render/Tree/WsDrawingOrder.h"

class WsGLItem;

// Identifies the owner of an item on the draw thread. A running number, because a later control could get the same
// address.
enum class WsCreator : uint64_t { None = 0 };
WsCreator WsNewCreator();

class WsRTItem : public std::enable_shared_from_this<WsRTItem> {
public:
    explicit WsRTItem(WsCreator creator = WsNewCreator()) : creatorPtr(creator) {}
    virtual ~WsRTItem() = default;

    virtual std::shared_ptr<WsRTItem> clone() const = 0;
    // Called on the first clone that reaches the draw thread. A class whose instances need names in the context
    // returns its own kind: std::make_shared<WsGLLamp>(shared_from_this()).
    virtual std::shared_ptr<WsGLItem> createGLItem();
    // Called on the owner's item when a clone of it has been queued.
    virtual void clearChangeFlags() { forceRerenderSelection = false; }

    WsCreator creatorPtr;
    // Its place among the items of its node. Equal ones are drawn in the order in which they came.
    WsDrawingOrder order;
    bool isSelected = false;
    // The selection halo must be redrawn although `isSelected` has not changed.
    bool forceRerenderSelection = false;

protected:
    WsRTItem(const WsRTItem&) = default;
    WsRTItem& operator=(const WsRTItem&) = default;
};
