// One instance on the draw thread: the latest clone of its RT item and, in subclasses, its names in the context. The
// root of the render tree prepares it before its first frame and frees it when its creator is deleted.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

class GLContext;
class WsGLDeallocHelper;

class WsGLItem {
public:
    explicit WsGLItem(std::shared_ptr<WsRTItem> item) : m_rtItem(std::move(item)) {}
    WsGLItem(const WsGLItem&) = delete;
    WsGLItem& operator=(const WsGLItem&) = delete;
    virtual ~WsGLItem() = default;

    // The clone, cast to `Item`. The caller must know that this is its class.
    template <typename Item = WsRTItem>
    Item& rtItem() const
    {
        return static_cast<Item&>(*m_rtItem);
    }
    void setRTItem(std::shared_ptr<WsRTItem> item) { m_rtItem = std::move(item); }
    WsCreator creatorPtr() const { return m_rtItem->creatorPtr; }

    // Overrides call the base class first, then create their names.
    virtual void prepareGL(GLContext&) { m_isPrepared = true; }
    bool isPrepared() const { return m_isPrepared; }
    // A subclass hands its names to the helper, which ignores those that are still 0; when the item isDeleted(), also
    // the resources that its RT item refers to.
    virtual void freeGL(WsGLDeallocHelper&) {}
    bool isDeleted() const { return m_isDeleted; }
    void markDeleted() { m_isDeleted = true; }

private:
    std::shared_ptr<WsRTItem> m_rtItem;
    bool m_isPrepared = false;
    bool m_isDeleted = false;
};
