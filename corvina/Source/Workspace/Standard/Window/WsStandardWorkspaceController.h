// Stands between a concert's main window and its stage: it carries the stage through the changes of the window's mode,
// and tells the rest of the program about the screen controls that are selected. The main window has one.
//
// Main thread, where nothing else is said.
#pragma once

#include <QImage>
#include <QObject>
#include <QPointer>
#include <atomic>

#include "corvina/Source/Controllers/WsWindowMode.h"
#include "corvina/Source/Workspace/Standard/Window/WsTrackingRects.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/model/Guarded.h"
#include "platform/model/Observation.h"

class LayoutCommands;
class UndoManager;
class WsInsertView;
class WsMainWindowController;

class WsStandardWorkspaceController : public QObject {
    Q_OBJECT
public:
    // The window controller has its document already.
    explicit WsStandardWorkspaceController(WsMainWindowController& mainWindowController);
    ~WsStandardWorkspaceController() override;

    WsMainWindowController& mainWindowController() const { return m_mainWindowController; }
    WsDocument* document() const;
    UndoManager* undoManager() const;
    // Null once the document has closed. The stage is another after each layout that is read.
    WsWorkspaceManager* workspaceManager() const;
    WsStandardWorkspace* standardWorkspace() const;

    LayoutCommands& layoutCommands() const { return *m_layoutCommands; }

    // Makes the view of the stage, for the caller to put into the window. Called once.
    WsInsertView* newInsertView();
    // Null before that, and after the view has gone.
    WsInsertView* insertView() const;
    // Called by the manager when it has another stage.
    void load();

    // ---- Window modes ----------------------------------------------------------------------------------------------

    WsWindowMode windowMode() const;
    bool isFullScreen() const { return windowMode() == WsWindowMode::FullScreen; }
    void setToLayoutMode();

    // The main window calls the first when it has taken the new mode, and the second when it has done its own part;
    // nothing is drawn in between. False: the user wants to stay in layout mode, and the second call does not follow.
    bool preUpdateViewState(bool checksForOverlaps);
    void postUpdateViewState();

    // ---- The stage -------------------------------------------------------------------------------------------------

    void forceDraw();
    // After the layout has got another size.
    void resetViewState();
    // Null when the stage cannot be drawn.
    QImage snapshot() const;
    QList<WsTypeAndPosition> objectsTypesAndPositions() const;
    bool isEmpty() const;
    // The names of the layout's keyboards by their numbers, for menus; `count` of them at least.
    QStringList keyboardObjectNamesMin(int count) const;

    // ---- The selection ---------------------------------------------------------------------------------------------

    // What the selected controls say of themselves: see WsPluginFactory::extendedObjectType().
    QList<QVariantMap> selectedObjects() const;
    qsizetype numberOfSelectedObjects() const { return selectedObjects().size(); }
    // Has the inspectors follow the selection.
    void resetKeyPluginElement();
    // For the stage, when the selection has changed.
    void setKeyPluginObjectTypes(const QList<QVariantMap>& types);
    void postSelectionChangedNotification();
    void selectNextObject();
    void setLearnModeEnabledInPluginIdentity(bool isEnabled, const Key& identity);
    // Logs the selected controls with their assignments.
    void dumpViewItems() const;

    // ---- The mouse -------------------------------------------------------------------------------------------------

    // A selection rectangle is being drawn. Any thread.
    bool inMouseDrag() const { return m_inMouseDrag; }
    void setInMouseDrag(bool isDragging) { m_inMouseDrag = isDragging; }

    // Outside layout mode they are ignored. Any thread.
    void setPluginTrackingRects(const WsTrackingRects& rects);
    void setShelfTrackingRects(const WsTrackingRects& rects);
    // Hands both to the view.
    void updatePluginTrackingRects();

signals:
    // Also when what can be done with the selection has changed.
    void didChangeSelection();
    void didUpdateViewState(WsWindowMode mode);

private:
    bool mayLeaveLayoutMode();

    WsMainWindowController& m_mainWindowController;
    LayoutCommands* const m_layoutCommands;
    QPointer<WsInsertView> m_insertView;
    Observation m_mappingObservation;

    std::atomic<bool> m_isInLayoutState = false;
    std::atomic<bool> m_inMouseDrag = false;
    Guarded<WsTrackingRects> m_pluginTrackingRects;
    Guarded<WsTrackingRects> m_shelfTrackingRects;
};
