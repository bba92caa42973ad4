// The base of all screen controls: what the stage knows of each. A control stands on a shelf, has a model that is
// stored with the layout, and a controller that shows it in the inspectors.
//
//     const auto keyboard = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPKBPlugin>(rect, shelf, stage);
//     stage.addViewItems({keyboard});
//
// Places and sizes are in blocks; y grows upwards, so the rectangle's top is the lower edge of the control. Main
// thread, but for what the stage's own thread calls.
#pragma once

#include <QVariantMap>
#include <atomic>
#include <concepts>
#include <mutex>
#include <vector>

#include "corvina/Source/Workspace/Controls/Base/WsPluginModel.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewItem.h"
#include "platform/model/Key.h"
#include "platform/model/NotificationCenter.h"

class WsMaskedDictionary;
class WsPluginController;
class WsStandardWorkspace;
class WsWorkspaceManager;

class WsPluginFactory : public Object, public WsViewItem {
public:
    // A new control. One that sits on shelves gets its own when `shelf` is the background.
    template <std::derived_from<WsPluginFactory> T>
    static std::shared_ptr<T> pluginWithRectInShelfStandardWorkspace(
        const QRectF& rect, const std::shared_ptr<WsShelf>& shelf, WsStandardWorkspace& workspace)
    {
        const auto plugin = construct<T>();
        plugin->initWithRectInShelfStandardWorkspace(rect, shelf, workspace);
        return plugin;
    }

    WsPluginFactory();
    WsPluginFactory(const WsPluginFactory&) = delete;
    ~WsPluginFactory() override;
    void teardown() override;

    void initWithRectInShelfStandardWorkspace(
        const QRectF& rect, std::shared_ptr<WsShelf> shelf, WsStandardWorkspace& workspace);
    virtual void initWithModelInStandardWorkspace(
        const std::shared_ptr<WsPluginModel>& model, WsStandardWorkspace& workspace);

    // Called once when the control's stage is that of the document, which for one that is read comes later: makes the
    // control known there and lets it follow the nodes.
    virtual void didEnterWorkspace();

    const std::shared_ptr<WsPluginModel>& pluginModel() const { return m_pluginModel; }
    const std::shared_ptr<WsPluginController>& controller() const { return m_controller; }
    // Null after teardown().
    WsStandardWorkspace* standardWorkspace() const { return m_standardWorkspace; }
    bool isTornDown() const override { return !m_standardWorkspace; }
    // While there is a stage.
    WsWorkspaceManager& workspaceManager() const;
    const std::shared_ptr<WsShelf>& shelf() const { return m_pluginModel->shelf(); }

    // The key of the control's assignment, mappings and settings.
    Key identity() const { return m_pluginModel->pluginIdentity(); }
    virtual void setIdentity(const std::shared_ptr<WsPluginIdentity>& identity);

    // Kinds of controls.
    bool isBackgroundObject() const override { return false; }
    virtual bool sitsOnShelf() const { return false; }
    // The size in which the palette offers it.
    virtual QSizeF prototypeUnitSize() const = 0;
    virtual QSizeF minSize() const = 0;

    QPointF renderLocation() const override { return m_pluginModel->renderLocation(); }
    void setRenderLocation(const QPointF& location) { setUnitRect({location, unitSize()}); }
    QSizeF unitSize() const { return m_pluginModel->unitSize(); }
    void setUnitSize(const QSizeF& size) { setUnitRect({renderLocation(), size}); }
    QRectF unitRect() const { return {renderLocation(), unitSize()}; }
    // Sides become 1 at least. A rectangle that leaves the stage changes nothing.
    void setUnitRect(const QRectF& rect);
    // The present size as a multiple of the prototype's.
    virtual float scalingFactor() const;
    // Whether it still fits when the stage gets that size.
    bool objectInSize(const QSizeF& size) const;
    int renderOrder() const override;
    // Reading order: below 0 when this control comes before the other, the upper one first, then the left one.
    int sortByRenderLocation(const WsPluginFactory& other) const;

    // What the control says of itself to the inspectors and to the assignment of controllers; the second adds its
    // identity and its inspector.
    virtual QVariantMap objectType() const;
    QVariantMap extendedObjectType() const;

    // The settings that the control has on the current node; null without one. From any thread but those that play.
    std::shared_ptr<WsMaskedDictionary> performanceDict() const;
    void reloadAttributeDictionary();

    QString description() const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    // A model, and a controller, of the classes that belong to this kind.
    virtual std::shared_ptr<WsPluginModel> newModel() const = 0;
    virtual std::shared_ptr<WsPluginController> newController();

    // Takes over the model. The stage is known, but may be one that is just being read.
    virtual void initWithModel(const std::shared_ptr<WsPluginModel>& model);

    // Calls `hear` on the stage's thread, until teardown().
    template <typename Details, typename Hear>
    void observeWorkspaceThread(NotificationName<Details> name, Hear hear)
    {
        m_observations.push_back(workspaceCenter().addObserver(name, std::move(hear)));
    }
    // On the stage's thread: another node is played.
    virtual void nodeChanged() { reloadAttributeDictionary(); }

private:
    NotificationCenter& workspaceCenter() const;

    std::shared_ptr<WsPluginModel> m_pluginModel;
    std::shared_ptr<WsPluginController> m_controller;
    std::atomic<WsStandardWorkspace*> m_standardWorkspace = nullptr;
    std::vector<Observation> m_observations;

    mutable std::mutex m_lock;
    std::shared_ptr<WsMaskedDictionary> m_performanceDict;
};
