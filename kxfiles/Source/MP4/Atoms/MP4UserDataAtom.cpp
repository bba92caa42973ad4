#include "kxfiles/Source/MP4/Atoms/MP4UserDataAtom.h"

const MP4UserDataAtom::Group* MP4UserDataAtom::find(uint32_t itemType) const
{
    const auto found = std::ranges::find(m_groups, itemType, &Group::type);
    return found == m_groups.end() ? nullptr : &*found;
}

void MP4UserDataAtom::addItem(uint32_t itemType, std::span<const uint8_t> data)
{
    auto item = std::make_unique<MP4UnknownAtom>(itemType);
    item->data.assign(data.begin(), data.end());
    addAtom(std::move(item));
}

MP4Err MP4UserDataAtom::adopt(MP4Atom& child)
{
    auto group = std::ranges::find(m_groups, child.type, &Group::type);
    if (group == m_groups.end())
        group = m_groups.insert(group, {child.type, {}});
    group->items.push_back(&child);
    return MP4ErrNone;
}

void MP4UserDataAtom::code(MP4Coder& coder)
{
    if (coder.isReading())
        return MP4ContainerAtom::code(coder);
    for (const auto& group : m_groups)
        for (auto* item : group.items)
            coder.record(*item);
}

uint32_t MP4UserDataAtom::getItemCount(uint32_t itemType) const
{
    const auto* group = find(itemType);
    return group ? uint32_t(group->items.size()) : 0;
}

MP4Err MP4UserDataAtom::getItemType(uint32_t index, uint32_t& itemType) const
{
    if (index == 0 || index > m_groups.size())
        return MP4ErrBadArgument;
    itemType = m_groups[index - 1].type;
    return MP4ErrNone;
}

MP4Err MP4UserDataAtom::getItem(uint32_t itemType, uint32_t index, MP4Handle& data) const
{
    constexpr size_t kHeaderSize = 8;
    const auto* group = find(itemType);
    if (!group || index >= group->items.size())
        return MP4ErrBadArgument;
    if (const MP4Err error = group->items[index]->serialise(data))
        return error;
    data.erase(data.begin(), data.begin() + kHeaderSize);
    return MP4ErrNone;
}
