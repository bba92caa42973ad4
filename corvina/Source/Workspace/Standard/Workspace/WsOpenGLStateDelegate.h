// Tells the objects in a layout, while they are read, to which stage and concert they belong. It owns neither.
#pragma once

#include <memory>
#include <vector>

#include "corvina/Source/Mappings/EngineOfCoder.h"
#include "platform/model/archives/Coder.h"

class WsPluginFactory;
class WsPluginModel;
class WsShelf;
class WsShelfManager;
class WsStandardWorkspace;
class WsWorkspaceManager;

class WsOpenGLStateDelegate : public CoderDelegate, public WsEngineSource {
public:
    explicit WsOpenGLStateDelegate(WsWorkspaceManager& manager) : m_workspaceManager(manager) {}

    WsWorkspaceManager& workspaceManager() const { return m_workspaceManager; }
    // The stage that is being read, and its shelves; null until they exist.
    WsStandardWorkspace* standardWorkspace() const { return m_standardWorkspace; }
    void setStandardWorkspace(WsStandardWorkspace* workspace) { m_standardWorkspace = workspace; }
    WsShelfManager* shelfManager() const { return m_shelfManager; }
    void setShelfManager(WsShelfManager* manager) { m_shelfManager = manager; }
    // The model whose control is being read; null if there is none.
    WsPluginModel* pluginModel() const { return m_pluginModel; }
    void setPluginModel(WsPluginModel* model) { m_pluginModel = model; }

    // Controls and shelves that have been read already refer to their stage. If the rest cannot be read, the coder
    // keeps them alive longer than the stage, so giveUpStage() detaches them from it.
    void addControl(const std::shared_ptr<WsPluginFactory>& control) { m_controls.push_back(control); }
    void addShelf(const std::shared_ptr<WsShelf>& shelf) { m_shelves.push_back(shelf); }
    void giveUpStage();

    std::shared_ptr<WsCorvinaEngine> corvinaEngine() const override;
    // While a stage is read, screen controls of unknown classes, which a later version has written, are left out.
    bool leavesOutUnknownClass(const QString& className) override;

private:
    WsWorkspaceManager& m_workspaceManager;
    WsStandardWorkspace* m_standardWorkspace = nullptr;
    WsShelfManager* m_shelfManager = nullptr;
    WsPluginModel* m_pluginModel = nullptr;
    std::vector<std::weak_ptr<WsPluginFactory>> m_controls;
    std::vector<std::weak_ptr<WsShelf>> m_shelves;
};

// The delegate of the coder. Throws ArchiveError if the coder has another kind of delegate, or there is no stage yet.
WsOpenGLStateDelegate& stageOfCoder(const Coder& coder);
