/*
 * Turns a tuning into cents per key, and computes the offsets that make the notes sounding at a
 * moment a pure chord. A tuning has to pass validTuning first: centsOf uses the result of the
 * table lookup without a check and needs a root key from 0 to 11. Only the table and offset modes
 * have fixed cents. For the others centsOf returns zeros, while tuneChord works on a separate
 * octave of offsets that its caller keeps from chord to chord.
 */
#include "pelionpro/core/Tuning/TuningTables.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace pelion {

namespace {

using Octave = std::array<float, 12>;

struct Table {
    const char* name;
    Octave offsets;  // offsets from equal temperament in cents
};

constexpr std::array<Table, 7> tables {{
    {"Equal Temperament", {}},
    {"Pure Major", {0, 11.73F, 3.91F, 15.64F, -13.69F, -1.96F, -9.78F, 1.96F, 13.69F, -15.64F, 17.60F, -11.73F}},
    {"Pythagorean", {0, 13.69F, 3.91F, -5.87F, 7.82F, -1.96F, 11.73F, 1.96F, 15.64F, 5.87F, -3.91F, 9.78F}},
    {"Quarter-Comma Meantone",
        {0, -23.95F, -6.84F, 10.26F, -13.69F, 3.42F, -20.53F, -3.42F, -27.37F, -10.26F, 6.84F, -17.11F}},
    {"Werckmeister III", {0, -9.78F, -7.82F, -5.87F, -9.78F, -1.96F, -11.73F, -3.91F, -7.82F, -11.73F, -3.91F, -7.82F}},
    {"Kirnberger III", {0, -9.78F, -6.84F, -5.87F, -13.69F, -1.96F, -9.78F, -3.42F, -7.82F, -10.26F, -3.91F, -11.73F}},
    {"Vallotti", {0, -5.87F, -3.91F, -1.96F, -7.82F, 1.96F, -7.82F, -1.96F, -3.91F, -5.87F, 0, -9.78F}},
}};

// NaN has to be caught first, because std::clamp would pass it on. Its substitute, 0, lies in each
// range used below.
float within(float value, float lowest, float highest)
{
    return std::isnan(value) ? 0 : std::clamp(value, lowest, highest);
}

const Table* tableNamed(const std::string& name)
{
    const auto found = std::ranges::find_if(tables, [&](const Table& table) { return table.name == name; });
    return found == tables.end() ? nullptr : &*found;
}

}  // namespace

std::optional<PnTuning> validTuning(PnTuning tuning)
{
    const bool isKnown = tuning.mode >= PnTuning::Equal && tuning.mode <= PnTuning::Adaptive;
    if (!isKnown || (tuning.mode == PnTuning::Table && !tableNamed(tuning.table)))
        return {};
    // The remainder of a negative number is negative in C++, so 12 is added before the second one:
    // -3 becomes 9.
    tuning.rootKey = (tuning.rootKey % 12 + 12) % 12;
    for (float& offset : tuning.offsets)
        offset = within(offset, -100, 100);
    tuning.stretchUpper = within(tuning.stretchUpper, 0, 200);
    tuning.stretchLower = within(tuning.stretchLower, 0, 200);
    tuning.adaptiveDepth = std::clamp(tuning.adaptiveDepth, 0, 100);
    return tuning;
}

Cents centsOf(const PnTuning& tuning)
{
    constexpr int middle = 60, highest = 127;
    Cents cents {};
    if (tuning.mode != PnTuning::Table && tuning.mode != PnTuning::Offsets)
        return cents;
    const bool hasOffsets = tuning.mode == PnTuning::Offsets;
    const Octave& octave = hasOffsets ? tuning.offsets : tableNamed(tuning.table)->offsets;
    for (int key = 0; key <= highest; ++key) {
        // The octave starts at the root, and adding 12 keeps the index from being negative. With
        // root 2, key 60 takes entry 70 % 12 = 10.
        cents[size_t(key)] = octave[size_t(key + 12 - tuning.rootKey) % 12];
        if (!hasOffsets)
            continue;
        const auto distance = float(key - middle);
        // The distance is negative below the middle, so stretchLower flattens there. Key 127 gets
        // all of stretchUpper, and key 0 all of stretchLower.
        cents[size_t(key)] += distance > 0 ? tuning.stretchUpper * distance / (highest - middle)
                                           : tuning.stretchLower * distance / middle;
    }
    return cents;
}

// For C, E and G, C becomes the root with 3 + 4 = 7 against 2 for E and 0 for G. The pure offsets
// 0, -13.69 and 1.96 average -3.91, so at depth 100 the result is 3.91, -9.78 and 5.87.
void tuneChord(Octave& offsets, uint32_t classes, int32_t depth, bool withSevenths)
{
    constexpr uint32_t all = (1 << 12) - 1;
    // Offsets of simple frequency ratios above a root. Intervals without such a ratio stay at equal temperament.
    constexpr Octave pure {0, 0, 3.91F, 15.64F, -13.69F, -1.96F, 0, 1.96F, 13.69F, -15.64F, 0, 0};
    constexpr float naturalSeventh = -31.17F, majorSeventh = -11.73F;
    // How strongly each interval indicates that the key below it is the root.
    constexpr std::array<int, 12> weights {0, 0, 0, 2, 3, 0, 0, 4, 0, 0, 1, 1};

    // Returns the octave that starts at a key, in the lowest bits.
    const auto from = [=](int key) { return (classes >> key | classes << (12 - key)) & all; };
    int root = -1, best = -1;
    for (int key = 0; key < 12; ++key) {
        if (!(classes >> key & 1))
            continue;
        int weight = 0;
        for (size_t interval = 0; interval < weights.size(); ++interval)
            weight += from(key) >> interval & 1 ? weights[interval] : 0;
        // On a tie, the lowest class stays the root. As best starts at -1, a single note, whose
        // weight is 0, becomes the root too.
        if (weight > best) {
            best = weight;
            root = key;
        }
    }
    // Silence leaves the offsets as they are. Past this point the root itself is counted, so the
    // division by count is defined.
    if (root < 0)
        return;

    Octave chord = pure;
    if (withSevenths) {
        chord[10] = naturalSeventh;
        chord[11] = majorSeventh;
    }
    float sum = 0;
    int count = 0;
    for (int interval = 0; interval < 12; ++interval) {
        if (from(root) >> interval & 1) {
            sum += chord[size_t(interval)];
            ++count;
        }
    }
    // Keep the average pitch of the chord.
    for (int interval = 0; interval < 12; ++interval) {
        if (from(root) >> interval & 1)
            offsets[size_t(root + interval) % 12] =
                (chord[size_t(interval)] - sum / float(count)) * float(depth) / 100;
    }
}

}  // namespace pelion

void GetTuningTableNames(std::vector<std::string>& names)
{
    names.clear();
    for (const auto& table : pelion::tables)
        names.emplace_back(table.name);
}
