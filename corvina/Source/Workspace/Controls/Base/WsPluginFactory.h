// Base class of all screen controls, as the stage knows them. A control stands on a shelf, has a model that is stored
// with the layout, and a controller that shows it in the inspectors. Kinds of controls derive from WsPluginOpenGL;
// WsPActivityPlugin is a small one to follow.
//
//     const auto keyboard = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPKBPlugin>(rect, shelf, stage);
//     stage.addViewItems({keyboard});
//
// Life cycle: initWithModel() when the control is created or read from a layout; didEnterWorkspace() when its stage
// becomes the document's stage; teardown() when it leaves the stage, on the main thread while no tick runs.
//
// Places and sizes are in blocks; y grows upwards, so a rectangle's top() is the lower edge of the control. The main
// thread makes, stores and edits controls. The calculate thread delivers mouse events, ticks and changes of the node,
// and may call functions that only read.
#pragma once

#include <QCoreApplication>
#include <QVariantMap>
#include <concepts>

#include "corvina/Source/Workspace/Controls/Base/WsPluginModel.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Controls/Themes/ThemeTarget.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsDrawingOrder.h"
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

    // ---- Life cycle ------------------------------------------------------------------------------------------------

    // Creates a control. If it needs a shelf and `shelf` is the background, it gets a shelf of its own.
    template <std::derived_from<WsPluginFactory> T>
    static std::shared_ptr<T> pluginWithRectInShelfStandardWorkspace(
        const QRectF& rect, const std::shared_ptr<WsShelf>& shelf, WsStandardWorkspace& workspace)
    {
        const auto plugin = construct<T>();
        plugin->initWithRectInShelfStandardWorkspace(rect, shelf, workspace);
        return plugin;
    }
    // Creates a control by class name, to be completed by one of the init functions below. Null if no control class has
    // that name. For a mixer control, pass the class name of its item.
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

    // Registers the control with the hardware setup and starts to follow the current node. For a control that is read
    // with its layout this is called later than initWithModel(), because the manager still has the previous layout
    // while reading.
    virtual void didEnterWorkspace();
    bool isInWorkspace() const { return m_didEnterWorkspace && standardWorkspace(); }
    // May be called more than once, and for a control that could not be read; standardWorkspace() is null then.
    // Overrides remove their render items, and call the base class last.
    void teardown() override;
    bool isTornDown() const override { return !standardWorkspace(); }

    const std::shared_ptr<WsPluginModel>& pluginModel() const { return m_pluginModel; }
    std::shared_ptr<WsPluginController> controller() const { return m_controller; }
    std::shared_ptr<WsShelf> shelf() const { return m_pluginModel->shelf(); }
    // Null after teardown(). The four functions below must not be called then.
    WsStandardWorkspace* standardWorkspace() const { return m_standardWorkspace; }
    WsWorkspaceManager& workspaceManager() const;
    std::shared_ptr<WsViewState> viewState() const;
    WsPluginThemeEngine& themeEngine() const;
    bool isInEditState() const;

    // The key of the control's assignment, mappings and settings.
    Key identity() const { return m_pluginModel->pluginIdentity(); }
    virtual void setIdentity(const std::shared_ptr<WsPluginIdentity>& identity);

    // ---- Kind of control -------------------------------------------------------------------------------------------

    bool isBackgroundObject() const override { return false; }
    virtual bool sitsOnShelf() const { return false; }
    virtual bool allowsResize() const { return true; }
    // The size in which the palette offers it.
    virtual QSizeF prototypeUnitSize() const = 0;
    virtual QSizeF minSize() const = 0;
    virtual QString themeName() const { return {}; }

    // For controls with a label: the position of the line between control and label in stage units, and the label's
    // height in blocks.
    virtual std::optional<float> labelLocation() const { return {}; }
    virtual std::optional<float> textUnitHeight() const { return {}; }
    virtual bool isLabelShowing() const { return false; }
    // For controls on a shelf: the length of the flap that carries the label.
    virtual float labelBottomLocation() const { return 0; }
    // Hides the label if there is no room for it.
    virtual void setLabelLocation(float /*location*/) {}
    // Start of a label resize, and the distance in blocks that the label's edge has been dragged since then.
    virtual void beginScaling() {}
    virtual void resizePluginAndTextWithHeightDiff(float /*difference*/) {}
    // False for a control that could drive a parameter but is not mapped to one.
    virtual bool isMappedToParameter() const { return true; }
    // For background plates: the controls on the plate, and whether they move with it.
    virtual Controls holdingPlugins() const;
    bool hasObjectInBackground(const WsPluginFactory& control) const;
    virtual bool constrainedResize() const { return false; }
    // setConstrainedResize() registers undo. Main thread only.
    virtual void setConstrainedResize(bool /*isConstrained*/) {}
    virtual void setInitialConstrainedResize(bool /*isConstrained*/) {}

    // Describes the control, under the keys of WsPluginObjectKeys.h. extendedObjectType() adds its identity, its
    // inspector and its group.
    virtual QVariantMap objectType() const;
    virtual QVariantMap extendedObjectType() const;

    // ---- Position and size -----------------------------------------------------------------------------------------

    QPointF renderLocation() const override { return m_pluginModel->renderLocation(); }
    void setRenderLocation(const QPointF& location);
    QSizeF unitSize() const { return m_pluginModel->unitSize(); }
    void setUnitSize(const QSizeF& size);
    QRectF unitRect() const { return {renderLocation(), unitSize()}; }
    // Width and height become at least 1. A rectangle that is not entirely on the stage is ignored.
    virtual void setUnitRect(const QRectF& rect);

    // The control's place in stage units.
    QPointF renderPoint() const;
    QSizeF size() const;
    QRectF renderRect() const { return {renderPoint(), size()}; }
    QPointF adjustedMousePointForPoint(const QPointF& point) const { return point - renderPoint(); }
    virtual QPointF widgetLowerRightCorner() const;

    // The current size divided by the prototype's size.
    float scalingFactor() const { return m_scalingFactor; }
    virtual void resetScalingFactor();
    virtual void setScalingFactor(float factor);

    // True if the control would still fit on a stage of that size.
    bool objectInSize(const QSizeF& size) const;
    int renderOrder() const override;
    // Compares in reading order: top to bottom, then left to right. Negative if this control comes first.
    int sortByRenderLocation(const WsPluginFactory& other) const;
    virtual WsStageLayer layer() const { return WsStageLayer::Controls; }
    WsDrawingOrder drawingOrder() const;

    // ---- Settings of the current node ------------------------------------------------------------------------------

    // Null if there is no current node.
    std::shared_ptr<WsMaskedDictionary> performanceDict() const { return m_performanceDict; }
    // Loads the settings again and passes them to loadPerformanceDataDict().
    virtual void reloadAttributeDictionary();

    // ---- Ticks -----------------------------------------------------------------------------------------------------

    // Request a calculation in the next tick; setNeedsUpdateMatrix() also has the matrices updated. Thread-safe, but
    // not real-time safe.
    virtual void setNeedsCalculate(bool needsCalculate = true);
    void setNeedsUpdateMatrix(bool needsUpdate = true);
    bool needsCalculate() const override { return m_needsCalculate || m_updateIndividualMatrix; }
    bool glowIsEnabled() const;
    void setGlowNeedsRender();

    // ---- Selection and learning ------------------------------------------------------------------------------------

    bool isSelectedPlugin() const { return m_isSelectedPlugin; }
    // Called by the stage, which owns the selection.
    void setSelected(bool isSelected);
    // Null until the control has entered the stage, and after it has left.
    std::shared_ptr<WsPGLSelectionBox> selectionBox() const { return m_selectionBox; }
    virtual WsSelectionBoxClass selectionBoxClass() const { return WsSelectionBoxClass::Plain; }
    WsTrackingRects trackingRects() const;
    // Assigns the controller to this control.
    virtual void learnedController(const WsController& controller);

    // ---- The mouse, and editing the layout: WsPluginFactoryEditing.cpp ---------------------------------------------

    bool isPointInEvent(const WsMouseEvent& event) const override;
    bool isPointInActionEvent(const WsMouseEvent& event) const override;
    // True if any part of the control is visible within that part of the window.
    bool isRectInBounds(const QRectF& bounds) const;
    bool mouseEventRequiresHitTest(const WsMouseEvent& event) const override;

    // In layout mode the mouse moves and resizes the control, otherwise it plays it. A press that started to play the
    // control does so until the release, even if the mode or the modifier keys change meanwhile.
    void invokeMouseAction(WsMouseEvent& event) override;
    void doLeftMouseDown(const WsMouseEvent& event);
    void doLeftMouseDragged(const WsMouseEvent& event);
    void doLeftMouseUp(const WsMouseEvent& event);
    void doScrollWheel(const WsMouseEvent& event);
    bool shouldDoMetaActionWithEvent(const WsMouseEvent& event) const;
    // Start and end a move or resize of `objects`, by default of the selection.
    void startDragWithEventHandleObjects(
        const WsMouseEvent& event, WsSelectionHandle handle, const std::optional<Controls>& objects = {});
    void endEvent();
    // The move or resize in progress; null if there is none.
    std::shared_ptr<WsPluginManipulate> manipulateAction() const { return m_manipulateAction; }

    // True if the control is shown as aligned with the control that is being dragged.
    bool locked() const;
    bool drawAsLocked() const { return locked() || isInEditState(); }

    // The places of the controls before a move or resize. Undo is registered from it on the main thread, after the move
    // or resize has ended. Without a snapshot no undo is registered.
    struct UndoSnapshot {
        WsPluginPlaces places;                      // including the controls on a plate
        std::shared_ptr<WsPluginModel> undoTarget;  // the model that registers undo
    };
    UndoSnapshot undoDictionaryForSet(const Controls& controls) const;
    void createDictionaryForUndo(const Controls& controls) { m_dragDictionary = undoDictionaryForSet(controls); }
    void registerUndoWithNameShelves(const QString& name, const std::vector<WsShelfUndoRecord>& shelves = {});

    // Always returns the same menu, which the control owns. Main thread only.
    QMenu* menuForMouseEvent(const WsMouseEvent& event);
    void removeSelf();

    QString description() const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    template <std::derived_from<WsPluginFactory> T>
    static std::shared_ptr<T> pluginWithModelInStandardWorkspace(
        const std::shared_ptr<WsPluginModel>& model, WsStandardWorkspace& workspace)
    {
        const auto plugin = construct<T>();
        plugin->initWithModelInStandardWorkspace(model, workspace);
        return plugin;
    }
    QVariantMap pluginState() const { return {{"renderLocation", renderLocation()}}; }

protected:
    // Create the model and the inspector for this kind of control.
    virtual std::shared_ptr<WsPluginModel> newModel() const { return make<WsPluginModel>(); }
    virtual std::shared_ptr<WsPluginController> newController();
    // Replaces the inspector, for a control that is converted to another kind.
    void setController(const std::shared_ptr<WsPluginController>& controller);
    void resetSelectionBox();

    // Attaches the model. standardWorkspace() is already set, but that stage may still be being read.
    virtual void initWithModel(const std::shared_ptr<WsPluginModel>& model);

    // Calls `hear` on the calculate thread for every notification, until teardown(). To be called in
    // didEnterWorkspace().
    template <typename Details, typename Hear>
    void observeWorkspaceThread(NotificationName<Details> name, Hear hear)
    {
        m_observations.push_back(workspaceCenter().addObserver(name, std::move(hear)));
    }
    // Called on the calculate thread when another node is played.
    virtual void nodeChanged() { reloadAttributeDictionary(); }
    // Called on the calculate thread or the main thread, and only if there is a current node.
    virtual void loadPerformanceDataDict(WsMaskedDictionary& /*settings*/) {}

    // Mouse events that play the control, on the calculate thread. Every mouseDown() is followed by a mouseUp(), unless
    // teardown() comes first.
    virtual void mouseDown(const WsMouseEvent& /*event*/) {}
    virtual void mouseDragged(const WsMouseEvent& /*event*/) {}
    virtual void mouseUp(const WsMouseEvent& /*event*/) {}
    virtual void scrollWheel(const WsMouseEvent& /*event*/) {}

    // For the tick: returns whether a calculation was requested since the last tick, and clears the request.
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
