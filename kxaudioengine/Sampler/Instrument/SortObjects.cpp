// Sorts an instrument's lists for its editor.
#include <algorithm>
#include <array>
#include <optional>

#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Instrument/SamplerText.h"

namespace {

using Option = CSamplerInst::ESortOption;

// Sort key: first the numbers, then the text, ignoring case.
struct SortKey {
    std::array<int, 2> numbers {};
    std::string text;
};
bool operator<(const SortKey& a, const SortKey& b)
{
    return a.numbers != b.numbers ? a.numbers < b.numbers : compareIgnoringCase(a.text, b.text) < 0;
}

std::optional<SortKey> sortKey(const CSamplerInst& instrument, const CSamplerZone& zone, Option option)
{
    const auto& data = zone.data;
    const auto velocity = [&](int ifOff) {
        return data.flags & kZoneVelocityOn ? data.velocityLow + data.velocityHigh : ifOff;
    };
    switch (option) {
    case CSamplerInst::kSortByKeyDescending: return SortKey { { -data.rootKey, -data.keyHigh }, {} };
    case CSamplerInst::kSortByKey: return SortKey { { data.rootKey, data.keyLow }, {} };
    case CSamplerInst::kSortByVelocityDescending: return SortKey { { -velocity(0) }, {} };
    case CSamplerInst::kSortByVelocity: return SortKey { { velocity(255) }, {} };
    case CSamplerInst::kSortByGroup: return SortKey { { instrument.FindIndex(kSamplerGroup, zone.group) }, {} };
    case CSamplerInst::kSortByFileName:
        return SortKey { { zone.file != nullptr }, zone.file ? zone.file->name() : std::string() };
    default: return std::nullopt;
    }
}

std::optional<SortKey> sortKey(const CSamplerGroup& group, Option option)
{
    const int velocity = group.data.velocityLow + group.data.velocityHigh;
    switch (option) {
    case CSamplerInst::kSortByVelocityDescending: return SortKey { { -velocity }, {} };
    case CSamplerInst::kSortByVelocity: return SortKey { { velocity }, {} };
    case CSamplerInst::kSortByVoices: return SortKey { { group.data.voices }, {} };
    default: return std::nullopt;
    }
}

std::optional<SortKey> sortKey(const CSamplerInst& instrument, const CSamplerObject& object, Option option)
{
    if (option == CSamplerInst::kSortByID)
        return SortKey { { object.header.id }, {} };
    if (option == CSamplerInst::kSortByName)
        return SortKey { {}, object.name() };
    switch (object.type()) {
    case kSamplerZone: return sortKey(instrument, static_cast<const CSamplerZone&>(object), option);
    case kSamplerGroup: return sortKey(static_cast<const CSamplerGroup&>(object), option);
    case kSamplerFile:
        if (option == CSamplerInst::kSortByPath)
            return SortKey { {}, static_cast<const CSamplerFile&>(object).data.path.data() };
        return std::nullopt;
    default: return std::nullopt;
    }
}

}  // namespace

Long CSamplerInst::SortObjects(Long type, ESortOption option)
{
    struct Place {
        SortKey key;
        size_t before;
    };
    Long farthest = 0;
    for (auto& list : lists(type)) {
        std::vector<Place> order;
        for (const auto& object : list) {
            if (auto key = sortKey(*this, *object, option))
                order.push_back({ std::move(*key), order.size() });
        }
        if (order.size() != list.size())
            continue;
        std::ranges::stable_sort(order, [](const Place& a, const Place& b) { return a.key < b.key; });
        Objects sorted;
        for (const auto& place : order) {
            farthest = std::max(farthest, Long(place.before) - Long(sorted.size()));
            sorted.push_back(std::move(list[place.before]));
        }
        list = std::move(sorted);
    }
    return farthest;
}
