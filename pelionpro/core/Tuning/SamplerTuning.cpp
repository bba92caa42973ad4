/*
 * Gives the engine cent offsets for each key, which can adapt to the chord being played. Setters
 * publish a complete, numbered table; the engine's callbacks read it without taking m_lock. For
 * each level, updateLevel() combines that table with corrections for the keys that SoundingKeys
 * has collected, then leaves the result in t_cents. The offsets callback returns that pointer, so
 * it depends on an earlier update on the same thread.
 */
#include "pelionpro/core/Tuning/SamplerTuning.h"

#include <algorithm>
#include <cmath>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "pelionpro/core/Engine/EngineAccess.h"
#include "platform/midi/CEv.h"

namespace pelion {

namespace {

// The table for the block that the calling thread is processing.
thread_local const float* t_cents = nullptr;

}  // namespace

// ---- Keys ----------------------------------------------------------------------------------------------------------

void SoundingKeys::follow(int32_t strip, const CEv& event)
{
    if (strip < 0 || size_t(strip) >= m_strips.size())
        return;
    auto& [pressed, sustained, hasPedal] = m_strips[size_t(strip)];
    const auto letGo = [](Keys& keys) {
        for (auto& word : keys)
            word = 0;
    };
    if (event.isNoteOn() || event.isNoteOff()) {
        const auto key = size_t(midi::dataByte(event.data1));
        // Key 64, for example, is bit 0 of the second word.
        const uint64_t bit = uint64_t(1) << key % 64;
        // The old word from fetch_and() tells whether the key was really pressed. Only then does
        // the pedal keep it, so a stray note-off can't add a key to the chord.
        if (event.isNoteOn())
            pressed[key / 64] |= bit;
        else if (pressed[key / 64].fetch_and(~bit) & bit && hasPedal)
            sustained[key / 64] |= bit;
    } else if (event.isController(midi::Sustain)) {
        hasPedal = event.value7() >= midi::middleValue;
        if (!hasPedal)
            letGo(sustained);
    } else if (event.kind() == midi::ControlChange && midi::isModeMessage(event.data1)) {
        if (event.data1 == midi::ResetAllControllers)
            hasPedal = false;
        else if (event.data1 != midi::LocalControl)
            letGo(pressed);
        letGo(sustained);
    } else {
        // Other events leave the version alone, which spares adaptive levels a new calculation.
        return;
    }
    ++m_version;
}

void SoundingKeys::clear(int32_t strip)
{
    if (strip < 0 || size_t(strip) >= m_strips.size())
        return;
    auto& [pressed, sustained, hasPedal] = m_strips[size_t(strip)];
    for (size_t word = 0; word < wordCount; ++word)
        pressed[word] = sustained[word] = 0;
    hasPedal = false;
    ++m_version;
}

// Merges the keys of all strips, pressed or sustained, into one bit per pitch class. Keys 60, 64
// and 72 give bits 0, 4 and 0 again, thus 17.
uint32_t SoundingKeys::classes() const
{
    std::array<uint64_t, wordCount> keys {};
    for (const auto& strip : m_strips) {
        for (size_t word = 0; word < wordCount; ++word)
            keys[word] |= strip.pressed[word].load(std::memory_order_relaxed)
                | strip.sustained[word].load(std::memory_order_relaxed);
    }
    uint32_t classes = 0;
    for (size_t key = 0; key < keyCount; ++key)
        classes |= uint32_t(keys[key / 64] >> key % 64 & 1) << key % 12;
    return classes;
}

// ---- Tuning --------------------------------------------------------------------------------------------------------

SamplerTuning& SamplerTuning::shared()
{
    // Never deleted, because the callbacks registered in the constructor keep `this`, and t_cents
    // points into its levels.
    static auto& instance = *new SamplerTuning;
    return instance;
}

SamplerTuning::SamplerTuning() : m_table(engineAccess::passes())
{
    using Host = CMDPelionInterface;
    Host::SetGlobalCentOffsets_ChangedCB([this](int level) { return char(updateLevel(size_t(level))); });
    Host::SetGlobalCentOffsetsCB([] { return t_cents; });
    // A detune of 100 cents gives 440 * 2^(1/12), about 466.2 Hz.
    Host::SetGlobalTuningReferenceCB([this] { return float(440 * std::exp2(m_detune / 1200.0)); });
    Host::SetGlobalIsDynamicTuningModeCB([this] {
        const EnginePass pass;
        const auto* table = m_table.get();
        return table && table->isAdaptive;
    });
}

void SamplerTuning::setTuning(const PnTuning& tuning)
{
    const std::lock_guard lock(m_lock);
    if (m_tuning == tuning)
        return;
    m_tuning = tuning;
    publish();
}

void SamplerTuning::setDetune(int32_t cents)
{
    const std::lock_guard lock(m_lock);
    if (m_detune.exchange(std::clamp(cents, -100, 100)) != m_detune)
        publish();
}

void SamplerTuning::publish()
{
    // Called with m_lock held. The new number is how a level recognizes another table, and a depth
    // of 0 counts as not adaptive, so no chord is evaluated for it.
    auto table = std::make_unique<Table>(Table {.number = ++m_lastNumber,
        .cents = centsOf(m_tuning),
        .isAdaptive = m_tuning.mode == PnTuning::Adaptive && m_tuning.adaptiveDepth > 0,
        .depth = m_tuning.adaptiveDepth,
        .withSevenths = m_tuning.adaptiveType == PnTuning::WithSevenths});
    for (float& cents : table->cents)
        cents += float(m_detune);
    m_table.publish(std::move(table));
}

// ---- The engine's threads

bool SamplerTuning::updateLevel(size_t number)
{
    // Held as long as the table is in use, since publish() can replace it at any time.
    const EnginePass pass;
    const auto* table = m_table.get();
    if (!table || number >= m_levels.size())
        return false;
    auto& level = m_levels[number];
    // Has to come before the return below, as update() also renews level.isTuned.
    const bool hasChanged = update(level, *table);
    t_cents = level.cents.data();
    // A tuned table is applied in every block, for new notes. After the tuning was switched off, sounding notes need
    // one update.
    return level.isTuned || hasChanged;
}

bool SamplerTuning::update(Level& level, const Table& table)
{
    const bool isNewTable = std::exchange(level.table, table.number) != table.number;
    // Read before the keys themselves. If a key changes in between, the version differs next time
    // and the chord is tuned again.
    const uint32_t keysNow = keys.version();
    // A fixed table is calculated once per level, an adaptive one also after each change of keys.
    if (!isNewTable && (!table.isAdaptive || level.keys == keysNow))
        return false;
    level.keys = keysNow;
    // Corrections from the previous tuning must not carry over; for a fixed table they stay zero.
    if (isNewTable)
        level.chord = {};
    if (table.isAdaptive)
        tuneChord(level.chord, keys.classes(), table.depth, table.withSevenths);
    // Rounded to whole cents: 10 from the table and -13.7 from the chord give -4.
    for (size_t key = 0; key < level.cents.size(); ++key)
        level.cents[key] = std::nearbyint(table.cents[key] + level.chord[key % 12]);
    // Returns whether the level was tuned before. When a detune of 10 goes back to 0, this is true
    // once while isTuned becomes false; the next block returns early with false.
    return std::exchange(level.isTuned, std::ranges::any_of(level.cents, [](float cents) { return cents != 0; }));
}

}  // namespace pelion
