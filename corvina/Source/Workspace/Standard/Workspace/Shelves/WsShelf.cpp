/*
 * Keeps a shelf's row and tilt within what the view can show, and knows which controls stand on
 * it. Changes of place end in placeDidChange(), which only marks the matrices as stale; the next
 * tick rebuilds them. The public setters apply limits, while those with a leading underscore store
 * what they are given. The true angle is the rotation angle less a quarter turn, and it is the one
 * that is stored and archived.
 */
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"

#include <QUuid>
#include <algorithm>
#include <cmath>
#include <numbers>

#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"
#include "corvina/Source/Workspace/Standard/Workspace/Shelves/WsShelfParts.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

namespace {

constexpr float quarterTurn = std::numbers::pi_v<float> / 2;

// A true angle between upright and a little above the line of sight.
float visibleAngle(float trueAngle, float yCorrection)
{
    constexpr double smallestViewAngle = 0.09185943336;
    // With a correction of 0 the lower limit is about -1.479, so -2 becomes -1.479 and 0.3 becomes
    // 0.
    const auto flattest = float(yCorrection - std::numbers::pi / 2 + smallestViewAngle);
    return std::max(flattest, std::min(trueAngle, 0.0F));
}

}  // namespace

// ---- Life cycle ----

WsShelf::WsShelf() : m_lines(std::make_unique<Lines>()), m_gesture(std::make_unique<Gesture>()) {}

WsShelf::WsShelf(float row, float rotationAngle, WsStandardWorkspace& workspace) : WsShelf()
{
    // The workspace and the row must be set before the angle, because yCorrection() reads both.
    m_standardWorkspace = &workspace;
    m_uuidString = QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper();
    m_row = row;
    m_trueRotationAngle = visibleAngle(rotationAngle - quarterTurn, yCorrection());
}

WsShelf::~WsShelf() = default;

void WsShelf::removeShelf()
{
    // The exchange lets only the first call through, until restoreShelf() clears the flag.
    if (m_didTeardown.exchange(true) || !m_standardWorkspace)
        return;
    // A shelf removed in the middle of a move would otherwise leave the manager believing that one
    // is still moving.
    if (m_gesture->manipulation.exchange(WsShelfManipulation::None) == WsShelfManipulation::Moving)
        m_standardWorkspace->shelfManager()->setIsMovingShelf(false);
    // updateLines() tests the teardown flag under this lock, so it cannot insert the item again
    // after the deletion.
    const std::lock_guard lock(m_lines->lock);
    m_lines->hasBeenInserted = false;
    m_standardWorkspace->deleteRenderDrawItem(m_lines->shelfItem);
}

void WsShelf::restoreShelf()
{
    // Cleared first, because setNeedsCalculate() does not wake the workspace for a shelf that is
    // torn down.
    m_didTeardown = false;
    placeDidChange();
}

float WsShelf::buildingBlockSize() const { return m_standardWorkspace->viewState()->buildingBlockSize(); }

// ---- Row and tilt ----

float WsShelf::rowInView(float row) const
{
    // The lower limit is applied last and wins if the two cross. With a covered height of 3 and a
    // stage of 10 blocks, row 12 becomes 9 and row 1 becomes 3.
    return std::max(float(blockSizeRespectingBounds().height()), std::min(row, float(blockSize().height()) - 1));
}

void WsShelf::setRow(float row)
{
    if (row == m_row)
        return;
    // Taken before the change, so that undo gets the old row.
    const WsShelfUndoRecord record {anyPluginModel(), m_row};
    _setRow(rowInView(row));
    m_standardWorkspace->shelfManager()->postUndo(&WsShelfManager::createUndoRowMovement, record);
}

void WsShelf::_setRow(float row)
{
    if (!std::isfinite(row))
        return;
    m_row = row;
    placeDidChange();
}

float WsShelf::rotationAngle() const { return m_trueRotationAngle + quarterTurn; }

void WsShelf::setRotationAngle(float angle) { setTrueRotationAngle(angle - quarterTurn); }

void WsShelf::setTrueRotationAngle(float angle)
{
    if (!std::isfinite(angle))
        return;
    // Measures what the shelf would cover at the new angle before accepting it. Only an increase
    // is refused, so a shelf that already covers too much can still be tilted back.
    const auto covered =
        blockSizeRespectingBoundsWithMatrix(storedTransformMatrix() * rotationMatrixWithRotation(angle));
    if (covered.height() > row() && m_trueRotationAngle < angle)
        return;
    _setTrueRotationAngle(visibleAngle(angle, yCorrection()));
}

void WsShelf::_setTrueRotationAngle(float angle)
{
    m_trueRotationAngle = angle;
    placeDidChange();
}

float WsShelf::yCorrection() const
{
    // The arc tangent of the height of the row's middle over the view's depth. Blocks of 10, row
    // 4.5 and depth 50 give atan(1), about 0.785, which raises the lower limit in visibleAngle()
    // to about -0.694.
    return std::atan(buildingBlockSize() * (m_row + 0.5F) / m_standardWorkspace->viewState()->depth());
}

void WsShelf::placeDidChange()
{
    m_forceMatrixUpdate = true;
    setNeedsCalculate();
    if (m_standardWorkspace)
        m_standardWorkspace->setGlowNeedsRender();
}

WsMatrix WsShelf::rotationMatrixWithRotation(float trueAngle) const
{
    // The turn comes before the lift, so the shelf pivots on its own front line and that line
    // stays at the row.
    return WsMatrix::rotationX(trueAngle + std::numbers::pi_v<float>)
        .then(WsMatrix::translation(0, row() * buildingBlockSize()));
}

void WsShelf::calculateRotationMatrix()
{
    if (isBackgroundShelf())
        return;
    m_tMatrix = rotationMatrixWithRotation(m_trueRotationAngle);
    m_backgroundLightingMatrix = WsMatrix::rotationX(-m_trueRotationAngle);
    for (const auto& control : plugins())
        control->setNeedsUpdateMatrix();
}

WsMatrix WsShelf::storedTransformMatrix() const
{
    // Until the first tick has stored a matrix, the workspace's current one stands in.
    return m_storedTransformMatrix.get().value_or(m_standardWorkspace->calcDisplayMatrix());
}

// ---- Controls on the shelf ----

void WsShelf::addPlugin(WsPluginFactory* plugin)
{
    const std::lock_guard lock(m_pluginLock);
    if (std::ranges::count(m_pluginSet, plugin) == 0)
        m_pluginSet.push_back(plugin);
}

void WsShelf::removePlugin(const WsPluginFactory* plugin)
{
    std::unique_lock lock(m_pluginLock);
    // The count of erased entries is tested too, so removing a control that was not here does not
    // remove an empty shelf.
    const bool wasLast = std::erase(m_pluginSet, plugin) && m_pluginSet.empty();
    // Released before the manager is called and before plugins(), which takes the same lock
    // itself.
    lock.unlock();
    if (wasLast && m_standardWorkspace && !isBackgroundShelf())
        m_standardWorkspace->shelfManager()->removeShelf(self(this));
    // New pedals and wheels belong to a keyboard that is still here.
    for (const auto& control : plugins())
        if (dynamic_cast<const WsPMIDIChannel*>(control.get()))
            setKeyboardIdentity(control->identity());
    setNeedsCalculate();
}

WsShelf::Controls WsShelf::plugins() const
{
    Controls controls;
    const std::lock_guard lock(m_pluginLock);
    for (auto* plugin : m_pluginSet)
        if (auto alive = plugin->weak_from_this().lock())
            controls.push_back(std::static_pointer_cast<WsPluginFactory>(std::move(alive)));
    return controls;
}

int WsShelf::pluginCount() const
{
    const std::lock_guard lock(m_pluginLock);
    return int(m_pluginSet.size());
}

std::shared_ptr<WsPluginModel> WsShelf::anyPluginModel() const
{
    const auto controls = plugins();
    return controls.empty() ? nullptr : controls.front()->pluginModel();
}

void WsShelf::selectAllPlugins() const
{
    for (const auto& control : plugins())
        m_standardWorkspace->addKeyPluginElement(control);
}

// ---- Archives ----

QString WsShelf::description() const
{
    return (isBackgroundShelf() ? QStringLiteral("Background Shelf: ") : QStringLiteral("3D Shelf: ")) + m_uuidString;
}

void WsShelf::encodeWithCoder(Coder& coder) const
{
    coder.encodeObjectForKey(m_uuidString, "uuidString");
    coder.encodeFloatForKey(m_row, "rowFloat");
    coder.encodeFloatForKey(m_trueRotationAngle, "trueRotationAngle");
}

std::shared_ptr<Object> WsShelf::initWithCoder(Coder& coder)
{
    auto& stage = stageOfCoder(coder);
    m_standardWorkspace = stage.standardWorkspace();
    stage.addShelf(self(this));
    m_uuidString = coder.decodeObjectForKey("uuidString").toString();
    // Older archives hold a whole number under "row"; encodeWithCoder() writes only "rowFloat".
    const bool isOlder = coder.containsValueForKey("row");
    const float row = isOlder ? float(coder.decodeIntForKey("row")) : coder.decodeFloatForKey("rowFloat");
    const float angle = coder.decodeFloatForKey("trueRotationAngle");
    // The range test alone would let NaN through, since comparisons with NaN are false. Row and
    // angle are set only after both have passed.
    if (!std::isfinite(row) || std::abs(row) > 1e6F || !std::isfinite(angle))
        throw ArchiveError(QStringLiteral("The archive is damaged: a shelf stands nowhere."));
    m_row = row;
    m_trueRotationAngle = angle;
    return self(this);
}
