#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"

#include <QGuiApplication>
#include <QScreen>
#include <algorithm>
#include <shared_mutex>

#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/Drawing/StageFrame.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"
#include "platform/model/UserSettings.h"
#include "platform/ui/GLContext.h"

// ---- Life ----------------------------------------------------------------------------------------------------------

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
    viewState()->setViewSize(WsViewState::defaultViewSize());
    m_pluginGroups = make<WsPluginGroups>();
    m_shelfManager = make<WsShelfManager>(*this);
}

WsStandardWorkspace::~WsStandardWorkspace() = default;

void WsStandardWorkspace::didBecomeCurrent()
{
    observeSystem();
    setViewSize(trueViewSize());
    takeOverMatrices();
    for (const auto& control : m_viewItems)
        control->didEnterWorkspace();
    NotificationCenter::defaultCenter().post(didBecomeCurrentNotification, m_workspaceManager->document());
}

// After sleep and after a change of screens, the graphics may have lost what was drawn.
void WsStandardWorkspace::observeSystem()
{
    // TODO(keyPluginElements): remove them all at "Deselect All Selected Notification".
    m_threads->wake = NotificationCenter::defaultCenter().addObserver(
        WsAppDelegate::didWakeNotification, [this] { invalidateDrawing(); });

    auto* application = qobject_cast<QGuiApplication*>(QCoreApplication::instance());
    if (!application)
        return;
    m_threads->screens = std::make_unique<QObject>();
    auto* receiver = m_threads->screens.get();
    const auto screensChanged = [this] {
        WsViewState::updateScreenSize();
        setViewSize(trueViewSize());
        invalidateDrawing();
    };
    const auto follow = [=](QScreen* screen) {
        QObject::connect(screen, &QScreen::geometryChanged, receiver, screensChanged);
    };
    for (auto* screen : QGuiApplication::screens())
        follow(screen);
    QObject::connect(application, &QGuiApplication::screenAdded, receiver, follow);
    QObject::connect(application, &QGuiApplication::primaryScreenChanged, receiver, screensChanged);
    WsViewState::updateScreenSize();
}

void WsStandardWorkspace::teardown()
{
    if (std::exchange(m_didTeardown, true))
        return;
    // TODO(WsLearnController): end learn mode.
    m_threads->wake = {};
    m_threads->screens.reset();
    stopDrawing();
    m_threads->eventQueue.removeAllEvents();
    m_dragging->keyPluginElements.clear();
    m_dragging->lastTargetObject.reset();

    // They queue commands, and leave groups and notifiers, all of which are still there.
    std::unique_lock lock(m_viewItemsRWLock);
    auto controls = std::exchange(m_viewItems, {});
    lock.unlock();
    if (m_pluginGroups)
        std::ranges::copy(m_pluginGroups->backgroundObjectsSet(), std::back_inserter(controls));
    for (const auto& control : controls)
        control->teardown();
    controls.clear();
    ldHUD().teardown();
    teardownGL();
}

UndoManager* WsStandardWorkspace::undoManager() const { return m_workspaceManager->document()->undoManager(); }

// ---- Preferences ---------------------------------------------------------------------------------------------------

float WsStandardWorkspace::mouseParameterSensitivity()
{
    constexpr float usual = 250;
    const auto chosen = float(UserSettings::standard().doubleForKey("mouseParameterSensitivity"));
    return chosen > 0 ? chosen : usual;  // ways of the mouse are divided by it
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
    return chosen > 0 ? std::min(chosen, highest) : usual;
}

// ---- View items ----------------------------------------------------------------------------------------------------

void WsStandardWorkspace::addViewItems(const Controls& controls)
{
    if (controls.empty())
        return;
    {
        const std::unique_lock lock(m_viewItemsRWLock);
        m_viewItems.insert(m_viewItems.end(), controls.begin(), controls.end());
    }
    for (const auto& control : controls) {
        m_workspaceManager->addScreenObject(*control);
        control->reloadAttributeDictionary();
    }
    if (viewState()->isInLayoutState()) {
        auto selected = keyPluginElementsSet();
        selected.insert(selected.end(), controls.begin(), controls.end());
        replaceKeyPluginElements(selected);
    }
    registerModelUndo(&WsStandardWorkspace::removePluginModelItems, controls,
        QCoreApplication::translate("WsStandardWorkspace", "Add Screen Control"));
    selectionChanged();
}

// TODO(_removeGroups): plates, and the controls' places in their groups.
void WsStandardWorkspace::removeViewItems(const Controls& controls)
{
    const auto setup = m_workspaceManager->hardwareSetup();
    Controls removed;
    {
        // Mouse events run in a tick too, but not under the lock of the view items.
        const std::lock_guard betweenTicks(m_threads->calculateExclusiveLock);
        const std::unique_lock lock(m_viewItemsRWLock);
        auto selected = keyPluginElementsSet();
        for (const auto& control : controls) {
            if (std::erase(m_viewItems, control) == 0)
                continue;
            std::erase(selected, control);
            control->pluginModel()->archiveAndRemovePlugin();
            control->teardown();
            removed.push_back(control);
        }
        replaceKeyPluginElements(selected);
    }
    if (removed.empty())
        return;
    for (const auto& control : removed) {
        m_workspaceManager->removeScreenObject(*control);
        const auto identity = control->identity();
        if (const auto assigned = setup->uncheckedControllerForPluginIdentity(identity))
            setup->removePluginIdentityForController(identity, *assigned);
        setup->removePluginIdentity(identity);
    }
    registerModelUndo(&WsStandardWorkspace::addPluginModelItems, removed,
        QCoreApplication::translate("WsStandardWorkspace", "Remove Screen Control"));
    selectionChanged();
}

// The step does nothing once the document has another stage.
void WsStandardWorkspace::registerModelUndo(
    void (WsStandardWorkspace::*step)(const Models&), const Controls& controls, const QString& name)
{
    Models models;
    for (const auto& control : controls)
        models.push_back(control->pluginModel());
    undoManager()->registerUndo([stage = std::weak_ptr(self(this)), step, models] {
        const auto workspace = stage.lock();
        if (!workspace || workspace->m_didTeardown)
            return;
        if (auto* controller = workspace->workspaceManager().standardWorkspaceController())
            controller->setToLayoutMode();
        (*workspace.*step)(models);
    });
    undoManager()->setActionName(name);
}

void WsStandardWorkspace::addPluginModelItems(const Models& models)
{
    Controls controls;
    for (const auto& model : models)
        if (auto control = model->unarchivePluginIntoShelfInStandardWorkspace(*this))
            controls.push_back(std::move(control));
    addViewItems(controls);
}

void WsStandardWorkspace::removePluginModelItems(const Models& models)
{
    Controls controls;
    for (const auto& model : models)
        if (model->plugin())
            controls.push_back(self(model->plugin()));
    removeViewItems(controls);
}

WsStandardWorkspace::Controls WsStandardWorkspace::viewObjects() const
{
    const std::shared_lock lock(m_viewItemsRWLock);
    return m_viewItems;
}

// The caller has the view items locked.
std::vector<std::shared_ptr<WsViewItem>> WsStandardWorkspace::_viewItems() const
{
    std::vector<std::shared_ptr<WsViewItem>> items(m_viewItems.begin(), m_viewItems.end());
    std::ranges::copy(m_pluginGroups->backgroundObjectsSet(), std::back_inserter(items));
    // TODO(WsRTShelfItem): and the shelves while drawShelfDropSpots(), once they are view items.
    return items;
}

QList<WsTypeAndPosition> WsStandardWorkspace::objectsTypesAndPositions() const
{
    auto controls = viewObjects();
    std::ranges::stable_sort(controls, [](const auto& a, const auto& b) { return a->sortByRenderLocation(*b) < 0; });
    QList<WsTypeAndPosition> all;
    for (const auto& control : controls)
        all.append({control->unitRect().bottomLeft(), control->extendedObjectType()});
    return all;
}

// ---- Dragging onto the stage ---------------------------------------------------------------------------------------

QVariantMap WsStandardWorkspace::draggingPlist() const
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    return m_dragging->draggingPlist;
}

void WsStandardWorkspace::setDraggingPlist(const QVariantMap& plist)
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    m_dragging->draggingPlist = plist;
}

void WsStandardWorkspace::finishDraggingTargetAtLocation(const QPointF&)
{
    setDraggingPlist({});
    // TODO(setDragAtLocation): clear `didPlaceSource`; give `draggingPlugin` a mouse-up at the location and let it go;
    // regroup the plates; end the shelf's move; clear `hitShelf` under the write lock.
    setNeedsCalculate();
}

void WsStandardWorkspace::resetDraggingTarget()
{
    finishDraggingTargetAtLocation({});
    // TODO(deleteAllKeyPluginElements): call deleteAllKeyPluginElements().
}

// ---- Archives ------------------------------------------------------------------------------------------------------

void WsStandardWorkspace::encodeWithCoder(Coder& coder) const
{
    const KeySet controls(m_viewItems.begin(), m_viewItems.end());
    coder.encodeObjectForKey(m_shelfManager, "ShelfManager");
    coder.encodeObjectForKey(QVariant::fromValue(controls), "PluginObjects");
    coder.encodeObjectForKey(m_pluginGroups, "pluginGroups");
}

std::shared_ptr<Object> WsStandardWorkspace::initWithCoder(Coder& coder)
{
    auto* delegate = dynamic_cast<WsOpenGLStateDelegate*>(coder.delegate());
    if (!delegate || delegate->standardWorkspace())
        throw ArchiveError(QStringLiteral("The archive is damaged: it holds a stage where none can be."));
    delegate->setStandardWorkspace(this);
    m_workspaceManager = &delegate->workspaceManager();
    m_shelfManager = coder.decodeObjectForKey<WsShelfManager>("ShelfManager");
    if (!m_shelfManager)
        throw ArchiveError(QStringLiteral("The archive is damaged: the stage has no shelves."));
    for (const auto& object : coder.decodeObjectForKey("PluginObjects").value<KeySet>())
        if (auto control = object.identity<WsPluginFactory>(); control && !control->isBackgroundObject())
            m_viewItems.push_back(std::move(control));
    m_pluginGroups = coder.decodeObjectForKey<WsPluginGroups>("pluginGroups");
    if (!m_pluginGroups)
        m_pluginGroups = make<WsPluginGroups>();
    // TODO(unpackShelfObjects): call it on the shelf manager, then regroupBackgroundObjects().
    return self(this);
}
