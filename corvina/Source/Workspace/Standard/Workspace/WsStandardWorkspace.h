// The stage of a layout: the screen controls, the shelves that they stand on, and the picture of them.
//
// Three threads work on it. The main thread edits. The calculate thread ticks 30 times a second: it fetches what the
// performance engine has queued for the stage, runs the mouse events, and lets the controls that have changed queue
// render commands. The draw thread has the OpenGL context; it sleeps until there are commands, carries them out and
// draws a frame. It reads nothing of the controls, so no edit waits for a frame.
//
// Locks, in the order in which they may be taken: the tick's (EditingLock), the view items' (calcLock(); the
// engine's configuration comes before it), the key elements', and last those of shelves and groups.
//
// Main thread, unless noted otherwise. "Any thread" means thread-safe, but not real-time safe. The class is implemented
// in several files, one for each section below.
#pragma once

#include <QCoreApplication>
#include <QImage>
#include <atomic>
#include <functional>
#include <future>
#include <vector>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderHost.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/renderItemStore.h"
#include "corvina/Source/Workspace/Standard/Workspace/Threads/ReentrantSharedMutex.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/base/NotificationName.h"

class LiveClickEventHandlerProtocol;
class QMenu;
class QMimeData;
class QWindow;
class StageFrame;
class UndoManager;
class WsEventQueue;
class WsGLRenderer;
class WsKeyboardLayer;
class WsLDHUD;
class WsMapping;
class WsMouseEvent;
class WsPluginController;
class WsPluginGroups;
class WsPluginModel;
class WsShelf;
class WsShelfManager;
class WsThreadedNotificationObject;
class WsViewItem;
struct WsPluginPlace;

class WsStandardWorkspace final : public Object, public WsRenderHost {
    Q_DECLARE_TR_FUNCTIONS(WsStandardWorkspace)
public:
    using Control = std::shared_ptr<WsPluginFactory>;
    using Controls = std::vector<Control>;
    using Model = std::shared_ptr<WsPluginModel>;
    using Models = std::vector<Model>;

    // ---- Life cycle, parts and archives (WsStandardWorkspace.cpp) --------------------------------------------------

    // Sent by the document when it has another stage.
    static constexpr NotificationName<> didBecomeCurrentNotification {"Workspace Did Become Current Notification"};

    WsStandardWorkspace();  // for reading archives
    // Creates an empty stage. The manager must outlive it.
    explicit WsStandardWorkspace(WsWorkspaceManager& manager);
    ~WsStandardWorkspace() override;
    // Called once, when the stage becomes the document's stage: activates its controls.
    void didBecomeCurrent();
    // Stops the threads, tears down all controls and shelves, and frees the stage's OpenGL resources.
    void teardown() override;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // Any thread.
    WsWorkspaceManager& workspaceManager() const { return *m_workspaceManager; }
    std::shared_ptr<WsViewState> viewState() const { return m_workspaceManager->viewState(); }
    const std::shared_ptr<WsShelfManager>& shelfManager() const { return m_shelfManager; }
    const std::shared_ptr<WsPluginGroups>& pluginGroups() const { return m_pluginGroups; }
    UndoManager* undoManager() const;

    // The user's preferences. Any thread.
    static float mouseParameterSensitivity();
    static float patchSelectorAnimationTime();
    static bool showsFPSMeter();
    static int targetFrameRate();

    // ---- View items (WsStandardWorkspaceViewItems.cpp) -------------------------------------------------------------

    // Each registers undo. A control that is removed is torn down; undo creates a new one from its model.
    void addViewItems(const Controls& controls);
    void removeViewItems(const Controls& controls);
    // The same, but only in layout mode.
    void addItems(const Controls& controls);
    void removeItems(const Controls& controls);
    // Removes the plates of these controls, with undo, and selects the controls that stood on them.
    void _removeGroups(const Controls& controls);
    // Registers undo for the selected controls as new ones, after a drag that has created them without undo.
    void newlyCreatedUndoForSelection();
    // Removes empty shelves, and controls that are on no shelf.
    void cleanupPlugins();

    // Assigns to each plate the controls that are entirely on it. The first function does this later, and can be called
    // from any thread.
    void regroupBackgroundObjects();
    void lockedRegroupBackgroundObjects();
    // Null if the control is not on a plate. Any thread.
    Control backgroundObjectForPlugin(const WsPluginFactory& control) const;

    // Return copies: the controls; the controls in reading order; the plates; controls and plates; and all of these
    // with the shelves, once the shelves have been shown. Any thread.
    Controls viewObjects() const;
    // The layer whose bar, above the keys of a keyboard, is drawn there. Pixels count upwards. Null if there is none.
    std::shared_ptr<WsKeyboardLayer> keyboardLayerAt(const QPointF& pixel) const;
    Controls viewObjectsInReadingOrder() const;
    Controls backgroundObjects() const;
    Controls selectableViewItems() const;
    std::vector<std::shared_ptr<WsViewItem>> viewItems() const;
    QList<WsTypeAndPosition> objectsTypesAndPositions() const;
    // Lock the view items: they cannot be changed, and the tick cannot calculate them. Any thread; calls can be nested.
    void calcLock() { m_viewItemsRWLock.lock(); }
    void calcUnlock() { m_viewItemsRWLock.unlock(); }

    // ---- Dragging onto the stage (Selection/WsStandardWorkspaceDropping.cpp) ---------------------------------------
    //
    // The dragged item becomes a control as soon as the pointer is at a place where the control can stand. From then on
    // it moves with the pointer. The caller switches undo off for each of these steps; newlyCreatedUndoForSelection()
    // makes the drop one step of undo. Locations count pixels.

    // The description of the dragged item: see StagePasteboard.h. Empty if there is none. Any thread.
    QVariantMap draggingPlist() const;
    void setDraggingPlist(const QVariantMap& plist);
    // Returns true if the item is on the stage now. The pasteboard is that of the drag.
    bool setDragAtLocationWithPasteboard(const QPointF& location, const QMimeData& pasteboard);
    // The drop.
    void finishDraggingTargetAtLocation(const QPointF& location);
    // Call this when the drag has left the stage, or failed: removes what the drag has created.
    void resetDraggingTarget();
    // Creates the item and selects it. Without a shelf it is put on the panel, or on a new shelf of its own. Returns an
    // empty set if it does not fit there, and outside layout mode.
    Controls createItemAtLocationInShelf(const QPointF& location, std::shared_ptr<WsShelf> shelf = {});
    // The damage in the dragged copy of controls; null if there is none. Main thread only.
    const QString& draggingProblem() const;
    // Where the pointer holds the control that moves with it, in blocks from the control's origin. Any thread.
    QPointF dragHoldPoint() const;

    // ---- Copies (Selection/WsStandardWorkspaceCopying.cpp) ---------------------------------------------------------
    //
    // A copy is an archive of controls from one shelf, or from the panel, with their settings, assignments and
    // mappings.

    // The selection, including all controls on its grouped plates.
    Controls encodingGroupFromSelection() const;
    // Copies the controls that are on the same shelf or panel as `target`, by default as the first one in reading
    // order. Empty, and logged, if they cannot be archived.
    QByteArray encodedArchiveForCopyingTarget(const Control& target = {});
    // Copies the group of the first selected control, with its plate. Empty if it has no group.
    QByteArray encodedArchiveFromSelectedGroup();
    QByteArray encodedArchiveForCopyingFromElementsTargetPlugin(const Controls& elements, const Control& target = {});

    struct PastePlace {
        // After a cut: restores the same controls, with their identities and their places.
        bool retainIdentity = false;
        // The offset of controls that are pasted on the panel. Controls of a shelf are pasted on `inShelf`, or else on
        // the shelf of that row, which by default is twice the offset above their own.
        QPointF offsetLocation {};
        std::shared_ptr<WsShelf> inShelf {};
        std::optional<int> shelfRow {};
        // Nothing is pasted unless all of it fits. If this is off, controls that do not fit are pasted at the nearest
        // place on the panel.
        bool resetToCenterIfOutsideBounds = true;
        // A grouped control from the palette: it has controllers of its own, and no mappings but those of selectors.
        bool asMetaObject = false;
    };
    // Adds the controls of a copy and selects them, as one undo step. Returns an empty set if they do not fit, outside
    // layout mode, and if the copy is damaged. `error` describes the damage, even if only some of the controls are
    // lost.
    Controls addObjectsFromEncodedData(const QByteArray& data, const PastePlace& place, QString* error = nullptr);
    // The same, but each time two blocks further to the right and down.
    Controls addObjectsFromEncodedDataRetainIdentity(
        const QByteArray& data, bool retainIdentity, QString* error = nullptr);

    // ---- The selection (Selection/WsStandardWorkspaceSelection.cpp) ------------------------------------------------
    //
    // Selected controls are called key elements. The workspace controller is notified of each change. Any thread.

    Controls keyPluginElementsSet() const;
    bool isKeyPluginElement(const Control& control) const;
    bool areKeyPluginElementsSelected() const { return selectedKeyPluginElementsCount() > 0; }
    size_t selectedKeyPluginElementsCount() const;
    // One of the selected controls, preferably the one that is being dragged onto the stage; null if there is none.
    Control activePluginElement() const;
    // Whether it shows a selection box.
    bool isActivePluginElement(const Control& control) const;
    // In layout mode, the menu of the only selected control; else null. Main thread only.
    QMenu* keyPluginElementMenuForEvent(const WsMouseEvent& event) const;

    // Selects only this control; null selects none.
    void setKeyPluginElement(const Control& control);
    // Call it for each control that is changed by undo or redo. Selects all those of the same step, so that the user's
    // next edit is for all of them again. Main thread only.
    void selectForUndo(const Control& control);
    // These three select only in layout mode. The second one deselects a control that is selected.
    void addKeyPluginElement(const Control& control);
    void smartAddRemoveKeyPluginElement(const Control& control);
    void selectAllPluginElements();
    void removeAllKeyPluginElements();
    // Removes the selected controls, or the given ones, from the stage. Nothing is selected afterwards. Main thread
    // only.
    void deleteAllKeyPluginElements() { deletePluginElements(keyPluginElementsSet()); }
    void deletePluginElements(const Controls& controls);
    // Selects the controls that would not fit on a stage of that many blocks. Returns false, and changes nothing, if
    // all would fit.
    bool itemExistsSelectOutsideOfTargetSize(const QSizeF& size);
    // In reading order, the panel before the shelves. After the last control it continues with the first.
    void setSelectionToNextObject(bool forwards);
    // Only the active control stays selected.
    void selectProperElementsAfterModeSwitch();
    void selectionChanged();
    // Clears the selection on the stage of the document that sends it.
    static constexpr NotificationName<> deselectAllNotification {"Deselect All Selected Notification"};

    // While this is on, the control that learns follows the selection. From any thread.
    bool learnModeEnabled() const { return m_learnModeEnabled; }
    void setLearnModeEnabledInPlugin(bool isEnabled, const Control& control);
    // Called by the controller to show whether learn mode is on.
    void learnModeStateUpdated(bool isEnabled);

    // Access to the controls by their identities and descriptions. Empty or null if there is none.
    Control pluginForIdentity(const Key& identity) const;
    Key activePluginIdentity() const;
    QList<QVariantMap> keyPluginElementsObjectTypes() const;
    // Ignores an identity that no control, or no keyboard, has. Main thread only.
    void setActivePluginIdentity(const Key& identity);
    void setNameForKeyboardIdentity(const QString& name, const Key& identity);

    // The sender is the identity of the active control.
    struct ParameterLearned {
        std::shared_ptr<WsMapping> parameterMapping;
    };
    static constexpr NotificationName<ParameterLearned> parameterLearnedNotification {"Parameter Learned Notification"};
    void activePluginPostPluginParameterLearnedNotification(const ParameterLearned& details) const;

    // ---- The mouse (Selection/WsStandardWorkspaceMouse.cpp) --------------------------------------------------------

    // The object that gets the event; null if there is none. Drags and releases go to the object that was pressed.
    std::shared_ptr<LiveClickEventHandlerProtocol> targetObjectForEvent(const WsMouseEvent& event);
    // Updates the selection, and queues the event for its target. Returns true if the stage needs the rest of the
    // press. In edit mode the first click on a control only selects it.
    bool mouseEvent(const std::shared_ptr<WsMouseEvent>& event);
    // True if the last press has grabbed a handle with Alt, or has selected a control in edit mode.
    bool inAction() const;
    void setMousePrefersShelves(bool prefers);
    // While this is on, grouping works the other way round: grouped plates move without their controls, and the other
    // plates take theirs along. Any thread.
    bool invertPanelLocking() const;
    void setInvertPanelLocking(bool inverts);
    // The press, drags and release of a rubber band, which inverts the selection of what it touches.
    void mouseDragSelection(WsMouseEvent& event);
    // True if a control that is being dragged onto the stage has taken its shelf along. Any thread.
    bool isMovingShelf() const;

    // Tell the workspace controller where shelves and selected controls can be grabbed in layout mode. With `refresh`,
    // it also passes that to the view. Any thread.
    void updateShelfTrackingRects(bool refresh);
    void updatePluginTrackingRects(bool refresh);
    void updateAllTrackingRects();

    // ---- Placing controls (Selection/WsStandardWorkspacePlacement.cpp) ---------------------------------------------
    //
    // Each function registers undo. Offsets are in blocks, upwards on the screen.

    // A grouped plate takes its controls along.
    void setPluginModelToRenderLocationUndoString(const Model& model, const QPointF& location, const QString& name);
    // All of them move, or none if one of them would leave the stage. The first function works only in layout mode.
    void moveSelectedObject(const QPointF& offset);
    void moveObjectModelsByOffset(const Models& models, const QPointF& offset);
    // Called by the model that has registered undo for a move or resize: restores the controls, their labels and the
    // selection.
    void revertPluginDictForPluginModel(
        const std::vector<WsPluginPlace>& places, const QString& name, WsPluginModel& model);

    // ---- Arranging the selection (Selection/WsStandardWorkspaceArranging.cpp) --------------------------------------

    // A group is a plate that keeps the controls on it together. Grouping makes one, or adds to the first one in the
    // selection; ungrouping leaves the plate. Each function registers undo.
    void setGrouped(bool isGrouped);
    // Whether the selection has something to ungroup, and something to group.
    bool isGrouped() const;
    bool isUngrouped() const;
    bool itemsFromMultipleShelvesSelected() const;

    // Compares each control with the others on its shelf.
    bool containsOverlappingObjects() const;
    void selectOverlappingObjects();

    // The selected controls, but the plate in place of the controls that are grouped on it. With `flipsGroups`, the
    // plates that are not grouped replace their controls instead. Any thread.
    Controls arrangingElements(bool flipsGroups = false) const;
    // The rectangle around the arranged controls, or around their centres.
    QRectF dimensionsRect(bool ofCenters) const;
    // Align within dimensionsRect(). Each function registers undo.
    void alignHorizontalLeft() { align(Qt::Horizontal, 0, tr("Align Horizontal Left")); }
    void alignHorizontalRight() { align(Qt::Horizontal, 1, tr("Align Horizontal Right")); }
    void alignHorizontalCenter() { align(Qt::Horizontal, 0.5, tr("Align Horizontal Center")); }
    void alignVerticalTop() { align(Qt::Vertical, 1, tr("Align Vertical Top")); }
    void alignVerticalBottom() { align(Qt::Vertical, 0, tr("Align Vertical Bottom")); }
    void alignVerticalCenter() { align(Qt::Vertical, 0.5, tr("Align Vertical Center")); }
    void distributeSpacingHorizontally() { distributeSpacing(Qt::Horizontal, tr("Distribute Spacing Horizontally")); }
    void distributeSpacingVertically() { distributeSpacing(Qt::Vertical, tr("Distribute Spacing Vertically")); }
    void distributeCenterHorizontally() { distributeCenters(Qt::Horizontal, tr("Distribute Center Horizontally")); }
    void distributeCenterVertically() { distributeCenters(Qt::Vertical, tr("Distribute Center Vertically")); }

    // ---- Threads (Threads/WsStandardWorkspaceThreads.cpp) ----------------------------------------------------------

    // startDrawing() starts the calculate thread and, after initGL(), the draw thread, unless they run already. When
    // stopDrawing() returns, both have ended and cannot be started again.
    void startDrawing();
    void stopDrawing();
    // Calls cannot be nested. Frames that the main thread requests are still drawn.
    void pauseDrawing();
    void unpauseDrawing();
    bool isDrawingPaused() const;
    // Waits until no tick runs.
    void pauseCalculate();
    void unpauseCalculate();
    // Runs one tick. Called by the calculate thread; a call from another thread waits for its turn.
    void calculate();
    // Shows the stage at a new size, in pixels. Waits a moment for the frame.
    void calculateAndReshapeWithSize(const QSizeF& size);
    // Runs the job with the context current, and waits until it is done. Does nothing without a context.
    void runOnDrawThread(const std::function<void()>& job);

    // Runs the call later on the main thread, unless the stage has been torn down by then. Any thread.
    void postToMainThread(std::function<void(WsStandardWorkspace&)> call);
    // Does at once what the next tick would do with waiting mouse events, and runs the posted calls. Then the undo step
    // of a drag that has just ended is registered.
    void finishMouseEvents();

    // Any thread.
    WsThreadedNotificationObject& calculateThreadNotifier() const;
    WsEventQueue& eventQueue() const;

    // In the next tick, each view item is asked whether it needsCalculate(), or all of them regenerate. Any thread.
    void setNeedsCalculate();
    void setUpdateMatrix();
    void setGlowNeedsRender();
    void invalidateDrawing();

    // What is shown in addition to the controls. Any thread.
    void setShowDragOutlines(bool shows);
    void setCloseButtonPressed(bool isPressed);
    // The rubber band of a selection, in units of the stage.
    void setDragShowRect(const std::optional<QRectF>& rect);
    // Cannot be switched off again.
    void setDrawShelfDropSpots(bool draws);
    bool drawShelfDropSpots() const;
    // The heads-up display replaces the controls, which then get no mouse events.
    void setShowingHUD(bool isShowing);  // main thread
    WsLDHUD& ldHUD() const;
    bool showingHUD() const;
    bool selectableObjectsHidden() const { return showingHUD(); }
    // The cross-fade to or from full screen.
    void setDrawOverlayScreenMode(bool begins);
    bool inDrawOverlayScreenMode() const;
    bool showOutlineSelection() const override;

    // ---- Render commands (Threads/WsStandardWorkspaceCommands.cpp) -------------------------------------------------
    //
    // Any thread. Before initGL() they are dropped: the first tick after it has every view item regenerate.

    void addRenderNodeOfClassParentClass(const WsRenderClass& nodeClass, const WsRenderClass& parentClass);
    // Queues a clone, and clears the change flags of the item.
    void addRenderDrawItemOfClassParentClassInBoundsRect(
        WsRTItem& item, const WsRenderClass& nodeClass, const WsRenderClass& parentClass, const QRectF& bounds);
    // Removed items keep their OpenGL names for the next time; deleted items do not. The render tree knows which node
    // has the item.
    void removeRenderCreatorPtr(WsCreator creator);
    void deleteRenderCreatorPtr(WsCreator creator);
    void removeRenderDrawItem(const WsRTItem& item) { removeRenderCreatorPtr(item.creatorPtr); }
    void deleteRenderDrawItem(const WsRTItem& item) { deleteRenderCreatorPtr(item.creatorPtr); }
    void updateMatrixCommand(const WsMatrix& matrix, WsRenderOperation operation);
    void enqueueRenderCommand(WsRenderOperation operation, renderItemStore::Payload object = {});
    void addRenderItemToQueue(renderItemStore command);
    // Everything that the calling thread queues in between is drawn in one frame, at the end of the next tick. Calls
    // can be nested.
    void beginRenderGroup();
    void endRenderGroup();

    // ---- Sizes and projection (Drawing/WsStandardWorkspaceProjection.cpp) ------------------------------------------
    //
    // Window points count pixels from the view's lower left corner. The stage's plane spans twice glViewSize().

    // The size that the stage is designed for.
    void setViewSize(const QSizeF& size);
    // The size of the view in pixels. An empty size changes nothing, but the next call then takes effect even if its
    // size is the same as before.
    void reshapeWithSize(const QSizeF& size);
    // The part of the stage that the view shows, in fractions from the lower left corner.
    void setPercentRect(const QRectF& rect);
    // Also sets what scaling() returns. Any thread.
    WsMatrix calculateProjectionMatrix(const QSizeF& glViewSize, const QRectF& percentRect, bool scalingForFullScreen);

    // Any thread.
    QSizeF glViewSize() const;
    QSizeF trueViewSize() const;
    QSizeF viewDisplaySize() const;
    QRectF viewBoundsRect() const;
    // The stage's size in blocks.
    QSizeF unitSize() const;
    // Units of the view size for each pixel.
    float scaling() const;

    // These use the matrices of the last tick. Any thread.
    WsMatrix calcDisplayMatrix() const;
    QPointF projectPointToWindowWithMatrix(const glPoint3f& point, const WsMatrix& modelView) const;
    QSizeF projectSizeToWindowWithSizeWithMatrix(const QSizeF& size, const WsMatrix& modelView) const;
    // The point of the stage's plane that is behind the given point.
    QPointF reprojectPointToBackgroundWithMatrix(const glPoint3f& point, const WsMatrix& modelView) const;
    baryIntersectRay intersectionRayForPointModelViewMatrix(const QPointF& point, const WsMatrix& modelView) const;
    // These two functions take a matrix that transforms to the stage's plane, such as a shelf's.
    baryIntersectRay intersectionRayForPointTransformationMatrix(const QPointF& point, const WsMatrix& toStage) const;
    glPoint3f projectByMultiplyingMatrixPoint(const WsMatrix& toStage, const glPoint3f& point) const;
    void setAdjustLocationInEvent(WsMouseEvent& event) const;

    // ---- OpenGL (Drawing/WsStandardWorkspaceOpenGL.cpp) ------------------------------------------------------------
    //
    // The first functions are called by WsStageView. A stage without a context works, but does not draw.

    static void determineGraphicsLevel() { WsDetermineGraphicsLevel(); }

    // The context is used until the stage is destroyed, also in full screen.
    void setOpenGLContext(std::unique_ptr<GLContext> context);
    GLContext* openGLContext() const { return m_openGLContext.get(); }
    void setContextSettings();
    // Creates the render tree.
    void initGL();
    // The window in which frames are shown. Null while the view is completely hidden, and before its window is
    // destroyed.
    void setWindow(QWindow* window);
    // Runs the queued commands, and draws a frame if they have changed anything or `isForced` is set.
    void drawFromResize(bool isForced);
    // The whole stage without editing aids, as large as fits the view. Null without a context. If the tuner is on, the
    // picture shows it in place of the layout, unless it is left out.
    enum class TunerInSnapshot { Shown, LeftOut };
    QImage snapshot(TunerInSnapshot tuner = TunerInSnapshot::Shown);
    // The same without waiting for the draw thread. A deferred future, which any thread may wait for. It is null if the
    // picture then takes longer than the timeout.
    std::future<QImage> startSnapshot(TunerInSnapshot tuner, std::chrono::seconds timeout);
    // Recreates the buffers of glow and halo, after the proportions of the view size have changed.
    void reloadBlurImages();

    // Any thread.
    bool blurIsEnabled() const;
    bool glowIsEnabled() const;
    // The number of frames that were shown.
    int frameCount() const;
    WsGLContextKey contextKey() const override { return m_contextKey; }
    const std::shared_ptr<WsGLDeallocHelper>& glDeallocHelper() const override { return m_glDeallocHelper; }
    QString meshPathInCurrentThemeForKey(const QString& key) const override;

    // On the thread that has the context, after initGL().
    GLContext& cgl_ctx() const override { return *m_openGLContext; }
    WsGLRenderer& glRenderer();
    void setGLViewSize(const QSizeF& size) override;

    // ---- Offered: Corvina does not call these ----

    bool areMultipleKeyPluginElementsSelected() const { return selectedKeyPluginElementsCount() > 1; }
    std::vector<std::shared_ptr<WsPluginController>> keyPluginElementsControllers() const;
    void removeKeyPluginElement(const Control& control);
    QVariantMap activeObjectType() const;
    void setSensitivityForKeyboardIdentity(int sensitivity, const Key& identity);
    glPoint3f unProjectWithModelViewMatrixPoint(const WsMatrix& modelView, const glPoint3f& windowPoint) const;
    static bool enableGraphicsFeature(WsGraphicsFeature feature) { return WsEnableGraphicsFeature(feature); }
    // Empty without a context.
    QSizeF maxViewportDims();
    // A point of the window in units of the view size.
    QPointF convertedPointWithPoint(const QPointF& point) const;

private:
    struct Threads;
    struct Projection;
    struct Dragging;
    class EditingLock;
    class MultiPluginElementOp;
    friend class StageFrame;

    void setHitShelf(const std::shared_ptr<WsShelf>& shelf);
    void continueDrag(const QPointF& location, const QMimeData& pasteboard);
    void placeDraggedItem(const WsMouseEvent& event, const QMimeData& pasteboard);
    void takeBackDraggedItem();
    Controls createItem(const QPointF& location, std::shared_ptr<WsShelf> shelf);
    Controls pasteOntoShelf(
        const QByteArray& data, PastePlace place, const QPointF& pointer, const std::shared_ptr<WsShelf>& shelf);
    Controls pasteControls(const QByteArray& data, PastePlace place, QString& problem);
    Control pasteControl(
        const QVariantMap& element, const std::shared_ptr<WsShelf>& shelf, const PastePlace& place, QString& problem);
    void assignDefaultControllers(Controls controls);
    void retire(const Control& control);
    void addPluginModelItems(const Models& models);
    void removePluginModelItems(const Models& models);
    void selectModelItemsAgain(const Models& models);
    void registerUndo(std::function<void(WsStandardWorkspace&)> step, const QString& name);
    void registerModelUndo(
        void (WsStandardWorkspace::*step)(const Models&), const Controls& controls, const QString& name);
    using Locations = std::vector<std::pair<Model, QPointF>>;
    void placeAt(const Locations& locations, const QString& name);
    void runPostedCalls();

    void _groupObjects(const Controls& controls);
    void _ungroupObjects(const Controls& controls);
    void align(Qt::Orientation axis, double fraction, const QString& undoName);
    void distributeSpacing(Qt::Orientation axis, const QString& undoName);
    void distributeCenters(Qt::Orientation axis, const QString& undoName);

    // These do not notify anyone.
    void _selectPlugin(const Control& control);
    void _addKeyPluginElement(const Control& control);
    void _removeKeyPluginElement(const Control& control);
    void _removeAllKeyPluginElements();
    bool _smartSelectUnselectSet(const Controls& controls);
    void followRubberBand();
    void dragSelectPluginElements(const QRectF& band);
    bool collectsTrackingRects() const;
    std::vector<std::shared_ptr<LiveClickEventHandlerProtocol>> _mouseCandidates(const WsMouseEvent& event) const;

    void observeSystem();
    void calculateViewItems(double interval);
    void advanceFPSMeter(double interval);
    void takeOverMatrices();
    void queueViewGeometry();
    StageFrame& frame();
    void teardownGL();

    WsWorkspaceManager* m_workspaceManager = nullptr;
    std::shared_ptr<WsShelfManager> m_shelfManager;
    std::shared_ptr<WsPluginGroups> m_pluginGroups;
    std::atomic<bool> m_learnModeEnabled = false;
    bool m_didTeardown = false;
    qint64 m_stateOfLastUndo = -1;  // the undo manager's state at the last selectForUndo()

    mutable ReentrantSharedMutex m_viewItemsRWLock;
    Controls m_viewItems;

    const WsGLContextKey m_contextKey = WsGLNewContextKey();
    const std::shared_ptr<WsGLDeallocHelper> m_glDeallocHelper;
    std::unique_ptr<GLContext> m_openGLContext;
    std::unique_ptr<StageFrame> m_frame;  // belongs to the thread that has the context

    const std::unique_ptr<Projection> m_projection;
    const std::unique_ptr<Dragging> m_dragging;
    const std::unique_ptr<Threads> m_threads;
};
