/*
 * Runs the stage on two threads besides the main thread: one calculates in regular ticks, the
 * other draws. A tick delivers notifications, handles queued events, calculates the view items and
 * sends the results as a group of render commands, for which the draw thread is then woken. Ticks
 * and main thread exclude each other through calculateExclusiveLock, which is recursive because
 * calculate() takes it again under its callers. Requests from outside mostly set a flag for the
 * next tick or queue a redraw.
 */
#include <shared_mutex>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/Activity.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Workspace/Controls/Tuner/WsPTunerPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/Drawing/StageFrame.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewItem.h"
#include "platform/base/MainThread.h"

// ---- Starting, pausing and stopping --------------------------------------------------------------------------------

void WsStandardWorkspace::startDrawing()
{
    auto& threads = *m_threads;
    if (threads.isStopped)
        return;
    // The two threads are started independently, so a call that comes before OpenGL is ready
    // starts just the calculation, and a later call adds the drawing.
    if (threads.didInitGL && !threads.drawThread.isRunning()) {
        threads.drawThread.setPaused(false);
        threads.drawThread.start(cgl_ctx(), [this] { frame().drawFromResize(false); });
        // Queued so that the new thread is woken for a first frame even if nothing on the stage
        // changes.
        enqueueRenderCommand(RIS_REDRAW);
    }
    if (threads.calculateThread)
        return;

    auto& engineCenter = m_workspaceManager->corvinaEngine()->workspaceCenter();
    // Runs on the calculate thread, because both notification centres bind to the thread that
    // calls them. It waits while calculation is paused.
    const auto begin = [&threads, &engineCenter] {
        const auto lock = threads.lockWhenUnpaused();
        WsEngineMarkDispatchThread();
        engineCenter.bindToCurrentThread();
        threads.calcThreadedNotifier.register_();
    };
    const auto tick = [&threads, this] {
        const auto lock = threads.lockWhenUnpaused();
        // Delivered before calculate(), so that what the observers change is already part of this
        // tick.
        threads.calcThreadedNotifier.deliver();
        calculate();
    };
    const auto end = [&threads, &engineCenter] {
        threads.calcThreadedNotifier.unregister();
        engineCenter.unbind();
    };
    // The length of a tick is one second divided by the frame rate: at 60 frames a second, about
    // 16.7 million nanoseconds.
    threads.calculateThread.emplace(std::chrono::nanoseconds(std::chrono::seconds(1)) / targetFrameRate(),
        CalculateThread::Work {begin, tick, end});
    // Both observers dereference calculateThread, so they are added after it exists, and
    // stopDrawing() removes them before it is reset.
    threads.newNode = NotificationCenter::defaultCenter().addObserver(
        WsCorvinaEngine::workspaceCurrentNodeChangedNotification, m_workspaceManager->corvinaEngine(),
        [&threads] { threads.calculateThread->hurry(); });
    threads.rest = NotificationCenter::defaultCenter().addObserver(activity::restNotification, nullptr,
        [&threads](const activity::Rest& rest) { threads.calculateThread->setAtRest(rest.begins); });
}

void WsStandardWorkspace::stopDrawing()
{
    // From here on startDrawing() returns at once, so the threads cannot be started again.
    m_threads->isStopped = true;
    m_threads->drawThread.stop();
    // A paused calculate thread sits in lockWhenUnpaused() and could not finish its work, so it
    // has to be released before the thread is destroyed.
    unpauseCalculate();
    m_threads->newNode = {};
    m_threads->rest = {};
    m_threads->calculateThread.reset();
}

void WsStandardWorkspace::pauseDrawing() { m_threads->drawThread.setPaused(true); }

void WsStandardWorkspace::unpauseDrawing() { m_threads->drawThread.setPaused(false); }

bool WsStandardWorkspace::isDrawingPaused() const { return m_threads->drawThread.isPaused(); }

void WsStandardWorkspace::pauseCalculate()
{
    // Taking the lock waits for a running tick. When a call from another thread returns, no tick
    // is under way and none begins until unpauseCalculate().
    const std::lock_guard lock(m_threads->calculateExclusiveLock);
    m_threads->isCalculatePaused = true;
}

void WsStandardWorkspace::unpauseCalculate()
{
    const std::lock_guard lock(m_threads->calculateExclusiveLock);
    m_threads->isCalculatePaused = false;
    m_threads->calculateUnpaused.notify_all();
}

// Returns with the lock held, so that calculation cannot be paused between the test and the work.
// The calling thread must not hold the lock already: the wait releases it only once, and with a
// second hold no other thread could get in to end the pause.
std::unique_lock<std::recursive_mutex> WsStandardWorkspace::Threads::lockWhenUnpaused()
{
    std::unique_lock lock(calculateExclusiveLock);
    calculateUnpaused.wait(lock, [this] { return !isCalculatePaused; });
    return lock;
}

void WsStandardWorkspace::runOnDrawThread(const std::function<void()>& job)
{
    // get() blocks until the job has run and passes on an exception that it throws. Without a
    // context the job is not run.
    if (m_openGLContext)
        m_threads->drawThread.run(*m_openGLContext, job).get();
}

// ---- Work for the main thread --------------------------------------------------------------------------------------

void WsStandardWorkspace::postToMainThread(std::function<void(WsStandardWorkspace&)> call)
{
    m_threads->callsToMainThread.addObject(std::move(call));
    // The weak pointer lets the stage go away before the main thread gets to the call.
    callOnMainThread([stage = weak_from_this()] {
        if (const auto workspace = std::static_pointer_cast<WsStandardWorkspace>(stage.lock()))
            workspace->runPostedCalls();
    });
}

void WsStandardWorkspace::runPostedCalls()
{
    // One run empties the queue, so the runs requested by other posts may find nothing left. After
    // the teardown calls are still taken out, but not carried out.
    while (const auto call = m_threads->callsToMainThread.dequeueObject())
        if (!m_didTeardown)
            (*call)(*this);
}

void WsStandardWorkspace::finishMouseEvents()
{
    {
        // Released before runPostedCalls(), so that the posted calls do not hold up the ticks.
        // They run here at once instead of waiting for the main thread's next turn.
        const std::lock_guard betweenTicks(m_threads->calculateExclusiveLock);
        m_threads->eventQueue.processEventsInStandardWorkspace(*this);
    }
    runPostedCalls();
}

WsThreadedNotificationObject& WsStandardWorkspace::calculateThreadNotifier() const
{
    return m_threads->calcThreadedNotifier;
}

WsEventQueue& WsStandardWorkspace::eventQueue() const { return m_threads->eventQueue; }

// ---- The tick ------------------------------------------------------------------------------------------------------

void WsStandardWorkspace::calculate()
{
    auto& threads = *m_threads;
    const std::lock_guard lock(threads.calculateExclusiveLock);
    takeOverMatrices();
    m_workspaceManager->corvinaEngine()->calculateThreadDeliverWithSetup(m_workspaceManager->hardwareSetup());

    const auto now = std::chrono::steady_clock::now();
    // The exchange stores the new time and returns the old one: with ticks at 10.000 s and 10.016
    // s the interval is 0.016.
    const double interval = std::chrono::duration<double>(now - std::exchange(threads.lastDate, now)).count();
    // Events come before the view items, so that their effects are calculated in the same tick.
    threads.eventQueue.processEventsInStandardWorkspace(*this);
    calculateViewItems(interval);
    if (showsFPSMeter())
        advanceFPSMeter(interval);
    // Comes last, so that one wake covers the groups finished during the tick. A group that the
    // caller still has open is not in the queue yet and is not covered.
    threads.drawQueue.wakeForGroups();
}

void WsStandardWorkspace::calculateViewItems(double interval)
{
    auto& threads = *m_threads;
    const std::shared_lock reading(m_viewItemsRWLock);
    // Both flags are cleared before the work and before the early return. A request that arrives
    // during the calculation sets its flag again and is met by the next tick.
    const bool regenerate = threads.updateMatrix.exchange(false);
    const bool someChanged = threads.needsCalculate.exchange(false);
    if (!regenerate && !someChanged && !threads.showDragOutlines)
        return;

    // One copy for the whole pass, so that all items are calculated with the same matrices even if
    // the projection changes meanwhile.
    const auto view = m_projection->read().calc;
    beginRenderGroup();
    // The matrices enter the group ahead of the commands of the items calculated with them.
    if (regenerate) {
        updateMatrixCommand(view.projectionMatrix, RIS_PROJECTIONMATRIX);
        updateMatrixCommand(view.displayMatrix, RIS_MODELVIEWMATRIX);
    }
    {
        // Held while the dragging plist and the hit shelf are used, which belong to the drag and
        // not to the tick.
        const std::lock_guard lock(m_dragging->keyElementMonitor);
        m_shelfManager->calculateDropSpotsTransformMatrix(
            view.displayMatrix, regenerate, m_dragging->draggingPlist, m_dragging->hitShelf);
    }
    // If only the drag outlines brought us here, the drop spots above are all there is to
    // calculate.
    if (regenerate || someChanged) {
        for (const auto& item : viewItems())
            if (regenerate || item->needsCalculate())
                item->calculateDynamicsWithIntervalTransformMatrixRegenerate(interval, view.displayMatrix, regenerate);
        if (showingHUD())
            ldHUD().calculateWithIntervalTransformMatrixRegenerate(interval, view.displayMatrix, regenerate);
        // The exchange stands first so that it runs in either case. After a regeneration the flag
        // would otherwise stay set and cause a second update.
        if (threads.updateTrackingRects.exchange(false) || regenerate)
            updateAllTrackingRects();
    }
    endRenderGroup();
}

void WsStandardWorkspace::advanceFPSMeter(double interval)
{
    const QPointF place(2 * glViewSize().width() - FrameRateMeter::size.width(), 0);
    const auto pixels = projectSizeToWindowWithSizeWithMatrix(FrameRateMeter::size, calcDisplayMatrix());
    if (m_threads->fpsMeter.advance(interval, place, pixels))
        enqueueRenderCommand(RIS_REDRAW);
}

void WsStandardWorkspace::calculateAndReshapeWithSize(const QSizeF& size)
{
    if (!m_threads->calculateThread)
        return;
    // Compared before reshapeWithSize(), while the projection still has the previous size.
    const bool hasNewSize = size != m_projection->read().insetViewSize;
    // One group, so that no frame has the new viewport with the old matrices.
    {
        const std::lock_guard lock(m_threads->calculateExclusiveLock);
        // The group that calculateViewItems() opens is nested in this one: the depth goes from 1
        // to 2 and back to 1, and the commands leave together at the last endRenderGroup().
        beginRenderGroup();
        reshapeWithSize(size);
        if (!m_threads->isCalculatePaused) {
            // Sets updateMatrix, without which calculateViewItems() could return early and leave
            // the items with the old matrices.
            invalidateDrawing();
            calculate();
        }
        endRenderGroup();
    }
    if (!m_threads->didInitGL)
        return;
    m_threads->isFrameDue = true;
    // A job rather than a wake, because jobs also run while drawing is paused and give a future to
    // wait for. Dropping that future does not block, as it comes from a packaged_task.
    const auto drawn = m_threads->drawThread.run(cgl_ctx(), [this] { frame().drawFromResize(false); });
    // A window that has changed its size shows distorted pixels until the frame is there; but a slow one, such as the
    // first, must not hold up the main thread, on which patches are changed.
    constexpr std::chrono::milliseconds longestWait(100);
    if (hasNewSize)
        drawn.wait_for(longestWait);
}

// ---- Requests ------------------------------------------------------------------------------------------------------

void WsStandardWorkspace::setNeedsCalculate() { m_threads->needsCalculate = true; }

void WsStandardWorkspace::setUpdateMatrix() { m_threads->updateMatrix = true; }

void WsStandardWorkspace::setGlowNeedsRender()
{
    if (glowIsEnabled())
        enqueueRenderCommand(RIS_GLOWCHANGED);
}

void WsStandardWorkspace::invalidateDrawing()
{
    setUpdateMatrix();
    setGlowNeedsRender();
}

void WsStandardWorkspace::setShowDragOutlines(bool shows)
{
    // The exchange gives the previous value, so a redraw is queued only when the state really
    // changes.
    if (m_threads->showDragOutlines.exchange(shows) != shows)
        enqueueRenderCommand(RIS_REDRAW);
}

void WsStandardWorkspace::setCloseButtonPressed(bool isPressed)
{
    if (m_threads->closeButtonPressed.exchange(isPressed) != isPressed)
        enqueueRenderCommand(RIS_REDRAW);
}

void WsStandardWorkspace::setDragShowRect(const std::optional<QRectF>& rect)
{
    {
        // The lock covers just the assignment and is free again before the redraw is queued.
        const std::lock_guard lock(m_dragging->dragShowRectLock);
        m_dragging->dragShowRect = rect;
    }
    enqueueRenderCommand(RIS_REDRAW);
}

void WsStandardWorkspace::setDrawShelfDropSpots(bool draws)
{
    if (m_threads->drawShelfDropSpots)
        return;
    m_threads->drawShelfDropSpots = draws;
    enqueueRenderCommand(RIS_REDRAW);
}

bool WsStandardWorkspace::drawShelfDropSpots() const
{
    return m_threads->drawShelfDropSpots || draggingPlist().value(QStringLiteral("DebugType")).toBool();
}

void WsStandardWorkspace::setShowingHUD(bool isShowing)
{
    // Done before showingHUD becomes true, since a tick uses the HUD as soon as it sees that flag.
    if (isShowing)
        ldHUD().initHUD([this] {
            // The plugin's reader holds the mixer weakly, so it does not keep the mixer alive.
            // Once the mixer is gone, or hears no note, there is no reading.
            const std::weak_ptr<WsMixerModel> mixer = workspaceManager().document()->mixerModel();
            return std::make_shared<WsPTunerPlugin>(*this, [mixer]() -> std::optional<TunerReading> {
                const auto listening = mixer.lock();
                const auto heard = listening ? listening->getTunerNoteCentsOctave() : std::nullopt;
                return heard ? std::optional(TunerReading {heard->note, heard->cents, heard->octave}) : std::nullopt;
            });
        });
    if (m_threads->showingHUD.exchange(isShowing) == isShowing)
        return;
    // A tick without any request returns early, so a HUD that has just appeared would not be
    // calculated.
    if (isShowing)
        setUpdateMatrix();
    enqueueRenderCommand(RIS_REDRAW);
}

WsLDHUD& WsStandardWorkspace::ldHUD() const { return m_threads->ldHUD; }

bool WsStandardWorkspace::showingHUD() const { return m_threads->showingHUD; }

void WsStandardWorkspace::setDrawOverlayScreenMode(bool begins)
{
    m_threads->fade->setDrawOverlayScreenMode(begins);
    enqueueRenderCommand(RIS_REDRAW);
}

bool WsStandardWorkspace::inDrawOverlayScreenMode() const { return m_threads->fade->isDue(); }

bool WsStandardWorkspace::showOutlineSelection() const
{
    // Kept in a local variable so that both questions are put to the same state. In the layout
    // state the outlines show on every thread but the one noted in overrideGridDraw; in the edit
    // state they show unless the blur is on.
    const auto state = viewState();
    if (state->isInLayoutState())
        return m_threads->overrideGridDraw != std::this_thread::get_id();
    return state->isInEditState() && !blurIsEnabled();
}
