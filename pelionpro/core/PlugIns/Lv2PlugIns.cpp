/*
 * Turns the scanner's bundles into a numbered table of plug-ins and creates nodes from it.
 * update() has to run before the lookups, which read only this table. Each subtype leads to a
 * place in m_known, and places are never removed, so a number survives an uninstall and a later
 * reinstall. Hiding is kept apart in the user's settings: it affects isOffered(), but make()
 * ignores it.
 */
#include "pelionpro/core/PlugIns/Lv2PlugIns.h"

#include <algorithm>

#include "pelionpro/core/PlugIns/Lv2Node.h"
#include "platform/base/Log.h"
#include "platform/base/Settings.h"

namespace pelion {

namespace {

constexpr const char* kHiddenPlugIns = "hiddenAudioUnits";

// Presets that are sorted by name get different names, because the chosen one is remembered by its name.
void numberEqualNames(std::vector<lv2::Preset>& presets)
{
    std::string name;
    int number = 0;
    for (auto& preset : presets) {
        // Compares names without their suffix, so three presets "Pad" become "Pad", "Pad (2)" and
        // "Pad (3)". Equal names must be adjacent, hence the sort before the call.
        number = preset.name == name ? number + 1 : 1;
        name = preset.name;
        if (number > 1)
            preset.name += " (" + std::to_string(number) + ")";
    }
}

}  // namespace

bool Lv2PlugIns::update()
{
    // Read before the bundles, so a revision that changes in between makes the next call run
    // again.
    const uint32_t revision = scanner.revision();
    if (std::exchange(m_revision, revision) == revision)
        return false;
    const auto bundles = scanner.bundles();
    std::map<std::string, std::vector<lv2::Preset>> presets;
    for (const auto& bundle : bundles) {
        for (const auto& preset : bundle->presets)
            presets[preset.plugIn].push_back(preset);
    }

    std::vector<bool> isThere(m_known.size());
    bool hasNews = false;
    for (const auto& bundle : bundles) {
        for (const auto& [about, failure] : bundle->plugIns) {
            if (!failure.empty() || about.kind() == lv2::Kind::None)
                continue;
            // A new subtype gets the next number, so m_known and isThere must grow together.
            const auto [place, isNew] = m_bySubtype.try_emplace(about.subtype(), m_known.size());
            if (isNew) {
                m_known.push_back({about.uri, nullptr});
                isThere.push_back(false);
            }
            Known& known = m_known[place->second];
            if (known.uri != about.uri) {
                logMessage("%s has the code of %s.", about.uri.c_str(), known.uri.c_str());
                continue;
            }
            // If several folders contain the plug-in, the first one is used.
            if (isThere[place->second])
                continue;
            isThere[place->second] = true;
            auto own = std::move(presets[about.uri]);
            std::ranges::stable_sort(own, {}, &lv2::Preset::name);
            numberEqualNames(own);
            // The old entry keeps its bundle alive, so an equal address really means the same
            // description.
            const bool isSame =
                known.plugIn && known.plugIn->about.get() == &about && known.plugIn->presets.size() == own.size();
            // Null also after an uninstall, so a reinstalled plug-in counts as new; changed
            // presets don't.
            hasNews = hasNews || !known.plugIn;
            if (!isSame) {
                // The inner pointer shares ownership of the whole bundle, which therefore lives as
                // long as the description is held.
                known.plugIn = std::make_shared<const Lv2PlugIn>(
                    Lv2PlugIn {std::shared_ptr<const lv2::PlugIn>(bundle, &about), std::move(own)});
            }
        }
    }
    for (size_t number = 0; number < m_known.size(); ++number) {
        if (!isThere[number])
            m_known[number].plugIn = nullptr;
    }
    return hasNews;
}

// The caller owns the node. It refers to concertFolder itself, so this object must outlive it.
MDPlug* Lv2PlugIns::make(int32_t number) const
{
    const bool exists = number >= 0 && size_t(number) < m_known.size() && m_known[size_t(number)].plugIn;
    return exists ? new Lv2Node(m_known[size_t(number)].plugIn, concertFolder) : nullptr;
}

const Lv2PlugIns::Known* Lv2PlugIns::find(uint32_t subtype) const
{
    const auto place = m_bySubtype.find(subtype);
    return place == m_bySubtype.end() ? nullptr : &m_known[place->second];
}

std::shared_ptr<const lv2::PlugIn> Lv2PlugIns::about(uint32_t subtype) const
{
    const Known* known = find(subtype);
    return known && known->plugIn ? known->plugIn->about : nullptr;
}

bool Lv2PlugIns::isOffered(uint32_t subtype) const
{
    const Known* known = find(subtype);
    return known && known->plugIn && !isHidden(known->uri);
}

// Any stored value hides the plug-in, even false, so setHidden() erases the entry to show it
// again.
bool Lv2PlugIns::isHidden(const std::string& uri) { return !settings::value(kHiddenPlugIns)[uri].isNone(); }

void Lv2PlugIns::setHidden(const std::string& uri, bool hides)
{
    auto hidden = settings::value(kHiddenPlugIns).dictionary();
    if (hides)
        hidden[uri] = true;
    else
        hidden.erase(uri);
    settings::setValue(kHiddenPlugIns, hidden);
}

}  // namespace pelion
