// The state behind WsStandardWorkspace, for the source files that implement it.
#pragma once

#include <QObject>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <shared_mutex>

#include "corvina/Source/Foundation/WsNonBlockingQueue.h"
#include "corvina/Source/Workspace/Standard/Render/Overlays/WsFullScreenFade.h"
#include "corvina/Source/Workspace/Standard/Render/Overlays/WsLDHUD.h"
#include "corvina/Source/Workspace/Standard/Workspace/Drawing/FrameRateMeter.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsEventQueue.h"
#include "corvina/Source/Workspace/Standard/Workspace/Threads/CalculateThread.h"
#include "corvina/Source/Workspace/Standard/Workspace/Threads/DrawThread.h"
#include "corvina/Source/Workspace/Standard/Workspace/Threads/RenderQueue.h"
#include "corvina/Source/Workspace/Standard/Workspace/Threads/WsThreadedNotificationObject.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

class WsShelf;

// The threads, and the data that they exchange.
struct WsStandardWorkspace::Threads {
    DrawThread drawThread;
    RenderQueue drawQueue {[this] { drawThread.wake(); }};
    WsEventQueue eventQueue;
    WsNonBlockingQueue<std::function<void(WsStandardWorkspace&)>> callsToMainThread {16};
    WsThreadedNotificationObject calcThreadedNotifier;
    FrameRateMeter fpsMeter;
    WsLDHUD ldHUD;
    const std::shared_ptr<WsFullScreenFade> fade = std::make_shared<WsFullScreenFade>();

    // Locked by the calculate thread during each tick. A thread that has paused the ticks does not have to keep the
    // lock, and so can take other locks.
    std::unique_lock<std::recursive_mutex> lockWhenUnpaused();

    std::recursive_mutex calculateExclusiveLock;
    bool isCalculatePaused = false;  // guarded by that lock
    std::condition_variable_any calculateUnpaused;
    std::chrono::steady_clock::time_point lastDate = std::chrono::steady_clock::now();  // of the last tick

    // Requests to the next tick.
    std::atomic<bool> needsCalculate = false;
    std::atomic<bool> updateMatrix = false;
    std::atomic<bool> updateTrackingRects = false;

    // What is shown.
    std::atomic<bool> showDragOutlines = false;
    std::atomic<bool> closeButtonPressed = false;
    std::atomic<bool> drawShelfDropSpots = false;
    std::atomic<bool> showingHUD = false;
    std::atomic<bool> blurIsEnabled = false;
    std::atomic<std::thread::id> overrideGridDraw;  // the thread that is drawing a snapshot
    std::atomic<int> frameCount = 0;
    std::atomic<QWindow*> window = nullptr;
    std::atomic<bool> isFrameDue = false;  // draw a frame even if nothing has changed

    // Used only by the main thread.
    std::optional<CalculateThread> calculateThread;
    Observation newNode;  // runs a tick at once when another node is played
    Observation rest;
    bool didInitGL = false;
    bool isStopped = false;
    Observation wake;
    Observation deselectAll;
    std::unique_ptr<QObject> screens;  // receives their signals
};

struct WsStandardWorkspace::Projection {
    struct View {
        WsMatrix displayMatrix;
        WsMatrix projectionMatrix;
        WsViewport viewport;
    };
    struct State {
        QSizeF calcGLViewSize = WsViewState::defaultViewSize() / WsViewState::adjustedFactor();
        QSizeF insetViewSize = WsViewState::defaultViewSize();  // in pixels
        bool mustReshape = true;
        QRectF percentRect {0, 0, 1, 1};
        View live;  // set by the main thread
        View calc;  // copied from `live` by the last tick
        bool updateMatrixCache = false;
    };

    State read() const
    {
        const std::lock_guard lock(updateDisplayMatrixLock);
        return state;
    }

    mutable std::mutex updateDisplayMatrixLock;  // no other lock is taken while it is held
    State state;
    std::atomic<float> scaling = 1;  // pixels for each unit of the view size
};

struct WsStandardWorkspace::Dragging {
    mutable std::recursive_mutex keyElementMonitor;
    Controls keyPluginElements;
    std::shared_ptr<LiveClickEventHandlerProtocol> lastTargetObject;
    std::weak_ptr<WsPluginFactory> lastLearningPlugin;
    std::atomic<int> multiPluginElementOps = 0;

    // A drag onto the stage, guarded by the same mutex.
    QVariantMap draggingPlist;
    std::shared_ptr<WsShelf> hitShelf;  // the one under the pointer
    Control draggingPlugin;             // moves with the pointer
    QPointF holdPoint;                  // see dragHoldPoint()
    std::atomic<bool> startedShelfMove = false;
    Controls placedItem;      // what the drag has created; used only by the main thread
    Controls selectedBefore;  // the selection before that; used only by the main thread
    QString problem;          // see draggingProblem()

    // Copies; used only by the main thread.
    QPointF pasteOffsetLocation;
    std::shared_ptr<WsShelf> copiedShelf;  // a cut may have taken it off the stage

    // A rubber band; used only by the main thread.
    std::atomic<bool> inSelectDrag = false;
    Controls dragKeyPluginElements;  // the selection when it began
    QPointF dragOrigin;              // where it began, in units of the stage
    QPointF dragPixel;               // where the pointer is, in the window

    std::atomic<bool> inAction = false;
    std::atomic<bool> mouseHitPrefersShelves = false;
    std::atomic<bool> invertPanelLocking = false;

    mutable std::mutex dragShowRectLock;  // the draw thread takes no lock that an editor holds for long
    std::optional<QRectF> dragShowRect;
};

// While it lives, no ticks and so no mouse events run, and the view items are locked for writing.
class WsStandardWorkspace::EditingLock {
public:
    explicit EditingLock(WsStandardWorkspace& workspace)
        : m_tick(workspace.m_threads->calculateExclusiveLock), m_viewItems(workspace.m_viewItemsRWLock)
    {
    }

private:
    std::lock_guard<std::recursive_mutex> m_tick;
    std::lock_guard<ReentrantSharedMutex> m_viewItems;
};

// While it lives, changes of the selection cause no notifications.
class WsStandardWorkspace::MultiPluginElementOp {
public:
    explicit MultiPluginElementOp(WsStandardWorkspace& workspace) : m_count(workspace.m_dragging->multiPluginElementOps)
    {
        ++m_count;
    }
    MultiPluginElementOp(const MultiPluginElementOp&) = delete;
    ~MultiPluginElementOp() { --m_count; }

private:
    std::atomic<int>& m_count;
};
