#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"

#include <algorithm>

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

// The port's symbol, and the plug-in's URI.
std::string PnLv2ControlName(int32_t catalogueIndex, int32_t control)
{
    const auto about = aboutPlugIn(catalogueIndex);
    const bool exists = about && control > 0 && size_t(control) <= about->ports.size();
    return exists ? about->ports[size_t(control) - 1].symbol + ' ' + about->uri : "";
}

std::optional<int32_t> PnLv2ControlNumber(const std::string& name, int32_t stored)
{
    const auto blank = name.find(' ');
    const auto about =
        blank == std::string::npos ? nullptr : plugIns().about(lv2::PlugIn::subtypeOf(name.substr(blank + 1)));
    if (!about)
        return std::nullopt;
    const auto port = std::ranges::find(about->ports, name.substr(0, blank), &lv2::Port::symbol);
    const auto count = int32_t(about->ports.size());
    if (port == about->ports.end())
        return stored > count ? stored : count + std::max(stored, 1);
    return int32_t(port - about->ports.begin()) + 1;
}

void PnLv2PlugInSetHidden(const std::string& uri, bool hides) { Lv2PlugIns::setHidden(uri, hides); }
