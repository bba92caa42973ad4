// The base of all screen controls: what the stage knows of each. A control stands on a shelf, has a model that is
// stored with the layout, and a controller that shows it in the inspectors. Kinds of controls derive from
// WsPluginOpenGL; WsPActivityPlugin is a small one to follow.
//
//     const auto keyboard = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPKBPlugin>(rect, shelf, stage);
//     stage.addViewItems({keyboard});
//
// Its life: initWithModel(), when it is made or read; didEnterWorkspace(), when its stage is that of the document;
// teardown(), when it leaves the stage, on the main thread while no tick runs.
//
// Places and sizes are in blocks; y grows upwards, so a rectangle's top() is the lower edge of the control. The main
// thread makes, stores and edits controls. The calculate thread gives them the mouse, the ticks and the changes of
// node, and may call whatever only reads.
#pragma once

#include <QCoreApplication>
#include <QVariantMap>
#include <concepts>

#include "corvina/Source/Workspace/Controls/Base/WsPluginModel.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Controls/Themes/ThemeTarget.h"
#include "corvina/Source/Workspace/Standard/Selection/WsSelectionHandle.h"
#include "corvina/Source/Workspace/Standard/Window/WsTrackingRects.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewItem.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/model/values/Key.h"

class QMenu;
class WsController;
class WsMaskedDictionary;
class WsPGLSelectionBox;
class WsPluginController;
class WsPluginManipulate;
class WsPluginThemeEngine;
class WsShelfManager;
class WsViewState;
class WsWorkspaceManager;

class WsPluginFactory : public Object, public WsViewItem, public ThemeTarget {
    Q_DECLARE_TR_FUNCTIONS(WsPluginFactory)
public:
    using Controls = std::vector<std::shared_ptr<WsPluginFactory>>;

    // ---- Its life --------------------------------------------------------------------------------------------------

    // A new control. One that sits on shelves gets its own when `shelf` is the background.
    template <std::derived_from<WsPluginFactory> T>
    static std::shared_ptr<T> pluginWithRectInShelfStandardWorkspace(
        const QRectF& rect, const std::shared_ptr<WsShelf>& shelf, WsStandardWorkspace& workspace)
    {
        const auto plugin = construct<T>();
        plugin->initWithRectInShelfStandardWorkspace(rect, shelf, workspace);
        return plugin;
    }
    template <std::derived_from<WsPluginFactory> T>
    static std::shared_ptr<T> pluginWithModelInStandardWorkspace(
        const std::shared_ptr<WsPluginModel>& model, WsStandardWorkspace& workspace)
    {
        const auto plugin = construct<T>();
        plugin->initWithModelInStandardWorkspace(model, workspace);
        return plugin;
    }
    // One that still needs one of the init operations below; null when no control's class has that name. Mixer controls
    // go by the class of their item.
    static std::shared_ptr<WsPluginFactory> pluginOfClassNamed(const QString& name);

    WsPluginFactory();
    WsPluginFactory(const WsPluginFactory&) = delete;
    ~WsPluginFactory() override;

    void initWithRectInShelfStandardWorkspace(
        const QRectF& rect, const std::shared_ptr<WsShelf>& shelf, WsStandardWorkspace& workspace);
    virtual void initWithModelInStandardWorkspace(
        const std::shared_ptr<WsPluginModel>& model, WsStandardWorkspace& workspace);
    // The model of a new control of this class.
    virtual std::shared_ptr<WsPluginModel> pluginModelInRectSitsOnShelfShelfShelfManager(
        QRectF rect, bool sitsOnShelf, std::shared_ptr<WsShelf> shelf, WsShelfManager& shelfManager) const;

    // Makes the control known to the hardware setup and lets it follow the nodes. For a control that is read with its
    // layout this comes later than initWithModel(), where the manager still has the layout before.
    virtual void didEnterWorkspace();
    bool isInWorkspace() const { return m_didEnterWorkspace && standardWorkspace(); }
    // May be called again, and for a control whose reading has failed: standardWorkspace() is null then. A derived
    // class takes its render items away, and calls its base last.
    void teardown() override;
    bool isTornDown() const override { return !standardWorkspace(); }

    const std::shared_ptr<WsPluginModel>& pluginModel() const { return m_pluginModel; }
    std::shared_ptr<WsPluginController> controller() const { return m_controller; }
    std::shared_ptr<WsShelf> shelf() const { return m_pluginModel->shelf(); }
    // Null after teardown(). The four below need it.
    WsStandardWorkspace* standardWorkspace() const { return m_standardWorkspace; }
    WsWorkspaceManager& workspaceManager() const;
    std::shared_ptr<WsViewState> viewState() const;
    WsPluginThemeEngine& themeEngine() const;
    bool isInEditState() const;

    // The key of the control's assignment, mappings and settings.
    Key identity() const { return m_pluginModel->pluginIdentity(); }
    virtual void setIdentity(const std::shared_ptr<WsPluginIdentity>& identity);

    // ---- Its kind --------------------------------------------------------------------------------------------------

    bool isBackgroundObject() const override { return false; }
    virtual bool sitsOnShelf() const { return false; }
    virtual bool allowsResize() const { return true; }
    // The size in which the palette offers it.
    virtual QSizeF prototypeUnitSize() const = 0;
    virtual QSizeF minSize() const = 0;
    virtual QString themeName() const { return {}; }

    // Of controls with a label: the line between the two, in units of the stage, and the label's height in blocks.
    virtual std::optional<float> labelLocation() const { return {}; }
    virtual std::optional<float> textUnitHeight() const { return {}; }
    virtual bool isLabelShowing() const { return false; }
    // On a shelf: the length of the flap that bears the label.
    virtual float labelBottomLocation() const { return 0; }
    // Also hides a label for which there is no room.
    virtual void setLabelLocation(float /*location*/) {}
    // A resize begins; the label's edge has been dragged that many blocks since then.
    virtual void beginScaling() {}
    virtual void resizePluginAndTextWithHeightDiff(float /*difference*/) {}
    // False for a control that could drive a parameter and does not.
    virtual bool isMappedToParameter() const { return true; }
    // Of background plates: the controls on it, and whether they move with it.
    virtual Controls holdingPlugins() const;
    bool hasObjectInBackground(const WsPluginFactory& control) const;
    virtual bool constrainedResize() const { return false; }
    // The first is a step of undo. Main thread.
    virtual void setConstrainedResize(bool /*isConstrained*/) {}
    virtual void setInitialConstrainedResize(bool /*isConstrained*/) {}

    // What the control says of itself, under the keys of WsPluginObjectKeys.h. The second adds its identity, its
    // inspector and its group.
    virtual QVariantMap objectType() const;
    virtual QVariantMap extendedObjectType() const;
    QVariantMap pluginState() const { return {{"renderLocation", renderLocation()}}; }

    // ---- Its place -------------------------------------------------------------------------------------------------

    QPointF renderLocation() const override { return m_pluginModel->renderLocation(); }
    void setRenderLocation(const QPointF& location);
    QSizeF unitSize() const { return m_pluginModel->unitSize(); }
    void setUnitSize(const QSizeF& size);
    QRectF unitRect() const { return {renderLocation(), unitSize()}; }
    // Sides become 1 at least. A rectangle that leaves the stage changes nothing.
    virtual void setUnitRect(const QRectF& rect);

    // The same in units of the stage.
    QPointF renderPoint() const;
    QSizeF size() const;
    QRectF renderRect() const { return {renderPoint(), size()}; }
    QPointF adjustedMousePointForPoint(const QPointF& point) const { return point - renderPoint(); }
    virtual QPointF widgetLowerRightCorner() const;

    // The present size as a multiple of the prototype's.
    float scalingFactor() const { return m_scalingFactor; }
    virtual void resetScalingFactor();
    virtual void setScalingFactor(float factor);

    // Whether it still fits when the stage gets that size.
    bool objectInSize(const QSizeF& size) const;
    int renderOrder() const override;
    // Reading order: below 0 when this control comes before the other, the upper one first, then the left one.
    int sortByRenderLocation(const WsPluginFactory& other) const;

    // ---- Settings of the current node ------------------------------------------------------------------------------

    // Null without a current node.
    std::shared_ptr<WsMaskedDictionary> performanceDict() const { return m_performanceDict; }
    // Fetches them anew and hands them to loadPerformanceDataDict().
    virtual void reloadAttributeDictionary();

    // ---- Ticks -----------------------------------------------------------------------------------------------------

    // Ask for a calculation in the next tick; the second also for new matrices. From any thread but those that play.
    virtual void setNeedsCalculate(bool needsCalculate = true);
    void setNeedsUpdateMatrix(bool needsUpdate = true);
    bool needsCalculate() const override { return m_needsCalculate || m_updateIndividualMatrix; }
    bool glowIsEnabled() const;
    void setGlowNeedsRender();

    // ---- Selection and learning ------------------------------------------------------------------------------------

    bool isSelectedPlugin() const { return m_isSelectedPlugin; }
    // For the stage, which keeps the selection.
    void setSelected(bool isSelected);
    // Null before the control has entered the stage, and after it has left.
    std::shared_ptr<WsPGLSelectionBox> selectionBox() const { return m_selectionBox; }
    virtual WsSelectionBoxClass selectionBoxClass() const { return WsSelectionBoxClass::Plain; }
    WsTrackingRects trackingRects() const;
    // Assigns the controller to this control.
    virtual void learnedController(const WsController& controller);

    // ---- The mouse, and editing the layout: WsPluginFactoryEditing.cpp ---------------------------------------------

    bool isPointInEvent(const WsMouseEvent& event) const override;
    bool isPointInActionEvent(const WsMouseEvent& event) const override;
    // Whether it shows within that part of the window, wholly or partly.
    bool isRectInBounds(const QRectF& bounds) const;
    bool mouseEventRequiresHitTest(const WsMouseEvent& event) const override;

    // In layout mode the mouse moves and resizes the control, otherwise it plays it. A press that was played is played
    // to its end, whatever has become of the mode and the modifier keys.
    void invokeMouseAction(WsMouseEvent& event) override;
    void doLeftMouseDown(const WsMouseEvent& event);
    void doLeftMouseDragged(const WsMouseEvent& event);
    void doLeftMouseUp(const WsMouseEvent& event);
    void doScrollWheel(const WsMouseEvent& event);
    bool shouldDoMetaActionWithEvent(const WsMouseEvent& event) const;
    // Begins a move or resize of `objects`, or else of the selection, and ends it.
    void startDragWithEventHandleObjects(
        const WsMouseEvent& event, WsSelectionHandle handle, const std::optional<Controls>& objects = {});
    void endEvent();
    // The one that is under way; null for none.
    std::shared_ptr<WsPluginManipulate> manipulateAction() const { return m_manipulateAction; }

    // Whether it is shown as lined up with the control that is being dragged.
    bool locked() const;
    bool drawAsLocked() const { return locked() || isInEditState(); }

    // A move or resize notes where the controls are before it begins, and registers that on the main thread when it has
    // ended. Without such a note nothing is registered.
    struct UndoSnapshot {
        WsPluginPlaces places;                      // also of the controls on a plate
        std::shared_ptr<WsPluginModel> undoTarget;  // registers the step
    };
    UndoSnapshot undoDictionaryForSet(const Controls& controls) const;
    void createDictionaryForUndo(const Controls& controls) { m_dragDictionary = undoDictionaryForSet(controls); }
    void registerUndoWithNameShelves(const QString& name, const std::vector<WsShelfUndoRecord>& shelves = {});

    // Always the same menu, which the control owns. Main thread.
    QMenu* menuForMouseEvent(const WsMouseEvent& event);
    void removeSelf();

    QString description() const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    // A model, and an inspector, of the classes that belong to this kind.
    virtual std::shared_ptr<WsPluginModel> newModel() const { return make<WsPluginModel>(); }
    virtual std::shared_ptr<WsPluginController> newController();
    // For a control that changes its kind.
    void setController(const std::shared_ptr<WsPluginController>& controller);
    void resetSelectionBox();

    // Takes over the model. The stage is known, but may be one that is just being read.
    virtual void initWithModel(const std::shared_ptr<WsPluginModel>& model);

    // Calls `hear` on the calculate thread, until teardown(). For didEnterWorkspace().
    template <typename Details, typename Hear>
    void observeWorkspaceThread(NotificationName<Details> name, Hear hear)
    {
        m_observations.push_back(workspaceCenter().addObserver(name, std::move(hear)));
    }
    // On the calculate thread: another node is played.
    virtual void nodeChanged() { reloadAttributeDictionary(); }
    // On that thread or the main one. Not called without a current node.
    virtual void loadPerformanceDataDict(WsMaskedDictionary& /*settings*/) {}

    // Playing, on the calculate thread. Each mouseDown() gets its mouseUp(), unless teardown() comes first.
    virtual void mouseDown(const WsMouseEvent& /*event*/) {}
    virtual void mouseDragged(const WsMouseEvent& /*event*/) {}
    virtual void mouseUp(const WsMouseEvent& /*event*/) {}
    virtual void scrollWheel(const WsMouseEvent& /*event*/) {}

    // For a tick: whether that was asked for since the last one.
    bool takeNeedsCalculate() { return m_needsCalculate.exchange(false); }
    bool takeNeedsUpdateMatrix() { return m_updateIndividualMatrix.exchange(false); }
    bool needsUpdateMatrix() const { return m_updateIndividualMatrix; }

private:
    NotificationCenter& workspaceCenter() const;
    std::shared_ptr<WsPluginFactory> backgroundPlate() const;
    void finishDrag(const WsMouseEvent* release);

    std::shared_ptr<WsPluginModel> m_pluginModel;
    Guarded<std::shared_ptr<WsPluginController>> m_controller;
    Guarded<std::shared_ptr<WsMaskedDictionary>> m_performanceDict;
    std::atomic<WsStandardWorkspace*> m_standardWorkspace = nullptr;
    std::vector<Observation> m_observations;
    bool m_didEnterWorkspace = false;

    std::atomic<float> m_scalingFactor = 1;
    std::atomic<bool> m_needsCalculate = false;
    std::atomic<bool> m_updateIndividualMatrix = false;
    std::atomic<bool> m_isSelectedPlugin = false;

    Guarded<std::shared_ptr<WsPGLSelectionBox>> m_selectionBox;
    Guarded<std::shared_ptr<WsPluginManipulate>> m_manipulateAction;
    bool m_beganDrag = false;
    bool m_isPlayed = false;  // mouseDown() has had no mouseUp() yet
    Guarded<std::optional<UndoSnapshot>> m_dragDictionary;
    QMenu* m_contextMenu = nullptr;  // until teardown()
};
