/*
 * Keeps a background plate together with the controls that stand on it. Members are compared by
 * address, and the constructor goes through addObject(), so the same filter applies to the first
 * members and to later ones. The two static functions work without a group and translate between
 * controls and their identities.
 */
#include "corvina/Source/Workspace/Controls/Base/WsPluginGroup.h"

#include <algorithm>

#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"

WsPluginGroup::WsPluginGroup(Control backgroundPlugin, const Controls& controls)
    : m_backgroundPlugin(std::move(backgroundPlugin))
{
    for (const auto& control : controls)
        addObject(control);
}

void WsPluginGroup::addObject(const Control& control)
{
    if (!control->isBackgroundObject() && !containsObject(*control))
        m_pluginSet.push_back(control);
}

void WsPluginGroup::removeObject(const WsPluginFactory& control)
{
    std::erase_if(m_pluginSet, [&](const Control& member) { return member.get() == &control; });
}

bool WsPluginGroup::containsObject(const WsPluginFactory& control) const
{
    return std::ranges::any_of(m_pluginSet, [&](const Control& member) { return member.get() == &control; });
}

KeySet WsPluginGroup::encodedSetWithSet(const Controls& controls)
{
    KeySet identities;
    for (const auto& control : controls)
        identities.insert(control->identity());
    return identities;
}

WsPluginGroup::Controls WsPluginGroup::decodeSetWithSetViewItems(const KeySet& identities, const Controls& viewItems)
{
    // Each match is removed from this working copy, so a second item with the same identity is
    // passed over: identities {a, b} and items a, a, c give one a.
    auto wanted = identities;
    Controls found;
    for (const auto& item : viewItems)
        if (wanted.remove(item->identity()))
            found.push_back(item);
    return found;
}
