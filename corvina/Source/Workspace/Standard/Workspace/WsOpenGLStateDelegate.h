// What the reader of a layout tells the objects in it: the stage and the concert that they come to. It keeps none of
// them alive.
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
    // The stage that is being read, and its shelves; null before them.
    WsStandardWorkspace* standardWorkspace() const { return m_standardWorkspace; }
    void setStandardWorkspace(WsStandardWorkspace* workspace) { m_standardWorkspace = workspace; }
    WsShelfManager* shelfManager() const { return m_shelfManager; }
    void setShelfManager(WsShelfManager* manager) { m_shelfManager = manager; }
    // The model whose control is being read; null for none.
    WsPluginModel* pluginModel() const { return m_pluginModel; }
    void setPluginModel(WsPluginModel* model) { m_pluginModel = model; }

    // The controls and shelves that were read know their stage, and live on in the coder when it cannot be read to the
    // end: they are taken from it then.
    void addControl(const std::shared_ptr<WsPluginFactory>& control) { m_controls.push_back(control); }
    void addShelf(const std::shared_ptr<WsShelf>& shelf) { m_shelves.push_back(shelf); }
    void giveUpStage();

    std::shared_ptr<WsCorvinaEngine> corvinaEngine() const override;
    // On the stage, for its screen controls: one that a later version has made is left out.
    bool leavesOutUnknownClass(const QString& className) override;

private:
    WsWorkspaceManager& m_workspaceManager;
    WsStandardWorkspace* m_standardWorkspace = nullptr;
    WsShelfManager* m_shelfManager = nullptr;
    WsPluginModel* m_pluginModel = nullptr;
    std::vector<std::weak_ptr<WsPluginFactory>> m_controls;
    std::vector<std::weak_ptr<WsShelf>> m_shelves;
};

// The delegate of whoever reads with this coder. Throws ArchiveError when it has another one, or no stage yet.
WsOpenGLStateDelegate& stageOfCoder(const Coder& coder);
