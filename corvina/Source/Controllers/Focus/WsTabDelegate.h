// Notified of the user's actions on the tabs of a WsPaneTabView. Main thread only.
#pragma once

#include <memory>

class WsTabbedViewObject;

class WsTabDelegate {
public:
    // The user wants to add a tab. Return the new tab, or null for none.
    virtual std::shared_ptr<WsTabbedViewObject> newTab() { return nullptr; }
    // Also called when the pane gets new tabs, but not for a tab that is shown because the wanted one is disabled.
    // Indexes are positions in the row.
    virtual void tabWasSelectedAtIndex(WsTabbedViewObject& /*tab*/, int /*index*/) {}
    // The tab has already been removed from the row.
    virtual void tabWasClosed(WsTabbedViewObject& /*tab*/) {}
    virtual void tabWasDraggedFromIndexToIndex(WsTabbedViewObject& /*tab*/, int /*from*/, int /*to*/) {}

protected:
    ~WsTabDelegate() = default;
};
