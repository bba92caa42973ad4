// Names a node of the render tree by the class of screen control that it draws. The class makes the node when a command
// first names it, on the draw thread:
//
//     static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
//
//     workspace.addRenderDrawItemOfClassParentClassInBoundsRect(
//         item, WsRenderClass::of<WsPMCHKnob>(), WsRenderClass::of<WsPMixerItem>(), bounds);
#pragma once

#include <cstring>
#include <memory>
#include <typeinfo>

class WsRenderHost;
class WsRenderNode;

class WsRenderClass {
public:
    // No class. As a parent it stands for the root.
    WsRenderClass() = default;
    template <typename Control>
    static WsRenderClass of()
    {
        return {typeid(Control), &Control::newRenderNodeInWorkspace};
    }
    // The two nodes that the root always has: for shelves and plates, and for selection boxes.
    static WsRenderClass shelf() { return {typeid(Shelf), nullptr}; }
    static WsRenderClass selectionBox() { return {typeid(SelectionBox), nullptr}; }

    explicit operator bool() const { return *m_type != typeid(void); }
    friend bool operator==(const WsRenderClass& a, const WsRenderClass& b) { return *a.m_type == *b.m_type; }
    // By name, the same in every run.
    friend bool operator<(const WsRenderClass& a, const WsRenderClass& b)
    {
        return std::strcmp(a.m_type->name(), b.m_type->name()) < 0;
    }

    using NewNode = std::unique_ptr<WsRenderNode> (*)(WsRenderHost&);
    NewNode newRenderNodeInWorkspace() const { return m_newNode; }

private:
    struct Shelf {};
    struct SelectionBox {};
    WsRenderClass(const std::type_info& type, NewNode newNode) : m_type(&type), m_newNode(newNode) {}

    const std::type_info* m_type = &typeid(void);
    NewNode m_newNode = nullptr;
};
