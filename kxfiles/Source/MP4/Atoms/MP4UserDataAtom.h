// Items that a file stores for other programs, such as its title. They are sorted by type.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4Atom.h"

class MP4UserDataAtom final : public MP4ContainerAtom {
public:
    MP4UserDataAtom() : MP4ContainerAtom(bytes::fourCC("udta"), "user data") {}

    void addItem(uint32_t itemType, std::span<const uint8_t> data);

    // ---- Offered: Corvina does not call these ----

    uint32_t getItemCount(uint32_t itemType) const;
    // Types count from 1, in the order of their first occurrence.
    uint32_t getTypeCount() const { return uint32_t(types().size()); }
    MP4Err getItemType(uint32_t index, uint32_t& itemType) const;
    // `index` counts from 0 among the items of that type. The result does not include the item's header.
    MP4Err getItem(uint32_t itemType, uint32_t index, MP4Handle& data) const;

private:
    void code(MP4Coder& coder) override;
    std::vector<uint32_t> types() const;
};
