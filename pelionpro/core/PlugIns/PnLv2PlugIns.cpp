/*
 * Lists the LV2 plug-ins that the shared scanner has found, and translates between control numbers
 * and names that can be stored. Both directions use the plug-in's description, not a loaded
 * instance, so they need no slot. A stored name is looked up by symbol and URI alone, then built
 * again from the installed port.
 */
#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"

#include <algorithm>
#include <bit>
#include <sstream>

#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PnRuntime.h"

using pelion::Lv2PlugIns;

namespace {

Lv2PlugIns& plugIns() { return PnRuntime::shared().lv2PlugIns; }

// Null for our own plug-ins.
std::shared_ptr<const lv2::PlugIn> aboutPlugIn(int32_t catalogueIndex)
{
    const auto* record = PnPlugInRecordAt(catalogueIndex);
    return record && !record->isOwn ? plugIns().about(record->typeCode) : nullptr;
}

// Its symbol, the plug-in's URI, and what its values mean.
std::string nameOf(const lv2::PlugIn& plugIn, const lv2::Port& port)
{
    constexpr uint32_t kinds =
        lv2::Port::Toggled | lv2::Port::Enumeration | lv2::Port::Integer | lv2::Port::Logarithmic;
    // The range goes in as the bit patterns of its floats, which keeps it exact. A port "gain"
    // from 0 to 1 without these flags ends in " 0 1065353216 0".
    std::string name = port.symbol + ' ' + plugIn.uri;
    for (const uint32_t part :
        {std::bit_cast<uint32_t>(port.minimum), std::bit_cast<uint32_t>(port.maximum), port.flags & kinds})
        name += ' ' + std::to_string(part);
    return name;
}

}  // namespace

void PnLv2PlugInsScan()
{
    plugIns().scanner.start();
    PnRuntime::shared().takeLv2PlugIns();
}

void PnLv2PlugInsScanAgain() { plugIns().scanner.startOver(); }
bool PnLv2PlugInsAreScanning() { return plugIns().scanner.isScanning(); }
uint32_t PnLv2PlugInRevision() { return plugIns().scanner.revision(); }

std::vector<PnLv2PlugInRecord> PnLv2PlugInRecords()
{
    std::vector<PnLv2PlugInRecord> records;
    for (const auto& bundle : plugIns().scanner.bundles()) {
        for (const auto& [about, failure] : bundle->plugIns) {
            // Of several bundles with the same URI, only the first is listed.
            if (std::ranges::count(records, about.uri, &PnLv2PlugInRecord::uri) > 0)
                continue;
            records.push_back({about.uri, about.name, about.maker, PnLv2PlugInRecord::Kind(about.kind()), failure,
                Lv2PlugIns::isHidden(about.uri)});
            if (failure.empty() && about.kind() == lv2::Kind::None)
                records.back().failure = "It neither plays notes nor works on sound.";
        }
        if (!bundle->failure.empty())
            records.push_back({bundle->path, bundle->path.filename(), {}, {}, bundle->failure, false});
    }
    std::ranges::stable_sort(records, {}, &PnLv2PlugInRecord::name);
    return records;
}

bool PnLv2PlugInIsForSends(int32_t catalogueIndex)
{
    const auto about = aboutPlugIn(catalogueIndex);
    return about && about->isForSends();
}

std::string PnLv2ControlName(int32_t catalogueIndex, int32_t control)
{
    const auto about = aboutPlugIn(catalogueIndex);
    // Control 1 is the first port, as 0 is the bypass.
    const bool exists = about && control > 0 && size_t(control) <= about->ports.size();
    return exists ? nameOf(*about, about->ports[size_t(control) - 1]) : "";
}

std::optional<PnLv2Control> PnLv2ControlOf(const std::string& name, int32_t number)
{
    std::istringstream words(name);
    std::string symbol, uri;
    const auto about = words >> symbol >> uri ? plugIns().about(lv2::PlugIn::subtypeOf(uri)) : nullptr;
    if (!about)
        return std::nullopt;
    const auto port = std::ranges::find(about->ports, symbol, &lv2::Port::symbol);
    const auto count = int32_t(about->ports.size());
    // The port is gone, so the number must lie above all ports. With 5 ports, a former 3 becomes
    // 8, while 9 stays 9. The stored name is kept as it was.
    if (port == about->ports.end())
        return PnLv2Control {number > count ? number : count + std::max(number, 1), name};
    // The name is built from the present range, so a caller sees a changed range by comparing it
    // with the stored name.
    return PnLv2Control {int32_t(port - about->ports.begin()) + 1, nameOf(*about, *port)};
}

void PnLv2PlugInSetHidden(const std::string& uri, bool hides) { Lv2PlugIns::setHidden(uri, hides); }
