/*
 * Connects a screen control to two data sources of one plug-in, its waveform and its file markers.
 * Reconnecting replaces both and then posts a notification, so that users of the old sources can
 * fetch the new ones. The marker lookup is a snapshot that combines the two: regions from the
 * markers, total length from the waveform.
 */
#include "corvina/Source/Mappings/Lists/WsLooperDataMapping.h"

#include "corvina/Source/Mappings/Lists/WsMarkerLookup.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "frameworks/KxDSP/KxDSPDataSources.h"
#include "platform/model/observing/NotificationCenter.h"

std::shared_ptr<WsLooperDataMapping> WsLooperDataMapping::mappingWithChannelSlot(
    const std::shared_ptr<WsAbstractChannel>& channel, int slot)
{
    return make<WsLooperDataMapping>(channel, slot);
}

WsLooperDataMapping::WsLooperDataMapping(const std::shared_ptr<WsAbstractChannel>& channel, int slot)
    : WsDataSourceBasedParameterMapping(channel, slot)
{
}

WsLooperDataMapping::WsLooperDataMapping(const WsLooperDataMapping& other)
    : WsDataMapping(), WsDataSourceBasedParameterMapping(other)
{
}

std::shared_ptr<WsMapping> WsLooperDataMapping::copyForChannelAndSlot(
    const std::shared_ptr<WsAbstractChannel>& channel, int slot) const
{
    return mappingWithChannelSlot(channel, slot);
}

std::shared_ptr<WsMutableLooperDataMapping> WsLooperDataMapping::mutableCopy() const
{
    return connectedCopy<WsMutableLooperDataMapping>(*this);
}

void WsLooperDataMapping::reconnectDataSource()
{
    const auto looper = plugIn();
    if (!looper)
        return;
    // Either cast can give null. That still replaces the former source, so no data of an earlier
    // plug-in remains beside the new.
    const auto waveform = std::dynamic_pointer_cast<KxDSPWaveformDataSource>(
        looper->createDataSourceOfType(KxDSPDataSourceType::Waveform));
    const auto markers = std::dynamic_pointer_cast<KxDSPFileMarkersDataSource>(
        looper->createDataSourceOfType(KxDSPDataSourceType::FileMarkers));
    switchOn(waveform.get());
    switchOn(markers.get());
    // The new sources are already on when they become visible to readers, and each old one is
    // switched off only once it has been replaced.
    switchOff(m_dataSource.exchange(waveform).get());
    switchOff(m_markersSource.exchange(markers).get());
    NotificationCenter::defaultCenter().post(reconnectedNotification, this);
}

void WsLooperDataMapping::disconnectDataSource()
{
    switchOff(m_dataSource.exchange(nullptr).get());
    switchOff(m_markersSource.exchange(nullptr).get());
}

std::shared_ptr<WsMarkerLookup> WsLooperDataMapping::markerLookup() const
{
    // The local pointers keep both sources alive here, even if the mapping is disconnected
    // meanwhile.
    const auto markers = markersSource();
    if (!markers || !markers->shouldProvideData())
        return nullptr;
    const auto waveform = dataSource();
    return std::make_shared<WsMarkerLookup>(
        markers->markerInformation(), markers->isUsingBeats(), waveform ? waveform->length() : 0);
}

bool WsLooperDataMapping::isEqual(const Object& other) const
{
    // A mapping of another class gives null and is unequal. Otherwise only the place counts, as in
    // hash().
    const auto* mapping = dynamic_cast<const WsLooperDataMapping*>(&other);
    return mapping && hasSamePlace(*mapping);
}

std::shared_ptr<Object> WsLooperDataMapping::initWithCoder(Coder& coder)
{
    decodePlace(coder, "WsLooperDataMapping");
    return self(this);
}
