/*
 * Keeps a numbered list of the Audio Units that the scanner finds, makes nodes of them by number,
 * and stores which ones the user has hidden. A number stays with its subtype code: update() adds
 * entries but does not remove them, and one whose plug-in is gone just loses its unit. So the
 * other functions must check for the unit as well as for the entry.
 */
#include "pelionpro/core/PlugIns/AudioUnits.h"

#include <algorithm>

#include "pelionpro/core/PlugIns/AudioUnitNode.h"
#include "platform/base/Log.h"
#include "platform/base/Settings.h"

namespace pelion {

namespace {

constexpr const char* kHiddenPlugIns = "hiddenAudioUnits";

}  // namespace

// Returns true only if a plug-in has appeared or come back. Lost plug-ins and changed presets are
// taken over, but do not count as news.
bool AudioUnits::update()
{
    const uint32_t revision = scanner.revision();
    if (std::exchange(m_revision, revision) == revision)
        return false;
    const auto bundles = scanner.bundles();
    // Collected from all bundles first, as a preset names its plug-in by URI and may lie in
    // another bundle.
    std::map<std::string, std::vector<audiounit::Preset>> presets;
    for (const auto& bundle : bundles) {
        for (const auto& preset : bundle->presets)
            presets[preset.plugIn].push_back(preset);
    }

    std::vector<bool> isThere(m_known.size());
    bool hasNews = false;
    for (const auto& bundle : bundles) {
        for (const auto& [about, failure] : bundle->plugIns) {
            if (!failure.empty() || about.kind() == audiounit::Kind::None)
                continue;
            // A new code gets the next free number, which is the place of the entry added below.
            // isThere must grow along with m_known.
            const auto [place, isNew] = m_bySubtype.try_emplace(about.subtype(), m_known.size());
            if (isNew) {
                m_known.push_back({about.uri, nullptr});
                isThere.push_back(false);
            }
            Known& known = m_known[place->second];
            // The code belongs to the URI that had it first, even while that plug-in is gone.
            if (known.uri != about.uri) {
                logMessage("%s has the code of %s.", about.uri.c_str(), known.uri.c_str());
                continue;
            }
            // The first of several folders counts.
            if (isThere[place->second])
                continue;
            isThere[place->second] = true;
            auto own = std::move(presets[about.uri]);
            std::ranges::stable_sort(own, {}, &audiounit::Preset::name);
            // Comparing addresses is enough: the old unit keeps its bundle alive, so no other
            // plug-in can have taken its place in memory.
            const bool isSame = known.unit && known.unit->about.get() == &about
                && known.unit->presets.size() == own.size();
            hasNews = hasNews || !known.unit;
            if (!isSame) {
                // The pointer leads to the plug-in but shares ownership of the whole bundle, which
                // thus lives as long as the unit.
                known.unit = std::make_shared<const AudioUnit>(
                    AudioUnit {std::shared_ptr<const audiounit::PlugIn>(bundle, &about), std::move(own)});
            }
        }
    }
    for (size_t number = 0; number < m_known.size(); ++number) {
        if (!isThere[number])
            m_known[number].unit = nullptr;
    }
    return hasNews;
}

// Returns null for a number out of range, and for a plug-in that is gone.
MDPlug* AudioUnits::make(int32_t number) const
{
    const bool exists = number >= 0 && size_t(number) < m_known.size() && m_known[size_t(number)].unit;
    return exists ? new AudioUnitNode(m_known[size_t(number)].unit) : nullptr;
}

const AudioUnits::Known* AudioUnits::find(uint32_t subtype) const
{
    const auto place = m_bySubtype.find(subtype);
    return place == m_bySubtype.end() ? nullptr : &m_known[place->second];
}

bool AudioUnits::isOffered(uint32_t subtype) const
{
    const Known* known = find(subtype);
    return known && known->unit && !isHidden(known->uri);
}

bool AudioUnits::isHidden(const std::string& uri)
{
    // The presence of the URI counts, whatever its value. Therefore setHidden() erases the entry
    // rather than setting it to false.
    return !settings::value(kHiddenPlugIns)[uri].isNone();
}

void AudioUnits::setHidden(const std::string& uri, bool hides)
{
    auto hidden = settings::value(kHiddenPlugIns).dictionary();
    if (hides)
        hidden[uri] = true;
    else
        hidden.erase(uri);
    settings::setValue(kHiddenPlugIns, hidden);
}

}  // namespace pelion
