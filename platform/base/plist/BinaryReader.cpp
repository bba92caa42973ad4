/*
 * Decodes a binary property list into a Value, starting at the back: the trailer in the last 32
 * bytes leads to a table of offsets, and that to the objects. object() finds an object by its
 * index, fill() decodes it by its marker byte, and list() and map() come back to object() through
 * member() for what they refer to. m_objects keeps each result with its state, which is how
 * repeated references are shared and cycles are noticed. Past the trailer, bytes are fetched
 * through take(), which checks them against the end. Damage is reported by throwing Error.
 */
#include <algorithm>

#include "platform/base/Bytes.h"
#include "platform/base/plist/Formats.h"

namespace plist::detail {

namespace {

// A byte is its own code point here, so one above 127 takes two bytes in UTF-8: E9 becomes C3 A9.
std::string fromLatin1(std::span<const uint8_t> letters)
{
    std::string text;
    text.reserve(letters.size());
    for (const auto letter : letters)
        appendCharacter(text, letter);
    return text;
}

// Decoding and encoding again replaces damaged sequences, so the result is valid UTF-8.
std::string fromUtf8(std::span<const uint8_t> letters)
{
    std::string text;
    for (std::string_view rest(reinterpret_cast<const char*>(letters.data()), letters.size()); !rest.empty();)
        appendCharacter(text, takeCharacter(rest));
    return text;
}

// The units are big-endian, and payload() hands over an even number of bytes. Two surrogates make
// one character: D83D DE00 gives 0x10000 + (0x3D << 10 | 0x200) = 0x1F600. An unpaired one goes to
// appendCharacter() as it is, which writes U+FFFD.
std::string fromUtf16(std::span<const uint8_t> units)
{
    std::string text;
    for (size_t at = 0; at < units.size(); at += 2) {
        char32_t code = bytes::loadBig<uint16_t>(&units[at]);
        const char32_t next = at + 2 < units.size() ? bytes::loadBig<uint16_t>(&units[at + 2]) : 0;
        if ((code & 0xFC00) == 0xD800 && (next & 0xFC00) == 0xDC00) {
            code = 0x10000 + ((code & 0x3FF) << 10 | (next & 0x3FF));
            at += 2;
        }
        appendCharacter(text, code);
    }
    return text;
}

// Reads each object once, however often it is referred to; the values share their memory.
class BinaryReader {
public:
    explicit BinaryReader(std::span<const uint8_t> data) : m_data(data.data()), m_size(data.size()) {}

    Value read()
    {
        require(m_size >= 8 + trailerSize, "The property list is cut off.");
        const auto* trailer = m_data + m_size - trailerSize;
        m_offsetSize = trailer[6];
        m_referenceSize = trailer[7];
        const auto count = bytes::loadBig<uint64_t>(trailer + 8);
        m_offsets = bytes::loadBig<uint64_t>(trailer + 24);
        require(isNumberSize(m_offsetSize) && isNumberSize(m_referenceSize), "The property list's trailer is damaged.");
        const auto end = m_size - trailerSize;
        // In this order, end - m_offsets cannot wrap around, and dividing instead of multiplying
        // keeps a huge count from overflowing.
        require(m_offsets <= end && count <= (end - m_offsets) / m_offsetSize, "The property list's table is cut off.");
        // Refuses an excessive count before memory is taken for it.
        Extent().add({.values = count});
        // The table keeps this size from here on, because object() holds references into it while
        // it recurses.
        m_objects.resize(count);
        return object(bytes::loadBig<uint64_t>(trailer + 16), 0).value;
    }

private:
    static constexpr uint64_t trailerSize = 32;

    struct Object {
        Value value;
        Extent extent;   // of the value written out in full
        int height = 0;  // how deep lists and dictionaries lie in it
        enum { Unread, Reading, Read } state = Unread;
    };

    static bool isNumberSize(uint8_t size) { return size >= 1 && size <= 8; }

    // An object is in the state Reading while its members are decoded, so meeting it again then
    // means a cycle.
    const Object& object(uint64_t index, int depth)
    {
        require(index < m_objects.size(), "The property list refers to an object that it does not hold.");
        auto& object = m_objects[index];
        if (object.state == Object::Read)
            return object;
        require(object.state == Object::Unread, "The property list contains itself.");
        checkDepth(depth);
        object.state = Object::Reading;
        object.extent.values = 1;
        fill(object, number(m_offsets + index * m_offsetSize, m_offsetSize), depth);
        // An object that was read before skips the check of depth above. The height makes up for
        // that: it grows with each owner, so a deep object first read near the top still counts in
        // full when something further down refers to it.
        checkDepth(object.height);
        object.state = Object::Read;
        return object;
    }

    void fill(Object& object, uint64_t at, int depth)
    {
        const auto marker = *take(at, 1);
        const int kind = marker >> 4;
        const int low = marker & 15;
        // The upper half of the marker is the kind, the lower half a size, a count or the value
        // itself: 09 is true, 08 is false, and 00 leaves the value empty.
        switch (kind) {
        case 0x0:
            require(low == 0 || low == 8 || low == 9, "The property list holds an unknown kind of value.");
            if (low != 0)
                object.value = low == 9;
            return;
        case 0x1: object.value = integer(at + 1, low); return;
        case 0x2:
            require(low == 2 || low == 3, "The property list holds an unknown kind of number.");
            object.value =
                low == 2 ? double(bytes::loadBig<float>(take(at + 1, 4))) : bytes::loadBig<double>(take(at + 1, 8));
            return;
        case 0x3: object.value = date(at + 1); return;
        case 0x8: object.value = uidOf(number(at + 1, low + 1)); return;
        default: break;
        }

        ++at;
        uint64_t count = uint64_t(low);
        // From 15 on, the count follows as an integer with its own marker: 5F 10 14 starts a text
        // of 20 letters, and the position moves on by two bytes to the first of them.
        if (low == 15) {
            const auto sizeMarker = *take(at, 1);
            require(sizeMarker >> 4 == 1 && (sizeMarker & 15) <= 3, "The property list holds a damaged count.");
            const int size = 1 << (sizeMarker & 15);
            count = number(at + 1, size);
            at += 1 + size;
        }
        switch (kind) {
        case 0x4: {
            const auto content = payload(object, at, count, 1);
            object.value = Data(content.begin(), content.end());
            return;
        }
        case 0x5: object.value = fromLatin1(payload(object, at, count, 1)); return;
        case 0x6: object.value = fromUtf16(payload(object, at, count, 2)); return;
        case 0x7: object.value = fromUtf8(payload(object, at, count, 1)); return;
        // Sets, which are kind C, become lists too, in the order of the file.
        case 0xA:
        case 0xC: object.value = list(object, at, count, depth); return;
        case 0xD: object.value = map(object, at, count, depth); return;
        default: throw Error("The property list holds an unknown kind of value.");
        }
    }

    // One, two and four bytes are unsigned, eight are signed: 10 FF is 255, but 13 with eight
    // bytes FF is -1. Sixteen bytes are accepted if the number fits into 64 bits, which is how
    // 2^63 and above are stored.
    Value integer(uint64_t at, int logarithm)
    {
        require(logarithm <= 4, "The property list holds an unknown kind of number.");
        if (logarithm < 3)
            return int64_t(number(at, 1 << logarithm));
        if (logarithm == 3)
            return int64_t(number(at, 8));
        const auto high = number(at, 8);
        const auto low = number(at + 8, 8);
        require(
            high == 0 || (high == ~0ull && int64_t(low) < 0), "The property list holds a number that is too large.");
        return high == 0 && int64_t(low) < 0 ? Value(low) : Value(int64_t(low));
    }

    Date date(uint64_t at)
    {
        // The range check also refuses NaN, for which both comparisons are false.
        const Date date {bytes::loadBig<double>(take(at, 8))};
        require(date.isInRange(), "The property list holds a date that is out of range.");
        return date;
    }

    List list(Object& object, uint64_t at, uint64_t count, int depth)
    {
        // Makes sure that the references are really there before reserve() uses the count.
        take(at, count, m_referenceSize);
        List values;
        m_members.add({.values = count});
        values.reserve(count);
        for (uint64_t i = 0; i < count; ++i)
            values.push_back(member(object, at + i * m_referenceSize, depth));
        return values;
    }

    Dictionary map(Object& object, uint64_t at, uint64_t count, int depth)
    {
        // All keys come first, then the values in the same order: with two members and references
        // of one byte, the keys are at offsets 0 and 1, their values at 2 and 3. Of equal keys the
        // last one wins.
        take(at, count, 2 * m_referenceSize);
        const auto values = at + count * m_referenceSize;
        Dictionary map;
        for (uint64_t i = 0; i < count; ++i) {
            const auto key = member(object, at + i * m_referenceSize, depth);
            require(key.text(), "The property list has a dictionary whose key is no text.");
            m_members.add({1, key.text()->size()});
            map.insert_or_assign(*key.text(), member(object, values + i * m_referenceSize, depth));
        }
        return map;
    }

    // Adds the member's full extent for each reference, although the memory is shared. Ten lists
    // that each name the next one ten times thus count as more than 10^10 values, while just ten
    // lists are stored.
    Value member(Object& owner, uint64_t reference, int depth)
    {
        const auto& member = object(number(reference, m_referenceSize), depth + 1);
        owner.extent.add(member.extent);
        owner.height = std::max(owner.height, member.height + 1);
        return member.value;
    }

    // The bytes of a text or of data.
    std::span<const uint8_t> payload(Object& object, uint64_t at, uint64_t count, uint64_t width)
    {
        const auto* from = take(at, count, width);
        // This extent counts again with each reference to the object, m_payloads once for the copy
        // in memory.
        object.extent.bytes = count * width;
        m_payloads.add({.bytes = object.extent.bytes});
        return {from, count * width};
    }

    // `count` elements of `width` bytes, which all lie before the end.
    const uint8_t* take(uint64_t at, uint64_t count, uint64_t width = 1)
    {
        // The position is compared first, so that the subtraction cannot wrap around. Once this
        // holds, count * width cannot overflow either.
        require(at <= m_size && count <= (m_size - at) / width, "The property list is cut off.");
        return m_data + at;
    }

    uint64_t number(uint64_t at, int size)
    {
        const auto* from = take(at, uint64_t(size));
        uint64_t value = 0;
        for (int i = 0; i < size; ++i)
            value = value << 8 | from[i];
        return value;
    }

    const uint8_t* m_data;
    uint64_t m_size;
    // Of all objects. They can overlap in the file, so that its size does not limit theirs.
    Extent m_payloads, m_members;
    uint64_t m_offsets = 0;
    uint8_t m_offsetSize = 0;
    uint8_t m_referenceSize = 0;
    std::vector<Object> m_objects;
};

}  // namespace

Value readBinary(std::span<const uint8_t> bytes) { return BinaryReader(bytes).read(); }

}  // namespace plist::detail
