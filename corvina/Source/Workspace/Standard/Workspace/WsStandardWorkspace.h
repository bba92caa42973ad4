// The stage of a layout: the screen controls, and the shelves that they stand on. A thread of its own takes what the
// performance engine has for the stage, 30 times a second. Main thread, where nothing else is said.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "corvina/Source/Workspace/Standard/Workspace/ReentrantSharedMutex.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

class WsPluginGroups;
class WsShelfManager;

class WsStandardWorkspace : public Object {
public:
    using Controls = std::vector<std::shared_ptr<WsPluginFactory>>;

    WsStandardWorkspace();  // for archives
    // An empty stage. The manager outlives it.
    explicit WsStandardWorkspace(WsWorkspaceManager& manager);
    void teardown() override;
    // Called once when the stage is that of the document: its controls come alive.
    void didBecomeCurrent();

    // The stage's thread. When stopDrawing() returns it has ended, and does not start again.
    void startDrawing();
    void stopDrawing();

    WsWorkspaceManager& workspaceManager() const { return *m_workspaceManager; }
    std::shared_ptr<WsViewState> viewState() const { return m_workspaceManager->viewState(); }
    const std::shared_ptr<WsShelfManager>& shelfManager() const { return m_shelfManager; }
    const std::shared_ptr<WsPluginGroups>& pluginGroups() const { return m_pluginGroups; }
    // The stage's size in blocks.
    QSizeF unitSize() const;

    // Not yet steps of undo. A control that is removed is torn down.
    void addViewItems(const Controls& controls);
    void removeViewItems(const Controls& controls);
    // A copy. From any thread but those that play.
    Controls viewObjects() const;
    QList<WsTypeAndPosition> objectsTypesAndPositions() const;

    // Keep the stage as it is, and its thread waiting. From any thread but those that play, on which calls nest.
    void calcLock() { m_viewItemsRWLock.lock(); }
    void calcUnlock() { m_viewItemsRWLock.unlock(); }

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    void threadedCalculate(WsCorvinaEngine& engine);

    WsWorkspaceManager* m_workspaceManager = nullptr;
    std::shared_ptr<WsShelfManager> m_shelfManager;
    std::shared_ptr<WsPluginGroups> m_pluginGroups;

    mutable ReentrantSharedMutex m_viewItemsRWLock;
    Controls m_viewItems;

    std::thread m_calculateThread;
    std::mutex m_endLock;
    std::condition_variable m_end;
    bool m_endThreadedCalculate = false;
};
