#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"

#include <algorithm>

#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PnRuntime.h"

using pelion::Lv2PlugIns;

namespace {

Lv2PlugIns& plugIns() { return PnRuntime::shared().lv2PlugIns; }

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
    const auto* record = PnPlugInRecordAt(catalogueIndex);
    const auto about = record && !record->isOwn ? plugIns().about(record->typeCode) : nullptr;
    return about && about->isForSends();
}

void PnLv2PlugInSetHidden(const std::string& uri, bool hides) { Lv2PlugIns::setHidden(uri, hides); }
