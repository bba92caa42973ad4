// Stands between a concert's main window and its stage: it prepares the stage for changes of the window's mode, and
// notifies the rest of the program of the selected screen controls. The main window has one.
//
// Main thread, unless noted otherwise.
#pragma once

#include <QImage>
#include <QObject>
#include <QPointer>
#include <atomic>

#include "corvina/Source/Controllers/Focus/WsInspectorOwner.h"
#include "corvina/Source/Controllers/Focus/WsTabDelegate.h"
#include "corvina/Source/Models/WsWindowMode.h"
#include "corvina/Source/Workspace/Standard/Window/WsTrackingRects.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/Observation.h"
#include "platform/model/values/Guarded.h"

class ClearedScreen;
class LayoutCommands;
class UndoManager;
class WsDocument;
class WsInsertView;
class WsMainWindowController;
class WsMultipleSelectionLayoutController;
class WsPMappingController;
class WsPluginController;

class WsStandardWorkspaceController : public QObject, public WsInspectorOwner, public WsTabDelegate {
    Q_OBJECT
public:
    // The window controller must already have its document.
    explicit WsStandardWorkspaceController(WsMainWindowController& mainWindowController);
    ~WsStandardWorkspaceController() override;

    WsMainWindowController& mainWindowController() const { return m_mainWindowController; }
    WsDocument* document() const;
    UndoManager* undoManager() const;
    // Null once the document has closed. Every layout that is read has a new stage.
    WsWorkspaceManager* workspaceManager() const;
    WsStandardWorkspace* standardWorkspace() const;

    LayoutCommands& layoutCommands() const { return *m_layoutCommands; }

    // Creates the view of the stage, for the caller to add to the window. Called once.
    WsInsertView* newInsertView();
    // Null before newInsertView(), and after the view has been destroyed.
    WsInsertView* insertView() const;
    // Called by the manager when it has a new stage.
    void load();

    // ---- Window modes ----------------------------------------------------------------------------------------------

    WsWindowMode windowMode() const;
    bool isFullScreen() const { return windowMode() == WsWindowMode::FullScreen; }
    void setToLayoutMode();

    // The main window calls preUpdateViewState() after it has switched to the new mode, and the second function after
    // it has updated itself; nothing is drawn in between. False: the user wants to stay in layout mode, and the second
    // function is not called.
    bool preUpdateViewState(bool checksForOverlaps);
    void postUpdateViewState();

    // Show the stage in full screen, until the screens change or the user closes it. checkFullScreen() tells the user
    // if the screen cannot show the stage.
    bool checkFullScreen() const;
    void makeFullScreen();
    void makeNormalScreen();

    // ---- The stage -------------------------------------------------------------------------------------------------

    void forceDraw();
    // Call this after the size of the layout has changed.
    void resetViewState();
    // See WsPerformanceView.
    void finishLayoutDrag();
    // Null when the stage cannot be drawn.
    QImage snapshot() const;
    QList<WsTypeAndPosition> objectsTypesAndPositions() const;
    bool isEmpty() const;
    // The names of the layout's keyboards by their numbers, for menus; `count` of them at least.
    QStringList keyboardObjectNamesMin(int count) const;

    // ---- The selection ---------------------------------------------------------------------------------------------

    // Descriptions of the selected controls: see WsPluginFactory::extendedObjectType().
    QList<QVariantMap> selectedObjects() const;
    qsizetype numberOfSelectedObjects() const override;
    Key activePluginIdentity() const;
    // Called by the stage when the selection has changed. The inspector pane follows if the stage has the focus.
    void postSelectionChangedNotification();
    void selectNextObject();
    // Stores the selected group as a grouped control, which the palette then offers.
    void createMetaObjectFromGroup();
    void setLearnModeEnabledInPluginIdentity(bool isEnabled, const Key& identity);
    bool learnModeEnabled() const;
    // Logs the selected controls with their assignments.
    void dumpViewItems() const;

    // ---- The inspectors: WsStandardWorkspaceInspectors.cpp ---------------------------------------------------------
    //
    // In layout mode the selected control has one inspector. In edit mode it has a tab for its attributes and one for
    // each of its mappings; the mappings' tabs are the last ones, in the order of the mappings.

    // The one that is shown, or null.
    WsPluginController* pluginController() const { return m_pluginElementController.get(); }
    // Updates the inspector for the present selection and mode. Keeps it if neither has changed.
    void resetKeyPluginElement() { setKeyPluginObjectTypes(selectedObjects()); }
    void setKeyPluginObjectTypes(const QList<QVariantMap>& types);
    // Called by a table of mappings, to open the tab of the current one.
    void currentMappingTabShouldOpen();
    // Called before learning begins, as only an open mapping can learn.
    void openMappingToLearn();

    QString headerTitle() const override { return tr("Screen Control Inspector"); }
    Tabs inspectors() override;
    int selectedTabIndex() const override;
    WsTabDelegate* tabViewDelegate() override { return this; }
    bool canAddTabs() const override;
    QMenu* inspectorMenu() override;
    bool hasGraph() const override;
    void inspectorWillReload() override { resetKeyPluginElement(); }
    void inspectorWillLoseFocus() override;

    std::shared_ptr<WsTabbedViewObject> newTab() override;
    void tabWasSelectedAtIndex(WsTabbedViewObject& tab, int index) override;
    void tabWasClosed(WsTabbedViewObject& tab) override;
    void tabWasDraggedFromIndexToIndex(WsTabbedViewObject& tab, int from, int to) override;

    // ---- The mouse -------------------------------------------------------------------------------------------------

    // True while a selection rectangle is being drawn. Any thread.
    bool inMouseDrag() const { return m_inMouseDrag; }
    void setInMouseDrag(bool isDragging) { m_inMouseDrag = isDragging; }

    // Ignored outside layout mode. Any thread.
    void setPluginTrackingRects(const WsTrackingRects& rects);
    void setShelfTrackingRects(const WsTrackingRects& rects);
    // Passes the tracking rectangles to the view.
    void updatePluginTrackingRects();

    // ---- Offered: Corvina does not call these ----

    bool canRemoveSelectedMapping() const;

signals:
    // Emitted when the selection has changed, or what can be done with it.
    void didChangeSelection();
    void didUpdateViewState(WsWindowMode mode);

private:
    // Asks the user if controls overlap.
    bool confirmLeavingLayoutMode();
    void learnModeStateUpdated();

    WsPMappingController* mappingController() const;
    void loadInspector(const QList<QVariantMap>& types);
    void dropInspector();
    void observeInspector();
    void observeMappings();
    void showInspectorsAnew();
    void endLearningIfTabsChanged(const Key& identity);
    void mappingsDidChange(const Key& control);
    void showUndoneControl();
    std::shared_ptr<WsTabbedViewObject> newMappingTab(int index) const;

    WsMainWindowController& m_mainWindowController;
    LayoutCommands* const m_layoutCommands;
    QPointer<WsInsertView> m_insertView;
    Observation m_mappingObservation;
    Observation m_stripObservations[2];
    QSet<Key> m_undoneControls;  // whose mappings the last undo or redo has changed
    DelayedCalls m_delayed;
    Observation m_learnObservations[2];
    Observation m_tunerObservation;
    Observation m_nodeObservation;
    Observation m_patchesObservation;
    std::unique_ptr<QObject> m_screenWatch;  // in full screen
    std::unique_ptr<ClearedScreen> m_clearedScreen;  // in full screen

    std::shared_ptr<WsPluginController> m_pluginElementController;
    std::shared_ptr<WsMultipleSelectionLayoutController> m_multipleSelectionController;
    // The state for which the inspector was loaded.
    WsWindowMode m_lastWindowMode = WsWindowMode::None;
    QList<std::shared_ptr<WsPluginController>> m_lastSelectedControllers;
    struct InspectorViews {
        std::shared_ptr<QWidget> attributes;
        std::shared_ptr<QWidget> mappingTable;
        std::shared_ptr<QWidget> mapping;
    };
    InspectorViews m_currentInspectorViews;
    Tabs m_inspectors;
    int m_firstMappingTab = 0;  // its index, when there are any
    int m_selectedInspectorIndex = 0;
    bool m_mappingTabIsSelected = false;
    std::vector<Observation> m_inspectorObservations;

    std::atomic<bool> m_isInLayoutState = false;
    std::atomic<bool> m_inMouseDrag = false;
    Guarded<WsTrackingRects> m_pluginTrackingRects;
    Guarded<WsTrackingRects> m_shelfTrackingRects;
};
