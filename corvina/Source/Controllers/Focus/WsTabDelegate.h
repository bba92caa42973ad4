// Told what the user does with the tabs of a WsPaneTabView. Main thread only.
#pragma once

#include <memory>

class WsTabbedViewObject;

class WsTabDelegate {
public:
    // The user wants another tab: the one to add at the end, or null.
    virtual std::shared_ptr<WsTabbedViewObject> newTab() { return nullptr; }
    // Also when the pane has got new tabs. Indexes are positions in the row.
    virtual void tabWasSelectedAtIndex(WsTabbedViewObject& /*tab*/, int /*index*/) {}
    // It has left the row already.
    virtual void tabWasClosed(WsTabbedViewObject& /*tab*/) {}
    virtual void tabWasDraggedFromIndexToIndex(WsTabbedViewObject& /*tab*/, int /*from*/, int /*to*/) {}

protected:
    ~WsTabDelegate() = default;
};
