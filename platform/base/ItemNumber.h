// Tells a file or folder from all others that its disk has or had. The number alone does not: the disk soon gives that
// of a deleted item to a new one.
#pragma once

#include <compare>
#include <cstdint>
#include <set>

class Descriptor;
struct statx;

struct ItemNumber {
    uint64_t number = 0;
    int64_t created = 0;  // in nanoseconds; 0 if the disk does not store it

    ItemNumber() = default;  // of no item
    explicit ItemNumber(const struct statx& item);
    explicit ItemNumber(const Descriptor& item);
    // Of the item of that name in an open folder, or of the folder itself if the name is empty.
    ItemNumber(int folder, const char* name);
    friend auto operator<=>(const ItemNumber&, const ItemNumber&) = default;
};

using ItemNumbers = std::set<ItemNumber>;
