/*
 * Holds the stage's shelves, one background shelf and a list of others guarded by m_lock, and
 * finds, creates and removes them, puts new controls on them, registers their undo steps, and
 * writes and reads their archive. Most work goes through shelves(), which copies the pointers
 * under the lock, so that the loops over them run without it. Work for the main thread goes
 * through post(), which hands it the manager that the stage has by then. m_standardWorkspace is
 * set from construction or decoding until teardown() clears it; after that, posted calls are
 * dropped and undo steps do nothing.
 */
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "platform/model/application/RunOnMainThread.h"
#include "platform/model/undo/UndoManager.h"

WsShelfManager::WsShelfManager(WsStandardWorkspace& workspace)
    : m_standardWorkspace(&workspace),
      m_backingShelf(make<WsBackgroundShelf>(0.0F, WsShelf::defaultRotationAngle, workspace))
{
}

// The models in the undo history outlive the stage, and still own their shelves.
void WsShelfManager::teardown()
{
    // A null workspace marks a manager that is already torn down, so a second call does nothing.
    if (!m_standardWorkspace)
        return;
    // Has to come before the workspace is cleared, because closing an open group needs its undo
    // manager.
    setUndoGroupIsOpen(false);
    for (const auto& shelf : shelves()) {
        if (!shelf)  // the reading of an archive has failed
            continue;
        shelf->setStandardWorkspace(nullptr);
        shelf->teardown();
    }
    m_standardWorkspace = nullptr;
}

// ---- Finding shelves ----

WsShelfManager::Shelves WsShelfManager::shelves() const
{
    const std::lock_guard lock(m_lock);
    // The background shelf is at index 0. orderedShelves(), shelfForDragLocationAndSize() and
    // description() depend on this.
    Shelves all {m_backingShelf};
    all.insert(all.end(), m_shelfSet.begin(), m_shelfSet.end());
    return all;
}

WsShelfManager::Shelves WsShelfManager::orderedShelves() const
{
    auto all = shelves();
    // Sorting starts after the background shelf, which therefore stays first. Shelves that compare
    // equal keep the order in which they were added.
    std::stable_sort(all.begin() + 1, all.end(), [](auto& a, auto& b) { return a->sortByRenderOrder(*b) < 0; });
    return all;
}

// Looks only in m_shelfSet, so the background shelf is not found even though it is created at row
// 0. The comparison is exact: a shelf at row 2.5 is found neither by 2 nor by 3.
std::shared_ptr<WsShelf> WsShelfManager::shelfAtRow(int row) const
{
    const std::lock_guard lock(m_lock);
    const auto shelf = std::ranges::find(m_shelfSet, float(row), &WsShelf::row);
    return shelf == m_shelfSet.end() ? nullptr : *shelf;
}

std::shared_ptr<WsShelf> WsShelfManager::shelfWithUUID(const QString& uuid) const
{
    const auto all = shelves();
    const auto shelf = std::ranges::find(all, uuid, &WsShelf::uuidString);
    return shelf == all.end() ? nullptr : *shelf;
}

// Returns the first shelf that is shown, is not ignored and overlaps the dragged rectangle, or
// null. Overlap is enough; whether the control fits is not tested here.
std::shared_ptr<WsShelf> WsShelfManager::shelfForDragLocationAndSize(
    const QPointF& windowPoint, const QSizeF& size, const Shelves& ignored) const
{
    const auto item = m_standardWorkspace->draggingPlist();
    const auto shows = [&](const Shelf& shelf) {  // a quick drop comes before the tick that shows the shelves
        return shelf->isBackgroundShelf() || shelf->displayShelf() || shelf->shouldDisplayShelfWithDragPlist(item);
    };
    auto candidates = shelves();
    // Moves the background shelf from the front to the end, so {background, a, b} becomes {a, b,
    // background}. It is tried only when none of the others takes the drag.
    std::ranges::rotate(candidates, candidates.begin() + 1);
    for (const auto& shelf : candidates) {
        if (!shows(shelf) || std::ranges::count(ignored, shelf) > 0)
            continue;
        const auto middle = shelf->blockLocationConvertingPoint(windowPoint);
        // From the middle to the lower corner, rounded to whole blocks. With the middle at x 5.3
        // and a width of 2, the corner is rint(4.3) = 4.
        const QPointF origin(std::rint(middle.x() - size.width() / 2), std::rint(middle.y() - size.height() / 2));
        if (isPluginSizeAtPointInShelf(size, origin, *shelf))
            return shelf;
    }
    return nullptr;
}

bool WsShelfManager::shelfExistsForDragLocationAndSizeIgnoring(
    const QPointF& windowPoint, const QSizeF& size, const Shelf& ignored) const
{
    // With a shelf to ignore, the background is ignored too, and the question is whether another
    // shelf is hit. With null nothing is ignored, so the background counts as a hit as well.
    return shelfForDragLocationAndSize(windowPoint, size, ignored ? Shelves {ignored, m_backingShelf} : Shelves())
        != nullptr;
}

bool WsShelfManager::isPluginSizeAtPointInShelf(const QSizeF& size, const QPointF& point, const WsShelf& shelf)
{
    return shelf.isRectInDropBounds({point, size});
}

// ---- Changing them ----

std::shared_ptr<WsShelf> WsShelfManager::createShelfAtRow(int row)
{
    return createShelfAtRowWithRotation(row, WsShelf::defaultRotationAngle);
}

std::shared_ptr<WsShelf> WsShelfManager::createShelfAtRowWithRotation(int row, float rotationAngle)
{
    // A shelf that is already on the row is returned with its own angle; rotationAngle applies
    // only to a new one.
    if (const auto shelf = shelfAtRow(row))
        return shelf;
    const auto shelf = make<WsShelf>(float(row), rotationAngle, *m_standardWorkspace);
    addShelf(shelf);
    return shelf;
}

std::shared_ptr<WsShelf> WsShelfManager::overflowShelfForCurrentShelf(const WsShelf& shelf)
{
    const int below = int(shelf.row()) - 1;
    if (const auto existing = shelfAtRow(below))
        return existing;
    // Below the lowest row the search wraps to the top. On a stage 8 blocks high, a shelf at row 3
    // overflows to row 2, but one at row 1 gives 0 and, if no shelf is there, the overflow goes to
    // row 7.
    return createShelfAtRow(below > 0 ? below : int(m_standardWorkspace->unitSize().height()) - 1);
}

void WsShelfManager::addShelf(const Shelf& shelf)
{
    std::unique_lock lock(m_lock);
    if (shelf == m_backingShelf || std::ranges::count(m_shelfSet, shelf) > 0)
        return;
    m_shelfSet.push_back(shelf);
    // The list is complete before the shelf is restored, and the lock is released, so
    // restoreShelf() may ask this manager for shelves without waiting for a lock its own thread
    // holds.
    lock.unlock();
    shelf->restoreShelf();
}

void WsShelfManager::removeShelf(const Shelf& shelf)
{
    std::unique_lock lock(m_lock);
    const bool wasThere = std::erase(m_shelfSet, shelf) > 0;
    lock.unlock();
    // Only a shelf that was in the list is told of its removal, so a second call for the same
    // shelf has no effect.
    if (wasThere)
        shelf->removeShelf();
}

// Creates a control and its model from a description, or returns null if the numbers, the place or
// the class will not do. `shelf` goes both ways: it names the wanted shelf and afterwards holds
// the one that the model is on. An unknown class sets it to null, which the other failures do not.
std::shared_ptr<WsPluginFactory> WsShelfManager::createPluginWithPlist(const QVariantMap& plist,
    const WsPluginModel* copied, QPointF location, const QSizeF& size, bool centers, Shelf& shelf)
{
    if (m_hadDraggingPlist && plist.isEmpty())
        for (const auto& each : shelves())
            each->setDragPlugin(nullptr);
    m_hadDraggingPlist |= !plist.isEmpty();

    if (centers)
        location -= {std::floor(size.width() / 2), std::floor(size.height() / 2)};
    // The numbers may come from another program's drag.
    const auto stage = m_standardWorkspace->unitSize();
    const double reach = 2 * std::max(stage.width(), stage.height());
    const double numbers[] = {location.x(), location.y(), size.width(), size.height()};
    // This check must precede the conversions to int below, which are undefined for values out of
    // range. NaN fails it too, since no comparison with NaN holds. On a stage of 10 by 8 the limit
    // is 20 in either direction.
    if (!shelf || !std::ranges::all_of(numbers, [=](double number) { return std::abs(number) <= reach; }))
        return nullptr;

    const bool sitsOnShelf = plist["SitsOnShelf"].toBool();
    if (!shelf->isBackgroundShelf() || !sitsOnShelf) {
        // The vertical middle of the control picks the shelf: at y 3 with a height of 2, that is
        // row 4. If a shelf is there, the control moves from the background to it, and y starts
        // again at 0 because it now counts from that shelf.
        location.setY(std::max(location.y(), 0.0));
    } else if (const auto existing = shelfAtRow(int(location.y() + size.height() / 2))) {
        location.setY(0);
        if (!isPluginSizeAtPointInShelf(size, location, *existing))
            return nullptr;
        shelf = existing;
    }
    // The conversion cuts towards zero, so -0.5 still counts as column 0 while -1 is refused. A
    // width below one block becomes 0 and is refused as well.
    const int left = int(location.x());
    if (left < 0 || left >= shelf->usableAreaRect().width() || int(size.width()) <= 0)
        return nullptr;

    const auto control = WsPluginFactory::pluginOfClassNamed(plist["Class"].toString());
    if (!control) {
        shelf = nullptr;
        return nullptr;
    }
    const auto model =
        control->pluginModelInRectSitsOnShelfShelfShelfManager({location, size}, sitsOnShelf, shelf, *this);
    shelf = model->shelf();
    // Attributes are copied only between models of exactly the same type; a derived type does not
    // count. This happens before the control is initialized with the model.
    if (copied && typeid(*copied) == typeid(*model.get()))
        copied->copyAttributesTo(*model);
    control->initWithModelInStandardWorkspace(model, *m_standardWorkspace);
    return control;
}

// ---- Undo ----

void WsShelfManager::createUndoRowMovement(const WsShelfUndoRecord& record)
{
    registerUndo(&WsShelfManager::undoSetRow, record, QCoreApplication::translate("WsShelfManager", "Move Shelf"));
}

void WsShelfManager::createUndoRotation(const WsShelfUndoRecord& record)
{
    registerUndo(
        &WsShelfManager::undoSetRotation, record, QCoreApplication::translate("WsShelfManager", "Rotate Shelf"));
}

void WsShelfManager::undoSetRow(const WsShelfUndoRecord& record)
{
    if (const auto shelf = record.plugin ? record.plugin->shelf() : nullptr) {
        // The opposite step is registered first, while the shelf still has its present row. With
        // the shelf at row 5 and a recorded 3, it registers 5 and then sets 3. The shelf is looked
        // up through the plugin, so the step applies to the shelf which that plugin is on now.
        createUndoRowMovement({record.plugin, shelf->row()});
        shelf->_setRow(record.value);
    }
}

void WsShelfManager::undoSetRotation(const WsShelfUndoRecord& record)
{
    if (const auto shelf = record.plugin ? record.plugin->shelf() : nullptr) {
        createUndoRotation({record.plugin, shelf->trueRotationAngle()});
        shelf->_setTrueRotationAngle(record.value);
    }
}

void WsShelfManager::registerUndo(
    void (WsShelfManager::*step)(const WsShelfUndoRecord&), const WsShelfUndoRecord& record, const QString& name)
{
    auto& undoManager = *m_standardWorkspace->undoManager();
    // The weak pointer keeps the undo history from holding the manager alive. The second test
    // covers a manager that still exists but has been torn down.
    undoManager.registerUndoForTarget(m_standardWorkspace, [weak = std::weak_ptr(self(this)), step, record] {
        if (const auto manager = weak.lock(); manager && manager->m_standardWorkspace) {
            (*manager.*step)(record);
            manager->m_standardWorkspace->setUpdateMatrix();  // for the tracking rectangles
        }
    });
    undoManager.setActionName(name);
}

void WsShelfManager::postUndo(void (WsShelfManager::*create)(const WsShelfUndoRecord&), const WsShelfUndoRecord& record)
{
    // A drag onto the stage registers no undo, but registration would be enabled again by the time a posted call runs.
    if (!isMainThread() || m_standardWorkspace->undoManager()->isUndoRegistrationEnabled())
        post([create, record](WsShelfManager& manager) { (manager.*create)(record); });
}

void WsShelfManager::setIsMovingShelf(bool isMoving)
{
    // Only a change of the flag is posted, so repeated calls during a move open just one group.
    if (m_isMovingShelf.exchange(isMoving) != isMoving)
        post([isMoving](WsShelfManager& manager) { manager.setUndoGroupIsOpen(isMoving); });
}

// Calls from the main thread are posted, too; otherwise they could overtake those of a tick.
void WsShelfManager::post(std::function<void(WsShelfManager&)> call)
{
    if (m_standardWorkspace)
        m_standardWorkspace->postToMainThread(
            [call = std::move(call)](const WsStandardWorkspace& stage) { call(*stage.shelfManager()); });
}

void WsShelfManager::setUndoGroupIsOpen(bool isOpen)
{
    // Keeps beginUndoGrouping() and endUndoGrouping() in pairs. Closing when no group is open
    // returns before the workspace is used.
    if (std::exchange(m_undoGroupIsOpen, isOpen) == isOpen)
        return;
    if (isOpen)
        m_standardWorkspace->undoManager()->beginUndoGrouping();
    else
        m_standardWorkspace->undoManager()->endUndoGrouping();
}

// ---- For the tick ----

void WsShelfManager::calculateDropSpotsTransformMatrix(
    const WsMatrix& transform, bool regenerate, const QVariantMap& draggingPlist, const Shelf& hitShelf)
{
    for (const auto& shelf : shelves())
        shelf->calculateDropSpotsTransformMatrix(transform, regenerate, draggingPlist, shelf == hitShelf);
}

WsTrackingRects WsShelfManager::trackingRects() const
{
    WsTrackingRects rects;
    for (const auto& shelf : shelves()) {
        if (!shelf->isBackgroundShelf() && shelf->displayShelf()) {
            rects[WsTrackingKey::Move].append(shelf->moveRegion());
            rects[WsTrackingKey::Rotate].append(shelf->rotateRegion());
        }
    }
    return rects;
}

// ---- Archives ----

QString WsShelfManager::description() const
{
    const auto all = shelves();
    QStringList texts;
    for (size_t i = 1; i < all.size(); ++i)
        texts.append(all[i]->description());
    return QStringLiteral("bg: %1, set: {%2}").arg(m_backingShelf->description(), texts.join(", "));
}

void WsShelfManager::encodeWithCoder(Coder& coder) const
{
    KeySet shelfSet;
    {
        const std::lock_guard lock(m_lock);
        for (const auto& shelf : m_shelfSet)
            shelfSet.insert(shelf);
    }
    // Encoding runs on the copy, after the lock has been released.
    coder.encodeObjectForKey(m_backingShelf, "backingShelf");
    coder.encodeObjectForKey(QVariant::fromValue(shelfSet), "shelfSet");
    coder.encodeObjectForKey(QVariant::fromValue(Dictionary()), "shelfObjects");  // older programs ask for it
}

std::shared_ptr<Object> WsShelfManager::initWithCoder(Coder& coder)
{
    auto& stage = stageOfCoder(coder);
    // Both links are set before the shelves are decoded, so code that runs during the decoding can
    // already follow them.
    m_standardWorkspace = stage.standardWorkspace();
    stage.setShelfManager(this);
    m_backingShelf = coder.decodeObjectForKey<WsBackgroundShelf>("backingShelf");
    if (!m_backingShelf)
        throw ArchiveError(QStringLiteral("The archive is damaged: the stage has no background."));
    for (const auto& shelf : coder.decodeObjectForKey("shelfSet").value<KeySet>())
        if (auto object = shelf.identity<WsShelf>(); object && !object->isBackgroundShelf())
            m_shelfSet.push_back(std::move(object));
    m_oldShelfObjects = coder.decodeObjectForKey("shelfObjects");
    return self(this);
}

void WsShelfManager::unpackShelfObjects()
{
    // Emptying the member makes this a one-time step; a second call finds no entries and adds no
    // groups.
    const auto platesByShelf = std::exchange(m_oldShelfObjects, {}).value<Dictionary>();
    for (const auto& shelf : shelves()) {
        const auto stored = platesByShelf.value(shelf->uuidString());
        auto plates = objectsIn<WsPluginFactory>(stored);
        // The entry for a shelf may also be a KeySet. Members of another class become null here
        // and are passed over below.
        for (const auto& member : stored.value<KeySet>())
            plates.push_back(member.identity<WsPluginFactory>());
        for (const auto& plate : plates)
            if (plate && plate->isBackgroundObject())
                m_standardWorkspace->pluginGroups()->addNewGroupWithBackgroundPlugin(plate->holdingPlugins(), plate);
    }
}
