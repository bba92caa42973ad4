/*
 * Builds a growing list of records by asking the engine's prototypes about themselves. update()
 * fetches each prototype that has no record yet, describe() copies its properties, and the
 * prototype is released again. m_records and m_prototypes run in parallel, which is how an index
 * into the catalogue leads back to the engine's number. Nothing is removed or reordered, so
 * indices stay valid.
 */
#include "pelionpro/core/PlugIns/PlugInCatalogue.h"

#include <algorithm>
#include <array>

#include "frameworks/KxAudioUnitSupport/PlugInDescription.h"
#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/CPlugIn.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/PlugIns/MDPlugTovel.h"
#include "kxaudioengine/Sampler/MDSampler.h"
#include "pelionpro/core/Engine/OwnNodes.h"
#include "pelionpro/core/PlugIns/Lv2Node.h"
#include "pelionpro/core/Project/ProjectData.h"

namespace pelion {

namespace {

// Returns an id outside the range of built-in plug-ins.
int32_t idOfLv2PlugIn(uint32_t subtype) { return int32_t((subtype & 0x3FFFFFFF) + 0x40000000); }

// Reads all it needs into the record, because the prototype is released right afterwards.
PnPlugInRecord describe(CPlugIn& plugIn, int32_t prototype)
{
    std::array<char, 256> name {};
    PnPlugInRecord record;
    record.typeCode = uint32_t(plugIn.PlugInfo(kInfoTypeCode));
    record.makerCode = uint32_t(plugIn.PlugInfo(kInfoMakerCode));
    record.isOwn = record.makerCode != lv2::kMaker;
    // LV2 ids keep the low 30 bits of the subtype and stay positive: 0x80000005 becomes
    // 0x40000005. For other makers, the id is the type code or the prototype's number.
    record.id = record.productID = !record.isOwn      ? idOfLv2PlugIn(record.typeCode)
        : record.makerCode == MDPlugTovel::kMakerCode ? int32_t(record.typeCode)
                                                      : prototype;
    plugIn.PlugMenuName(short(name.size()), name.data());
    record.menuName = name.data();
    plugIn.PlugName(short(name.size()), name.data());
    record.shortName = name.data();
    if (const auto* node = dynamic_cast<const Lv2Node*>(&plugIn))
        record.maker = node->about().maker;
    record.category = plugIn.PlugInfoText(kInfoCategory);
    record.isInstrument = plugIn.PlugInfo(kInfoIsInstrument) != 0;
    const auto* sampler = dynamic_cast<MDSampler*>(&plugIn);
    record.isForCategory = sampler && (sampler->isCategory() || sampler->variant() != 0);
    for (Long i = 0; i < plugIn.PlugInfo(kInfoNumConfigurations); ++i) {
        const auto channels = [&](Long ofInput) {
            const bool hasBus = plugIn.GetNumBuses(i, ofInput) > 0;
            return hasBus ? channelCount(TAudioBusFormat(plugIn.GetBusFormat(i, ofInput, 0))) : 0;
        };
        // Channels are those of bus 0. A configuration without an input bus gets 0 inputs, and the
        // number of output buses is at least 1.
        record.configurations.push_back({ channels(1), channels(0), std::max(plugIn.GetNumBuses(i, 0), 1) });
    }
    return record;
}

}  // namespace

void PlugInCatalogue::update(CDriver& engine)
{
    const Long count = engine.DrvGetInfo(kDrvNumPlugIns);
    for (short prototype = 0; prototype < count; ++prototype) {
        const bool isKnown = std::ranges::find(m_prototypes, prototype) != m_prototypes.end();
        // A prototype that comes back null is not recorded, so the next update asks for it again.
        CPlugIn* plugIn = isKnown ? nullptr : engine.GetProtoPlug(prototype);
        if (!plugIn)
            continue;
        // Nodes of this kind get no record, but still have to be released below.
        if (!dynamic_cast<OwnNode*>(plugIn)) {
            m_records.push_back(describe(*plugIn, prototype));
            m_prototypes.push_back(prototype);
        }
        engine.ReleaseProtoPlug(plugIn);
    }
}

const PnPlugInRecord* PlugInCatalogue::at(int32_t index) const
{
    // The pointer stays valid across updates, since appending to a deque doesn't move its
    // elements.
    return index >= 0 && index < count() ? &m_records[size_t(index)] : nullptr;
}

// Several plug-ins can have the same type, such as the samplers for different kinds of instruments.
int32_t PlugInCatalogue::find(const PlugInData& plugIn) const
{
    int32_t found = -1;
    for (int32_t i = 0; i < count(); ++i) {
        const auto& record = m_records[size_t(i)];
        if (record.typeCode != plugIn.typeCode || record.makerCode != plugIn.makerCode)
            continue;
        if (record.menuName == plugIn.name)
            return i;
        // Remembers the first record with equal codes as a fallback. If records 3 and 7 match, a
        // stored name equal to that of 7 gives 7, and an unknown name gives 3.
        found = found < 0 ? i : found;
    }
    return found;
}

}  // namespace pelion
