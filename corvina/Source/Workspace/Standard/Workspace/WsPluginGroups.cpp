/*
 * Keeps the groups of controls that share a background plate, each identified by its plate.
 * Changes go through addPluginToBackground(), which keeps a control in at most one group. Public
 * calls take m_lock and also call each other under it, so it must be a recursive mutex. Lookups
 * hand out copies, so a group obtained earlier does not follow later changes.
 */
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"

#include <algorithm>

#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "platform/base/Log.h"
#include "platform/model/archives/Coder.h"

// ---- Looking up ----

WsPluginGroups::Controls WsPluginGroups::backgroundObjectsSet() const
{
    const std::lock_guard lock(m_lock);
    Controls plates;
    for (const auto& group : m_pluginGroups)
        plates.push_back(group.backgroundPlugin());
    return plates;
}

bool WsPluginGroups::containsPlugin(const WsPluginFactory& control) const
{
    // A plate would find its own group, so it is ruled out first: only members count as contained.
    return !control.isBackgroundObject() && backgroundObjectForPlugin(control);
}

// Matches a plate as well as a member. The caller must hold m_lock, and the pointer is good only
// until the groups change or the lock is released.
const WsPluginGroup* WsPluginGroups::find(const WsPluginFactory& control) const
{
    const auto found = std::ranges::find_if(m_pluginGroups,
        [&](const auto& group) { return group.backgroundPlugin().get() == &control || group.containsObject(control); });
    return found == m_pluginGroups.end() ? nullptr : &*found;
}

WsPluginGroups::Group WsPluginGroups::groupForPlugin(const WsPluginFactory& control) const
{
    const std::lock_guard lock(m_lock);
    const auto* group = find(control);
    // A copy, because the pointer from find() must not outlive the lock.
    return group ? Group(*group) : std::nullopt;
}

WsPluginGroups::Control WsPluginGroups::backgroundObjectForPlugin(const WsPluginFactory& control) const
{
    const std::lock_guard lock(m_lock);
    const auto* group = find(control);
    return group ? group->backgroundPlugin() : nullptr;
}

WsPluginGroups::Controls WsPluginGroups::pluginSetForBackgroundPlugin(const WsPluginFactory& plate) const
{
    const auto group = plate.isBackgroundObject() ? groupForPlugin(plate) : std::nullopt;
    return group ? group->pluginSet() : Controls();
}

QRectF WsPluginGroups::backgroundRectForPlugin(const WsPluginFactory& control)
{
    // One unit of margin on each side: a control at (4, 2) of size 3 by 2 gives a rect at (3, 1)
    // of size 5 by 4.
    return control.unitRect().adjusted(-1, -1, 1, 1);
}

QRectF WsPluginGroups::rectContainingPlugins(const Controls& controls)
{
    QRectF rect;
    for (const auto& control : controls)
        if (const auto shelf = control->shelf(); shelf && !control->isBackgroundObject())
            rect = (rect | backgroundRectForPlugin(*control)) & shelf->areaRect();
    return rect;
}

// ---- Changing ----

void WsPluginGroups::addNewGroupWithBackgroundPlugin(const Controls& controls, const Control& plate)
{
    const std::lock_guard lock(m_lock);
    // A plate that has a group already keeps it with its members, and the controls are added to
    // them.
    if (!groupForPlugin(*plate))
        m_pluginGroups.emplace_back(plate, Controls());
    for (const auto& control : controls)
        addPluginToBackground(control, *plate);
}

void WsPluginGroups::addPluginGroup(const WsPluginGroup& group)
{
    addNewGroupWithBackgroundPlugin(group.pluginSet(), group.backgroundPlugin());
}

void WsPluginGroups::removePluginGroup(const WsPluginGroup& group)
{
    const std::lock_guard lock(m_lock);
    // Compared by plate, since the group passed in is usually a copy from groupForPlugin().
    std::erase_if(m_pluginGroups, [&](const auto& own) { return own.backgroundPlugin() == group.backgroundPlugin(); });
}

void WsPluginGroups::addPluginToBackground(const Control& control, const WsPluginFactory& plate)
{
    const std::lock_guard lock(m_lock);
    for (auto& group : m_pluginGroups) {
        // The same pass adds the control to one group and takes it out of the others. If no group
        // has this plate, the control ends up in none.
        if (group.backgroundPlugin().get() == &plate)
            group.addObject(control);
        else
            group.removeObject(*control);
    }
}

void WsPluginGroups::removePluginFromBackground(const WsPluginFactory& control)
{
    const std::lock_guard lock(m_lock);
    for (auto& group : m_pluginGroups)
        group.removeObject(control);
}

void WsPluginGroups::removeGroup(const Controls& controls)
{
    // Whole groups go, not just the given controls. If two controls share a group, the second
    // finds none and is passed over.
    for (const auto& control : controls)
        if (const auto group = groupForPlugin(*control))
            removePluginGroup(*group);
}

// ---- New plates ----

WsPluginGroups::Group WsPluginGroups::createNewGroupWithPluginSet(const Controls& controls)
{
    // The first control is read only when there is one to compare, so an empty list passes here
    // and ends without a group in addNewGroupWithSet().
    const auto sitsLikeFirst = [&](const Control& control) {
        return control->sitsOnShelf() == controls.front()->sitsOnShelf();
    };
    if (!satisfied(std::ranges::all_of(controls, sitsLikeFirst), "isSittingOnShelf == [anObject sitsOnShelf]"))
        return std::nullopt;
    if (std::ranges::any_of(controls, [this](const Control& control) { return containsPlugin(*control); }))
        return createMergeSetWithPluginSet(controls);
    return addNewGroupWithSet(controls);
}

WsPluginGroups::Group WsPluginGroups::createMergeSetWithPluginSet(const Controls& controls)
{
    // With a group of A and B, merging B and C dissolves that group and makes one of B and C; A is
    // left without a plate.
    removeGroup(controls);
    return addNewGroupWithSet(controls);
}

WsPluginGroups::Group WsPluginGroups::addNewGroupWithSet(const Controls& controls)
{
    // The first control that is not a plate lends the new plate its shelf and stage. A list
    // without such a control yields no group.
    const auto member = std::ranges::find(controls, false, &WsPluginFactory::isBackgroundObject);
    const auto plate = member == controls.end() ? nullptr : WsPluginFactory::pluginOfClassNamed("WsPBackgroundPlugin");
    if (!plate)
        return std::nullopt;
    const auto rect = rectContainingPlugins(controls);
    plate->initWithRectInShelfStandardWorkspace(rect, (*member)->shelf(), *(*member)->standardWorkspace());
    plate->setUnitSize(rect.size());
    addNewGroupWithBackgroundPlugin(controls, plate);
    return groupForPlugin(*plate);
}

// ---- Archives ----

void WsPluginGroups::encodeWithCoder(Coder& coder) const
{
    // Just the plates are written, not which controls belong to them.
    const auto plates = backgroundObjectsSet();
    coder.encodeObjectForKey(QVariant::fromValue(KeySet(plates.begin(), plates.end())), "backgroundObjectsSet");
}

std::shared_ptr<Object> WsPluginGroups::initWithCoder(Coder& coder)
{
    for (const auto& object : coder.decodeObjectForKey("backgroundObjectsSet").value<KeySet>())
        if (const auto plate = object.identity<WsPluginFactory>(); plate && plate->isBackgroundObject())
            addNewGroupWithBackgroundPlugin({}, plate);
    return self(this);
}
