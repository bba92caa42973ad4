/*
 * Wraps libplist's C functions so that its trees have an owner and its buffers become C++
 * containers. Foreign data pass a limit on size, and binary data also a count of references,
 * before libplist parses them. The setters and getters go through set() and value(), which check
 * the kinds of the nodes. Nodes returned as plain pointers belong to the list they come from,
 * while texts and data are copies.
 */
#include "kxfiles/Source/PropertyList.h"

#include <plist/plist.h>

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include "platform/base/Bytes.h"

// Frees the whole tree, so a pointer from topOfArchive() must not be used once its list is gone.
void PropertyListDeleter::operator()(void* node) const
{
    plist_free(node);
}

namespace plist {

namespace {

// In bytes. It also keeps the sizes that read() passes on within 32 bits.
constexpr size_t kLargest = 65536;
constexpr int kMostReferences = 16;
constexpr size_t kTrailerSize = 32;

// The binary form may refer to a value from several places, each of which becomes a value of its own when it is read. So
// the references of all lists and dictionaries are counted first.
bool hasFewReferences(std::span<const uint8_t> data)
{
    // The trailer at the end says where the table of offsets is, how wide its entries are and how
    // many objects there are.
    if (data.size() < kTrailerSize)
        return false;
    ByteReader trailer(data.last(kTrailerSize));
    trailer.skip(6);
    const size_t offsetSize = trailer.read<uint8_t>();
    trailer.skip(1);
    const auto numObjects = trailer.read<uint64_t>();
    trailer.skip(8);
    const auto table = trailer.read<uint64_t>();
    // Dividing instead of multiplying avoids an overflow with a huge number of objects. Past this
    // test, each entry read below lies within the data.
    if (table > data.size() || offsetSize == 0 || offsetSize > 8 || numObjects > (data.size() - table) / offsetSize)
        return false;

    int references = 0;
    for (size_t i = 0; i < numObjects && references <= kMostReferences; ++i) {
        uint64_t offset = 0;
        // Offsets are stored with the highest byte first: 01 2C is 300.
        for (const auto byte : data.subspan(table + i * offsetSize, offsetSize))
            offset = offset << 8 | byte;
        if (offset >= data.size())
            return false;
        const int kind = data[offset] >> 4;
        const int count = data[offset] & 15;  // 15: the true count follows
        // Kinds from 0xA up are collections. A dictionary has a key and a value for each entry, so
        // 5 entries add 10 references, where a list of 5 values adds 5.
        if (kind >= 0xA)
            references += kind == 0xD ? 2 * count : count;
    }
    return references <= kMostReferences;
}

bool isBinary(std::span<const uint8_t> data)
{
    return std::string_view(reinterpret_cast<const char*>(data.data()), data.size()).starts_with("bplist");
}

// Null unless the key exists and its value has the given type. The node stays part of the
// dictionary.
void* value(void* dictionary, const char* key, plist_type type)
{
    if (!dictionary || plist_get_node_type(dictionary) != PLIST_DICT)
        return nullptr;
    auto* node = plist_dict_get_item(dictionary, key);
    return node && plist_get_node_type(node) == type ? node : nullptr;
}

// Takes over the node in either case: the dictionary owns it afterwards, or it is freed here.
// Callers must not free it.
void set(void* dictionary, const char* key, plist_t node)
{
    if (dictionary && plist_get_node_type(dictionary) == PLIST_DICT)
        plist_dict_set_item(dictionary, key, node);
    else
        plist_free(node);
}

// Takes what libplist has allocated.
template <typename Container>
Container taken(char* from, uint64_t size)
{
    // A null pointer with size 0 gives an empty container.
    Container result(from, from + size);
    std::free(from);
    return result;
}

}  // namespace

PropertyList read(std::span<const uint8_t> data)
{
    plist_t list = nullptr;
    const auto* text = reinterpret_cast<const char*>(data.data());
    if (data.size() > kLargest || data.empty())
        return nullptr;
    if (!isBinary(data))
        plist_from_xml(text, uint32_t(data.size()), &list);
    else if (hasFewReferences(data))
        plist_from_bin(text, uint32_t(data.size()), &list);
    // Still null if the data were refused or could not be parsed.
    return PropertyList(list);
}

std::vector<uint8_t> write(const PropertyList& list)
{
    char* bytes = nullptr;
    uint32_t size = 0;
    if (list)
        plist_to_bin(list.get(), &bytes, &size);
    return taken<std::vector<uint8_t>>(bytes, size);
}

PropertyList dictionary()
{
    return PropertyList(plist_new_dict());
}

// The value goes to libplist as a C string, so it ends at its first null byte.
void setText(void* dictionary, const char* key, const std::string& value)
{
    set(dictionary, key, plist_new_string(value.c_str()));
}

void setData(void* dictionary, const char* key, std::span<const uint8_t> value)
{
    set(dictionary, key, plist_new_data(reinterpret_cast<const char*>(value.data()), value.size()));
}

std::optional<std::string> text(void* dictionary, const char* key)
{
    auto* node = value(dictionary, key, PLIST_STRING);
    if (!node)
        return std::nullopt;
    char* text = nullptr;
    plist_get_string_val(node, &text);
    return taken<std::string>(text, text ? std::string_view(text).size() : 0);
}

std::optional<std::vector<uint8_t>> data(void* dictionary, const char* key)
{
    auto* node = value(dictionary, key, PLIST_DATA);
    if (!node)
        return std::nullopt;
    char* bytes = nullptr;
    uint64_t size = 0;
    plist_get_data_val(node, &bytes, &size);
    return taken<std::vector<uint8_t>>(bytes, size);
}

// Gives the tree to the archive as "$top", so the caller's pointer is empty afterwards. The list
// of objects holds only the "$null" entry with which keyed archives begin.
PropertyList archive(PropertyList top)
{
    auto archive = dictionary();
    auto* objects = plist_new_array();
    plist_array_append_item(objects, plist_new_string("$null"));
    set(archive.get(), "$version", plist_new_uint(100000));
    setText(archive.get(), "$archiver", "NSKeyedArchiver");
    set(archive.get(), "$top", top.release());
    set(archive.get(), "$objects", objects);
    return archive;
}

void* topOfArchive(const PropertyList& archive)
{
    return value(archive.get(), "$top", PLIST_DICT);
}

}  // namespace plist
