/*
 * Keeps the stage's shelves: the background in a member of its own, and the others in a list that
 * grows when shelves are created or read. Because the background is not in that list, neither the
 * search by row nor removal can reach it, while the search by identifier covers both. That search,
 * the description and the archive work on copies made under the lock, which is free again by the
 * time they use them.
 */
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"

#include <algorithm>

#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"

WsShelfManager::WsShelfManager(WsStandardWorkspace& workspace)
    : m_standardWorkspace(&workspace),
      m_backingShelf(make<WsBackgroundShelf>(0.0F, WsShelf::defaultRotationAngle, workspace))
{
}

// Models that outlive the stage, as undo does, still hold their shelves.
WsShelfManager::~WsShelfManager()
{
    for (const auto& shelf : m_shelfSet)
        shelf->setStandardWorkspace(nullptr);
    if (m_backingShelf)
        m_backingShelf->setStandardWorkspace(nullptr);
}

WsShelfManager::Shelves WsShelfManager::shelves() const
{
    const std::lock_guard lock(m_lock);
    Shelves all {m_backingShelf};
    all.insert(all.end(), m_shelfSet.begin(), m_shelfSet.end());
    return all;
}

std::shared_ptr<WsShelf> WsShelfManager::shelfAtRow(int row) const
{
    const std::lock_guard lock(m_lock);
    // The comparison is exact: a shelf at row 2.5 is found neither for 2 nor for 3.
    const auto shelf = std::ranges::find(m_shelfSet, float(row), &WsShelf::row);
    return shelf == m_shelfSet.end() ? nullptr : *shelf;
}

std::shared_ptr<WsShelf> WsShelfManager::shelfWithUUID(const QString& uuid) const
{
    const auto all = shelves();
    const auto shelf = std::ranges::find(all, uuid, &WsShelf::uuidString);
    return shelf == all.end() ? nullptr : *shelf;
}

std::shared_ptr<WsShelf> WsShelfManager::createShelfAtRow(int row)
{
    return createShelfAtRowWithRotation(row, WsShelf::defaultRotationAngle);
}

std::shared_ptr<WsShelf> WsShelfManager::createShelfAtRowWithRotation(int row, float rotationAngle)
{
    // An existing shelf keeps its own tilt, and the requested angle is ignored. The lookup takes
    // the same non-recursive lock, so it must be finished before the lock below is taken.
    if (const auto shelf = shelfAtRow(row))
        return shelf;
    const auto shelf = make<WsShelf>(float(row), rotationAngle, *m_standardWorkspace);
    const std::lock_guard lock(m_lock);
    return m_shelfSet.emplace_back(shelf);
}

void WsShelfManager::removeShelf(const std::shared_ptr<WsShelf>& shelf)
{
    const std::lock_guard lock(m_lock);
    std::erase(m_shelfSet, shelf);
}

QString WsShelfManager::description() const
{
    const auto all = shelves();
    QStringList texts;
    // Index 0 is the background, which the result names separately.
    for (size_t i = 1; i < all.size(); ++i)
        texts.append(all[i]->description());
    return QStringLiteral("bg: %1, set: {%2}").arg(m_backingShelf->description(), texts.join(", "));
}

void WsShelfManager::encodeWithCoder(Coder& coder) const
{
    // Filled in a scope of its own, so that the lock is released before the coder is handed the
    // shelves.
    KeySet shelfSet;
    {
        const std::lock_guard lock(m_lock);
        for (const auto& shelf : m_shelfSet)
            shelfSet.insert(shelf);
    }
    coder.encodeObjectForKey(m_backingShelf, "backingShelf");
    coder.encodeObjectForKey(QVariant::fromValue(shelfSet), "shelfSet");
    coder.encodeObjectForKey(QVariant::fromValue(Dictionary()), "shelfObjects");  // older programs ask for it
}

std::shared_ptr<Object> WsShelfManager::initWithCoder(Coder& coder)
{
    auto& stage = stageOfCoder(coder);
    m_standardWorkspace = stage.standardWorkspace();
    stage.setShelfManager(this);
    m_backingShelf = coder.decodeObjectForKey<WsBackgroundShelf>("backingShelf");
    // A stage cannot do without it: shelves() puts it first unchecked, and description()
    // dereferences it.
    if (!m_backingShelf)
        throw ArchiveError(QStringLiteral("The archive is damaged: the stage has no background."));
    // Entries that are not shelves are skipped and do not make reading fail.
    for (const auto& shelf : coder.decodeObjectForKey("shelfSet").value<KeySet>())
        if (auto object = shelf.identity<WsShelf>())
            m_shelfSet.push_back(std::move(object));
    return self(this);
}
