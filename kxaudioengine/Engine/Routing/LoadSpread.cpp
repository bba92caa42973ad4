/*
 * Evens out the measured processing times of the levels by moving the boundaries between them. The
 * streams of all levels are laid out in one row, so passing the last streams of a level on only
 * lowers the index at which the next level begins. spreadLoad() does this for a plan in the making
 * and then cuts the nodes anew at these indices. isUnbalanced() applies a similar test to the
 * running plan without changing anything.
 */
#include "kxaudioengine/Engine/Routing/LoadSpread.h"

#include <algorithm>
#include <numeric>

#include "kxaudioengine/Engine/Host/CMDNodeInterface.h"

namespace {

// All streams in order, and the index at which each level begins. The last index is the end.
struct Row {
    std::vector<MDStream*> streams;
    std::array<size_t, kNumLevels + 1> begins {};
};

// A template because it reads both the levels being built and those of a finished plan, whose
// entries have different types.
template <typename Levels>
Row makeRow(const Levels& levels)
{
    Row row;
    for (size_t level = 0; level < levels.size(); ++level) {
        row.begins[level] = row.streams.size();
        for (const auto* entry : levels[level])
            row.streams.push_back(entry->stream);
    }
    row.begins[kNumLevels] = row.streams.size();
    return row;
}

uint64_t loadOf(const MDStream& stream) { return stream.processingTime; }

bool isRemote(const EngineParts& parts, MDStream& stream)
{
    // Needs both a node plug-in in the stream and its button switched on. Such a stream is not
    // passed on, and it also holds back those before it.
    return parts.nodeMaster && CMDNodeInterface::GetFirstNodePluginIndex(parts.nodeMaster, &stream) >= 0
        && CMDNodeInterface::GetButtonStatus(parts.nodeMaster, &stream) == kNodeOn;
}

// Whether both plans contain the same streams in the same order, with the same live streams, so that one distribution
// can replace the other.
bool isSameWork(const Row& a, const Row& b, Long live)
{
    return a.streams == b.streams && a.begins[size_t(live)] == b.begins[size_t(live)]
        && a.begins[size_t(live) + 1] == b.begins[size_t(live) + 1];
}

}  // namespace

void spreadLoad(const EngineParts& parts, RoutingLevels& levels, bool rebalance)
{
    const Long numExtra = numExtraLevels(parts.sizes);
    if (numExtra == 0)
        return;
    const Long live = parts.sizes.threadLevels;
    Row row = makeRow(levels);
    std::array<uint64_t, kNumLevels> loads {};
    for (size_t level = 0; level < loads.size(); ++level) {
        for (size_t i = row.begins[level]; i < row.begins[level + 1]; ++i)
            loads[level] += loadOf(*row.streams[i]);
    }
    // The time of all levels below the live one, shared out among the extra levels and the first
    // level.
    const uint64_t target = std::accumulate(loads.begin(), loads.begin() + live, uint64_t(0)) / uint64_t(numExtra + 1);

    // Goes from front to back, so a level can pass on what it has just received. The first stream
    // of a level always stays.
    for (size_t level = 1; level <= size_t(numExtra); ++level) {
        for (size_t i = row.begins[level]; i > row.begins[level - 1] + 1; --i) {
            MDStream& last = *row.streams[i - 1];
            // No boundary is moved for a stream without plug-ins, but it goes along when one
            // before it moves, as the order is kept.
            if (last.chain.empty())
                continue;
            const uint64_t load = loadOf(last);
            // A level stops before it would fall to the target. With times 50, 30, 20, 20 and a
            // target of 60, it passes on both 20s and keeps 80, as giving away the 30 would leave
            // 50.
            if (isRemote(parts, last) || loads[level - 1] <= target + load)
                break;
            loads[level - 1] -= load;
            loads[level] += load;
            row.begins[level] = i - 1;
        }
    }

    const Row before = makeRow(parts.plan.get().levels);
    if (rebalance && parts.state.runState > 0 && isSameWork(row, before, live)) {
        // The lower index wins: if a level begins at 5 in the running plan and at 7 in the new
        // one, it stays at 5.
        for (size_t level = 1; level <= size_t(numExtra); ++level)
            row.begins[level] = std::min(row.begins[level], before.begins[level]);
    }

    // Copied in the order of the row before the levels are overwritten, so the indices fit both.
    std::vector<RoutingNode*> nodes;
    for (const auto& level : levels)
        nodes.insert(nodes.end(), level.begin(), level.end());
    for (size_t level = 0; level < levels.size(); ++level)
        levels[level].assign(nodes.begin() + std::ptrdiff_t(row.begins[level]),
            nodes.begin() + std::ptrdiff_t(row.begins[level + 1]));
}

bool isUnbalanced(const EngineParts& parts)
{
    const size_t last = size_t(numExtraLevels(parts.sizes));
    struct Work {
        uint64_t load = 0;
        int movable = 0;
        uint64_t lastLoad = 0;  // load of the last movable stream
        bool isFixed = false;
    };
    std::array<Work, kNumLevels> levels;
    uint64_t sum = 0;
    for (size_t level = 0; level <= last; ++level) {
        auto& work = levels[level];
        for (const auto* entry : parts.plan.get().levels[level]) {
            const uint64_t load = loadOf(*entry->stream);
            work.load += load;
            if (load == 0 || entry->chain.empty())
                continue;
            ++work.movable;
            work.lastLoad = load;
            work.isFixed = isRemote(parts, *entry->stream);
        }
        sum += work.load;
    }
    // The last level is left out below because it has no level to pass streams to. Without extra
    // levels nothing remains to check, and the result is false.
    const uint64_t average = sum / (last + 1);
    return std::any_of(levels.begin(), levels.begin() + std::ptrdiff_t(last), [=](const Work& work) {
        // True if a level stays above the average even without its last movable stream: 70, 30 and
        // 20 against an average of 70 leave 100.
        return work.movable > 1 && !work.isFixed && work.load - work.lastLoad > average;
    });
}
