/*
 * Keeps user data items as child atoms and finds them by type. Items stay in the order they were
 * added, and only writing groups them by type. types() sets the order of the groups and also the
 * numbering that getItemType() uses.
 */
#include "kxfiles/Source/MP4/Atoms/MP4UserDataAtom.h"

#include <unordered_map>

// In the order of their first occurrence.
std::vector<uint32_t> MP4UserDataAtom::types() const
{
    std::vector<uint32_t> inOrder;
    std::unordered_map<uint32_t, size_t> seen;
    // emplace() reports true only for a type that is not in the map yet.
    for (const auto& item : children())
        if (seen.emplace(item->type, 0).second)
            inOrder.push_back(item->type);
    return inOrder;
}

void MP4UserDataAtom::addItem(uint32_t itemType, std::span<const uint8_t> data)
{
    auto item = std::make_unique<MP4UnknownAtom>(itemType);
    item->data.assign(data.begin(), data.end());
    addAtom(std::move(item));
}

void MP4UserDataAtom::code(MP4Coder& coder)
{
    if (coder.isReading())
        return readChildren(coder);  // some programs put a zero behind the last item
    // Items of types A, B, A are written as A, A, B; within a type they keep their order.
    std::unordered_map<uint32_t, std::vector<MP4Atom*>> itemsOf;
    for (const auto& item : children())
        itemsOf[item->type].push_back(item.get());
    for (const uint32_t itemType : types())
        for (auto* item : itemsOf[itemType])
            coder.record(*item);
}

uint32_t MP4UserDataAtom::getItemCount(uint32_t itemType) const
{
    return uint32_t(std::ranges::count(children(), itemType, [](const auto& item) { return item->type; }));
}

MP4Err MP4UserDataAtom::getItemType(uint32_t index, uint32_t& itemType) const
{
    const auto all = types();
    if (index == 0 || index > all.size())
        return MP4ErrBadArgument;
    itemType = all[index - 1];
    return MP4ErrNone;
}

MP4Err MP4UserDataAtom::getItem(uint32_t itemType, uint32_t index, MP4Handle& data) const
{
    constexpr size_t kHeaderSize = 8;
    // The index counts down only on items of the right type, because && skips the decrement for
    // the others.
    for (const auto& item : children())
        if (item->type == itemType && index-- == 0) {
            const MP4Err error = item->serialise(data);
            // min() keeps the erased range inside the data if serialising gave fewer than eight
            // bytes.
            data.erase(data.begin(), data.begin() + ptrdiff_t(std::min(data.size(), kHeaderSize)));
            return error;
        }
    return MP4ErrBadArgument;
}
