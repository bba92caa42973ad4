/*
 * Builds a shelf from a row and a tilt, tracks the controls that stand on it, and reads and writes
 * its archive. The tilt is held as an angle from upright, a quarter turn less than the one that
 * callers pass in and get back. When the last control leaves, the shelf asks the stage's manager
 * to drop it. One lock guards both the set of controls and the keyboard identity.
 */
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"

#include <QUuid>
#include <algorithm>
#include <cmath>
#include <numbers>

#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

namespace {

constexpr float quarterTurn = std::numbers::pi_v<float> / 2;
// How far a shelf stays above the line of sight to its row.
constexpr double smallestViewAngle = 0.09185943336;

// The angle under which the eye sees the middle of a row.
float yCorrection(float row, const WsViewState& viewState)
{
    return std::atan(viewState.buildingBlockSize() * (row + 0.5F) / viewState.depth());
}

}  // namespace

WsShelf::WsShelf(float row, float rotationAngle, WsStandardWorkspace& workspace)
    : m_standardWorkspace(&workspace), m_uuidString(QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper()),
      m_row(row)
{
    // The default tilt of 0.2756 becomes 0.2756 - 1.5708 = -1.2952. It stands while the row is
    // seen at less than about 0.184, which is 0.2756 - 0.0919; above that the flattest allowed
    // angle wins and the shelf gets steeper. A request past upright is first cut to 0.
    const auto flattest = float(yCorrection(row, *workspace.viewState()) - quarterTurn + smallestViewAngle);
    m_trueRotationAngle = std::max(flattest, std::min(rotationAngle - quarterTurn, 0.0F));
}

float WsShelf::rotationAngle() const
{
    return m_trueRotationAngle + quarterTurn;
}

void WsShelf::addPlugin(const WsPluginFactory* plugin)
{
    const std::lock_guard lock(m_pluginLock);
    m_pluginSet.insert(plugin);
}

void WsShelf::removePlugin(const WsPluginFactory* plugin)
{
    const std::lock_guard lock(m_pluginLock);
    // Only an erase that takes out the last control counts, so removing the same control twice has
    // no further effect. The background stays when it is empty.
    if (m_pluginSet.erase(plugin) && m_pluginSet.empty() && m_standardWorkspace && !isBackgroundShelf())
        m_standardWorkspace->shelfManager()->removeShelf(self(this));
}

int WsShelf::pluginCount() const
{
    const std::lock_guard lock(m_pluginLock);
    return int(m_pluginSet.size());
}

Key WsShelf::keyboardIdentity() const
{
    const std::lock_guard lock(m_pluginLock);
    return m_keyboardIdentity;
}

void WsShelf::setKeyboardIdentity(const Key& identity)
{
    const std::lock_guard lock(m_pluginLock);
    m_keyboardIdentity = identity;
}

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
    m_standardWorkspace = stageOfCoder(coder).standardWorkspace();
    m_uuidString = coder.decodeObjectForKey("uuidString").toString();
    const bool isOlder = coder.containsValueForKey("row");
    const float row = isOlder ? float(coder.decodeIntForKey("row")) : coder.decodeFloatForKey("rowFloat");
    const float angle = coder.decodeFloatForKey("trueRotationAngle");
    // The size test alone would let NaN through, because comparisons with it are false. The angle
    // is taken as stored, without the constructor's limit.
    if (!std::isfinite(row) || std::abs(row) > 1e6F || !std::isfinite(angle))
        throw ArchiveError(QStringLiteral("The archive is damaged: a shelf stands nowhere."));
    m_row = row;
    m_trueRotationAngle = angle;
    return self(this);
}
