/*
 * Encodes a Value as a binary property list in two passes. addValue() first walks the tree and
 * puts lists, dictionaries and distinct plain values into m_objects, with members kept as indexes.
 * Then write() joins the objects, since the width of a reference depends on how many there are,
 * and appends the offset table and the trailer from which BinaryReader starts. The encoded()
 * functions give the bytes of a plain value, marker first, and these bytes are also the key by
 * which equal values are found.
 */
#include <algorithm>
#include <bit>
#include <unordered_map>

#include "platform/base/plist/Formats.h"

namespace plist::detail {

namespace {

using Bytes = std::string;  // as most are short, and all are hashed

int sizeOf(uint64_t number) { return number <= 0xff ? 1 : number <= 0xffff ? 2 : number <= 0xffffffff ? 4 : 8; }

void appendNumber(Bytes& bytes, uint64_t number, int size)
{
    for (int shift = 8 * (size - 1); shift >= 0; shift -= 8)
        bytes += char(number >> shift);
}

Bytes marked(int marker, uint64_t number, int size)
{
    Bytes bytes(1, char(marker));
    appendNumber(bytes, number, size);
    return bytes;
}

// The lower half of the marker is the logarithm of the size: 255 becomes 10 FF, 256 becomes 11 01
// 00. A negative number turns into a huge unsigned one and so takes eight bytes, which the reader
// takes as signed.
Bytes encoded(int64_t number)
{
    const int size = sizeOf(uint64_t(number));
    return marked(0x10 + std::countr_zero(unsigned(size)), uint64_t(number), size);
}

// A count of 14 still fits into the marker; 15 there says that the count follows as an integer.
Bytes head(int marker, size_t count)
{
    return count < 15 ? Bytes(1, char(marker + int(count))) : char(marker + 15) + encoded(int64_t(count));
}

// Value keeps a uint64_t just for numbers from 2^63 on. In eight bytes they would be read back as
// negative, so they get sixteen, the upper eight zero.
Bytes encoded(uint64_t number)
{
    auto bytes = marked(0x14, 0, 8);
    appendNumber(bytes, number, 8);
    return bytes;
}

Bytes encoded(std::monostate) { refuseNone(); }
Bytes encoded(bool truth) { return Bytes(1, truth ? 9 : 8); }
Bytes encoded(float number) { return marked(0x22, std::bit_cast<uint32_t>(number), 4); }
Bytes encoded(double number) { return marked(0x23, std::bit_cast<uint64_t>(number), 8); }
Bytes encoded(Date date) { return marked(0x33, std::bit_cast<uint64_t>(date.seconds), 8); }
// The marker holds the size less one: index 300 becomes 81 01 2C.
Bytes encoded(Uid uid) { return marked(0x80 + sizeOf(uid.index) - 1, uid.index, sizeOf(uid.index)); }
Bytes encoded(const Data& data)
{
    return head(0x40, data.size()).append(reinterpret_cast<const char*>(data.data()), data.size());
}

Bytes encoded(const std::string& text)
{
    if (std::ranges::all_of(text, [](char letter) { return uint8_t(letter) < 128; }))
        return head(0x50, text.size()) + text;
    // One letter outside ASCII turns the whole text into UTF-16. The head counts units, not
    // characters: U+1F600 counts as two, D83D and DE00.
    Bytes units;
    for (std::string_view rest = text; !rest.empty();) {
        const char32_t code = takeCharacter(rest);
        if (code >= 0x10000)
            appendNumber(units, 0xD800 | (code - 0x10000) >> 10, 2);
        appendNumber(units, code >= 0x10000 ? 0xDC00 | (code & 0x3FF) : code, 2);
    }
    return head(0x60, units.size() / 2) + units;
}

class BinaryWriter {
public:
    Bytes write(const Value& value)
    {
        // The top value gets index 0, as the trailer says below, because a list or dictionary
        // takes its index before its members do.
        addValue(value, 0);
        const int referenceSize = sizeOf(m_objects.size());
        Bytes bytes = "bplist00";
        std::vector<uint64_t> offsets;
        offsets.reserve(m_objects.size());
        for (const auto& object : m_objects) {
            offsets.push_back(bytes.size());
            bytes += object.bytes;
            for (const auto member : object.members)
                appendNumber(bytes, member, referenceSize);
        }
        const uint64_t table = bytes.size();
        // The table lies behind the objects, so a size that can hold its position can hold each
        // offset too.
        const int offsetSize = sizeOf(table);
        for (const auto offset : offsets)
            appendNumber(bytes, offset, offsetSize);
        // Six zero bytes, two sizes and three numbers of eight bytes make the 32 bytes of the
        // trailer. For the value true, the result has 8 + 1 + 1 + 32 = 42 bytes.
        bytes.append(6, '\0');
        bytes += char(offsetSize);
        bytes += char(referenceSize);
        appendNumber(bytes, offsets.size(), 8);
        appendNumber(bytes, 0, 8);
        appendNumber(bytes, table, 8);
        return bytes;
    }

private:
    struct Object {
        Bytes bytes;                    // all of a plain value, the head of a list or dictionary
        std::vector<uint32_t> members;  // of a dictionary first the keys, then the values
    };

    uint32_t addValue(const Value& value, size_t depth)
    {
        checkDepth(depth);
        return value.visit([this, depth](const auto& content) { return add(content, depth); });
    }

    // Equal plain values are stored once, but the reader counts each.
    uint32_t add(const auto& plain, size_t)
    {
        // The marker is part of the key, so 1, 1.0 and true stay apart.
        const auto [known, isNew] = m_plain.try_emplace(encoded(plain), uint32_t(m_objects.size()));
        m_extent.add({1, known->first.size()});
        if (isNew)
            m_objects.push_back({known->first, {}});
        return known->second;
    }

    uint32_t add(const List& list, size_t depth)
    {
        // Takes the index first and sets the members through it at the end, as adding them can
        // move m_objects in memory. Equal lists are not merged.
        const auto index = begin(head(0xA0, list.size()));
        std::vector<uint32_t> members;
        members.reserve(list.size());
        for (const auto& member : list)
            members.push_back(addValue(member, depth + 1));
        m_objects[index].members = std::move(members);
        return index;
    }

    uint32_t add(const Dictionary& dictionary, size_t depth)
    {
        const auto index = begin(head(0xD0, dictionary.size()));
        std::vector<uint32_t> members;
        members.reserve(2 * dictionary.size());
        // Keys get a loop of their own, as their references come before those of the values. The
        // map is sorted, so the order of insertion does not show in the bytes.
        for (const auto& member : dictionary)
            members.push_back(add(member.first, depth + 1));
        for (const auto& member : dictionary)
            members.push_back(addValue(member.second, depth + 1));
        m_objects[index].members = std::move(members);
        return index;
    }

    uint32_t begin(Bytes head)
    {
        m_extent.add({.values = 1});
        m_objects.push_back({std::move(head), {}});
        return uint32_t(m_objects.size() - 1);
    }

    std::vector<Object> m_objects;
    std::unordered_map<Bytes, uint32_t> m_plain;
    Extent m_extent;
};

}  // namespace

Data writeBinary(const Value& value)
{
    const auto bytes = BinaryWriter().write(value);
    return {bytes.begin(), bytes.end()};
}

}  // namespace plist::detail
