/*
 * Builds a stage, either empty for a manager or from an archive, then activates, saves and
 * dismantles it. Nearly everything goes through the manager, which comes from the constructor's
 * argument or from the coder's delegate. didBecomeCurrent() sets up observers whose callbacks hold
 * a plain `this`; teardown() drops them before it stops the threads and dismantles controls,
 * shelves and OpenGL resources. Controls are kept in m_viewItems and plates in the plugin groups,
 * so reading and teardown handle the two separately.
 */
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"

#include <QGuiApplication>
#include <QScreen>
#include <algorithm>
#include <shared_mutex>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/Drawing/StageFrame.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"
#include "platform/model/application/UserSettings.h"
#include "platform/ui/GLContext.h"

// ---- Life cycle ----------------------------------------------------------------------------------------------------

WsStandardWorkspace::WsStandardWorkspace()
    : m_glDeallocHelper(std::make_shared<WsGLDeallocHelper>()),
      m_projection(std::make_unique<Projection>()),
      m_dragging(std::make_unique<Dragging>()),
      m_threads(std::make_unique<Threads>())
{
}

WsStandardWorkspace::WsStandardWorkspace(WsWorkspaceManager& manager) : WsStandardWorkspace()
{
    m_workspaceManager = &manager;
    // viewState() goes through m_workspaceManager, so the manager must be set first.
    viewState()->setViewSize(WsViewState::defaultViewSize());
    m_pluginGroups = make<WsPluginGroups>();
    m_shelfManager = make<WsShelfManager>(*this);
}

// Defined here because the header only forward-declares types that the stage holds by unique_ptr,
// and destroying them needs their full definitions.
WsStandardWorkspace::~WsStandardWorkspace() = default;

void WsStandardWorkspace::didBecomeCurrent()
{
    observeSystem();
    m_threads->deselectAll = NotificationCenter::defaultCenter().addObserver(
        deselectAllNotification, m_workspaceManager->document(), [this] { removeAllKeyPluginElements(); });
    setViewSize(trueViewSize());
    takeOverMatrices();
    // The loop runs over a copy of the controls and plates, so a control may change the stage's
    // list while it enters.
    for (const auto& control : selectableViewItems())
        control->didEnterWorkspace();
    // Posted last, so that observers find the controls already entered.
    NotificationCenter::defaultCenter().post(didBecomeCurrentNotification, m_workspaceManager->document());
}

// After sleep and after a change of screens, the graphics may have lost what was drawn.
void WsStandardWorkspace::observeSystem()
{
    m_threads->wake = NotificationCenter::defaultCenter().addObserver(
        WsAppDelegate::didWakeNotification, [this] { invalidateDrawing(); });

    // The cast gives null if there is no application object or one without a GUI; then there are
    // no screens to follow.
    auto* application = qobject_cast<QGuiApplication*>(QCoreApplication::instance());
    if (!application)
        return;
    // Context object of all connections below: destroying it disconnects them, which keeps the
    // lambdas from using a stage that is gone.
    m_threads->screens = std::make_unique<QObject>();
    auto* receiver = m_threads->screens.get();
    const auto screensChanged = [this] {
        WsViewState::updateScreenSize();
        setViewSize(trueViewSize());
        invalidateDrawing();
    };
    // Captures by value, because the connection to screenAdded keeps a copy of this lambda after
    // the function has returned.
    const auto follow = [=](QScreen* screen) {
        QObject::connect(screen, &QScreen::geometryChanged, receiver, screensChanged);
    };
    for (auto* screen : QGuiApplication::screens())
        follow(screen);
    QObject::connect(application, &QGuiApplication::screenAdded, receiver, follow);
    QObject::connect(application, &QGuiApplication::primaryScreenChanged, receiver, screensChanged);
    // The signals report only later changes, so the present screen size is taken over here, before
    // didBecomeCurrent() sets the view size.
    WsViewState::updateScreenSize();
}

void WsStandardWorkspace::teardown()
{
    // A stage that a damaged archive contains in the wrong place was never initialized.
    if (std::exchange(m_didTeardown, true) || !m_workspaceManager)
        return;
    if (auto* controller = workspaceManager().standardWorkspaceController(); controller && m_learnModeEnabled)
        controller->mainWindowController().learnController().setLearnModeEnabled(false);
    m_threads->wake = {};
    m_threads->deselectAll = {};
    m_threads->screens.reset();
    // Both threads have ended when this returns, so no tick can run events or use controls while
    // they are dismantled below.
    stopDrawing();
    m_threads->eventQueue.removeAllEvents();
    m_dragging->keyPluginElements.clear();
    m_dragging->lastTargetObject.reset();
    m_dragging->dragKeyPluginElements.clear();
    m_dragging->placedItem.clear();
    m_dragging->copiedShelf.reset();

    // The view items queue commands, and leave groups and notifiers, so these must still exist.
    std::unique_lock lock(m_viewItemsRWLock);
    // The list is emptied under the lock, but the controls are torn down after it is released; the
    // local copy keeps them alive until then.
    auto controls = std::exchange(m_viewItems, {});
    lock.unlock();
    // Plates are not in m_viewItems. Appended here, they are torn down after the controls.
    if (m_pluginGroups)
        std::ranges::copy(m_pluginGroups->backgroundObjectsSet(), std::back_inserter(controls));
    for (const auto& control : controls)
        control->teardown();
    // Drops these references before the shelves are torn down, so controls that nobody else holds
    // are destroyed while the shelves still exist.
    controls.clear();
    if (m_shelfManager)
        m_shelfManager->teardown();
    ldHUD().teardown();
    teardownGL();
}

UndoManager* WsStandardWorkspace::undoManager() const { return m_workspaceManager->document()->undoManager(); }

// ---- Preferences ---------------------------------------------------------------------------------------------------

float WsStandardWorkspace::mouseParameterSensitivity()
{
    constexpr float usual = 250;
    const auto chosen = float(UserSettings::standard().doubleForKey("mouseParameterSensitivity"));
    // Zero and negative settings give 250, which rules out a division by zero.
    return chosen > 0 ? chosen : usual;  // mouse distances are divided by it
}

float WsStandardWorkspace::patchSelectorAnimationTime()
{
    return float(UserSettings::standard().doubleForKey("patchSelectorAnimationTime"));
}

bool WsStandardWorkspace::showsFPSMeter() { return UserSettings::standard().boolForKey(QStringLiteral("fpsMeter")); }

int WsStandardWorkspace::targetFrameRate()
{
    constexpr int usual = 30;
    constexpr int highest = 1000;
    const int chosen = UserSettings::standard().intForKey("TargetFrameRate");
    // For example, 0 and -5 give 30, 60 stays 60, and 5000 is cut to 1000.
    return chosen > 0 ? std::min(chosen, highest) : usual;
}

// ---- Archives ------------------------------------------------------------------------------------------------------

void WsStandardWorkspace::encodeWithCoder(Coder& coder) const
{
    // The set loses the order of the list, so initWithCoder() has to sort the controls again.
    const KeySet controls(m_viewItems.begin(), m_viewItems.end());
    coder.encodeObjectForKey(m_shelfManager, "ShelfManager");
    coder.encodeObjectForKey(QVariant::fromValue(controls), "PluginObjects");
    coder.encodeObjectForKey(m_pluginGroups, "pluginGroups");
}

// Works only with a coder whose delegate is a WsOpenGLStateDelegate without a stage, since the
// manager comes from there. Throws ArchiveError if that or the shelves are missing.
std::shared_ptr<Object> WsStandardWorkspace::initWithCoder(Coder& coder)
{
    auto* delegate = dynamic_cast<WsOpenGLStateDelegate*>(coder.delegate());
    if (!delegate || delegate->standardWorkspace())
        throw ArchiveError(QStringLiteral("The archive is damaged: it holds a stage where none can be."));
    // Registered before anything is decoded, so a second stage nested in the same archive fails
    // the check above.
    delegate->setStandardWorkspace(this);
    // From here on, leaving by an exception makes the delegate give up this half-read stage; only
    // dismiss() at the end prevents that.
    auto damage = qScopeGuard([&] { delegate->giveUpStage(); });
    m_workspaceManager = &delegate->workspaceManager();
    m_shelfManager = coder.decodeObjectForKey<WsShelfManager>("ShelfManager");
    if (!m_shelfManager)
        throw ArchiveError(QStringLiteral("The archive is damaged: the stage has no shelves."));
    // Skips entries that are not controls, and plates, which belong to the plugin groups.
    for (const auto& object : coder.decodeObjectForKey("PluginObjects").value<KeySet>())
        if (auto control = object.identity<WsPluginFactory>(); control && !control->isBackgroundObject())
            m_viewItems.push_back(std::move(control));
    m_pluginGroups = coder.decodeObjectForKey<WsPluginGroups>("pluginGroups");
    // Unlike missing shelves, missing groups are no damage: the stage starts with an empty set.
    if (!m_pluginGroups)
        m_pluginGroups = make<WsPluginGroups>();
    m_shelfManager->unpackShelfObjects();
    // They are stored in no particular order.
    m_viewItems = viewObjectsInReadingOrder();
    // Done at once, as regroupBackgroundObjects() would only do it later and the stage would be
    // returned with its controls not yet assigned to plates.
    lockedRegroupBackgroundObjects();
    damage.dismiss();
    return self(this);
}
