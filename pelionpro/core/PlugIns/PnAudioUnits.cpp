/*
 * Starts the Audio Unit scanner held by the shared runtime and flattens its bundles into records
 * sorted by name. Records are built afresh from the scanner's bundles on each call, while the
 * hidden state is looked up by URI.
 */
#include "pelionpro/core/PlugIns/PnAudioUnits.h"

#include <algorithm>

#include "pelionpro/core/PnRuntime.h"

using pelion::AudioUnits;

namespace {

AudioUnits& units() { return PnRuntime::shared().audioUnits; }

}  // namespace

void PnAudioUnitsScan()
{
    units().scanner.start();
    PnRuntime::shared().takeAudioUnits();
}

void PnAudioUnitsScanAgain() { units().scanner.startOver(); }
bool PnAudioUnitsAreScanning() { return units().scanner.isScanning(); }
uint32_t PnAudioUnitRevision() { return units().scanner.revision(); }

std::vector<PnAudioUnitRecord> PnAudioUnitRecords()
{
    std::vector<PnAudioUnitRecord> records;
    for (const auto& bundle : units().scanner.bundles()) {
        for (const auto& [about, failure] : bundle->plugIns) {
            // The first bundle that lists a URI wins; later copies are left out.
            if (std::ranges::count(records, about.uri, &PnAudioUnitRecord::uri) > 0)
                continue;
            records.push_back({about.uri, about.name, about.maker, PnAudioUnitRecord::Kind(about.kind()), failure,
                AudioUnits::isHidden(about.uri)});
            if (failure.empty() && about.kind() == audiounit::Kind::None)
                records.back().failure = "It neither plays notes nor works on sound.";
        }
        // A bundle that failed as a whole gets its own entry, with its path in place of a URI.
        if (!bundle->failure.empty())
            records.push_back({bundle->path, bundle->path.filename(), {}, {}, bundle->failure, false});
    }
    std::ranges::stable_sort(records, {}, &PnAudioUnitRecord::name);
    return records;
}

void PnAudioUnitSetHidden(const std::string& uri, bool hides) { AudioUnits::setHidden(uri, hides); }
