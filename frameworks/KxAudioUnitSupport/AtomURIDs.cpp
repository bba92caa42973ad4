/*
 * Replaces, in place, the numbers that stand for URIs within the body of an LV2 atom, for data
 * that passes between two sides with different numbering. body() chooses the layout by type,
 * atoms() steps through contained atoms and calls body() for each, and number() exchanges a single
 * value. If the result is false, the data was cut short or nested too deeply, and the numbers
 * before that point have already been replaced.
 */
#include "frameworks/KxAudioUnitSupport/AtomURIDs.h"

#include <lv2/atom/atom.h>

#include <cstring>
#include <optional>

#include "frameworks/KxAudioUnitSupport/UriMap.h"

namespace lv2 {

namespace {

constexpr int kDeepest = 32;

struct Types {
    uint32_t urid = uris::map(LV2_ATOM__URID);
    uint32_t tuple = uris::map(LV2_ATOM__Tuple);
    uint32_t vector = uris::map(LV2_ATOM__Vector);
    uint32_t sequence = uris::map(LV2_ATOM__Sequence);
    uint32_t object = uris::map(LV2_ATOM__Object);
    uint32_t blank = uris::map(LV2_ATOM__Blank);
    uint32_t resource = uris::map(LV2_ATOM__Resource);
    uint32_t literal = uris::map(LV2_ATOM__Literal);
};

class Replacer {
public:
    Replacer(NumbersAre now, const std::function<uint32_t(uint32_t)>& replace) : m_now(now), m_replace(replace) {}

    bool body(uint32_t type, std::span<uint8_t> body, int depth = 0) const
    {
        static const Types types;
        // The outermost body has depth 0. The limit bounds the recursion, whatever the data claims
        // to contain.
        if (depth > kDeepest)
            return false;
        if (type == types.urid)
            return number(body, 0).has_value();
        if (type == types.literal)
            return number(body, 0) && number(body, 4);
        if (type == types.tuple)
            return atoms(body, 0, 0, depth);
        if (type == types.object || type == types.blank || type == types.resource) {
            const bool hasHead = number(body, 0) && number(body, 4);
            return hasHead && atoms(body.subspan(8), 0, 2, depth);  // key and context
        }
        // The unit and 4 bytes of padding come first, then events, each with a time stamp of 8
        // bytes before its atom.
        if (type == types.sequence)
            return number(body, 0) && body.size() >= 8 && atoms(body.subspan(8), 8, 0, depth);
        if (type != types.vector)
            return true;
        // The element type is always replaced, the elements only if they are URIDs themselves.
        const auto child = number(body, 4);
        if (!child)
            return false;
        for (size_t at = 8; *child == types.urid && at < body.size(); at += 4) {
            if (!number(body, at))
                return false;
        }
        return true;
    }

private:
    // Replaces the URID at this offset, and returns the one that is valid in this program. 0 means no URI.
    std::optional<uint32_t> number(std::span<uint8_t> bytes, size_t at) const
    {
        if (at + sizeof(uint32_t) > bytes.size())
            return std::nullopt;
        uint32_t before = 0;
        std::memcpy(&before, &bytes[at], sizeof before);
        const uint32_t after = before == 0 ? 0 : m_replace(before);
        std::memcpy(&bytes[at], &after, sizeof after);
        // body() compares types with this program's numbers: the old value if the data is numbered
        // our way, otherwise the new one.
        return m_now == NumbersAre::Ours ? before : after;
    }

    // Consecutive atoms, each preceded by `numBytes` bytes and `numNumbers` URIDs.
    bool atoms(std::span<uint8_t> bytes, size_t numBytes, size_t numNumbers, int depth) const
    {
        while (!bytes.empty()) {
            const size_t head = numBytes + 4 * numNumbers;
            for (size_t i = 0; i < numNumbers; ++i) {
                if (!number(bytes, numBytes + 4 * i))
                    return false;
            }
            if (head + sizeof(LV2_Atom) > bytes.size())
                return false;
            uint32_t size = 0;
            std::memcpy(&size, &bytes[head], sizeof size);
            const auto type = number(bytes, head + 4);
            const size_t begin = head + sizeof(LV2_Atom);
            // The subtraction cannot wrap around, because the check above ensures that the atom's
            // header fits.
            if (!type || size > bytes.size() - begin || !body(*type, bytes.subspan(begin, size), depth + 1))
                return false;
            // Atoms are padded to 8 bytes. A property with a value of 4 bytes has it at offset 16,
            // and the next property begins at 24. The last atom may come without padding, hence
            // the minimum.
            bytes = bytes.subspan(std::min(bytes.size(), begin + (size_t(size) + 7) / 8 * 8));
        }
        return true;
    }

    const NumbersAre m_now;
    const std::function<uint32_t(uint32_t)>& m_replace;
};

}  // namespace

bool replaceURIDs(
    uint32_t type, std::span<uint8_t> body, NumbersAre now, const std::function<uint32_t(uint32_t)>& replace)
{
    return Replacer(now, replace).body(type, body);
}

}  // namespace lv2
